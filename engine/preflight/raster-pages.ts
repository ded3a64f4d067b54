// Pages that PDF/X-1a and PDF/X-3 can't describe become one CMYK image each.
import { operands } from '../../common/operands'
import { PDFX_NAMES, type PdfxStandard } from '../../common/print-standards'
import type { ColorConv } from '../colour/converter'
import { cmykImage, inkImage } from '../colour/images'
import { contentOf, renderPage, renderRecolored } from '../colour/recolored-page'
import { plateTargets } from '../colour/targets'
import { dictionary, type EditedFile } from '../file/edited-file'
import type { PdfDict, Ref } from '../file/pdf-syntax'
import { removeTags } from '../pages/page-tags'
import type { PdfEngine } from '../pdf-engine'
import { type Canvas, PRINTING } from '../reading/rendering'
import { mediaBoxOf } from './boxes'
import { pagesPhrase, where } from './check'
import { type Copy, listed, noteCount, type Pace, stage } from './copy'
import { blendOf, scanPages } from './page-scan'

const PIXELS_PER_INCH = 300
const MAX_PIXELS = 60_000_000

/** The number of its components. */
const CMYK = 4

export async function rasterizePages(
  engine: PdfEngine,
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
  let ppi = PIXELS_PER_INCH
  for (const [i, ref] of chosen.entries()) {
    const page = file.dict(ref)
    const own = blendOf(file, page)
    // What blends in another space than its page most likely does so for a reason.
    const blend = [...scans[pages.indexOf(ref)].blends].find(one => one && one !== own) ?? own
    const shown = blend === CMYK ? inksOf : colorsOf
    const image = await shown(engine, file, page, conv, stage(pace, i, chosen.length))
    ppi = Math.min(ppi, (canvasOf(file, page).scale * 72) / unitOf(file, page))
    const { left, bottom, right, top } = mediaBoxOf(file, page)
    const matrix = operands(right - left, 0, 0, top - bottom, left, bottom)
    page.set('Contents', file.addCompressed(new Map(), `q ${matrix} cm /PFlat Do Q`))
    page.set('Resources', dictionary({ XObject: dictionary({ PFlat: image }) }))
    for (const key of ['Group', 'StructParents']) page.delete(key)
    await pace(i + 1, chosen.length)
  }
  file.catalog.delete('OCProperties')
  const transparent = scans.filter(scan => scan.effects).length
  const reason = `into pictures (${Math.round(ppi)} pixels per inch), as ${PDFX_NAMES[std]} asks`
  noteCount(copy, transparent, `Turned # page(s) with see-through parts ${reason}`)
  noteCount(copy, chosen.length - transparent, `Turned # page(s) with layers ${reason}`)
  const spots = new Set(chosen.flatMap(ref => [...scans[pages.indexOf(ref)].spots]))
  if (spots.size)
    copy.report.changes.push(
      `Spot colors in these pictures are mixed from the four print colors: ${listed(spots, 6)}`
    )
  const uncertain = where(scans, scan => scan.effects && scan.knockouts)
  if (uncertain.length)
    copy.report.changes.push(
      `Colors may differ where see-through parts lie on each other on ${pagesPhrase(uncertain)}: compare the copy before you send it`
    )
}

const unitOf = (file: EditedFile, page: PdfDict) => Number(file.resolve(page.get('UserUnit'))) || 1

function canvasOf(file: EditedFile, page: PdfDict): Canvas {
  const box = mediaBoxOf(file, page)
  const area = { x: 0, y: 0, w: box.right - box.left, h: box.top - box.bottom }
  const wanted = (PIXELS_PER_INCH * unitOf(file, page)) / 72
  const scale = Math.min(wanted, Math.sqrt(MAX_PIXELS / (area.w * area.h)))
  return { area, scale }
}

/** The page as it looks on the screen. */
function colorsOf(engine: PdfEngine, file: EditedFile, page: PdfDict, conv: ColorConv, pace: Pace) {
  const pixels = renderPage(engine, file, contentOf(file, page), canvasOf(file, page), PRINTING)
  return cmykImage(file, pixels, conv, pace)
}

/** The page with its colours blended as inks. */
async function inksOf(
  engine: PdfEngine,
  file: EditedFile,
  page: PdfDict,
  conv: ColorConv,
  pace: Pace
): Promise<Ref> {
  const canvas = canvasOf(file, page)
  const { area, scale } = canvas
  const images = {
    maxSidePx: Math.ceil(Math.max(area.w, area.h) * scale),
    samples: new Map(),
    inks: new Map()
  }
  const plates = [plateTargets(conv, [0, 1, 2], images), plateTargets(conv, [3, 3, 3], images)]
  const content = contentOf(file, page)
  const [colors, black] = await renderRecolored(engine, file, content, plates, canvas, PRINTING)
  const { w, h } = colors
  const data = new Uint8Array(w * h * CMYK)
  const put = (pixels: Uint8Array, from: number, ink: number) => {
    for (let at = 0; at < data.length; at += CMYK) data[at + ink] = 255 - pixels[at + from]
  }
  for (const ink of [0, 1, 2]) put(colors.data, ink, ink)
  put(black.data, 0, 3)
  return inkImage(file, { w, h, channels: CMYK, data }, () => pace(0, 1))
}
