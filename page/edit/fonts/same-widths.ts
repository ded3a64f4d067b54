// An installed face for a PDF's font that has another name there, or none: fonts of one design are equally wide.
import { standardFontFor } from '../../../common/standard-fonts'
import type { PageObject } from '../../../engine/content/content-types'
import type { MissingText } from '../../../engine/editing/editing-types'
import type { SystemFontFace } from '../../../host/contract'
import { velm } from '../../core/velm'
import { normName, restyled } from './matching'

/** So few letters are as wide in many fonts. */
const LEAST_LETTERS = 5
/** "NimbusRomNo9L" and "Nimbus Roman" begin with the same letters. */
const SAME_START = 6

/** The last answer: each missing word of a text asks the same. */
let latest: { key: string; faces: Promise<SystemFontFace[]> } | undefined

/** The face that has the letters of an object's font with the same widths; null when there is none. */
export async function faceAsWide(
  faces: SystemFontFace[],
  like: Pick<PageObject, 'font' | 'bold' | 'italic' | 'mono'>,
  { bold, italic, advances = [] }: Pick<MissingText, 'bold' | 'italic' | 'advances'>
): Promise<SystemFontFace | null> {
  if (!faces.length || advances.length < LEAST_LETTERS) return null
  const key = JSON.stringify(advances)
  if (latest?.key !== key) latest = { key, faces: velm.fontsAsWide(advances, faces) }
  // A slanted face is as wide as the upright one, and so are all styles of a typewriter. Not every name tells that it is bold.
  const upright = (await latest.faces).filter(face => face.italic === !!like.italic)
  const found = [
    ...upright.filter(face => face.bold === !!like.bold),
    ...upright.filter(face => face.bold !== !!like.bold)
  ]
  const start = normName((like.font ?? '').replace(/^[A-Z]{6}\+/, '')).slice(0, SAME_START)
  const named = found.find(({ family }) => start && normName(family).startsWith(start))
  // All letters of a typewriter are equally wide, and the program's own fonts are like the standard ones.
  const isKnown =
    new Set(advances.map(([, ems]) => ems)).size === 1 || !!standardFontFor(like.font ?? '')
  const face = named ?? (isKnown ? undefined : found[0])
  if (!face) return null
  const isRestyled = bold !== !!like.bold || italic !== !!like.italic
  return isRestyled ? restyled(faces, face, bold, italic) : face
}
