// Renders a page in colours that are made up for the purpose, such as those that stand for inks.
import { dictionary, type EditedFile } from '../file/edited-file'
import { mapValue, type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'
import { boxEntry } from '../pages/page-boxes'
import type { PdfEngine } from '../pdf-engine'
import { mediaBoxOf } from '../preflight/boxes'
import { ANNOTATIONS, type Canvas, paintOnPaper, RGBA } from '../reading/rendering'
import type { PagePixels } from '../types'
import { Recoloring, type Targets } from './recoloring'

/**
 * Renders the page once for each of `recolorings`; the file is recoloured for that alone. All lie in one
 * PDF, so PDFium reads only once what they share, such as fonts. `flags` are further ones of PDFium's.
 */
export async function renderRecolored(
  engine: PdfEngine,
  file: EditedFile,
  page: PdfDict,
  recolorings: Targets[],
  canvas: Canvas,
  flags = 0
): Promise<PagePixels[]> {
  const before = new Map(file.changed)
  const restore = () => {
    file.changed.clear()
    for (const [num, object] of before) file.changed.set(num, object)
  }
  try {
    const copies: EditedFile['changed'] = new Map()
    const pages: PdfDict[] = []
    for (const targets of recolorings) {
      const ref = file.add(page)
      await new Recoloring(engine, file, targets).run([ref], ref)
      pages.push(copyChanged(file, file.dict(ref), before, copies))
      restore()
    }
    for (const [num, object] of copies) file.changed.set(num, object)
    return renderPages(engine, file, pages, canvas, flags)
  } finally {
    restore()
  }
}

/**
 * Gives numbers of their own to the changed objects that a page leads to, and to those in between. Answers
 * the page with these, and adds them to `copies`.
 */
function copyChanged(
  file: EditedFile,
  page: PdfDict,
  before: EditedFile['changed'],
  copies: EditedFile['changed']
): PdfDict {
  const users = new Map<number, number[]>()
  const follow = (value: PdfValue, user?: number): void => {
    if (value instanceof Ref) {
      const known = users.get(value.num)
      users.set(value.num, known ?? [])
      if (user !== undefined) users.get(value.num)!.push(user)
      const object = known ? null : file.object(value.num)
      if (object) follow(object.value, value.num)
    } else if (value instanceof Map) {
      for (const [key, item] of value) if (key !== 'Parent') follow(item, user)
    } else if (Array.isArray(value)) for (const item of value) follow(item, user)
  }
  follow(page)
  const refs = new Map<number, Ref>()
  const copy = (num: number) => {
    if (refs.has(num)) return
    refs.set(num, file.add('null'))
    users.get(num)!.forEach(copy)
  }
  const changed = [...users.keys()].filter(num => file.changed.get(num) !== before.get(num))
  changed.forEach(copy)
  const renumber = (part: string | Ref) => (part instanceof Ref && refs.get(part.num)) || part
  for (const [num, ref] of refs) {
    const { value, data } = file.object(num)!
    copies.set(ref.num, { value: mapValue(value, renumber), data })
  }
  return mapValue(page, renumber) as PdfDict
}

/**
 * A page's content alone, with the bleed around its crop box, as it lies in the page's own space: /Rotate
 * would turn whatever takes its place once more.
 */
export function contentOf(file: EditedFile, page: PdfDict): PdfDict {
  return new Map([...page].filter(([key]) => key === 'Contents' || key === 'Group'))
    .set('MediaBox', boxEntry(mediaBoxOf(file, page)))
    .set('Resources', file.inherited(page, 'Resources') ?? new Map())
}

export function renderPage(
  engine: PdfEngine,
  file: EditedFile,
  page: PdfDict,
  canvas: Canvas,
  flags = 0
): PagePixels {
  return renderPages(engine, file, [page], canvas, flags)[0]
}

/** The layers show as the document has them. */
function renderPages(
  engine: PdfEngine,
  file: EditedFile,
  pages: PdfDict[],
  canvas: Canvas,
  flags: number
): PagePixels[] {
  const { m } = engine
  const layers = file.catalog.get('OCProperties')
  const root = layers ? dictionary({ OCProperties: layers }) : undefined
  return file.asPdf(
    () => ({ pages, root }),
    docPtr =>
      pages.map((_, index) => {
        const pagePtr = m.FPDF_LoadPage(docPtr, index)
        if (!pagePtr) throw new Error('A page is damaged and cannot be drawn.')
        const draw = (bitmap: number) => {
          const [w, h] = [m.FPDFBitmap_GetWidth(bitmap), m.FPDFBitmap_GetHeight(bitmap)]
          m.FPDF_RenderPageBitmap(bitmap, pagePtr, 0, 0, w, h, 0, RGBA | ANNOTATIONS | flags)
        }
        try {
          return paintOnPaper(engine, canvas, draw)
        } finally {
          m.FPDF_ClosePage(pagePtr)
        }
      })
  )
}
