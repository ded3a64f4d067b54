// The bullets of lists that are no characters: dots, balls and squares, on which a number may stand, as slides have them.
import { readsRightToLeft } from '../../../common/bidi'
import { OBJECT } from '../../../common/page-objects'
import { holdsCentre, type Rect } from '../../../common/rects'
import { isBulletOf } from '../../../common/text-lines'
import type { PageObject } from '../../../engine/content/content-types'
import type { BlockLine, TextObject } from './lines'

/** In ems of the line: a ball with a number is larger than a dot. */
const LARGEST = 1.6
/** In points: how much the bullets of one list may differ in size and place. */
const ALIKE = 0.5

const isNear = (a: number, b: number) => Math.abs(a - b) < ALIKE
const areAlike = (a: Rect, b: Rect) => isNear(a.w, b.w) && isNear(a.h, b.h)
const isShape = ({ type, active }: PageObject) => active && type !== OBJECT.text

/**
 * The numbers of lists that stand on a shape, by its key. They look like other text on a coloured ground, but count on
 * from one to the next.
 */
export function numbersOnShapes(
  objects: PageObject[],
  texts: TextObject[]
): Map<number, TextObject> {
  const numbers = texts.filter(({ text }) => /^\s*\d{1,2}\s*$/.test(text))
  if (numbers.length < 2) return new Map()
  const isBeside = (box: Rect) => (text: TextObject) =>
    text.box.x > box.x &&
    isBulletOf({ ...text.box, base: text.base[1], size: text.size }, box, LARGEST)
  const found = objects.filter(isShape).flatMap(({ k, box }) => {
    const number = numbers.find(one => one.k > k && holdsCentre(box, one.box))
    return number && texts.some(isBeside(box)) ? { k, box, number } : []
  })
  const inLists = found.filter(({ box, number }) =>
    found.some(
      other =>
        areAlike(other.box, box) &&
        isNear(other.box.x, box.x) &&
        Math.abs(Number(other.number.text) - Number(number.text)) === 1
    )
  )
  return new Map(inLists.map(({ k, number }) => [k, number]))
}

/** The lines that begin with a drawn bullet, by the key of its shape. */
export function linesWithBullets(
  objects: PageObject[],
  lines: BlockLine[]
): Map<number, BlockLine> {
  const found = objects.filter(isShape).flatMap(({ k, type, box, color }) => {
    const line = lines.find(
      one => isBulletOf(one, box, LARGEST) && box.x < one.x !== readsRightToLeft(one.text)
    )
    if (!line) return []
    // Of a list with a single entry, nothing but a dot in the colour of its text is a bullet for sure.
    const isDot = type === OBJECT.path && color === line.obj.color && isBulletOf(line, box)
    return { k, type, box, line, isDot }
  })
  const isInList = ({ type, box, line }: (typeof found)[number]) =>
    found.some(
      other =>
        other.line !== line &&
        other.type === type &&
        areAlike(other.box, box) &&
        isNear(other.line.start - other.box.x, line.start - box.x)
    )
  return new Map(found.filter(one => one.isDot || isInList(one)).map(({ k, line }) => [k, line]))
}
