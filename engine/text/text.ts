// Single lines of new text at given points of a page, and how wide they are.
import { visualOrder } from '../../common/bidi'
import type { AddTextSpec, TextFonts } from '../content/content-types'
import { objectBounds } from '../content/objects/object-reading'
import { addToPage } from '../content/page-edit'
import { alphaOf, placeText, turn } from '../content/placing'
import type { OpenDocument } from '../open-document'
import type { PdfEngine } from '../pdf-engine'
import type { Bounds } from '../polygons'
import { FontChooser } from './font-choice'
import { composeText, faceNamed, measuringDoc, plainSpacing, STD_FONTS } from './fonts'
import { paragraphOf } from './itemize'
import { type Cluster, FileFont, type TextFont, widthOf } from './text-fonts'

/** What one text object shows, and how many ems from the line's start it begins. */
interface Stretch {
  font: TextFont
  clusters: Cluster[]
  start: number
}

/** Runs `use` with a function that lays a line out from left to right; an unknown font gives nothing. */
export function withFonts<T>(
  engine: PdfEngine,
  docPtr: number,
  options: TextFonts,
  use: (layOut: (text: string, font: string) => Stretch[], fonts: FontChooser) => T
): T {
  const fonts = new FontChooser(engine, docPtr, [], options)
  const layOut = (text: string, name: string) => {
    if (!STD_FONTS.includes(name) && !faceNamed(engine, name)) return []
    const line = paragraphOf(plainSpacing(composeText(text)), !options.unshaped)
    const stretches: Stretch[] = []
    let start = 0
    for (const { font, clusters } of visualOrder(
      fonts.shape(line, 0, line.text.length, { font: name })
    )) {
      const last = stretches.at(-1)
      if (last?.font === font) last.clusters.push(...clusters)
      else stretches.push({ font, clusters, start })
      start += widthOf(clusters)
    }
    return stretches
  }
  try {
    return use(layOut, fonts)
  } finally {
    fonts.close()
  }
}

/** Adds lines of text; answers how many could be set. */
export function addText(doc: OpenDocument, page: number, spec: AddTextSpec): number {
  const geo = doc.geo(page)
  const { size, sx = 1, angle = 0 } = spec
  const alpha = alphaOf(spec.opacity)
  return addToPage(doc, page, spec, inserter =>
    withFonts(doc.engine, inserter.docPtr, spec, (layOut, fonts) => {
      const laid = spec.lines.map(line => layOut(line.text, line.font ?? spec.font))
      fonts.requireGlyphs()
      for (const [i, line] of spec.lines.entries())
        for (const { font, clusters, start } of laid[i]) {
          const object = font.newObject(inserter.docPtr, size, clusters)
          if (!object) continue
          const origin = turn({ x: line.x + start * size * sx, y: line.y }, line, angle)
          placeText(doc.engine, geo, object, origin, {
            ...spec,
            color: line.color ?? spec.color,
            alpha
          })
          inserter.add(object)
        }
      return laid.filter(stretches => stretches.length).length
    })
  )
}

/** How wide the text's outlines are in this font, in points; 0 when it can't be measured. */
export function measureText(
  doc: OpenDocument,
  font: string,
  size: number,
  text: string,
  options: TextFonts = {}
): number {
  const [ink] = inkBoxes(doc.engine, [text], font, options)
  return ink ? (ink.right - ink.left) * size : 0
}

/** The box round the outlines of some text, in ems from the start of its baseline. */
export interface ClusterInk extends Bounds {
  text: string
}

/** Where each text's clusters have their outlines, from left to right; blank ones are left out. */
export function clusterInks(
  engine: PdfEngine,
  texts: string[],
  font: string,
  options: TextFonts
): ClusterInk[][] {
  return withFonts(engine, measuringDoc(engine), options, layOut =>
    texts.map(text => layOut(text, font).flatMap(stretch => inkOf(engine, stretch)))
  )
}

/** The box round each text's outlines, in ems from the start of its baseline; null when it has none. */
export function inkBoxes(
  engine: PdfEngine,
  texts: string[],
  font: string,
  options: TextFonts
): (Bounds | null)[] {
  return clusterInks(engine, texts, font, options).map(united)
}

function united(boxes: Bounds[]): Bounds | null {
  if (!boxes.length) return null
  return {
    left: Math.min(...boxes.map(({ left }) => left)),
    bottom: Math.min(...boxes.map(({ bottom }) => bottom)),
    right: Math.max(...boxes.map(({ right }) => right)),
    top: Math.max(...boxes.map(({ top }) => top))
  }
}

/** The boxes round a stretch's outlines, in ems from the line's start: of each cluster, if a file has the font. */
function inkOf(engine: PdfEngine, { font, clusters, start }: Stretch): ClusterInk[] {
  if (font instanceof FileFont) {
    const { face } = font
    const ems = (units: number) => units / face.unitsPerEm
    let pen = start
    return clusters.flatMap(({ text, shaped, width }) => {
      const origin = pen
      pen += width
      const boxes = shaped!.glyphs.flatMap(({ id, x, y }) => {
        const { left, bottom, right, top } = face.inkOf(id)
        const hasInk = right > left
        return hasInk
          ? {
              left: origin + ems(x + left),
              bottom: ems(y + bottom),
              right: origin + ems(x + right),
              top: ems(y + top)
            }
          : []
      })
      const ink = united(boxes)
      return ink ? { text, ...ink } : []
    })
  }
  const object = font.newObject(measuringDoc(engine), 1, clusters)
  if (!object) return []
  try {
    const { left, bottom, right, top } = objectBounds(engine, object)
    const text = clusters.map(cluster => cluster.text).join('')
    return [{ text, left: start + left, bottom, right: start + right, top }]
  } finally {
    engine.m.FPDFPageObj_Destroy(object)
  }
}
