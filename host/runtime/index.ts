// The runtime: the browser that draws the windows and the server that its pages talk to.

export interface RuntimeOptions {
  /** Where the browser keeps what belongs to its windows. */
  profile: string
  /** No window shows: command-line jobs and automation. */
  hidden: boolean
  /** Automation: several copies run side by side, and a driver may connect. */
  test: boolean
  /** The user-data folder. */
  userData: string
}

/** Starts the browser at once and comes back without waiting for it; the first window waits. */
export function startRuntime(options: RuntimeOptions): void {
  throw new Error(`Not started yet: ${options.profile}`)
}

/** The version of the browser that draws the pages. */
export async function engineVersion(): Promise<string> {
  return ''
}

/** Ends the browser, then the host. */
export async function quit(code = 0): Promise<never> {
  process.exit(code)
}
