// The server on the loopback address that the program's pages talk to, and nobody else: it can read
// and write the user's files. It serves the program's own addresses and carries the bridge.
import { randomBytes, timingSafeEqual } from 'node:crypto'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import { createRequire } from 'node:module'
import type { AddressInfo, Socket } from 'node:net'
import type { WebSocket, WebSocketServer } from 'ws'
import { putBackBytes } from '../../common/byte-slots'
import type { Failure } from '../contract'
import { BROKEN, collect, Transfers, takeOutBytes } from './bytes'
import { firstPage } from './first-page'
import { closePartsOf, sendParts } from './open-files'
import { NAME, ORIGIN } from './origin'
import { sendFile, sendPage } from './serve-file'

/** Carries out a request of a window's page. */
export type Answer = (window: number, name: string, args: unknown[]) => Promise<unknown>

interface Question {
  id: number
  name: string
  args: unknown[]
  /** The byte arrays that the page sends beside it. */
  bytes?: { name: string; size: number }[]
}

/** Requests that write bytes as they arrive; a large file is never held in memory. */
const STREAMED = new Set(['writeFile', 'writeNewFile', 'tempFile'])
const LONGEST_MESSAGE = 2 ** 29

// As an ES module, the package for WebSockets takes ten times as long to load.
const require = createRequire(import.meta.url)

export class PageServer {
  /** The key of this run. The browser gets it as a cookie through its pipe. */
  readonly key = randomBytes(32).toString('hex')
  #answer: Answer
  #server: Server
  #sockets = new Map<number, WebSocket>()
  /** Messages for pages that haven't connected yet. */
  #unsent = new Map<number, string[]>()
  #transfers = new Transfers()
  #connections?: WebSocketServer
  /** Settled when the browser has the key. Until then, windows wait for their page. */
  opened = Promise.resolve()

  constructor(answer: Answer) {
    this.#answer = answer
    this.#server = createServer((request, response) => {
      this.#serve(request, response).catch(() => {
        // The page went away, or stopped loading a film.
        response.destroy()
      })
    })
    // Saving a large file takes as long as it takes.
    this.#server.requestTimeout = 0
    this.#server.on('upgrade', (request, socket, head) => {
      this.#connect(request, socket as Socket, head)
    })
  }

  /** Starts listening; the answer is the port. */
  listen(): Promise<number> {
    return new Promise((resolve, reject) => {
      this.#server.once('error', reject)
      // The browser keeps the host alive, not the server.
      this.#server
        .unref()
        .listen(0, '127.0.0.1', () => resolve((this.#server.address() as AddressInfo).port))
    })
  }

  /** Loads what the first page needs. There is time while the browser starts. */
  prepare(): WebSocketServer {
    this.#connections ??= new (require('ws') as typeof import('ws')).WebSocketServer({
      noServer: true,
      perMessageDeflate: false,
      maxPayload: LONGEST_MESSAGE
    })
    return this.#connections
  }

  /** Tells a window's page something, at the latest when it connects. */
  send(window: number, message: string, value: unknown): void {
    const text = JSON.stringify({ message, value })
    const socket = this.#sockets.get(window)
    if (socket) socket.send(text)
    else this.#unsent.set(window, [...(this.#unsent.get(window) ?? []), text])
  }

  #isOwnPage({ headers, method }: IncomingMessage, needsOrigin: boolean): boolean {
    const { host, origin, cookie = '' } = headers
    const key = Buffer.from(/(?:^|; )key=([^;]*)/.exec(cookie)?.[1] ?? '')
    return (
      host === NAME &&
      (origin === ORIGIN || (origin === undefined && !needsOrigin && method === 'GET')) &&
      key.length === this.key.length &&
      timingSafeEqual(key, Buffer.from(this.key))
    )
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { pathname, searchParams } = new URL(request.url ?? '/', ORIGIN)
    // The browser may fetch the window's icon without its cookies, and the first window asks for its page
    // before the browser has the key. Neither of them tells anything.
    const isForAll =
      /^\/bundle\/(img\/icon[^/%]*|index\.html)$/.test(pathname) &&
      request.headers.host === NAME &&
      request.method === 'GET'
    if (!isForAll && !this.#isOwnPage(request, false)) return void response.writeHead(403).end()

    const [, place, ...steps] = pathname.split('/')
    const path = steps.join('/')
    if (place === 'bytes' && request.method === 'POST') {
      const window = Number(searchParams.get('window'))
      if (searchParams.has('broken'))
        this.#transfers.stream(window, path).destroy(new Error(BROKEN))
      await this.#transfers.receive(window, path, searchParams.has('last'), request, response)
    } else if (place === 'bytes') await this.#transfers.send(path, response)
    else if (place === 'parts') await sendParts(path, searchParams, response)
    else if (pathname === '/bundle/index.html') {
      await this.opened
      sendPage(response, await firstPage())
    } else await sendFile(place, path, request, response)
  }

  #connect(request: IncomingMessage, socket: Socket, head: Buffer): void {
    // From the upgrade on, the HTTP server no longer listens for this socket's errors.
    socket.on('error', () => socket.destroy())
    if (!this.#isOwnPage(request, true)) return void socket.end('HTTP/1.1 403 Forbidden\r\n\r\n')
    this.prepare().handleUpgrade(request, socket, head, page => {
      const window = Number(new URL(request.url ?? '/', ORIGIN).searchParams.get('window'))
      this.#sockets.set(window, page)
      page.on('error', () => page.terminate())
      page.on('close', () => {
        if (this.#sockets.get(window) !== page) return
        this.#sockets.delete(window)
        this.#transfers.clear(window)
        closePartsOf(window)
      })
      page.on('message', async data => {
        const question = JSON.parse(String(data))
        const reply = await this.#carryOut(window, question)
        if (page.readyState === page.OPEN) page.send(`{"id":${question.id},${reply.slice(1)}`)
      })
      for (const text of this.#unsent.get(window) ?? []) page.send(text)
      this.#unsent.delete(window)
    })
  }

  /** The answer to a request as JSON: its result, or its failure. */
  async #carryOut(window: number, { name, args, bytes = [] }: Question): Promise<string> {
    const sent = bytes.map(part => this.#transfers.stream(window, part.name))
    try {
      const arrays = STREAMED.has(name)
        ? sent
        : await Promise.all(sent.map((stream, i) => collect(stream, bytes[i].size)))
      // JSON has no "undefined": a missing argument arrives as null.
      const whole = args.map(arg => (arg === null ? undefined : putBackBytes(arg, arrays)))
      const result = await this.#answer(window, name, whole)
      const { json, bytes: found } = takeOutBytes({ result: result ?? null })
      if (!found.length) return json
      const kept = found.map(part => this.#transfers.keep(window, part))
      return `{"kept":${JSON.stringify(kept)},${json.slice(1)}`
    } catch (error) {
      return JSON.stringify(failureOf(error))
    } finally {
      for (const stream of sent) stream.destroy()
    }
  }
}

function failureOf(error: unknown): Failure {
  if (!(error instanceof Error)) return { error: String(error) }
  const code = 'code' in error && typeof error.code === 'string' ? error.code : undefined
  return { error: error.message, code }
}
