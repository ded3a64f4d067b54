// PDFium forgets the last adjustment of a TJ operator that has an empty string, and shows the rest of the line in the
// wrong place: what is marked there isn't what other programs show. Some makers of right-to-left text write such strings.
import type { EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref, tokens, toText } from '../file/pdf-syntax'
import { ContentScanner } from './content-scanner'

/** Whoever writes empty strings does so on each page of text. Reading long content would delay the first page. */
const SAMPLE = 3
const LONGEST = 100_000

const EMPTY = /^(?:<\s*>|\(\))$/
/** Text goes on where the last one has ended, until one of the others gives it a place. */
const GOES_ON = ['Tj', 'TJ']
const PLACES = ['Tm', 'Td', 'TD', 'T*', "'", '"', 'ET']

export const hasEmptyString = (content: string) => /<\s*>|\(\)/.test(content)

/** Takes them out of all pages. False where there are none. */
export function removeEmptyStrings(file: EditedFile): boolean {
  const root = file.catalog.get('Pages')
  const partsOf = (most?: number) =>
    leavesOf(file, root, most).flatMap(page => file.items(page.get('Contents')))
  const first = partsOf(SAMPLE)
  const isShort = (part: PdfValue) => (file.stream(part)?.data?.length ?? 0) < LONGEST
  if (!first.filter(isShort).some(part => mended(file, part) !== null)) return false
  for (const part of new Set(partsOf())) {
    const text = mended(file, part)
    if (text !== null && part instanceof Ref) file.setCompressed(part.num, file.dict(part), text)
  }
  return true
}

/** The first pages. The others of a long document needn't be read. */
function leavesOf(
  file: EditedFile,
  root: PdfValue | undefined,
  most = Number.POSITIVE_INFINITY
): PdfDict[] {
  const leaves: PdfDict[] = []
  const seen = new Set<number>()
  const visit = (node: PdfValue | undefined) => {
    if (leaves.length >= most || (node instanceof Ref && seen.has(node.num))) return
    if (node instanceof Ref) seen.add(node.num)
    const dict = file.dict(node)
    if (dict.has('Kids')) for (const kid of file.list(dict.get('Kids'))) visit(kid)
    else leaves.push(dict)
  }
  visit(root)
  return leaves
}

/** A content stream without them; null where it has none that matter. */
function mended(file: EditedFile, part: PdfValue): string | null {
  const stream = file.stream(part)
  const text = stream ? toText(file.decoded(stream)) : ''
  if (!hasEmptyString(text)) return null
  const scan = new ContentScanner(text)
  const parts: string[] = []
  let from = 0
  let last: { start: number; end: number; items: string[] } | undefined
  while (scan.next()) {
    const { op, start, end } = scan
    if (last && GOES_ON.includes(op)) {
      parts.push(text.slice(from, last.start), `[${last.items.join(' ')}] TJ`)
      from = last.end
    }
    if (GOES_ON.includes(op) || PLACES.includes(op)) last = undefined
    if (op !== 'TJ' || !hasEmptyString(scan.operand())) continue
    const all = Array.from(tokens(scan.operand().slice(1, -1))).filter(item => item.trim())
    const items = all.filter(item => !EMPTY.test(item))
    // Behind a string, the adjustment isn't the last.
    if (items.length < all.length && !/^[<(]/.test(items.at(-1) ?? '<'))
      last = { start, end, items }
  }
  return parts.length ? [...parts, text.slice(from)].join('') : null
}
