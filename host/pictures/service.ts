// The picture service: draws pages for the file manager's thumbnails and previews, without a window. It
// answers at a local socket and ends when nobody has asked for a while.
import { once } from 'node:events'
import { connect, createServer, type Socket } from 'node:net'
import { constants, setPriority } from 'node:os'
import { setTimeout as wait } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import { logLine } from '../log'
import { takePlace } from '../single-instance'
import {
  type PictureReply,
  type PictureRequest,
  pipeName,
  RequestReader,
  replyHeader,
  STATUS,
  withoutPicture
} from './protocol'

const IDLE_MS = Number(process.env.VELLUMORA_SHELL_IDLE) || 90_000
/** The processor time for one picture: files made to hang a reader don't keep the others waiting. */
const LIMIT_MS = 10_000
/** Whoever asks on and on without reading the answers would fill the memory. */
const MOST_UNREAD_BYTES = 2 ** 28
const MANAGER = process.platform === 'win32' ? 'File Explorer' : 'the file manager'

const log = (what: string, failure: unknown) =>
  logLine('explorer', `${what} ${MANAGER}: ${(failure as Error)?.message ?? failure}`)

/** Whether a service answers there. */
async function isServed(pipe: string): Promise<boolean> {
  const socket = connect(pipe)
  try {
    await once(socket, 'connect')
    return true
  } catch {
    return false
  } finally {
    socket.destroy()
  }
}

export async function serve(): Promise<void> {
  try {
    setPriority(constants.priority.PRIORITY_BELOW_NORMAL)
  } catch {
    // It draws all the same.
  }
  const pipe = pipeName()
  const turns = new Turns(() => {
    // Closing also removes the socket.
    server.close()
    process.exit(0)
  })
  const server = createServer(socket => listen(socket, turns))
  let failure: Error | undefined
  server.on('error', error => {
    failure = error
  })
  while (!(await takePlace(server, pipe, isServed))) {
    if (await isServed(pipe)) process.exit(0)
    await wait(20)
  }
  if (server.listening) return
  log('could not start the helper for', failure)
  process.exit(0)
}

function listen(socket: Socket, turns: Turns): void {
  const reader = new RequestReader()
  socket.on('error', () => socket.destroy())
  socket.on('data', piece => {
    try {
      for (const request of reader.take(piece)) turns.take(request, socket)
    } catch {
      socket.destroy()
    }
  })
}

/** Answers the requests of all connections one after another, and calls `idle` when none has come for long. */
class Turns {
  #last = Promise.resolve()
  #waiting = 0
  #timer: NodeJS.Timeout
  readonly #engine = new Engine()

  constructor(readonly idle: () => void) {
    this.#timer = setTimeout(idle, IDLE_MS)
  }

  take(request: PictureRequest, socket: Socket): void {
    clearTimeout(this.#timer)
    this.#waiting++
    this.#last = this.#last.then(async () => {
      // Nobody waits for the pictures of those who have gone.
      if (socket.writable) {
        const reply = await this.#engine.draw(request)
        socket.write(replyHeader(reply))
        socket.write(reply.pixels)
        if (socket.writableLength > MOST_UNREAD_BYTES) socket.destroy()
      }
      if (!--this.#waiting) this.#timer = setTimeout(this.idle, IDLE_MS)
    })
  }
}

/** Draws in a thread that is ended when a file keeps it for too long. */
class Engine {
  /** Started ahead of the first request. */
  #thread: Worker | undefined = this.#start()

  #start(): Worker {
    const thread = new Worker(new URL('./picture-worker.js', import.meta.url))
    // `draw` hears of failures.
    thread.on('error', () => {})
    thread.on('exit', () => {
      if (this.#thread === thread) this.#thread = undefined
    })
    return thread
  }

  async draw(request: PictureRequest): Promise<PictureReply> {
    const thread = (this.#thread ??= this.#start())
    const over = new AbortController()
    // This thread only waits. By the clock, a busy computer would cost good files their pictures.
    const before = process.cpuUsage()
    const watch = setInterval(() => {
      const { user, system } = process.cpuUsage(before)
      if (user + system > LIMIT_MS * 1000) over.abort()
    }, 500)
    try {
      thread.postMessage(request)
      const [reply] = await once(thread, 'message', { signal: over.signal })
      return reply
    } catch (failure) {
      log('could not draw a page for', over.signal.aborted ? 'it took too long' : failure)
      this.#thread = undefined
      void thread.terminate()
      return withoutPicture(STATUS.failed)
    } finally {
      clearInterval(watch)
    }
  }
}
