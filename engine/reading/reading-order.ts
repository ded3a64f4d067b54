// The logical order of a page's characters where PDFium's own is wrong. It mistakes the order and the ends of lines, and
// says an ActualText more than once. So the order is worked out again here from where the characters stand.
import { hasRightToLeft } from '../../common/bidi'
import { needsShaping } from '../../common/scripts'
import { clippedTexts } from '../content/clipped-text'
import { type LoadedPage, objectsOf } from '../content/loaded-page'
import type { PdfEngine } from '../pdf-engine'
import { PDFIUM_HYPHEN } from '../pdfium'
import type { Bounds } from '../polygons'
import { type ActualText, actualTexts, hasTextInForms } from './actual-texts'
import { blanksOnLetters } from './blanks-on-letters'
import { brokenLines } from './broken-lines'
import { cascadingOrder } from './cascading-lines'
import { cellEdges } from './cell-edges'
import { doubledLetters, shadowLetters } from './doubled-letters'
import { drawnLines } from './drawn-lines'
import { withDropCaps } from './drop-caps'
import { interleavedOrder } from './interleaved-text'
import { withLateCells } from './late-cells'
import { lineEnds } from './line-ends'
import { joined, lineOrderer, type TextChar, type TextPage } from './line-order'
import { madeUpBlanks } from './made-up-blanks'
import { missingBlanks } from './missing-blanks'
import { type RestoredLetters, restoredLetters } from './restored-letters'
import { type RowOrder, rowOrder } from './row-order'
import { unseenBlanks } from './unseen-blanks'

/** Stands for the hyphen and the line break in a word hyphenated at a line end. */
export const LINE_END_HYPHEN = '\ufffe'
const SPACE = 32
const SOFT_HYPHEN = '\u00ad'
const TYPOGRAPHIC_HYPHEN = '\u2010'
/** Hyphens that PDFium passes on as they are: soft ones, and typographic ones at a line's end. */
const SOFT_OR_TYPOGRAPHIC = /\u00ad|\u2010\r/
/** No mark comes before U+0300, which is quickly told. */
const MARK = /(?![\0-\u02ff])\p{M}/u

/** Whether letters of the text may have marks, or run to the left. */
const mayHaveClusters = (text: string) => needsShaping(text) || MARK.test(text)

type Page = Pick<LoadedPage, 'docPtr' | 'pageIdx' | 'pagePtr' | 'getTextPage'>

/**
 * All characters of a page in logical order; null where PDFium's own order is right. `turns` is the page's
 * rotation in quarters.
 */
export const readingOrder = (engine: PdfEngine, page: Page, turns: number) =>
  readInOrder(engine, page, turns).order

const joinedMaps = (a: RowOrder['spaces'] | null, b: RowOrder['spaces'] | null) =>
  a && b ? new Map([...a, ...b]) : (a ?? b)

interface PageReading {
  text: string
  order: TextChar[] | null
  /** The text objects that reach beyond a clipping path, with its box. */
  clips: Map<number, Bounds>
}

/** As `readingOrder`, with the page's text and what was looked up on the way. */
export function readInOrder(engine: PdfEngine, page: Page, turns: number): PageReading {
  const { m, mem } = engine
  const textPage = page.pagePtr ? page.getTextPage() : 0
  const count = textPage ? m.FPDFText_CountChars(textPage) : 0
  if (count <= 0) return { text: '', order: null, clips: new Map() }
  const all = mem.with((count * 2 + 1) * 2, ptr =>
    m.FPDFText_GetText(textPage, 0, count, ptr) > 1 ? m.pdfium.UTF16ToString(ptr) : ''
  )
  const lines = drawnLines(engine, textPage, all)
  const hasClusters = mayHaveClusters(all)
  const orderOf = hasRightToLeft(all) ? cascadingOrder : interleavedOrder
  const ordered =
    rowOrder(engine, textPage, turns, all, lines) ??
    (turns ? null : orderOf(engine, textPage, all, lines))
  const withCaps = turns ? ordered : withDropCaps(engine, textPage, all, ordered)
  const rows =
    turns || withCaps?.isFinal ? withCaps : withLateCells(engine, textPage, all, lines, withCaps)
  const restored = restoredLetters(engine, page, all)
  const { unseen, hasSharedPlace } = unseenBlanks(engine, textPage, lines.length ? all : '')
  const onLetters = blanksOnLetters(engine, textPage, all, lines)
  const blanksMadeUp = joinedMaps(
    joinedMaps(joinedMaps(unseen, onLetters.spaces), doubledLetters(engine, textPage, all)),
    turns
      ? null
      : joinedMaps(brokenLines(engine, textPage, all), madeUpBlanks(engine, textPage, all, lines))
  )
  const shadows = shadowLetters(engine, textPage, all)
  const madeUp = joinedMaps(blanksMadeUp, shadows?.spaces ?? null)
  const objects = objectsOf(engine, page)
  const spans =
    hasClusters || hasSharedPlace || hasTextInForms(engine, objects)
      ? actualTexts(engine, page)
      : new Map<number, ActualText>()
  const clips = clippedTexts(engine, page, objects)
  const edges = cellEdges(engine, textPage, count, clips)
  const blanks = new Set([
    ...onLetters.parted,
    ...missingBlanks(engine, textPage, all, lines),
    ...(rows?.dropped ?? []),
    ...(shadows?.blanks ?? [])
  ])
  const isChanged = rows || hasClusters || restored || madeUp || SOFT_OR_TYPOGRAPHIC.test(all)
  if (!isChanged && !spans.size && !edges.size && !blanks.size)
    return { text: all, order: null, clips }
  const known = { engine, textPage, count, spans, all, rows, restored, madeUp, edges, blanks }
  const order = orderedLines(known)
  return { text: joined(order), order, clips }
}

interface PageChars extends TextPage {
  /** The page's text. */
  all: string
  rows: RowOrder | null
  restored: RestoredLetters | null
  /** What stands in the place of blanks and line ends that PDFium has made up. */
  madeUp: RowOrder['spaces'] | null
  /** The characters that begin a cell. */
  edges: Set<number>
  /** Those before which PDFium misses a blank. */
  blanks: Set<number>
}

function orderedLines(page: PageChars): TextChar[] {
  const { engine, textPage, count, spans, all, rows, restored, madeUp, edges, blanks } = page
  const { m } = engine
  const isRightToLeft = hasRightToLeft(all)
  const indexAt = (i: number) => (rows ? rows.order[i] : i)
  /** Of a letter that reads as a control character, it is that of the letter. */
  const codeAt = (i: number) =>
    restored?.letters.get(indexAt(i))?.text.codePointAt(0) ??
    m.FPDFText_GetUnicode(textPage, indexAt(i))
  const { goesOn, dividesWord, isLastSpace } = lineEnds(page, isRightToLeft, indexAt, codeAt)
  const inOrder = lineOrderer(page, all, rows?.isFinal)
  const ordered: TextChar[] = []
  let line: TextChar[] = []
  const endLine = () => {
    for (const char of inOrder(line)) ordered.push(char)
    line = []
  }
  const addMissingBlank = (index: number) => {
    const [before, endsCell] = [line.at(-1), edges.has(index)]
    if (!before || !(endsCell || blanks.has(index))) return
    if (before.text !== ' ') line.push({ index: before.index, text: ' ', endsCell, isAdded: true })
    else if (endsCell) line[line.length - 1] = { ...before, endsCell }
  }
  const said = new Set<ActualText>()
  /** What stretches a justified Arabic word often has no text, and PDFium gives its character code instead. */
  const isStretch = (index: number) =>
    isRightToLeft &&
    m.FPDFText_HasUnicodeMapError(textPage, index) === 1 &&
    /^$|\p{Script=Arabic}/u.test(line.at(-1)?.text ?? ' ')
  /** What a character says where PDFium has another text for it; null where its own is right. */
  const restoredAt = (i: number): TextChar[] | null => {
    const index = indexAt(i)
    const span =
      spans.size && codeAt(i) !== SPACE
        ? spans.get(m.FPDFText_GetTextObject(textPage, index))
        : undefined
    if (span) {
      const isSaid = said.has(span)
      said.add(span)
      return isSaid ? [] : Array.from(span.text, text => ({ index, text, span }))
    }
    const letter = restored?.letters.get(index)
    if (letter) return Array.from(letter.text, text => ({ index, text, accents: letter.accents }))
    return isStretch(index) ? [{ index, text: '' }] : null
  }
  for (let i = 0; i < count; i++) {
    const index = indexAt(i)
    const space = rows?.spaces.get(index) ?? restored?.spaces.get(index) ?? madeUp?.get(index)
    if (space !== undefined) {
      if (space === '\n') endLine()
      if (space) (space === '\n' ? ordered : line).push({ index, text: space })
      continue
    }
    if (goesOn(i)) {
      line.push({ index, text: ' ' })
      i++
      continue
    }
    addMissingBlank(index)
    const chars = restoredAt(i)
    if (chars) {
      line.push(...chars)
      continue
    }
    const text = textAt(page, index)
    if (!text) continue
    if ((text === '-' || text === TYPOGRAPHIC_HYPHEN) && dividesWord(i, line.at(-1)?.text)) {
      endLine()
      ordered.push({ index, text: LINE_END_HYPHEN })
      i += 2
      continue
    }
    const endsLine = /[\r\n\ufffe]/.test(text) || (text === ' ' && isLastSpace(i))
    if (endsLine) endLine()
    const target = endsLine ? ordered : line
    target.push({ index, text })
  }
  endLine()
  return ordered
}

/** PDFium's text for a character; none for a soft hyphen that nobody sees. */
function textAt(page: TextPage, index: number): string {
  const code = page.engine.m.FPDFText_GetUnicode(page.textPage, index)
  const text = code === PDFIUM_HYPHEN ? LINE_END_HYPHEN : String.fromCodePoint(code % 0x110000)
  if (text !== SOFT_HYPHEN) return text
  return isSeen(page, index) ? '-' : ''
}

/** In heights of a character: the ink of a hyphen is no higher. */
const HIGHEST_HYPHEN = 0.2

/** A soft hyphen that only allows a break takes no room, or shares the glyph of a character beside it. */
function isSeen({ engine: { m, mem }, textPage }: TextPage, index: number): boolean {
  return mem.with(48, ptr => {
    const leftOf = (at: number) => {
      m.FPDFText_GetLooseCharBox(textPage, at, ptr + 32)
      return mem.f32(ptr + 32)
    }
    if (leftOf(index + 1) === leftOf(index)) return false
    m.FPDFText_GetCharBox(textPage, index, ptr, ptr + 8, ptr + 16, ptr + 24)
    const [left, right, bottom, top] = [0, 1, 2, 3].map(i => mem.f64(ptr, i))
    const height = mem.f32(ptr + 32, 1) - mem.f32(ptr + 32, 3)
    return right > left && top - bottom < HIGHEST_HYPHEN * height
  })
}
