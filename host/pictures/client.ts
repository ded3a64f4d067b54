// Asks the picture service for pages, and starts it when nobody answers.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { connect, type Socket } from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import {
  type PictureReply,
  type PictureRequest,
  pipeName,
  REPLY_BYTES,
  readReplyHeader,
  requestHeader
} from './protocol'

const LONGEST_START_MS = 15_000

/** A connection to the service. */
export async function reachService(): Promise<Socket> {
  const running = await tryConnect()
  if (running) return running
  const main = fileURLToPath(new URL('./main.js', import.meta.url))
  spawn(process.execPath, [main, '--thumb-server'], { detached: true, stdio: 'ignore' }).unref()
  for (const end = Date.now() + LONGEST_START_MS; Date.now() < end; await wait(20)) {
    const socket = await tryConnect()
    if (socket) return socket
  }
  throw new Error('The picture service did not start.')
}

async function tryConnect(): Promise<Socket | null> {
  const pipe = pipeName()
  const socket = connect(pipe)
  try {
    await once(socket, 'connect')
  } catch {
    return null
  }
  return socket
}

export function ask(socket: Socket, request: PictureRequest): Promise<PictureReply> {
  socket.write(requestHeader(request))
  if (request.file) socket.write(request.file)
  return new Promise((resolve, reject) => {
    const pieces: Buffer[] = []
    let size = 0
    let needed = REPLY_BYTES
    const hear = (piece: Buffer) => {
      pieces.push(piece)
      size += piece.length
      if (size < needed) return
      const all = Buffer.concat(pieces)
      const header = readReplyHeader(all)
      needed = REPLY_BYTES + 4 * header.w * header.h
      if (size < needed) return
      socket.off('data', hear).off('close', fail)
      resolve({ ...header, pixels: all.subarray(REPLY_BYTES) })
    }
    const fail = () => reject(new Error('The picture service has ended.'))
    socket.on('data', hear)
    socket.on('close', fail)
  })
}
