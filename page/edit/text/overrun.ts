// What stands below makes way for text that has grown (`engine/editing/making-room.ts`). Where that isn't
// possible, the user is told.
import { WIDGET } from '../../../common/annot-subtypes'
import { groupBy } from '../../../common/group-by'
import { median } from '../../../common/median'
import { OBJECT } from '../../../common/page-objects'
import { lettersAlong, watermarksAmong } from '../../../common/turned-text'
import type { PageObject } from '../../../engine/content/content-types'
import type { Rect } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { fromE, inRect, overlaps, padRect, unionRects } from '../../core/util'
import { pageBlocks } from '../blocks/blocks'
import { lineMarksOf } from '../blocks/edited-blocks'
import { isEditableText } from '../blocks/grouping'
import { hasInk, INVISIBLE } from '../blocks/lines'
import { levelledPage } from '../blocks/turned-text'

const NOTICES = {
  edge: 'The text now runs off the page. Shorten it, make it smaller or move it.',
  text: 'The text now runs into other text, which has no room to make way. Shorten it, make it smaller or move one of them.',
  scan: 'The text now runs over something that is still part of the scanned picture. Shorten it or make it smaller.',
  field:
    'The text now runs behind a form field, which has no room to make way. Shorten it, make it smaller or move one of them.',
  light:
    'The text now runs off its background, where such a light color can hardly be seen. Shorten it, or give it another color.',
  dark: 'The text now runs onto a dark background, where it can hardly be seen. Shorten it, or give it another color.',
  graphic:
    'The text now runs over a line or a picture, which has no room to make way. Shorten it, make it smaller or move one of them.'
}

const placeOf = ({ box }: PageObject) => [box.x, box.y, box.w, box.h].map(n => n.toFixed(1)).join()

/** The objects in whose place the others have none. Two of a place, as of a sum over another, need two. */
function withoutTwins(objects: PageObject[], others: PageObject[]): PageObject[] {
  const places = new Map<string, number>()
  for (const other of others) places.set(placeOf(other), (places.get(placeOf(other)) ?? 0) + 1)
  return objects.filter(one => {
    const left = places.get(placeOf(one)) ?? 0
    places.set(placeOf(one), left - 1)
    return left <= 0
  })
}

/** Descenders may touch the ascenders of the next line; that is no overprint. */
function overprints(a: Rect, b: Rect): boolean {
  const w = Math.min(a.x + a.w, b.x + b.w) - Math.max(a.x, b.x)
  const h = Math.min(a.y + a.h, b.y + b.h) - Math.max(a.y, b.y)
  return w > 1 && h > 0.15 * Math.min(a.h, b.h)
}

/** In heights of the text: what is closer than this reads as one word. */
const WORD_GAP = 0.15

/** Whether two texts in a line stand closer than `gap`, in heights of the text; by default, so close that they read as one. */
function adjoins(a: Rect, b: Rect, gap = WORD_GAP): boolean {
  const w = Math.max(a.x, b.x) - Math.min(a.x + a.w, b.x + b.w)
  const h = Math.min(a.y + a.h, b.y + b.h) - Math.max(a.y, b.y)
  return w < gap * Math.min(a.h, b.h) && h > 0.5 * Math.max(a.h, b.h)
}

/** In heights of the text: its shadow is no further beside it. */
const MOST_SHIFT = 0.25

const isShadow = (a: PageObject, b: PageObject) =>
  a.text === b.text && Math.abs(a.box.x - b.box.x) < MOST_SHIFT * a.box.h

/** Whether words of one line lie on each other, as in a row whose cells have no room. Accents lie on their letters. */
function coverEachOther(texts: PageObject[]): boolean {
  const words = texts.filter(({ text = '' }) => /[\p{L}\d].*[\p{L}\d]/u.test(text))
  return words.some((one, i) =>
    words
      .slice(i + 1)
      .some(other => adjoins(one.box, other.box, -WORD_GAP) && !isShadow(one, other))
  )
}

const MAX_RULE = 1.5

/** Whether a picture lies under the text, or a rule crosses its letters. An underline is no such rule. */
function crosses(text: Rect, { type, box, active }: PageObject): boolean {
  if (
    !active ||
    (type !== OBJECT.image && (type !== OBJECT.path || Math.min(box.w, box.h) > MAX_RULE))
  )
    return false
  return overlaps(lettersIn(text), padRect(box, 0.1))
}

/** The share of a page that a scan's picture covers at least. */
const SCAN = 0.7

/** Whether the whole page lies on a picture. What that shows decides, and not where it lies. */
const isScan = ({ type, box }: PageObject, { w, h }: { w: number; h: number }): boolean =>
  type === OBJECT.image && box.w * box.h > SCAN * w * h

/** Without ascenders and descenders. */
const lettersIn = ({ x, y, w, h }: Rect): Rect => ({
  x: x + 1,
  y: y + 0.25 * h,
  w: w - 2,
  h: 0.4 * h
})

/** A colour that is nearly that of paper or of ink; other colours go with both. */
function toneOf(color = '#000000'): 'light' | 'dark' | undefined {
  const parts = [1, 3, 5].map(at => Number.parseInt(color.slice(at, at + 2), 16))
  if (parts.every(part => part > 200)) return 'light'
  return parts.every(part => part < 90) ? 'dark' : undefined
}

/** The tone that part of some text shares with what is painted behind it, so that it can't be read. */
function lostIn({ box, color }: PageObject, objects: PageObject[]): 'light' | 'dark' | undefined {
  const tone = toneOf(color)
  const toneBehind = (x: number) => {
    const behind = objects.findLast(
      ({ type, filled, box: area }) =>
        type !== OBJECT.text &&
        (type !== OBJECT.path || filled) &&
        inRect(area, x, box.y + box.h / 2)
    )
    if (!behind) return 'light'
    return behind.type === OBJECT.path ? toneOf(behind.color) : undefined
  }
  return [0.05, 0.5, 0.95].some(part => toneBehind(box.x + part * box.w) === tone)
    ? tone
    : undefined
}

/** Invisible text over a picture stands for words that the picture shows. */
function isScannedWord({ type, mode, text, box, active }: PageObject, objects: PageObject[]) {
  if (type !== OBJECT.text || mode !== INVISIBLE || !active || !text?.trim()) return false
  const [x, y] = [box.x + box.w / 2, box.y + box.h / 2]
  return objects.some(({ type, box: area }) => type === OBJECT.image && inRect(area, x, y))
}

/** Only what was written anew, without the text that has made room for it. */
function changedText(
  gone: PageObject[],
  fresh: PageObject[],
  isEdited: (object: PageObject) => boolean
): { gone: PageObject[]; fresh: PageObject[] } {
  const edited = fresh.filter(isEdited)
  if (!edited.length) return { gone, fresh }
  const lookOf = ({ text, font, box }: PageObject) =>
    [text, font, box.x.toFixed(1), box.w.toFixed(1)].join()
  const alike = groupBy(gone, lookOf)
  const moved = new Set<PageObject>()
  // Of several that look the same, each has come from the nearest place.
  for (const one of fresh.filter(object => !isEdited(object))) {
    const distance = ({ box }: PageObject) => Math.abs(box.y - one.box.y)
    const places = (alike.get(lookOf(one)) ?? []).filter(object => !moved.has(object))
    if (places.length) moved.add(places.reduce((a, b) => (distance(b) < distance(a) ? b : a)))
  }
  return { gone: gone.filter(object => !moved.has(object)), fresh: edited }
}

/** Whether blocks that were edited together have run into each other. */
function meetEachOther(
  texts: PageObject[],
  blockOf: (object: PageObject) => string | undefined
): boolean {
  const blocks = Array.from(
    groupBy(texts, text => blockOf(text) ?? ''),
    ([, own]) => ({ own, box: unionRects(own.map(({ box }) => box)) })
  )
  return blocks.some((one, i) =>
    blocks
      .slice(i + 1)
      .some(
        other =>
          overlaps(one.box, other.box) &&
          one.own.some(({ box }) => other.own.some(text => overprints(box, text.box)))
      )
  )
}

/** Whether text that an edit has pushed down, as the rows of a table, has run into what stayed where it was. */
function landOn(come: PageObject[], left: PageObject[], now: PageObject[]): boolean {
  if (!come.length) return false
  const reach = unionRects(come.map(({ box }) => box))
  const hasCome = new Set(come)
  return now
    .filter(one => !hasCome.has(one) && overlaps(one.box, reach))
    .some(({ box }) => {
      const meets = (other: PageObject) => overprints(other.box, box)
      return come.some(meets) && !left.some(meets)
    })
}

const isTurned = ({ angle = 0 }: PageObject) => Math.abs(angle) >= 2

/** What changed text has run into that it was clear of before. `fields` are the boxes of form fields. */
export function overrunOf(
  before: PageObject[],
  after: PageObject[],
  { w, h }: { w: number; h: number },
  fields: Rect[] = []
): keyof typeof NOTICES | undefined {
  const known = new Set(Array.from(lineMarksOf(before).values(), ({ block }) => block))
  // PDFium reads no text in what lies exactly on its like.
  const texts = [before, after].map(objects => objects.filter(isEditableText).filter(hasInk))
  const [old, now] = texts.map(some => some.filter(one => !isTurned(one)))
  const marks = lineMarksOf(after)
  const editedBlockOf = ({ k }: PageObject) => marks.get(k)?.block
  const [left, come] = [withoutTwins(old, now), withoutTwins(now, old)]
  const { gone, fresh } = changedText(left, come, object => {
    const block = editedBlockOf(object)
    return !!block && !known.has(block)
  })
  const hasBegun = (holds: (box: Rect) => boolean) =>
    fresh.some(({ box }) => holds(box)) && !gone.some(({ box }) => holds(box))
  if (hasBegun(box => box.x < -1 || box.y < -1 || box.x + box.w > w + 1 || box.y + box.h > h + 1))
    return 'edge'
  const isFresh = new Set(fresh)
  const stayed = now.filter(one => !isFresh.has(one))
  if (stayed.some(other => hasBegun(box => overprints(box, other.box)))) return 'text'
  if (landOn(come, left, now)) return 'text'
  const isWatermark = watermarksAmong(
    texts[0].filter(isTurned),
    old.map(({ box }) => lettersIn(box))
  )
  const turned = texts[1].filter(isTurned).filter(one => !isWatermark(one))
  if (turned.flatMap(lettersAlong).some(part => hasBegun(box => overlaps(lettersIn(box), part))))
    return 'text'
  const scanned = after.filter(one => isScannedWord(one, after)).map(({ box }) => lettersIn(box))
  if (scanned.some(word => hasBegun(box => overprints(box, word)))) return 'scan'
  if (meetEachOther(fresh, editedBlockOf)) return 'text'
  if (coverEachOther(fresh) && !coverEachOther(gone)) return 'text'
  const edited = new Set(fresh.map(editedBlockOf))
  const others = edited.has(undefined) ? [] : stayed.filter(one => !edited.has(editedBlockOf(one)))
  if (others.some(other => hasBegun(box => adjoins(box, other.box)))) return 'text'
  if (fields.some(field => hasBegun(box => overlaps(lettersIn(box), field)))) return 'field'
  const lost = fresh.map(one => lostIn(one, after)).find(Boolean)
  if (lost && !gone.some(one => lostIn(one, before))) return lost
  // They may have made room, which moves them up or down and lengthens upright rules.
  const columnOf = ({ box }: PageObject) => [box.x, box.w].map(n => n.toFixed(1)).join()
  const drawn = new Set(before.filter(({ type }) => type !== OBJECT.text).map(columnOf))
  const isCrossed = (other: PageObject) =>
    !isScan(other, { w, h }) && drawn.has(columnOf(other)) && hasBegun(box => crosses(box, other))
  return after.some(isCrossed) ? 'graphic' : undefined
}

/** Pixels for each point, how much darker than the paper ink is, and how many dark pixels are more than dust. */
const [SCALE, INK, DUST] = [1.5, 50, 6]

/** Whether text has come onto what the picture of a scan shows there, such as a line to sign on. */
async function runsOverScan(doc: Doc, page: number, before: PageObject[], after: PageObject[]) {
  if (!after.some(one => isScan(one, doc.pages[page]!))) return false
  const [old, now] = [before, after].map(all => all.filter(isEditableText).filter(hasInk))
  const [left, come] = [withoutTwins(old!, now!), withoutTwins(now!, old!)]
  if (!come.length) return false
  const picture = await doc.engine.call('render', doc.id, page, { scale: SCALE, hideText: true })
  // Coloured ink is dark in one of the three.
  const darkest = (at: number) => Math.min(...picture.data.subarray(at, at + 3))
  const isInked = ({ box }: PageObject) => {
    const area = lettersIn(box)
    const values: number[] = []
    for (let y = Math.round(area.y * SCALE); y < (area.y + area.h) * SCALE; y++)
      for (let x = Math.round(area.x * SCALE); x < (area.x + area.w) * SCALE; x++)
        values.push(darkest(4 * (y * picture.w + x)))
    const paper = median(values) ?? 0
    return values.filter(value => value < paper - INK).length > DUST
  }
  return come.some(isInked) && !left.some(isInked)
}

/** What a change of the page's text has run into, given the objects that the page had before. */
export async function pageOverrun(doc: Doc, page: number, before: PageObject[]) {
  const fields = (await doc.annots(page)).filter(
    ({ type, flags }) => type === WIDGET && !flags?.includes('hidden')
  )
  const boxes = fields.map(({ rect }) => fromE(rect))
  const { objs } = await pageBlocks(doc, page)
  const angles = new Set(objs.filter(isEditableText).map(({ angle = 0 }) => angle))
  const found = [0, ...Array.from(angles).filter(angle => angle && angle % 90 === 0)].flatMap(
    angle => {
      const { page: size, boxOf, objectOf } = levelledPage(angle, doc.pages[page]!)
      return overrunOf(before.map(objectOf), objs.map(objectOf), size, boxes.map(boxOf)) ?? []
    }
  )[0]
  return found ?? ((await runsOverScan(doc, page, before, objs)) ? 'scan' : undefined)
}

/** Tells the user of it. */
export async function noteOverrun(
  doc: Doc,
  page: number,
  before: PageObject[],
  isNew = false
): Promise<void> {
  const overrun = await pageOverrun(doc, page, before)
  // New text stands where the user has put it, perhaps on a whiteout or in a form.
  if (overrun && (!isNew || overrun === 'edge'))
    app.toast(NOTICES[overrun], 'info', undefined, 9000)
}
