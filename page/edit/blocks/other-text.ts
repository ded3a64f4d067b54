// The text of a page that is no part of any text block: it can be read and found, but not changed.
import type { PageObject } from '../../../engine/content/content-types'
import type { Doc } from '../../core/document/doc'
import { inRect } from '../../core/util'
import { pageBlocks } from './blocks'
import { type ContentBlock, isEditableText } from './grouping'
import { INVISIBLE } from './lines'
import { verticalText } from './vertical-text'

const [TEXT, FORM] = [1, 5]

const IN_GRAPHIC =
  'This text cannot be changed: it is part of a graphic that the page shows as a whole.'
export const IN_SCAN =
  'This text cannot be changed yet: its words are part of a scanned picture. “Make scanned text editable” turns them into text.'
const IN_LETTERS =
  'This text cannot be changed: each of its letters is turned and stands for itself.'
const IN_COLUMNS = 'This text cannot be changed: its lines run down the page.'
const OTHER = 'This text cannot be changed: the page does not show it as text of its own.'

/** A letter of text that runs along a circle, for example: its block holds no more than it. */
export const isTurnedLetter = ({ fixed, text }: ContentBlock) => !!fixed && text.trim().length === 1

/** Why an object's text can't be changed, for those of which it can't. */
function reasonsOf(objects: PageObject[], blocks: ContentBlock[]): Map<number, string> {
  const reasons = new Map<number, string>()
  for (const { ks } of blocks.filter(isTurnedLetter)) for (const k of ks) reasons.set(k, IN_LETTERS)
  for (const { k, type, mode, text } of objects)
    if (type === FORM) reasons.set(k, IN_GRAPHIC)
    else if (type === TEXT && mode === INVISIBLE && text?.trim()) reasons.set(k, IN_SCAN)
  for (const k of verticalText(objects)) reasons.set(k, IN_COLUMNS)
  return reasons
}

function reasonAt(
  objects: PageObject[],
  reasons: Map<number, string>,
  x: number,
  y: number
): string {
  const holder = objects.find(({ k, box }) => reasons.has(k) && inRect(box, x, y, 1))
  return holder ? reasons.get(holder.k)! : OTHER
}

interface OtherText {
  text: string
  /** Why the character at this offset can't be changed. */
  reasonAt(offset: number): string
}

/** Null for a page all of whose text lies in blocks. */
export async function otherText(doc: Doc, page: number): Promise<OtherText | null> {
  const { objs, blocks } = await pageBlocks(doc, page)
  const reasons = reasonsOf(objs, blocks)
  if (!reasons.size) return null
  // Not by way of the document, which would keep the text of all pages that are searched.
  const { chars, boxes } = await doc.engine.call('pageText', doc.id, page)
  const own = objs.filter(one => isEditableText(one) && !reasons.has(one.k)).map(({ box }) => box)
  let text = ''
  const from: number[] = []
  let isKept = false
  for (const [i, char] of chars.entries()) {
    const [x, y, w, h] = boxes.subarray(4 * i)
    // White space goes with the character before it.
    if (char.trim() && w * h > 0) {
      const wasKept = isKept
      isKept = !own.some(box => inRect(box, x + w / 2, y + h / 2, 0.5))
      if (isKept && !wasKept && text) {
        text += '\n'
        from.push(i)
      }
    }
    if (!isKept) continue
    text += char
    for (const _ of char) from.push(i)
  }
  const spot = (offset: number) => {
    const [x, y, w, h] = boxes.subarray(4 * from[offset]!)
    return [x! + w! / 2, y! + h! / 2] as const
  }
  return text.trim() ? { text, reasonAt: offset => reasonAt(objs, reasons, ...spot(offset)) } : null
}

/** Why the text at this point can't be changed; undefined where there is none outside of the blocks. */
export async function whyFixed(
  doc: Doc,
  page: number,
  x: number,
  y: number
): Promise<string | undefined> {
  const { objs, blocks } = await pageBlocks(doc, page)
  const reasons = reasonsOf(objs, blocks)
  if (!reasons.size) return undefined
  const { chars, boxes } = await doc.text(page)
  const isThere = chars.some((char, i) => {
    const [left, top, w, h] = boxes.subarray(4 * i, 4 * i + 4)
    return char.trim() !== '' && inRect({ x: left!, y: top!, w: w!, h: h! }, x, y, 1)
  })
  return isThere ? reasonAt(objs, reasons, x, y) : undefined
}
