// The requests that are being answered: the window that each acts on, and calling off long ones.
import { AsyncLocalStorage } from 'node:async_hooks'
import { frontWindow, type HostWindow, isOpen } from './windows'

const asking = new AsyncLocalStorage<HostWindow | undefined>()

/** The window that the running request acts on: the one that asked while it exists, else the front one. */
export function askingWindow(): HostWindow | undefined {
  const window = asking.getStore()
  return window && isOpen(window) ? window : frontWindow()
}

/** Runs a request for a window; `askingWindow` gives that window through all of its asynchronous steps. */
export function runFor<Result>(window: HostWindow | undefined, request: () => Result): Result {
  return asking.run(window, request)
}

const running = new Set<{ window?: HostWindow; key: string; control: AbortController }>()

/** Runs long work that the asking page can call off with `stopRequest(key)`. */
export async function stoppable<Result>(
  key: string,
  work: (signal: AbortSignal) => Promise<Result>
): Promise<Result> {
  const request = { window: askingWindow(), key, control: new AbortController() }
  running.add(request)
  try {
    return await work(request.control.signal)
  } finally {
    running.delete(request)
  }
}

export function stopRequest(key: string): void {
  for (const request of running)
    if (request.key === key && request.window === askingWindow())
      request.control.abort(new Error('Cancelled.'))
}
