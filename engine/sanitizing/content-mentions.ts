// Redacted words in content streams, where the user could not mark them: in the alternate text of marked
// content, in tiling patterns, and in what no page shows, such as template pages and hidden fields.
import { ContentScanner } from '../content/content-scanner'
import { type Content, ContentWalker } from '../content/content-walker'
import { positionedTexts, readTexts, type ShownTexts } from '../content/glyph-positions'
import type { EditedFile } from '../file/edited-file'
import { nameTreeEntries } from '../file/name-tree'
import { mapValue, Ref, readValue, textIfString, textString, writeValue } from '../file/pdf-syntax'
import type { pacer } from '../pacing'
import type { PdfEngine } from '../pdf-engine'
import { glyphReadings } from '../redaction/glyph-text'
import { TextCutter } from '../redaction/text-cutting'
import { annotShows, STAND_IN } from './mentions'

export type Pace = ReturnType<typeof pacer>

/** Visits each content once, with the first page that shows it. What no page shows comes last. */
export async function eachContent(
  file: EditedFile,
  pages: Ref[],
  pace: Pace,
  visit: (content: Content, page?: number) => void
): Promise<void> {
  const seen = new Set<string>()
  let page: number | undefined
  const walker = new ContentWalker(file, {
    annots: annot => page === undefined || annotShows(file, annot),
    done(content) {
      const key = content.parts.map(({ ref }) => ref.num).join()
      if (!seen.has(key)) visit(content, page)
      seen.add(key)
    }
  })
  for (const [index, ref] of pages.entries()) {
    await pace(index, pages.length)
    page = index
    walker.page(ref)
  }
  page = undefined
  const templates = nameTreeEntries(file, file.dict(file.catalog.get('Names')).get('Templates'))
  for (const [, template] of templates) walker.page(template)
  for (let num = 1; num < file.end; num++) {
    await pace(pages.length, pages.length)
    if (!seen.has(String(num))) walker.unvisited(new Ref(num))
  }
}

interface Edit {
  start: number
  end: number
  text: string
}

/** Answers in how many places. Text that a page shows is the user's to mark or to leave. */
export async function removeContentMentions(
  engine: PdfEngine,
  file: EditedFile,
  pages: Ref[],
  words: RegExp,
  pace: Pace
): Promise<number> {
  let count = 0
  const shown = new Set<number>()
  await eachContent(file, pages, pace, (content, page) => {
    const streams = content.parts.map(({ ref }) => ref.num)
    if (page !== undefined) for (const num of streams) shown.add(num)
    // A template may share some of its streams with a page.
    const mayCut = content.kind === 'pattern' || !streams.some(num => shown.has(num))
    const cutter = mayCut ? cutterOf(engine, file, content, words) : undefined
    if (!cutter && !/BDC|DP/.test(content.text)) return
    const edits: Edit[] = []
    const scan = new ContentScanner(content.text)
    while (scan.next()) {
      const text = cutter?.cut(scan)?.rest ?? withoutAlternateText(scan, words)
      if (text !== undefined) edits.push({ start: scan.start, end: scan.end, text })
    }
    count += applyEdits(file, content, edits)
  })
  return count
}

/** None when the content doesn't show the words. */
function cutterOf(engine: PdfEngine, file: EditedFile, content: Content, words: RegExp) {
  const matched = (texts: ShownTexts) =>
    glyphReadings(file, texts)
      .flatMap(({ text, glyphs }) =>
        [...text.matchAll(words)].flatMap(match =>
          glyphs.slice(match.index, match.index + match[0].length)
        )
      )
      .filter(glyph => glyph !== undefined)
  const { text, resources } = content
  // Finding the positions takes far longer than reading.
  if (!matched(readTexts(file, text, resources, { settings: {} }).texts).length) return undefined
  const texts = positionedTexts(engine, file, text, resources, { settings: {} })
  return new TextCutter(texts, new Set(matched(texts)))
}

/** A marked-content operation with the words replaced in its inline property list, if they are there. */
function withoutAlternateText(scan: ContentScanner, words: RegExp): string | undefined {
  if (scan.op !== 'BDC' && scan.op !== 'DP') return undefined
  const properties = readValue(scan.operand(), 0)?.value
  let isChanged = false
  const rest = mapValue(properties ?? [], token => {
    const text = textIfString(token)
    if (text.search(words) < 0) return token
    isChanged = true
    return textString(text.replace(words, STAND_IN))
  })
  return isChanged ? `${scan.operand(1)} ${writeValue(rest)} ${scan.op}` : undefined
}

/** Answers how many were made: an operation that spans two streams stays. */
function applyEdits(file: EditedFile, { text, parts }: Content, edits: Edit[]): number {
  let count = 0
  for (const { ref, start, end } of parts) {
    const own = edits.filter(edit => edit.start >= start && edit.end <= end)
    if (!own.length) continue
    const pieces = own.map(
      (edit, i) => text.slice(own[i - 1]?.end ?? start, edit.start) + edit.text
    )
    file.setCompressed(
      ref.num,
      file.dict(ref),
      [...pieces, text.slice(own.at(-1)!.end, end)].join('\n')
    )
    count += own.length
  }
  return count
}
