// Traces of redacted content that paint nothing: comments, private data, XFA and the structure tree.
import { ContentScanner } from '../content/content-scanner'
import { changeCatalog } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { type PdfValue, Ref, toBytes, toText } from '../file/pdf-syntax'
import { textsByCode } from '../reading/page-fonts'
import { toUnicodeCMap } from '../text/cid-fonts'

/** A content stream without the comments between its operations: some producers repeat the text there. */
export function withoutComments(content: string): string {
  if (!content.includes('%')) return content
  const scan = new ContentScanner(content)
  const parts: string[] = []
  let from = 0
  const addGap = (gap: string) => parts.push(gap.includes('%') ? '\n' : gap)
  while (scan.next()) {
    addGap(content.slice(from, scan.start))
    parts.push(content.slice(scan.start, scan.end))
    from = scan.end
  }
  addGap(content.slice(from))
  return parts.join('')
}

/**
 * Removes the catalog's PieceInfo, where applications keep their own copies and search indexes, and
 * the thumbnails in the XMP metadata.
 */
export function removePrivateData(file: EditedFile): void {
  const root = file.trailer.get('Root') as Ref
  const catalog = new Map(file.dict(root))
  catalog.delete('PieceInfo')
  const metadata = file.stream(catalog.get('Metadata'))
  const text = metadata ? toText(file.decoded(metadata)) : ''
  const rest = text.replace(/<(\w+:Thumbnails)\b[\s\S]*?<\/\1>/g, '')
  if (metadata && rest !== text) {
    // XMP stays uncompressed so that programs that don't parse PDF can find it.
    const entries = new Map(file.dict(metadata.value)).set('Length', String(rest.length))
    for (const key of ['Filter', 'DecodeParms']) entries.delete(key)
    catalog.set('Metadata', file.add(entries, toBytes(rest)))
  }
  file.set(root.num, catalog)
}

/**
 * Removes the XFA form, whose template repeats the text of the pages and whose datasets repeat the
 * field values. The AcroForm fields stay.
 */
export function removeXfa(file: EditedFile): void {
  const xfa = file.dict(file.catalog.get('AcroForm')).get('XFA')
  if (xfa === undefined) return
  for (const packet of file.items(xfa)) if (packet instanceof Ref) file.set(packet.num, 'null')
  changeCatalog(file, ['AcroForm'], form => form.delete('XFA'))
  changeCatalog(file, [], catalog => catalog.delete('NeedsRendering'))
}

/**
 * Corrects the ToUnicode CMaps of these fonts that say whole lines for single glyphs: what was removed from the page would
 * still be read from them.
 */
export function mendUnicodeTables(file: EditedFile, fonts: Iterable<number>): void {
  for (const num of fonts) {
    const font = file.dict(new Ref(num))
    const { texts, isMended } = textsByCode(file, font)
    const table = font.get('ToUnicode')
    if (!isMended || !(table instanceof Ref)) continue
    const entries = Array.from(texts, ([cid, text]) => ({ cid, text, glyph: cid }))
    // In its place: other fonts may have the same one.
    file.setCompressed(table.num, new Map(), toUnicodeCMap(entries))
  }
}

/** Entries of a structure element that may repeat its content. The title often repeats a heading. */
const ALTERNATE_TEXT = ['ActualText', 'Alt', 'E', 'T']

/**
 * Removes alternate text from the structure elements that own these MCIDs, and from their
 * ancestors.
 */
export function removeAlternateText(file: EditedFile, tags: Map<number, Set<number>>): void {
  const root = file.catalog.get('StructTreeRoot')
  const tree = file.dict(root).get('ParentTree')
  const known = new Set<number>()
  for (const [parents, numbers] of tags) {
    const owner = numberTreeEntry(file, tree, parents)
    const list = file.resolve(owner)
    const elements = Array.isArray(list) ? Array.from(numbers, number => list[number]) : [owner]
    for (let element of elements)
      while (element instanceof Ref && !known.has(element.num)) {
        known.add(element.num)
        const entries = file.dict(element)
        if (ALTERNATE_TEXT.some(key => entries.has(key)))
          file.set(
            element.num,
            new Map([...entries].filter(([key]) => !ALTERNATE_TEXT.includes(key)))
          )
        element = entries.get('P')
      }
  }
}

function numberTreeEntry(
  file: EditedFile,
  tree: PdfValue | undefined,
  number: number
): PdfValue | undefined {
  const node = file.dict(tree)
  const numbers = file.list(node.get('Nums'))
  const at = numbers.findIndex((item, i) => i % 2 === 0 && Number(file.resolve(item)) === number)
  if (at >= 0) return numbers[at + 1]
  const kid = file.list(node.get('Kids')).find(child => {
    const [first, last] = file.numbers(file.dict(child).get('Limits'))
    return number >= first && number <= last
  })
  return kid && numberTreeEntry(file, kid, number)
}
