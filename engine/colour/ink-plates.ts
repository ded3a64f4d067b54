// A page as its four process inks. CMYK and grey count as they are written in the file, other colours
// as the profile would print them. Overprinting isn't simulated.
import { hiddenByLayers } from '../document/layer-visibility'
import { needsAppearances } from '../fields/undrawn-fields'
import { readableFile } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { INHERITED } from '../file/page-tree'
import { type PdfDict, Ref } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { openWithAppearances } from '../pages/missing-appearances'
import type { PagePixels } from '../types'
import { needsRgb } from './blending'
import { toByte } from './color-spaces'
import { type ColorConv, type ColorOptions, colorConv } from './converter'
import { renderPage, renderRecolored } from './recolored-page'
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

/** `scale` is in pixels per point. Without options RGB becomes ink by the plain formula. */
export async function inkPlates(
  doc: OpenDocument,
  page: number,
  scale: number,
  options: ColorOptions | null
): Promise<InkPlates> {
  const { engine } = doc
  const conv = options && colorConv(options)
  const { w: pageW, h: pageH } = doc.geo(page)
  const maxSidePx = Math.ceil(Math.max(pageW, pageH) * scale)
  const { file, dict } = withAppearances(doc, page)
  const bare = barePage(file, dict)
  const canvas = { area: { x: 0, y: 0, w: pageW, h: pageH }, scale }
  if (conv && (await needsRgb(engine, file, dict, conv)))
    return asInks(renderPage(engine, file, bare, canvas), conv)
  const images = { maxSidePx, samples: new Map(), inks: new Map() }
  const plates = [plateTargets(conv, [0, 1, 2], images), plateTargets(conv, [3, 3, 3], images)]
  const [colors, black] = await renderRecolored(engine, file, bare, plates, canvas)
  const [c, m, y] = [0, 1, 2].map(channel => plateOf(colors, channel))
  return { w: colors.w, h: colors.h, c, m, y, k: plateOf(black, 0) }
}

/** A page that blends in RGB prints as its finished colours do, black text among them. */
function asInks({ w, h, data }: PagePixels, conv: ColorConv): InkPlates {
  const [c, m, y, k] = [0, 1, 2, 3].map(() => new Uint8Array(w * h))
  const known = new Map<number, number[]>()
  for (let i = 0, at = 0; i < w * h; i++, at += 4) {
    const key = (data[at] << 16) | (data[at + 1] << 8) | data[at + 2]
    let inks = known.get(key)
    if (!inks) {
      inks = conv.rgbToCmykPx([data[at], data[at + 1], data[at + 2]].map(byte => byte / 255))
      inks = inks.map(toByte)
      known.set(key, inks)
    }
    c[i] = inks[0]
    m[i] = inks[1]
    y[i] = inks[2]
    k[i] = inks[3]
  }
  return { w, h, c, m, y, k }
}

function plateOf({ w, h, data }: PagePixels, channel: number): Uint8Array {
  const plate = new Uint8Array(w * h)
  for (let i = 0; i < plate.length; i++) plate[i] = 255 - data[i * 4 + channel]
  return plate
}

const picked = (dict: PdfDict, keys: string[]): PdfDict =>
  new Map([...dict].filter(([key]) => keys.includes(key)))

/** PDFium would draw the missing appearances while it renders, in colours that mean no ink. */
function withAppearances(doc: OpenDocument, page: number) {
  const file = readableFile(doc)
  const dict = file.dict(new Ref(doc.page(page).objectNumber))
  const lacksOne = annotsOf(file, dict).some(
    annot => !annot.has('AP') && !/^\/(Link|Popup)$/.test(String(annot.get('Subtype')))
  )
  if (!lacksOne && !needsAppearances(file)) return { file, dict }
  const source = openWithAppearances(doc)
  return { file: source.file, dict: source.file.dict(source.pages[page]) }
}

const annotsOf = (file: EditedFile, page: PdfDict) =>
  file.list(page.get('Annots')).map(annot => file.dict(annot))

/** The page with what shows on it, and without the entries that lead to the rest of the document. */
function barePage(file: EditedFile, page: PdfDict): PdfDict {
  const bare = picked(page, ['Contents', 'Group'])
  for (const key of INHERITED) {
    const value = file.inherited(page, key)
    if (value) bare.set(key, value)
  }
  const isHidden = hiddenByLayers(file)
  const annots = annotsOf(file, page)
    .filter(annot => annot.has('AP') && !isHidden(annot.get('OC')))
    // As stamps, because PDFium leaves widgets to a form-fill environment.
    .map(annot => picked(annot, ['Rect', 'F', 'AP', 'AS']).set('Subtype', '/Stamp'))
  return bare.set('Annots', annots)
}
