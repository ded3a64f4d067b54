// Answers the program's own addresses with their files.
import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { extname } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { addressedFile } from '../addresses'
import { ORIGIN } from './origin'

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

// A page of the program runs only the program's own scripts, whatever a document brings along: those
// that are put into the temporary folder don't count.
const PROGRAM = [
  "default-src 'self' data: blob:",
  `script-src ${ORIGIN}/bundle/ blob: 'wasm-unsafe-eval'`,
  "style-src 'self' 'unsafe-inline' blob:",
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'self'"
].join('; ')
/** Whatever is opened from the user's folders runs as a stranger. */
const STRANGER = 'sandbox'

export function sendPage(response: ServerResponse, page: string): void {
  response.setHeader('content-security-policy', PROGRAM)
  response.setHeader('content-type', TYPES['.html']).end(page)
}

export async function sendFile(
  place: string,
  path: string,
  request: IncomingMessage,
  response: ServerResponse
): Promise<void> {
  const file = addressedFile(place, path)
  if (!file) {
    response.writeHead(404, { 'content-type': TYPES['.txt'] }).end('Not found')
    return
  }
  const { size, mtimeMs } = await stat(file)
  const etag = `"${size.toString(36)}-${Math.round(mtimeMs).toString(36)}"`
  const isProgram = place === 'bundle'
  response.setHeader(
    'content-type',
    TYPES[extname(file).toLowerCase()] ?? 'application/octet-stream'
  )
  response.setHeader('content-security-policy', isProgram ? PROGRAM : STRANGER)
  response.setHeader('x-content-type-options', 'nosniff')
  response.setHeader('accept-ranges', 'bytes')
  response.setHeader('etag', etag)
  // The browser has a cache for each build of the program. Of other files it asks whether they are new.
  response.setHeader('cache-control', isProgram ? 'max-age=31536000, immutable' : 'no-cache')
  if (request.headers['if-none-match'] === etag) {
    response.writeHead(304).end()
    return
  }

  const range = readRange(request.headers.range, size)
  const { start, end } = range ?? { start: 0, end: size - 1 }
  if (range && start > end) {
    response.writeHead(416, { 'content-range': `bytes */${size}` }).end()
    return
  }
  if (range) response.setHeader('content-range', `bytes ${start}-${end}/${size}`)
  response.writeHead(range ? 206 : 200, { 'content-length': end - start + 1 })
  if (request.method === 'HEAD' || !size) response.end()
  else await pipeline(createReadStream(file, { start, end, highWaterMark: 1 << 18 }), response)
}

/** The part of a file that a header asks for: players of sound and video jump around. */
function readRange(header: string | undefined, size: number) {
  const [, from, to] = /^bytes=(\d*)-(\d*)$/.exec(header ?? '') ?? []
  if (!from && !to) return null
  if (!from) return { start: Math.max(size - Number(to), 0), end: size - 1 }
  return { start: Number(from), end: to ? Math.min(Number(to), size - 1) : size - 1 }
}
