// Finding misspelt words in a document's comments and text fields, and correcting them.
import { FIELD } from '../../../common/annot-subtypes'
import { FIELD_FLAGS } from '../../../common/forms/form-types'
import type { Doc } from '../../core/document/doc'
import { misspeltIn } from '../../core/spelling'
import { velm } from '../../core/velm'
import { commitText } from '../../forms/fill/answers'

export interface MisspeltWord {
  kind: 'comment' | 'field'
  page: number
  /** The comment's id, or the field's name. */
  key: string
  /** The place, as the user reads it. */
  where: string
  word: string
  /** The word's offset in `text`. */
  at: number
  text: string
}

type CheckedText = Omit<MisspeltWord, 'word' | 'at'>

const { PASSWORD, READONLY, NOSPELL } = FIELD_FLAGS
const UNCHECKED = PASSWORD | READONLY | NOSPELL

async function commentTexts(doc: Doc): Promise<CheckedText[]> {
  const comments = await doc.engine.call('allComments', doc.id)
  return comments.map(({ id, pageIndex: page, contents }) => ({
    kind: 'comment',
    page,
    key: id,
    where: `Comment on page ${page + 1}`,
    text: contents ?? ''
  }))
}

/** Each field that the user could correct, once, at its first widget. */
async function fieldTexts(doc: Doc): Promise<CheckedText[]> {
  const texts = new Map<string, CheckedText>()
  for (const { field, pageIndex: page } of await doc.engine.call('fields', doc.id)) {
    const { name, type, flag, value } = field
    if (type !== FIELD.TEXT || !value || flag & UNCHECKED || texts.has(name)) continue
    const where = `Field “${name}” on page ${page + 1}`
    texts.set(name, { kind: 'field', page, key: name, where, text: value })
  }
  return [...texts.values()]
}

/** The misspelt words of the comments, then those of the fields. */
export async function findSlips(doc: Doc): Promise<MisspeltWord[]> {
  const [comments, fields] = await Promise.all([
    commentTexts(doc),
    fieldTexts(doc),
    velm.spellReady()
  ])
  return [...comments, ...fields].flatMap(checked =>
    misspeltIn(checked.text).map(found => ({ ...checked, ...found }))
  )
}

/** Writes the correction into the comment or field, unless that is gone; answers the corrected text. */
export async function fixSlip(doc: Doc, slip: MisspeltWord, replacement: string): Promise<string> {
  const { kind, page, key, word, at } = slip
  const text = slip.text.slice(0, at) + replacement + slip.text.slice(at + word.length)
  if (kind === 'comment') {
    const comment = (await doc.annots(page)).find(({ id }) => id === key)
    if (comment) {
      const corrected = { ...comment, contents: text, modified: new Date() }
      await doc.updateAnnot(page, comment, corrected, 'Correct spelling')
    }
  } else {
    await commitText(doc, key, text)
  }
  return text
}

/** The other findings once one is corrected: those behind it in the same text have moved. */
export function withoutFixed(
  slips: MisspeltWord[],
  fixed: MisspeltWord,
  text: string
): MisspeltWord[] {
  const moved = text.length - fixed.text.length
  return slips
    .filter(slip => slip !== fixed)
    .map(slip =>
      slip.kind === fixed.kind && slip.page === fixed.page && slip.key === fixed.key
        ? { ...slip, text, at: slip.at > fixed.at ? slip.at + moved : slip.at }
        : slip
    )
}
