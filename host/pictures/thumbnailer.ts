// The program that a Linux file manager starts for the picture of a PDF: thumbnailer.js FILE PICTURE SIZE
import { createHash } from 'node:crypto'
import { readFileSync, statSync, writeFileSync } from 'node:fs'
import { resolve } from 'node:path'
import { deflateSync } from 'node:zlib'
import { writePng } from '../../common/png'
import { ask, reachService } from './client'
import { type PictureReply, STATUS, VERSION } from './protocol'

const [, , file = '', picture = '', size] = process.argv

/** A changed file is another one. */
function keyOf(path: string): bigint {
  const { size, mtimeMs } = statSync(path)
  const facts = `${resolve(path)}\n${size}\n${mtimeMs}`
  return createHash('sha256').update(facts).digest().readBigUInt64LE()
}

function toPng({ w, h, pixels }: PictureReply): Uint8Array {
  // Each row begins with its filter type: none.
  const rows = new Uint8Array(h * (1 + 3 * w))
  let to = 0
  for (let at = 0; at < pixels.length; at += 4) {
    if (at % (4 * w) === 0) to++
    for (const channel of [2, 1, 0]) rows[to++] = pixels[at + channel]!
  }
  return writePng({ w, h, components: 3, data: [deflateSync(rows)] })
}

try {
  const side = Number(size) || 256
  const request = { version: VERSION, maxW: side, maxH: side, page: 0, key: keyOf(file) }
  const service = await reachService()
  let reply = await ask(service, { ...request, file: null })
  if (reply.status === STATUS.unknownFile)
    reply = await ask(service, { ...request, file: readFileSync(file) })
  service.destroy()
  if (reply.status !== STATUS.picture) throw new Error('There is no picture of this file.')
  writeFileSync(picture, toPng(reply))
} catch (error) {
  console.error((error as Error).message)
  process.exitCode = 1
}
