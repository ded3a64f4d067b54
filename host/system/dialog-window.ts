// The window of a system's dialog under X11. Some dialogs don't say to which window they belong, and would get
// lost behind it.
import { createRequire } from 'node:module'
import { promisify } from 'node:util'
import { WINDOW_CLASS } from './desktop-entry'

type Callback<Result> = (failure: Error | null, result: Result) => void

/** What is used of the package "x11", which has no types. */
interface Client extends NodeJS.EventEmitter {
  InternAtom(onlyIfExists: boolean, name: string, callback: Callback<number>): void
  GetProperty(...args: [...number[], Callback<{ data: Buffer }>]): void
  ChangeProperty(...args: [...number[], Buffer]): void
  ChangeWindowAttributes(window: number, values: { eventMask: number }): void
  SendEvent(window: number, propagate: boolean, mask: number, event: Buffer): void
  terminate(): void
}
interface Display {
  screen: { root: number }[]
  client: Client
}

const [REPLACE, ANY_TYPE, WINDOW_TYPE, MOST_WORDS] = [0, 0, 33, 4096]
const PROPERTY_CHANGE = 0x400000
/** Extended Window Manager Hints, "Root Window Properties": messages to the window manager go there. */
const TO_MANAGER = 0x180000
const CLIENT_MESSAGE = 33
/** The user has asked for it, not a program on its own. */
const BY_USER = 2

const CONNECT_LIMIT_MS = 5000

function connect(): Promise<Display> {
  const x11: { createClient(connected: Callback<Display>): NodeJS.EventEmitter } = createRequire(
    import.meta.url
  )('x11')
  return new Promise((resolve, reject) => {
    setTimeout(reject, CONNECT_LIMIT_MS, new Error('The screen did not answer.')).unref()
    const client = x11.createClient((failure, display) =>
      failure ? reject(failure) : resolve(display)
    )
    // A window may close while it is asked about.
    client.on('error', reject)
  })
}

export class DialogWindow {
  /** The program's window in which the user has just asked for the dialog, 0 where nothing tells. */
  owner = 0
  #own = 0
  readonly #client: Client
  readonly #root: number

  private constructor({ client, screen }: Display) {
    this.#client = client
    this.#root = screen[0].root
  }

  /** Null without an X server. */
  static async open(): Promise<DialogWindow | null> {
    try {
      const dialog = new DialogWindow(await connect())
      await dialog.#findOwner()
      return dialog
    } catch {
      return null
    }
  }

  async #findOwner(): Promise<void> {
    const active = await this.#numbers(this.#root, '_NET_ACTIVE_WINDOW')
    const stacked = await this.#numbers(this.#root, '_NET_CLIENT_LIST_STACKING')
    for (const window of [...active, ...stacked.reverse()]) {
      const names = await this.#read(window, 'WM_CLASS').catch(() => '')
      if (!this.owner && String(names).split('\0')[1] === WINDOW_CLASS) this.owner = window
    }
  }

  /** Puts the first window of this process in front of its owner, for as long as both are there. */
  async attach(pid: number): Promise<void> {
    const look = async () => {
      for (const window of await this.#numbers(this.#root, '_NET_CLIENT_LIST')) {
        const [owner] = await this.#numbers(window, '_NET_WM_PID')
        if (owner !== pid || this.#own) continue
        this.#own = window
        const place = Buffer.alloc(4)
        place.writeUInt32LE(this.owner)
        const property = await this.#atom('WM_TRANSIENT_FOR')
        if (this.owner)
          this.#client.ChangeProperty(REPLACE, window, property, WINDOW_TYPE, 32, place)
      }
    }
    this.#client.on('event', () => this.#own || look().catch(() => {}))
    this.#client.ChangeWindowAttributes(this.#root, { eventMask: PROPERTY_CHANGE })
    await look()
  }

  async toFront(): Promise<void> {
    if (!this.#own) return
    const message = Buffer.alloc(32)
    message[0] = CLIENT_MESSAGE
    message[1] = 32
    message.writeUInt32LE(this.#own, 4)
    message.writeUInt32LE(await this.#atom('_NET_ACTIVE_WINDOW'), 8)
    message.writeUInt32LE(BY_USER, 12)
    this.#client.SendEvent(this.#root, false, TO_MANAGER, message)
  }

  end(): void {
    this.#client.terminate()
  }

  #atom(name: string): Promise<number> {
    return promisify(this.#client.InternAtom.bind(this.#client))(false, name)
  }

  async #read(window: number, name: string): Promise<Buffer> {
    const property = await this.#atom(name)
    return new Promise((resolve, reject) =>
      this.#client.GetProperty(0, window, property, ANY_TYPE, 0, MOST_WORDS, (failure, found) =>
        failure ? reject(failure) : resolve(found.data)
      )
    )
  }

  /** Empty for a window that is gone, too. */
  async #numbers(window: number, name: string): Promise<number[]> {
    const data = await this.#read(window, name).catch(() => Buffer.alloc(0))
    return Array.from({ length: data.length >> 2 }, (_, i) => data.readUInt32LE(4 * i))
  }
}
