// The picture service's thread: holds a few files open in a PDF engine and draws their pages. A failure that
// it doesn't expect ends it, because the engine may be broken then; the service starts another.
import { readFileSync } from 'node:fs'
import { parentPort } from 'node:worker_threads'
import { OpenDocuments } from '../../engine/open-documents'
import { PdfEngine } from '../../engine/pdf-engine'
import { render } from '../../engine/reading/rendering'
import { setGlyphlessFont } from '../../engine/text/text-layer'
import { addressedFile } from '../addresses'
import { type PictureReply, type PictureRequest, STATUS, VERSION, withoutPicture } from './protocol'

const HELD_FILES = 3
/** A long file's others are read when one of them is asked for. */
const FIRST_PAGES = 100
const LARGEST_SIDE = 4096

function read(host: string, path: string): Uint8Array<ArrayBuffer> | null {
  const file = addressedFile(host, path)
  return file === null ? null : new Uint8Array(readFileSync(file))
}

const loadFont = (name: string) =>
  read(name.startsWith('cjk/') ? 'data' : 'bundle', `fonts/${name}`)

const wasm = new WebAssembly.Module(read('bundle', 'pdfium.wasm')!)
const docs = new OpenDocuments(await PdfEngine.create(wasm, loadFont))
const glyphless = loadFont('GlyphLess.ttf')
if (glyphless) setGlyphlessFont(glyphless)

/** The keys of the open files, the last used at the end. */
const held = new Set<string>()

/** The status of a file that can't be opened. */
function open(id: string, file: Uint8Array): number | null {
  held.delete(id)
  docs.close(id)
  try {
    docs.open(id, file, '', FIRST_PAGES)
    return null
  } catch (failure) {
    const { code } = failure as { code?: unknown }
    if (code === 'password') return STATUS.needsPassword
    if (code === 'format' || code === 'security') return STATUS.failed
    throw failure
  }
}

function draw({ version, key, file, page, ...most }: PictureRequest): PictureReply {
  const [maxW, maxH] = [most.maxW, most.maxH].map(side => Math.min(side, LARGEST_SIDE)) as number[]
  if (version !== VERSION || !maxW || !maxH) return withoutPicture(STATUS.failed)
  const id = String(key)
  if (!file && !held.has(id)) return withoutPicture(STATUS.unknownFile)
  const refused = file && open(id, file)
  if (refused) return withoutPicture(refused)
  held.delete(id)
  held.add(id)
  for (const oldest of [...held].slice(0, -HELD_FILES)) {
    held.delete(oldest)
    docs.close(oldest)
  }

  const doc = docs.get(id)
  const pageCount = doc.pages.length
  const shown = Math.min(page, pageCount - 1)
  const { w, h } = doc.geo(shown)
  if (!(w > 0 && h > 0)) return withoutPicture(STATUS.failed)
  const scale = Math.min(maxW / w, maxH! / h)
  const picture = render(doc, shown, { scale, annots: true })
  return { status: STATUS.picture, ...picture, pageCount, pixels: toBgra(picture.data) }
}

function toBgra(pixels: Uint8Array): Uint8Array {
  for (let at = 0; at < pixels.length; at += 4) {
    const red = pixels[at]!
    pixels[at] = pixels[at + 2]!
    pixels[at + 2] = red
    pixels[at + 3] = 255
  }
  return pixels
}

parentPort!.on('message', (request: PictureRequest) => {
  const { status, w, h, pageCount, pixels } = draw(request)
  const reply: PictureReply = { status, w, h, pageCount, pixels }
  parentPort!.postMessage(reply, [pixels.buffer as ArrayBuffer])
})
