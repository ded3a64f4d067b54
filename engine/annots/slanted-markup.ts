// Text markup on slanted text. The layer knows only the upright box around each quadrilateral: it writes
// that box to /QuadPoints, and PDFium draws it.

import { HIGHLIGHT, SQUIGGLY, STRIKEOUT } from '../../common/annot-subtypes'
import { dictionary } from '../file/edited-file'
import { decimal } from '../file/pdf-syntax'
import type { EngineHost } from '../host'
import type { Annot } from '../types'
import { changeAnnotDict } from './annot-dictionary'
import { withAnnot } from './annotations'

/** Upper left, upper right, lower left and lower right corner, each as x and y. */
type Quad = number[]

/** An edge that is off by less than this is level or upright. */
const TOLERANCE = 0.5
const MOST_WAVES = 1000

/** The annotation's quad points if any are slanted, else null. */
export function slantedQuads(
  host: EngineHost,
  id: string,
  page: number,
  name: string
): Quad[] | null {
  const { m, mem } = host
  const quads = withAnnot(host, id, page, name, annot =>
    Array.from({ length: m.FPDFAnnot_CountAttachmentPoints(annot) }, (_, at) =>
      mem.with(32, ptr => {
        m.FPDFAnnot_GetAttachmentPoints(annot, at, ptr)
        return Array.from({ length: 8 }, (_, i) => mem.f32(ptr, i))
      })
    )
  )
  const isSlanted = ([x1, y1, x2, y2]: number[]) =>
    Math.min(Math.abs(x2 - x1), Math.abs(y2 - y1)) > TOLERANCE
  return quads?.some(isSlanted) ? quads : null
}

/** Writes the quad points back, with an appearance stream that follows them. */
export function restoreSlant(host: EngineHost, id: string, annot: Annot, quads: Quad[]): void {
  changeAnnotDict(host, id, annot.pageIndex, annot.id, (dict, file) => {
    const alpha = decimal(annot.opacity ?? 1)
    const BM = annot.type === HIGHLIGHT ? '/Multiply' : '/Normal'
    const form = dictionary({
      Subtype: '/Form',
      BBox: dict.get('Rect')!,
      Resources: dictionary({
        ExtGState: dictionary({ GS: dictionary({ CA: alpha, ca: alpha, BM }) })
      })
    })
    const rgb = file.numbers(dict.get('C')).map(decimal).join(' ')
    const paths = quads.map(quad => markupPath(annot.type, quad))
    const N = file.addCompressed(form, [`/GS gs ${rgb} rg ${rgb} RG`, ...paths].join('\n'))
    return dict.set('QuadPoints', quads.flat().map(decimal)).set('AP', dictionary({ N }))
  })
}

function markupPath(subtype: number, [x1, y1, x2, y2, x3, y3, x4, y4]: Quad): string {
  // ISO 32000-1, 12.5.6.10 has the corners counterclockwise from the lower left; few files do.
  if ((x2 - x1) * (x4 - x3) + (y2 - y1) * (y4 - y3) < 0)
    return markupPath(subtype, [x4, y4, x3, y3, x1, y1, x2, y2])
  const at = (along: number, up: number) =>
    [x3 + along * (x4 - x3) + up * (x1 - x3), y3 + along * (y4 - y3) + up * (y1 - y3)]
      .map(decimal)
      .join(' ')
  if (subtype === HIGHLIGHT) return `${at(0, 0)} m ${at(1, 0)} l ${at(1, 1)} l ${at(0, 1)} l f`
  const level = subtype === STRIKEOUT ? 0.5 : 0.07
  const steps =
    subtype === SQUIGGLY ? Math.min(MOST_WAVES, Math.ceil(Math.hypot(x4 - x3, y4 - y3) / 2)) : 1
  const wave = subtype === SQUIGGLY ? 0.12 : 0
  const lines = Array.from({ length: steps }, (_, i) =>
    at((i + 1) / steps, i % 2 ? level : level + wave)
  )
  return `${at(0, level)} m ${lines.join(' l ')} l S`
}
