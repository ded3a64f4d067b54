// Gets every request that sets text ready: tells the engine the user's settings, and gives it the
// installed faces that the text needs.

import { FREE_TEXT } from '../../../common/annot-subtypes'
import type { TextFonts } from '../../../engine/content/content-types'
import type { Annot } from '../../../engine/types'
import { app } from '../../core/app'
import { type Engine, prepareOps } from '../../core/document/engine-client'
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

const shownBy = ({ type, id, contents = '' }: Partial<Annot>): Shown => ({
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

/** Text with the fonts for all of its parts; what it says itself about them holds. */
async function withFonts<Spec extends { font?: string }>(
  engine: Engine,
  spec: Spec,
  parts: { text?: string; font?: string }[]
): Promise<Spec> {
  const texts = parts.map(({ text, font = spec.font }) => ({ text, font }))
  return { ...(await textFonts(engine, texts)), ...spec }
}

prepareOps({
  addText: async (engine, id, page, spec) => [id, page, await withFonts(engine, spec, spec.lines)],
  typeset: async (engine, id, page, spec) => {
    const parts = spec.runs?.length ? spec.runs : [spec]
    return [id, page, await withFonts(engine, spec, parts)]
  },
  measureText: async (engine, id, font, size, text) => [
    ...([id, font, size, text] as const),
    await textFonts(engine, [{ text, font }])
  ],
  async createAnnot(engine, ...args) {
    await prepareShown(engine, shownBy(args[2]))
    return args
  },
  async updateAnnot(engine, ...args) {
    await prepareShown(engine, shownBy(args[2]))
    return args
  },
  async textBoxExtent(engine, ...args) {
    await prepareShown(engine, { text: args[0].contents ?? '' })
    return args
  },
  async importComments(engine, ...args) {
    const foreign = new TextDecoder().decode(args[1]).match(/[^\0-\u00ff]/gu)
    await prepareShown(engine, { text: [...new Set(foreign)].join('') })
    return args
  },
  // A field may have a font of its own, so the answer tells what is missing.
  async fillFields(engine, ...args) {
    await prepareShown(engine, { text: [...args[1].values()].join('') })
    return args
  }
})
