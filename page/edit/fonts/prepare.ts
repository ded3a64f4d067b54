// Gets every request that sets text ready: tells the engine the user's settings, and gives it the
// installed faces that the text needs.

import { FREE_TEXT } from '../../../common/annot-subtypes'
import { isCjk } from '../../../common/scripts'
import type { AddTextSpec, TextFonts, TypesetSpec } from '../../../engine/content/content-types'
import type { Annot } from '../../../engine/types'
import { app } from '../../core/app'
import { Engine, type OpName } from '../../core/document/engine-client'

/** The shipped fonts have all of Latin-1. */
const BEYOND_LATIN = /[\u0100-\u{10ffff}]/u

/** What a request for these texts must tell the engine about fonts. */
export async function textFonts(
  engine: Engine,
  parts: { text?: string; font?: string }[]
): Promise<TextFonts> {
  const { embedFonts, shapeText } = app.settings
  const fonts: TextFonts = { embed: embedFonts !== false, unshaped: shapeText === false }
  const foreign = parts.filter(({ text = '' }) => BEYOND_LATIN.test(text))
  if (!foreign.length) return fonts
  const { fallbackFaces } = await import('./fallback')
  const bold = foreign.every(({ font }) => font?.includes('Bold'))
  const text = foreign.map(part => part.text).join('')
  return { ...fonts, fallbacks: await fallbackFaces(engine, text, bold) }
}

/** The text that a comment or a field shows on the page. */
function appearanceText(op: OpName, args: unknown[]): string {
  if (op === 'fillFields') return [...(args[1] as Map<string, unknown>).values()].join('')
  const { type, contents = '' } = args[2] as Annot
  return type === FREE_TEXT ? contents : ''
}

Engine.prepare = async (engine, op, args) => {
  if (op === 'createAnnot' || op === 'updateAnnot' || op === 'fillFields') {
    // An appearance stream uses any face that is registered, and leaves CJK fonts to the reader.
    const text = Array.from(appearanceText(op, args))
      .filter(char => !isCjk(char))
      .join('')
    await textFonts(engine, [{ text }])
    return
  }
  if (op === 'measureText') {
    const [, font, , text] = args as string[]
    args[4] = await textFonts(engine, [{ text, font }])
    return
  }
  const spec = args[2] as AddTextSpec | TypesetSpec
  const parts = 'lines' in spec ? spec.lines : spec.runs?.length ? spec.runs : [spec]
  const texts = parts.map(({ text, font = spec.font }) => ({ text, font }))
  args[2] = { ...(await textFonts(engine, texts)), ...spec }
}
