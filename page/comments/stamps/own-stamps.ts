// Stamps that the user makes from a picture, a PDF page or the clipboard. The settings keep them.
import { app } from '../../core/app'
import { withEngine } from '../../core/document/engine-client'
import { PICTURE_EXTENSIONS } from '../../core/files/filters'
import { dataUrl, dataUrlBytes, readPicture } from '../../core/files/pictures'
import type { OwnStamp } from '../../core/settings'
import { basename, fileBytes, PX, stripExt, uid } from '../../core/util'
import { velm } from '../../core/velm'
import { openPages } from '../../pages/organize/source-file'
import type { PendingStamp } from './placing'

const LONGEST_PX = 800
const WIDEST = 200
const PDF_SCALE = 3

export function pendingOwn({ id, name, data, w, h }: OwnStamp): PendingStamp {
  return { name: id, data: dataUrlBytes(data), w, h, label: name }
}

export async function stampFromFile(): Promise<void> {
  const [path] = await velm.openDialog({
    title: 'A picture or PDF for your stamp',
    filters: [{ name: 'Pictures and PDFs', extensions: [...PICTURE_EXTENSIONS, 'pdf'] }]
  })
  if (!path) return
  const name = basename(path)
  const bytes = await fileBytes(path)
  await makeStamp(/\.pdf$/i.test(name) ? await firstPage(bytes, name) : bytes, stripExt(name))
}

export async function stampFromClipboard(): Promise<void> {
  const { image } = await velm.readClipboard()
  if (image) return makeStamp(image, 'Pasted stamp')
  app.toast(
    'The clipboard has no picture. Copy a picture first (for example with Snapshot or from another program).',
    'error'
  )
}

export function deleteStamp(id: string): Promise<void> {
  return app.saveSettings({ stamps: app.settings.stamps.filter(stamp => stamp.id !== id) })
}

/** As a PNG, clear where the page is empty. */
function firstPage(pdf: Uint8Array, name: string): Promise<Uint8Array> {
  return withEngine(async engine => {
    const { bytes, password } = await openPages(engine, pdf, name)
    const info = await engine.call('open', 'stamp', bytes, password)
    const { w, h } = info.pages[0]!
    // A poster at the full scale would be a huge picture, only to be scaled down.
    const scale = Math.min(PDF_SCALE, (2 * LONGEST_PX) / Math.max(w, h))
    const options = { scale, annots: true, transparent: true }
    return (await engine.call('encodePage', 'stamp', 0, options)).data
  })
}

async function makeStamp(bytes: Uint8Array, suggested: string): Promise<void> {
  const { data, mime, widthPx, heightPx } = await readPicture(bytes, {
    longestPx: LONGEST_PX,
    png: true
  })
  const name = await app.prompt('Custom stamp', 'Name for this stamp:', suggested)
  if (name === null) return
  const w = Math.min(WIDEST, widthPx / PX)
  const stamp = { id: uid(), name, data: dataUrl(data, mime), w, h: (w * heightPx) / widthPx }
  await app.saveSettings({ stamps: [...app.settings.stamps, stamp] })
}
