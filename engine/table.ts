// The operation table: every operation that a page can ask of an engine worker, by name.
// A module of operations exports one table; its functions take the host first, then the arguments.
import type { EngineHost } from './host'

type HostFunction = (host: EngineHost, ...args: never[]) => unknown

/** A module's operations as a page calls them: without the host, answering a promise. */
export type PageCalls<Table> = {
  [Name in keyof Table]: Table[Name] extends (host: EngineHost, ...args: infer Args) => infer Result
    ? (...args: Args) => Promise<Awaited<Result>>
    : never
}

export type OpTable = Record<string, HostFunction>
