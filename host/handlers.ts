// How the host answers the bridge: one handler for each request.
import type { HostRequests, PageNotes } from './contract'
import type { FileBytes } from './runtime/bytes'

/** A large file is answered as `fileBytes(path)`: it then travels without being read into memory. */
type Answer<Result> = Result extends Uint8Array ? Result | FileBytes : Result

/** One function for every request. A file of the host exports its share as `satisfies Partial<Handlers>`. */
export type Handlers = HandlersOf<HostRequests & PageNotes>

type HandlersOf<Requests> = {
  [Name in keyof Requests]: Requests[Name] extends (...args: infer Args) => infer Result
    ? (...args: Args) => Answer<Result> | Promise<Answer<Result>>
    : never
}
