// The bridge's whole list of operations, and the router that every request of a page passes through.
import { isFault } from '../common/faults'
import { addressHandlers } from './addresses'
import { aiHandlers } from './ai/handlers'
import { fileHandlers } from './files/files'
import { lentFileHandlers } from './files/lent-files'
import { storeHandlers } from './files/stores'
import { fontHandlers } from './fonts/installed'
import type { Handlers } from './handlers'
import { inboxHandlers } from './inbox'
import { jobHandlers } from './job'
import { logHandlers, logLine } from './log'
import { previewHandlers } from './pictures/previews'
import { printHandlers } from './printing/printing'
import { runFor, stopRequest } from './requests'
import { scanHandlers } from './scanning/scanning'
import { certificateHandlers } from './system/certificates'
import { clipboardHandlers } from './system/clipboard'
import { dialogHandlers } from './system/dialogs'
import { htmlHandlers } from './system/html-to-pdf'
import { mailHandlers } from './system/mail'
import { officeHandlers } from './system/office'
import { screenHandlers } from './system/screen'
import { speechHandlers } from './system/speech'
import { systemHandlers } from './system/system'
import { downloadHandlers } from './web/downloads'
import { windowHandlers } from './window-handlers'
import { windows } from './windows'

/**
 * The type demands every operation, so one that no group supplies fails to compile. If two groups
 * had the same name, the later one would silently win.
 */
const HANDLERS: Handlers = {
  ...addressHandlers,
  ...aiHandlers,
  ...certificateHandlers,
  ...clipboardHandlers,
  ...dialogHandlers,
  ...downloadHandlers,
  ...fileHandlers,
  ...fontHandlers,
  ...htmlHandlers,
  ...inboxHandlers,
  ...jobHandlers,
  ...lentFileHandlers,
  ...logHandlers,
  ...mailHandlers,
  ...officeHandlers,
  ...previewHandlers,
  ...printHandlers,
  ...scanHandlers,
  ...screenHandlers,
  ...speechHandlers,
  ...storeHandlers,
  ...systemHandlers,
  ...windowHandlers,
  stopRequest
}

/** Carries out a request of the page in the window with this number. */
export async function answer(asking: number, name: string, args: unknown[]): Promise<unknown> {
  // The name comes from the page. A plain lookup would also find what every object inherits, such
  // as "toString", and call it.
  if (!Object.hasOwn(HANDLERS, name)) throw new Error(`Vellumora has no operation "${name}".`)
  // Which operation it is shows only at run time, so the cast gives up the exact types, and the
  // arguments go on as they came.
  const handler = HANDLERS[name as keyof Handlers] as (...args: unknown[]) => unknown
  // Undefined when no window has this number; the handler runs all the same, and `aiChat`, for
  // one, checks for it.
  const window = windows.find(({ id }) => id === asking)
  try {
    // The `await` matters: without it, a handler's promise that fails later would get past the
    // `catch`. The handler is called inside `runFor`, so that it can ask which window the request
    // came from.
    return await runFor(window, () => handler(...args))
  } catch (failure) {
    // The page gets its text only.
    if (isFault(failure)) logLine('main', failure.stack)
    // Logged or not, the failure goes on to the caller, which must learn that the request failed.
    throw failure
  }
}
