// Renders a page in colours that are made up for the purpose, such as those that stand for inks.
import { dictionary, type EditedFile } from '../file/edited-file'
import type { PdfDict } from '../file/pdf-syntax'
import type { EngineHost } from '../host'
import { boxEntry } from '../pages/page-boxes'
import { mediaBoxOf } from '../preflight/boxes'
import { ANNOTATIONS, type Canvas, paintOnPaper, RGBA } from '../reading/rendering'
import type { PagePixels } from '../types'
import { Recoloring, type Targets } from './recoloring'

/** The file is recoloured for this rendering alone. `flags` are further ones of PDFium's. */
export async function renderRecolored(
  host: EngineHost,
  file: EditedFile,
  page: PdfDict,
  targets: Targets,
  canvas: Canvas,
  flags = 0
): Promise<PagePixels> {
  const before = new Map(file.changed)
  try {
    const ref = file.add(page)
    await new Recoloring(host, file, targets).run([ref], ref)
    return renderPage(host, file, file.dict(ref), canvas, flags)
  } finally {
    file.changed.clear()
    for (const [num, object] of before) file.changed.set(num, object)
  }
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

/** The layers show as the document has them. */
export function renderPage(
  host: EngineHost,
  file: EditedFile,
  page: PdfDict,
  canvas: Canvas,
  flags = 0
): PagePixels {
  const { m } = host
  const layers = file.catalog.get('OCProperties')
  const root = layers ? dictionary({ OCProperties: layers }) : undefined
  return file.asPdf(
    () => ({ page, root }),
    docPtr => {
      const pagePtr = m.FPDF_LoadPage(docPtr, 0)
      if (!pagePtr) throw new Error('A page is damaged and cannot be drawn.')
      const draw = (bitmap: number) => {
        const [w, h] = [m.FPDFBitmap_GetWidth(bitmap), m.FPDFBitmap_GetHeight(bitmap)]
        m.FPDF_RenderPageBitmap(bitmap, pagePtr, 0, 0, w, h, 0, RGBA | ANNOTATIONS | flags)
      }
      try {
        return paintOnPaper(host, canvas, draw)
      } finally {
        m.FPDF_ClosePage(pagePtr)
      }
    }
  )
}
