// The server on the loopback address that the program's pages talk to, and nobody else: it can read
// and write the user's files. It serves the program's own addresses and carries the bridge.
import { randomBytes, timingSafeEqual } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo, Socket } from 'node:net'
import { extname } from 'node:path'
import { pipeline } from 'node:stream/promises'
import type { WebSocket } from 'ws'
import { addressedFile } from '../addresses'
import { Body, FileBytes, putBackBytes, takeOutBytes } from './bytes'
import { NAME, ORIGIN } from './origin'
import { firstPage, INSTALL_PAGE, MANIFEST } from './pages'

/** Carries out a request of a window's page. */
export type Answer = (window: number, name: string, args: unknown[]) => Promise<unknown>

const TYPES: Record<string, string> = {
  '.css': 'text/css; charset=utf-8',
  '.gif': 'image/gif',
  '.htm': 'text/html; charset=utf-8',
  '.html': 'text/html; charset=utf-8',
  '.jpeg': 'image/jpeg',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.m4a': 'audio/mp4',
  '.mjs': 'text/javascript; charset=utf-8',
  '.mov': 'video/quicktime',
  '.mp3': 'audio/mpeg',
  '.mp4': 'video/mp4',
  '.ogg': 'audio/ogg',
  '.otf': 'font/otf',
  '.pdf': 'application/pdf',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.ttc': 'font/collection',
  '.ttf': 'font/ttf',
  '.txt': 'text/plain; charset=utf-8',
  '.wasm': 'application/wasm',
  '.wav': 'audio/wav',
  '.webm': 'video/webm',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2'
}

// A page of the program runs only the program's own scripts, whatever a document brings along.
// Anything that is opened from the user's folders runs as a stranger.
const PROGRAM_PAGE = [
  "default-src 'self' data: blob:",
  "script-src 'self' blob: 'wasm-unsafe-eval'",
  "style-src 'self' 'unsafe-inline' blob:",
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'self'"
].join('; ')
const STRANGER = 'sandbox'

export class PageServer {
  /** The key of this run. The browser gets it as a cookie through its pipe. */
  readonly key = randomBytes(32).toString('hex')
  #answer: Answer
  #server: Server
  #sockets = new Map<number, WebSocket>()
  /** Messages for pages that haven't connected yet. */
  #unsent = new Map<number, string[]>()
  /** Byte arrays of answers, until the page fetches them. */
  #parked = new Map<string, { window: number; bytes: Uint8Array | FileBytes }>()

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
      this.#connect(request, socket as Socket, head).catch(() => socket.destroy())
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
    // The browser fetches these two without its cookies, to show the window's name and icon.
    const open = pathname === '/app.webmanifest' || /^\/bundle\/img\/icon[^/%]*$/.test(pathname)
    if (!this.#isOwnPage(request, false) && !(open && request.headers.host === NAME))
      // The first window may be faster than the key that is on its way to the browser: it asks again.
      return void response.writeHead(403, { refresh: '0' }).end()

    const [, place, ...steps] = pathname.split('/')
    const path = steps.join('/')
    if (place === 'request' && request.method === 'POST')
      return this.#request(Number(searchParams.get('window')), request, response)
    if (place === 'bytes') return this.#sendParked(path, response)
    if (pathname === '/app.webmanifest')
      return void response.setHeader('content-type', 'application/manifest+json').end(MANIFEST)
    if (pathname === '/install')
      return void response.setHeader('content-type', TYPES['.html']).end(INSTALL_PAGE)
    if (pathname === '/bundle/index.html') {
      response.setHeader('content-security-policy', PROGRAM_PAGE)
      return void response.setHeader('content-type', TYPES['.html']).end(await firstPage())
    }
    return sendFile(place, path, request, response)
  }

  async #connect(request: IncomingMessage, socket: Socket, head: Buffer): Promise<void> {
    if (!this.#isOwnPage(request, true)) return void socket.end('HTTP/1.1 403 Forbidden\r\n\r\n')
    const { WebSocketServer } = await import('ws')
    const sockets = new WebSocketServer({ noServer: true, perMessageDeflate: false })
    sockets.handleUpgrade(request, socket, head, page => {
      const window = Number(new URL(request.url ?? '/', ORIGIN).searchParams.get('window'))
      this.#sockets.set(window, page)
      page.on('close', () => {
        if (this.#sockets.get(window) !== page) return
        this.#sockets.delete(window)
        this.#clearParked(window)
      })
      page.on('message', async data => {
        const { id, name, args } = JSON.parse(String(data))
        const reply = await this.#carryOut(window, name, args)
        if (page.readyState === page.OPEN) page.send(`{"id":${id},${reply.slice(1)}`)
      })
      for (const text of this.#unsent.get(window) ?? []) page.send(text)
      this.#unsent.delete(window)
    })
  }

  /** A request that brings bytes: the length of its JSON, the JSON, the bytes of each array. */
  async #request(window: number, request: IncomingMessage, response: ServerResponse) {
    const body = new Body(request)
    const header = await body.take((await body.take(4)).readUInt32LE())
    const { name, args, sizes } = JSON.parse(String(header)) as {
      name: string
      args: unknown[]
      sizes: number[]
    }
    const bytes: unknown[] = []
    // A file to write goes to the disk as it arrives.
    for (const size of sizes)
      bytes.push(
        name === 'writeFile' || name === 'tempFile' ? body.stream(size) : await body.take(size)
      )
    const whole = putBackBytes(JSON.stringify(args), bytes) as unknown[]
    const reply = await this.#carryOut(window, name, whole)
    // The browser listens for the answer only when it has sent everything.
    await body.skipRest()
    response.setHeader('content-type', TYPES['.json']).end(reply)
  }

  /** The answer to a request as JSON: its result, or the message of its failure. */
  async #carryOut(window: number, name: string, args: unknown[]): Promise<string> {
    try {
      // JSON has no "undefined": a missing argument arrives as null.
      const result = await this.#answer(
        window,
        name,
        args.map(arg => arg ?? undefined)
      )
      const { json, bytes } = takeOutBytes({ result: result ?? null })
      if (!bytes.length) return json
      const parked = bytes.map(part => {
        const place = randomBytes(8).toString('hex')
        this.#parked.set(place, { window, bytes: part })
        return place
      })
      return `{"parked":${JSON.stringify(parked)},${json.slice(1)}`
    } catch (error) {
      return JSON.stringify({ error: error instanceof Error ? error.message : String(error) })
    }
  }

  #clearParked(window: number): void {
    for (const [place, parked] of this.#parked) {
      if (parked.window !== window) continue
      this.#parked.delete(place)
      if (parked.bytes instanceof FileBytes) void parked.bytes.file.close()
    }
  }

  async #sendParked(place: string, response: ServerResponse): Promise<void> {
    const bytes = this.#parked.get(place)?.bytes
    this.#parked.delete(place)
    if (!bytes) return notFound(response)
    response.setHeader('cache-control', 'no-store')
    if (bytes instanceof Uint8Array) return void response.end(bytes)
    response.setHeader('content-length', bytes.size)
    // The file may have grown since it was measured.
    const end = Math.max(bytes.size - 1, 0)
    if (bytes.size)
      await pipeline(bytes.file.createReadStream({ end, highWaterMark: 1 << 20 }), response)
    else {
      await bytes.file.close()
      response.end()
    }
  }
}

function notFound(response: ServerResponse): void {
  response.writeHead(404, { 'content-type': TYPES['.txt'] }).end('Not found')
}

async function sendFile(
  place: string,
  path: string,
  request: IncomingMessage,
  response: ServerResponse
): Promise<void> {
  const file = addressedFile(place, path)
  if (!file) return notFound(response)
  const { size, mtimeMs } = await stat(file)
  const etag = `"${size.toString(36)}-${Math.round(mtimeMs).toString(36)}"`
  const headers: Record<string, string | number> = {
    'content-type': TYPES[extname(file).toLowerCase()] ?? 'application/octet-stream',
    'accept-ranges': 'bytes',
    etag,
    // A chunk's name changes with its content.
    'cache-control':
      place === 'bundle' && path.startsWith('chunks/')
        ? 'max-age=31536000, immutable'
        : place === 'bundle'
          ? 'no-cache'
          : 'no-store',
    'content-security-policy': place === 'bundle' ? PROGRAM_PAGE : STRANGER,
    'x-content-type-options': 'nosniff'
  }
  if (request.headers['if-none-match'] === etag) return void response.writeHead(304, headers).end()

  const range = /^bytes=(\d*)-(\d*)$/.exec(request.headers.range ?? '')
  let start = 0
  let end = size - 1
  if (range && (range[1] || range[2])) {
    if (range[1]) {
      start = Number(range[1])
      if (range[2]) end = Math.min(Number(range[2]), end)
    } else start = Math.max(size - Number(range[2]), 0)
    headers['content-range'] = `bytes ${start}-${end}/${size}`
    if (start > end) {
      headers['content-range'] = `bytes */${size}`
      return void response.writeHead(416, headers).end()
    }
  }
  headers['content-length'] = end - start + 1
  response.writeHead(headers['content-range'] ? 206 : 200, headers)
  if (request.method === 'HEAD' || end < start) return void response.end()
  await pipeline(createReadStream(file, { start, end, highWaterMark: 1 << 18 }), response)
}
