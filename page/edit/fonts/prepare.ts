// Gets every request that sets text ready: tells the engine the user's settings, and gives it the
// installed faces that the text needs.
import type { AddTextSpec, TextFonts, TypesetSpec } from '../../../engine/content/content-types'
import { app } from '../../core/app'
import { Engine } from '../../core/document/engine-client'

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

Engine.prepare = async (engine, op, args) => {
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
