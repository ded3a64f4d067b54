// Breaking runs of text into paragraphs, words and lines. Fonts are chosen and measured by the caller.
import type { TypesetRun } from '../content/content-types'

/** The part of a word that lies in one run. */
export interface Piece {
  text: string
  run: TypesetRun
  /** Its own width, and that of a space after it. */
  width: number
  space: number
}

export interface Word<P extends Piece> {
  pieces: P[]
  width: number
  /** The spaces before it. */
  spaces: number
}

export interface Line<P extends Piece> {
  words: { word: Word<P>; gap: number }[]
  width: number
  /** How far right the line starts. */
  offset: number
  /** The last line of its paragraph. */
  last: boolean
}

const LIST_MARKER =
  /^(?:[\u2022\u25e6\u25aa\u25ab\u2023\u2043\u2013\u2014*-]|\(?(?:\d{1,3}|[a-z]|[ivx]{1,4})[.)])$/i

/** Paragraphs of words. Only line breaks and spaces part them; spaces at a paragraph's end are dropped. */
export function splitWords<P extends Piece>(
  runs: TypesetRun[],
  measure: (text: string, run: TypesetRun) => P
): Word<P>[][] {
  const paragraphs: Word<P>[][] = [[]]
  let spaces = 0
  let word: Word<P> | null = null
  for (const run of runs)
    for (const [part] of run.text
      .replace(/\r\n?|[\v\u2028\u2029]/g, '\n')
      .matchAll(/\n| +|[^\n ]+/g)) {
      if (part === '\n') {
        paragraphs.push([])
        spaces = 0
        word = null
      } else if (part[0] === ' ') {
        spaces += part.length
        word = null
      } else {
        if (!word) {
          word = { pieces: [], width: 0, spaces }
          paragraphs[paragraphs.length - 1].push(word)
          spaces = 0
        }
        const piece = measure(part, run)
        word.pieces.push(piece)
        word.width += piece.width
      }
    }
  return paragraphs
}

interface Breaking {
  /** 0 doesn't wrap. */
  width: number
  indent: number
  lists: boolean
}

export function breakLines<P extends Piece>(
  words: Word<P>[],
  { width, indent, lists }: Breaking
): Line<P>[] {
  const spaceAfter = (word: Word<P>) => word.pieces[word.pieces.length - 1].space
  const firstGap = words.length ? words[0].spaces * words[0].pieces[0].space : 0
  let hanging = Math.max(0, -indent)
  if (lists && words.length > 1 && LIST_MARKER.test(textOf(words[0])))
    // The lines that follow start under the text, not under the marker.
    hanging =
      Math.max(0, indent) +
      firstGap +
      words[0].width +
      Math.max(1, words[1].spaces) * spaceAfter(words[0])

  let line: Line<P> = { words: [], width: 0, offset: Math.max(0, indent), last: false }
  const lines = [line]
  words.forEach((word, i) => {
    let gap = i ? word.spaces * spaceAfter(words[i - 1]) : firstGap
    const room = width + 0.5 - line.offset - line.width
    if (width && line.words.length && gap + word.width > room) {
      line = { words: [], width: 0, offset: hanging, last: false }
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
