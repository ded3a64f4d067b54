// Breaking runs of text into paragraphs, words and lines. Fonts are chosen and measured by the caller.
import { markerOf } from '../../common/list-markers'
import type { TypesetRun } from '../content/content-types'
import { composeText, plainSpacing } from './fonts'
import { type Paragraph, paragraphOf } from './itemize'

/** The part of a word that has one run, one font and one direction. */
export interface Piece {
  text: string
  level: number
  run: TypesetRun
  /** Its own width, and that of a space after it. */
  width: number
  space: number
}

/** What stands between two places where a line may break. */
export interface Word<P extends Piece> {
  pieces: P[]
  width: number
  /** The spaces before it, and their bidi level. */
  spaces: number
  spaceLevel: number
}

export interface Line<P extends Piece> {
  words: { word: Word<P>; gap: number }[]
  width: number
  rtl: boolean
  /** The indent, on the side where the line starts. */
  offset: number
  /** The last line of its paragraph. */
  last: boolean
}

/** Thai, Lao, Myanmar and Khmer have no spaces between words, so finding them takes a dictionary. */
const UNSPACED = /[\u0e00-\u0eff\u1000-\u109f\u1780-\u17ff]{2,}/g
let dictionary: Intl.Segmenter | undefined

/**
 * The library unpacks its tables when it is evaluated, which would delay every engine's first page. The
 * bundler puts that off for `require`, and the path makes it bundle the library for Node as well.
 */
const linebreak = (): typeof import('linebreak') => require('../../node_modules/linebreak')

/** The offsets before which a line may break (UAX #14). */
export function breakOpportunities(text: string): Set<number> {
  const { LineBreaker } = linebreak()
  const offsets = new Set(Array.from(new LineBreaker(text), ({ position }) => position))
  // As in a browser, and so in the editor, a path or a web address isn't broken at its slashes.
  for (const { index } of text.matchAll(/\/(?=\w)/g)) offsets.delete(index + 1)
  for (const { 0: stretch, index } of text.matchAll(UNSPACED)) {
    dictionary ??= new Intl.Segmenter('th', { granularity: 'word' })
    for (const word of dictionary.segment(stretch)) if (word.index) offsets.add(index + word.index)
  }
  return offsets
}

interface Words<P extends Piece> {
  words: Word<P>[]
  rtl: boolean
}

/** Sets a stretch of a paragraph that lies in one run; answers its pieces in logical order. */
type Measure<P> = (paragraph: Paragraph, from: number, to: number, run: TypesetRun) => P[]

/** The words of each paragraph. Spaces at a paragraph's end are dropped. */
export function splitWords<P extends Piece>(
  runs: TypesetRun[],
  reorders: boolean,
  measure: Measure<P>
): Words<P>[] {
  const paragraphs = [{ text: '', runAt: [] as TypesetRun[] }]
  for (const run of runs)
    for (const [i, part] of run.text.split(/\r\n?|[\n\v\u2028\u2029]/).entries()) {
      if (i) paragraphs.push({ text: '', runAt: [] })
      const paragraph = paragraphs[paragraphs.length - 1]
      paragraph.text += composeText(part)
      while (paragraph.runAt.length < paragraph.text.length) paragraph.runAt.push(run)
    }
  return paragraphs.map(({ text, runAt }) => {
    const paragraph = paragraphOf(plainSpacing(text), reorders)
    const breaks = breakOpportunities(text)
    const words: Word<P>[] = []
    let end = 0
    for (let from = 0; from < text.length; from++) {
      if (text[from] === ' ') continue
      let to = from + 1
      while (to < text.length && text[to] !== ' ' && !breaks.has(to) && runAt[to] === runAt[from])
        to++
      if (from > end || breaks.has(from) || !words.length)
        words.push({ pieces: [], width: 0, spaces: from - end, spaceLevel: paragraph.levels[end] })
      const word = words[words.length - 1]
      for (const piece of measure(paragraph, from, to, runAt[from])) {
        word.pieces.push(piece)
        word.width += piece.width
      }
      end = to
      from = to - 1
    }
    return { words, rtl: paragraph.rtl }
  })
}

interface Breaking {
  /** 0 doesn't wrap. */
  width: number
  indent: number
  lists: boolean
}

export function breakLines<P extends Piece>(
  { words, rtl }: Words<P>,
  { width, indent, lists }: Breaking
): Line<P>[] {
  const spaceAfter = (word: Word<P>) => word.pieces[word.pieces.length - 1].space
  const firstGap = words.length ? words[0].spaces * words[0].pieces[0].space : 0
  let hanging = Math.max(0, -indent)
  if (lists && words[1]?.spaces && markerOf(textOf(words[0])))
    // The lines that follow start under the text, not under the marker.
    hanging =
      Math.max(0, indent) +
      firstGap +
      words[0].width +
      Math.max(1, words[1].spaces) * spaceAfter(words[0])

  let line: Line<P> = { words: [], width: 0, rtl, offset: Math.max(0, indent), last: false }
  const lines = [line]
  words.forEach((word, i) => {
    let gap = i ? word.spaces * spaceAfter(words[i - 1]) : firstGap
    const room = width + 0.5 - line.offset - line.width
    if (width && line.words.length && gap + word.width > room) {
      line = { words: [], width: 0, rtl, offset: hanging, last: false }
      lines.push(line)
      gap = 0
    }
    line.words.push({ word, gap })
    line.width += gap + word.width
  })
  line.last = true
  return lines
}

function textOf(word: Word<Piece>): string {
  return word.pieces.map(piece => piece.text).join('')
}
