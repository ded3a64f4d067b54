// Choosing among installed faces: by family and style, or by the name of a font inside a PDF.
import type { SystemFontFace } from '../../../host/contract'

/** Names are compared without case, spaces and punctuation. */
export const normName = (name: string) => name.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '')

/** The family's face in this style; unless `exact`, the closest style stands in for a missing one. */
export function pickFace(
  faces: SystemFontFace[],
  family: string,
  bold: boolean,
  italic: boolean,
  exact = false
): SystemFontFace | null {
  const wanted = normName(family)
  const candidates = faces.filter(face => normName(face.family) === wanted)
  const same = candidates.find(face => face.bold === bold && face.italic === italic)
  if (same || exact) return same ?? null
  return (
    candidates.find(face => face.italic === italic) ??
    candidates.find(face => face.bold === bold) ??
    candidates.find(face => !face.bold && !face.italic) ??
    candidates[0] ??
    null
  )
}

/** Text in these was set in the program's own files; an installed release of them looks different. */
const SHIPPED = ['NotoNaskhArabic', 'NotoSansHebrew']

/** The installed face for a PDF's BaseFont name, such as "ABCDEF+TimesNewRomanPS-BoldMT". */
export function matchPdfFont(
  faces: SystemFontFace[],
  pdfName: string,
  family: string,
  bold: boolean,
  italic: boolean
): SystemFontFace | null {
  const name = pdfName.replace(/^[A-Z]{6}\+/, '')
  const wanted = normName(name)
  if (!wanted || SHIPPED.includes(name)) return null
  const named =
    faces.find(face => normName(face.ps) === wanted) ??
    faces.find(face => normName(face.full) === wanted)
  // Text that is being made bold or italic wants that style of the family, not the face it had.
  if (named) return restyled(faces, named, bold, italic)
  const families = [
    name
      .split(/[,-]/)[0]
      .replace(/(PS)?MT$/, '')
      .replace(/PS$/, ''),
    family,
    name.replace(/[,-]?(Bold|Italic|Oblique|Regular|MT|PS)+$/, '')
  ]
  for (const candidate of families) {
    const face = candidate && pickFace(faces, candidate, bold, italic, true)
    if (face) return face
  }
  return null
}

/** The family's face in this style, if there is one. */
export function restyled(
  faces: SystemFontFace[],
  face: SystemFontFace,
  bold: boolean,
  italic: boolean
): SystemFontFace {
  const isBold = face.bold || face.weight >= 600
  if (isBold === bold && face.italic === italic) return face
  return pickFace(faces, face.family, bold, italic, true) ?? face
}
