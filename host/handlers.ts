// How the host answers the bridge: the types of handlers, and the window that a request acts on.
import { AsyncLocalStorage } from 'node:async_hooks'
import type { HostRequests, PageNotes } from './contract'
import type { FileBytes } from './runtime/bytes'
import { frontWindow, type HostWindow, isOpen } from './windows'

/** A large file is answered as `fileBytes(path)`: it then travels without being read into memory. */
type Answer<Result> = Result extends Uint8Array ? Result | FileBytes : Result

/** One function for every request. A file of the host exports its share as `satisfies Partial<Handlers>`. */
export type Handlers = HandlersOf<HostRequests & PageNotes>

type HandlersOf<Requests> = {
  [Name in keyof Requests]: Requests[Name] extends (...args: infer Args) => infer Result
    ? (...args: Args) => Answer<Result> | Promise<Answer<Result>>
    : never
}

const asking = new AsyncLocalStorage<HostWindow | undefined>()

/** The window that the running request acts on: the one that asked while it exists, else the front one. */
export function cur(): HostWindow | undefined {
  const window = asking.getStore()
  return window && isOpen(window) ? window : frontWindow()
}

/** Runs a request for a window; `cur` gives that window through all of its asynchronous steps. */
export function runFor<Result>(window: HostWindow | undefined, request: () => Result): Result {
  return asking.run(window, request)
}

const running = new Set<{ window?: HostWindow; key: string; control: AbortController }>()

/** Runs long work that the asking page can call off with `stopRequest(key)`. */
export async function stoppable<Result>(
  key: string,
  work: (signal: AbortSignal) => Promise<Result>
): Promise<Result> {
  const request = { window: cur(), key, control: new AbortController() }
  running.add(request)
  try {
    return await work(request.control.signal)
  } finally {
    running.delete(request)
  }
}

export function stopRequest(key: string): void {
  for (const request of running)
    if (request.key === key && request.window === cur())
      request.control.abort(new Error('Cancelled.'))
}
