// A page's text as the words of a text layer, for when the page becomes a picture.
import { hasRightToLeft } from '../../common/bidi'
import { HAS_BOX, HYPHEN } from '../../common/text-flags'
import type { OcrWord } from '../content/content-types'
import type { OpenDocument } from '../open-document'
import { render } from '../reading/rendering'
import { pageText } from '../reading/text-reading'
import type { PagePixels, Rect } from '../types'

const LONGEST_PX = 2000

/** Only the words that show: those under a black box or in a hidden layer must not outlive their page. */
export function pageWords(doc: OpenDocument, page: number): OcrWord[] {
  const words = wordsOf(doc, page)
  if (!words.length) return words
  const { w, h } = doc.geo(page)
  const scale = Math.min(2, LONGEST_PX / Math.max(w, h))
  const picture = render(doc, page, { scale, forms: false })
  return words.filter(word => shows(word, picture, scale))
}

function wordsOf(doc: OpenDocument, page: number): OcrWord[] {
  const { chars, boxes, flags } = pageText(doc, page)
  const words: OcrWord[] = []
  let word: OcrWord | null = null
  for (const [i, read] of chars.entries()) {
    const text = flags[i] & HYPHEN ? '-' : read
    if (!text.trim() || !(flags[i] & HAS_BOX)) {
      word = null
      continue
    }
    const [x, y, w, h] = boxes.subarray(4 * i, 4 * i + 4)
    // A word of one character runs as the one before it does.
    const char = { text, x, y, w, h, angle: words.at(-1)?.angle ?? 0 }
    const angle = word && [...word.text].length === 1 ? directionOf(word, char) : char.angle
    if (word && continues(upright(word, angle), upright(char, angle), text))
      Object.assign(word, united(word, char), { text: word.text + text, angle })
    else {
      word = char
      words.push(word)
    }
  }
  // The first word has none before it.
  if (words[0]?.text.length === 1 && words[1]) words[0].angle = words[1].angle
  return words
}

/** The quarter turn of a baseline that leads from a word's first character to its second. */
function directionOf(first: OcrWord, second: OcrWord): number {
  const sign = hasRightToLeft(first.text + second.text) ? -1 : 1
  const dx = sign * (second.x + second.w / 2 - first.x - first.w / 2)
  const dy = sign * (second.y + second.h / 2 - first.y - first.h / 2)
  // Accents and superscripts move by less than half a character.
  if (Math.abs(dy) > Math.max(Math.abs(dx), second.h / 2)) return dy < 0 ? 90 : 270
  return dx < -second.w / 2 ? 180 : 0
}

/** The box on a page that is turned so that text at this angle runs level. */
function upright({ x, y, w, h }: Rect, angle: number): Rect {
  return angle ? upright({ x: -y - h, y: x, w: h, h: w }, angle - 90) : { x, y, w, h }
}

function continues(word: Rect, { x, y, w, h }: Rect, text: string): boolean {
  const gap = 0.6 * h
  const isBack = hasRightToLeft(text) ? x + w < word.x - gap : x < word.x - 1
  return Math.abs(y - word.y) <= gap && x <= word.x + word.w + gap && !isBack
}

function united(a: Rect, b: Rect): Rect {
  const [x, y] = [Math.min(a.x, b.x), Math.min(a.y, b.y)]
  return { x, y, w: Math.max(a.x + a.w, b.x + b.w) - x, h: Math.max(a.y + a.h, b.y + b.h) - y }
}

/** The share of a word's box that is left out at each side: what covers the word may be tighter. */
const RIM = 0.2

/** Whether the middle of the word's box has more than one colour. */
function shows({ x, y, w, h }: Rect, picture: PagePixels, scale: number): boolean {
  const span = (from: number, size: number, limit: number) => [
    Math.max(0, Math.floor((from + RIM * size) * scale)),
    Math.min(limit, Math.ceil((from + (1 - RIM) * size) * scale))
  ]
  const [[left, right], [top, bottom]] = [span(x, w, picture.w), span(y, h, picture.h)]
  const pixels = new Uint32Array(picture.data.buffer)
  for (let row = top; row < bottom; row++)
    for (let column = left; column < right; column++)
      if (pixels[row * picture.w + column] !== pixels[top * picture.w + left]) return true
  return false
}
