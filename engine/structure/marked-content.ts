// Puts marked-content sequences (ISO 32000-1, 14.6) into a page's content stream. They are all that
// changes, so the page looks as before.
import { OPENS_LINE } from '../../common/line-marks'
import { ContentScanner } from '../content/content-scanner'
import type { MarkedSequence, PageContent, StreamPosition } from '../content/page-content'
import type { PageStream } from '../content/page-stream'
import { decodeName, named } from '../file/edited-file'
import { type PdfDict, Ref, readValue, tokens, writeValue } from '../file/pdf-syntax'

/** The property list entries that hold without a structure tree. */
const OWN_ENTRIES = ['ActualText', 'Alt', 'E', 'Lang']

interface Edit {
  start: number
  end: number
  text: string
}

export class PageMarks {
  private readonly edits: Edit[] = []
  /** The sequences that are taken away, by where they begin. */
  private readonly lost = new Set<number>()
  private readonly artifacts = new Set<number>()

  constructor(
    private readonly stream: PageStream,
    private readonly content: PageContent
  ) {
    const scanner = new ContentScanner(content.text)
    const open: boolean[] = []
    while (scanner.next()) {
      const { op, start, end } = scanner
      if (op === 'BMC' || op === 'BDC') open.push(this.begin(scanner))
      else if (op === 'EMC' && open.pop()) this.edits.push({ start, end, text: '' })
    }
  }

  /** Answers whether the sequence is taken away altogether. */
  private begin(scanner: ContentScanner): boolean {
    const { op, start, end } = scanner
    const tag = scanner.operand(op === 'BDC' ? 1 : 0)
    if (decodeName(tag) === '/Artifact') this.artifacts.add(start)
    const properties = op === 'BDC' ? this.propertiesOf(scanner.operand()) : new Map()
    // Within a tagged sequence it would keep some readers from the text behind it.
    const isLine = OPENS_LINE.test(this.content.text.slice(start, end))
    if (!properties.has('MCID') && !isLine) return false
    const rest = new Map(
      [...properties].filter(([key, value]) => OWN_ENTRIES.includes(key) && !(value instanceof Ref))
    )
    this.edits.push({ start, end, text: rest.size ? `${tag} ${writeValue(rest)} BDC` : '' })
    if (rest.size) return false
    this.lost.add(start)
    return true
  }

  private propertiesOf(operand: string): PdfDict {
    const { file, resources } = this.stream
    const isName = operand.startsWith('/')
    const lists = resources.get('Properties') ?? new Map()
    return file.dict(isName ? named(lists, operand) : readValue(operand, 0)?.value)
  }

  /** Whether an object is marked as an artifact already. */
  isArtifact(object: number): boolean {
    for (let mark = this.content.objects[object].mark; mark; mark = mark.outer)
      if (this.artifacts.has(mark.start)) return true
    return false
  }

  /**
   * The content stream with a sequence around each run of objects of one owner, and without the old
   * MCIDs. `open` gives the BDC operation of each sequence, in the order of the content. Objects without an
   * owner stay as they are.
   */
  write<Owner>(owners: (Owner | undefined)[], open: (owner: Owner) => string): string {
    for (let first = 0; first < owners.length; ) {
      const owner = owners[first]
      let last = first
      while (last + 1 < owners.length && owners[last + 1] === owner) last++
      if (owner !== undefined)
        while (first <= last) {
          const span = this.longestSpan(first, last)
          this.edits.push({ start: span.start, end: span.start, text: open(owner) })
          this.edits.push({ start: span.end, end: span.end, text: 'EMC' })
          first = span.last + 1
        }
      first = last + 1
    }
    return this.edited()
  }

  /**
   * The longest stretch of the objects from `first` on that one sequence can hold: it must begin and end in the
   * same text object, graphics state level and marked content.
   */
  private longestSpan(first: number, last: number): { start: number; end: number; last: number } {
    const { gaps, objects } = this.content
    let best = { start: objects[first].at, end: objects[first].end, last: first - 1 }
    for (const open of [gaps[first], objects[first]])
      for (let at = first; at <= last; at++) {
        if (at > first && !this.isWithin(gaps[at], open)) break
        if (at <= best.last) continue
        if (this.isLevel(gaps[at + 1], open))
          best = { start: open.at, end: gaps[at + 1].at, last: at }
        else if (this.isLevel(objects[at], open))
          best = { start: open.at, end: objects[at].end, last: at }
      }
    return best
  }

  private isLevel(a: StreamPosition, b: StreamPosition): boolean {
    return (
      a.inText === b.inText &&
      a.state.depth === b.state.depth &&
      this.markAt(a.mark) === this.markAt(b.mark)
    )
  }

  /** Whether what is open at `outer` is still open at a place behind it. */
  private isWithin(place: StreamPosition, outer: StreamPosition): boolean {
    if (outer.inText && !place.inText) return false
    if (place.state.depth < outer.state.depth) return false
    const wanted = this.markAt(outer.mark)
    let mark = this.markAt(place.mark)
    while (mark && mark !== wanted) mark = this.markAt(mark.outer)
    return mark === wanted
  }

  /** The innermost sequence that stays. */
  private markAt(mark: MarkedSequence | undefined): MarkedSequence | undefined {
    let found = mark
    while (found && this.lost.has(found.start)) found = found.outer
    return found
  }

  private edited(): string {
    const { text } = this.content
    let at = 0
    const parts: string[] = []
    for (const edit of this.edits.sort((a, b) => a.start - b.start)) {
      parts.push(text.slice(at, edit.start), edit.text)
      at = Math.max(at, edit.end)
    }
    return [...parts, text.slice(at)].filter(part => part).join('\n')
  }
}

/** In thousandths of an em. Columns are hardly closer, and words seldom as far apart. */
const COLUMN_GAP = 800

/**
 * Makes several text-showing operations of one that sets text in several columns, as TeX does with the rows of
 * tables. The glyphs stay where they are.
 */
export function splitAtGaps(content: string): string {
  const scanner = new ContentScanner(content)
  const parts: string[] = []
  let at = 0
  while (scanner.next()) {
    if (scanner.op !== 'TJ') continue
    const pieces = piecesOf(scanner.operand())
    if (pieces.length < 2) continue
    parts.push(content.slice(at, scanner.start), pieces.map(piece => `[${piece}] TJ`).join(' '))
    at = scanner.end
  }
  return parts.join('') + content.slice(at)
}

function piecesOf(array: string): string[] {
  const pieces = ['']
  let gap = 0
  let hasText = false
  for (const token of tokens(array.slice(1, -1))) {
    const isString = /^[(<]/.test(token)
    if (isString && gap <= -COLUMN_GAP && hasText) pieces.push('')
    if (isString) [gap, hasText] = [0, true]
    else gap += Number(token) || 0
    pieces[pieces.length - 1] += token
  }
  return pieces
}
