// Gets every request that sets text ready: tells the engine the user's settings, and gives it the
// installed faces that the text needs.

import { FREE_TEXT } from '../../../common/annot-subtypes'
import type { AddTextSpec, TextFonts, TypesetSpec } from '../../../engine/content/content-types'
import type { Annot } from '../../../engine/types'
import { app } from '../../core/app'
import { Engine, type OpName } from '../../core/document/engine-client'
import { noticeMissing } from '../../core/missing-characters'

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

interface Shown {
  /** The text that a comment or a field shows on the page. */
  text: string
  /** What it belongs to; nothing while it is only measured. */
  owner?: string
}

const SHOWN: Partial<Record<OpName, (args: unknown[]) => Shown>> = {
  createAnnot: ([, , annot]) => shownBy(annot as Annot),
  updateAnnot: ([, , annot]) => shownBy(annot as Annot),
  textBoxExtent: ([annot]) => ({ text: (annot as Annot).contents ?? '' }),
  importComments: ([, file]) => {
    const text = new TextDecoder().decode(file as Uint8Array)
    return { text: [...new Set(text.match(/[^\0-\u00ff]/gu))].join('') }
  },
  // A field may have a font of its own, so the answer tells what is missing.
  fillFields: ([, answers]) => ({ text: [...(answers as Map<string, unknown>).values()].join('') })
}

const shownBy = ({ type, id, contents = '' }: Annot): Shown => ({
  text: type === FREE_TEXT ? contents : '',
  owner: id
})

/** The characters that were named to the user as missing, by what they belong to. */
const told = new Map<string, string>()

/** An appearance stream uses any face that is registered. Names the characters that none has. */
export async function prepareShown(engine: Engine, { text, owner }: Shown): Promise<void> {
  if (!BEYOND_LATIN.test(text)) return
  const lacking = () => engine.call('charactersWithoutFont', text)
  let missing = await lacking()
  if (missing.length) {
    const { fallbackFaces } = await import('./fallback')
    await fallbackFaces(engine, missing.join(''), false)
    missing = await lacking()
  }
  if (owner === undefined || (told.get(owner) ?? '') === missing.join('')) return
  told.set(owner, missing.join(''))
  noticeMissing(missing)
}

Engine.prepare = async (engine, op, args) => {
  const shown = SHOWN[op]?.(args)
  if (shown) return prepareShown(engine, shown)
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
