// Pages that PDF/X-1a and PDF/X-3 can't describe become one CMYK image each.
import { PDFX_NAMES, type PdfxStandard } from '../../common/print-standards'
import type { ColorConv } from '../colour/converter'
import { cmykImage } from '../colour/images'
import { dictionary, type EditedFile } from '../file/edited-file'
import type { PdfDict } from '../file/pdf-syntax'
import type { EngineHost } from '../host'
import { boxEntry } from '../pages/page-boxes'
import { removeTags } from '../pages/page-tags'
import { PRINTING, paintOnPaper, RGBA } from '../reading/rendering'
import type { PagePixels } from '../types'
import { cropBoxOf } from './boxes'
import { type Copy, noteCount, type Pace, stage } from './copy'
import { scanPages } from './page-scan'

const PIXELS_PER_POINT = 300 / 72
const MAX_PIXELS = 60_000_000

export async function rasterizePages(
  host: EngineHost,
  copy: Copy,
  std: PdfxStandard,
  conv: ColorConv,
  pace: Pace
): Promise<void> {
  const { file, pages } = copy
  const scans = await scanPages(file, pages, done => pace(0, done))
  // A press that knows nothing of optional content would print the hidden layers too.
  const chosen = pages.filter((_, i) => scans[i].effects || scans[i].layers)
  removeTags(file, chosen)
  for (const [i, ref] of chosen.entries()) {
    const page = file.dict(ref)
    const image = await cmykImage(
      file,
      renderUnrotated(host, file, page),
      conv,
      stage(pace, i, chosen.length)
    )
    const { left, bottom, right, top } = cropBoxOf(file, page)
    const [w, h, x, y] = [right - left, top - bottom, left, bottom].map(value => value.toFixed(3))
    page.set('Contents', file.addCompressed(new Map(), `q ${w} 0 0 ${h} ${x} ${y} cm /PFlat Do Q`))
    page.set('Resources', dictionary({ XObject: dictionary({ PFlat: image }) }))
    for (const key of ['Group', 'StructParents']) page.delete(key)
    await pace(i + 1, chosen.length)
  }
  file.catalog.delete('OCProperties')
  const transparent = scans.filter(scan => scan.effects).length
  const reason = `into pictures (300 pixels per inch), as ${PDFX_NAMES[std]} asks`
  noteCount(copy, transparent, `Turned # page(s) with see-through parts ${reason}`)
  noteCount(copy, chosen.length - transparent, `Turned # page(s) with layers ${reason}`)
}

/** The page's crop box as its content lies in it: /Rotate will turn the image as it did the content. */
function renderUnrotated(host: EngineHost, file: EditedFile, page: PdfDict): PagePixels {
  const { m } = host
  const box = cropBoxOf(file, page)
  const area = { x: 0, y: 0, w: box.right - box.left, h: box.top - box.bottom }
  const unit = Number(file.resolve(page.get('UserUnit'))) || 1
  const scale = Math.min(PIXELS_PER_POINT * unit, Math.sqrt(MAX_PIXELS / (area.w * area.h)))
  const bare = new Map([...page].filter(([key]) => key === 'Contents' || key === 'Group'))
  bare
    .set('MediaBox', boxEntry(box))
    .set('Resources', file.inherited(page, 'Resources') ?? new Map())
  const root = new Map([...file.catalog].filter(([key]) => key === 'OCProperties'))
  return file.asPdf(
    () => ({ page: bare, root }),
    docPtr => {
      const pagePtr = m.FPDF_LoadPage(docPtr, 0)
      if (!pagePtr) throw new Error('A page is damaged and cannot be drawn.')
      const draw = (bitmap: number, _: number, sx: number, sy: number) => {
        const [w, h] = [area.w * sx, area.h * sy].map(Math.round)
        m.FPDF_RenderPageBitmap(bitmap, pagePtr, 0, 0, w, h, 0, RGBA | PRINTING)
      }
      try {
        return paintOnPaper(host, { area, scale }, draw)
      } finally {
        m.FPDF_ClosePage(pagePtr)
      }
    }
  )
}
