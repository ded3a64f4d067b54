// A page as its four process inks. CMYK and grey count as they are written in the file, other colours
// as the profile would print them. Overprinting isn't simulated.
import { readableFile } from '../file/document-edit'
import { dictionary, type EditedFile } from '../file/edited-file'
import { INHERITED } from '../file/page-tree'
import { decimal, type PdfDict, Ref } from '../file/pdf-syntax'
import type { EngineHost } from '../host'
import { copied, paint, RGBA } from '../reading/rendering'
import type { PagePixels } from '../types'
import type { Target } from './color-spaces'
import { type ColorOptions, colorConv } from './converter'
import { Recoloring } from './recoloring'
import { plateTargets } from './targets'

/** A byte for each pixel and ink: 255 is full coverage. */
export interface InkPlates {
  w: number
  h: number
  c: Uint8Array
  m: Uint8Array
  y: Uint8Array
  k: Uint8Array
}

/** PDFium's render flag. */
const ANNOTATIONS = 1

/** `scale` is in pixels per point. Without options RGB becomes ink by the plain formula. */
export async function inkPlates(
  host: EngineHost,
  id: string,
  page: number,
  scale: number,
  options: ColorOptions | null
): Promise<InkPlates> {
  const conv = options && colorConv(options)
  const { w: pageW, h: pageH } = host.geo(id, page)
  const maxSidePx = Math.ceil(Math.max(pageW, pageH) * scale)
  const pageRef = new Ref(host.page(id, page).objectNumber!)
  // Each rendering recolours a file of its own, and nothing is ever put back.
  const render = async (file: EditedFile, inks: number[]) => {
    const targets = plateTargets(conv, inks, maxSidePx)
    const bare = barePage(file, file.dict(pageRef), targets.main)
    const ref = file.add(bare)
    await new Recoloring(host, file, targets).run([ref], ref)
    return renderPage(host, file, file.dict(ref), { x: 0, y: 0, w: pageW, h: pageH }, scale)
  }
  const files = [readableFile(host, id), readableFile(host, id)]
  const colors = await render(files[0], [0, 1, 2])
  const black = await render(files[1], [3, 3, 3])
  const [c, m, y] = [0, 1, 2].map(channel => plateOf(colors, channel))
  return { w: colors.w, h: colors.h, c, m, y, k: plateOf(black, 0) }
}

function plateOf({ w, h, data }: PagePixels, channel: number): Uint8Array {
  const plate = new Uint8Array(w * h)
  for (let i = 0; i < plate.length; i++) plate[i] = 255 - data[i * 4 + channel]
  return plate
}

const picked = (dict: PdfDict, keys: string[]): PdfDict =>
  new Map([...dict].filter(([key]) => keys.includes(key)))

const SHOWN_BY = ['Subtype', 'Rect', 'F', 'OC', 'AP', 'AS']
/** What PDFium draws an annotation from that has no appearance stream. */
const DRAWN_FROM = ['QuadPoints', 'InkList', 'Border', 'BS', 'CA']
const DRAWN = /^\/(Highlight|Underline|StrikeOut|Squiggly|Ink|Square|Circle)$/
const FAMILIES = [undefined, 'gray', undefined, 'rgb', 'cmyk'] as const

/** The page with what shows on it, and without the entries that lead to the rest of the document. */
function barePage(file: EditedFile, page: PdfDict, target: Target): PdfDict {
  const bare = picked(page, ['Contents', 'Group', 'UserUnit'])
  for (const key of INHERITED) {
    const value = file.inherited(page, key)
    if (value) bare.set(key, value)
  }
  const annots = file.list(page.get('Annots')).flatMap(item => {
    const annot = file.dict(item)
    if (annot.has('AP')) return [picked(annot, SHOWN_BY)]
    if (!DRAWN.test(String(annot.get('Subtype')))) return []
    const drawn = picked(annot, [...SHOWN_BY, ...DRAWN_FROM])
    for (const key of ['C', 'IC']) {
      const color = key === 'C' && !annot.has(key) ? [0] : file.numbers(annot.get(key))
      const family = FAMILIES[color.length]
      const maps = family && target.mapsFor({ family, profile: () => null })
      drawn.set(key, maps ? maps.solid(color).map(decimal) : [])
    }
    return [drawn]
  })
  return bare.set('Annots', annots)
}

function renderPage(
  host: EngineHost,
  file: EditedFile,
  page: PdfDict,
  area: { x: number; y: number; w: number; h: number },
  scale: number
): PagePixels {
  const { m } = host
  const layers = file.catalog.get('OCProperties')
  const root = layers ? dictionary({ OCProperties: layers }) : undefined
  return file.asPdf(
    () => ({ page, root }),
    docPtr => {
      const pagePtr = m.FPDF_LoadPage(docPtr, 0)
      const draw = (bitmap: number) => {
        const [w, h] = [m.FPDFBitmap_GetWidth(bitmap), m.FPDFBitmap_GetHeight(bitmap)]
        m.FPDF_RenderPageBitmap(bitmap, pagePtr, 0, 0, w, h, 0, RGBA | ANNOTATIONS)
      }
      try {
        return paint(host, { area, scale }, draw, copied)
      } finally {
        m.FPDF_ClosePage(pagePtr)
      }
    }
  )
}
