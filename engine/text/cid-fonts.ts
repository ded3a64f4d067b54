// CID fonts with our own CIDToGIDMap and ToUnicode CMap (ISO 32000-1, 9.10.3). The CMap that PDFium
// writes maps the hyphen to the soft hyphen, because the two share a glyph.
import type { PdfEngine } from '../pdf-engine'
import type { CidEntry } from './opentype/subset'

/** Loads a font with these CIDs, in ascending order; 0 when it can't be used. */
export function loadCidFont(
  { m, mem }: PdfEngine,
  docPtr: number,
  font: Uint8Array,
  entries: CidEntry[]
): number {
  // The CIDToGIDMap has two bytes for each CID.
  const glyphs = new DataView(new ArrayBuffer(2 * (entries[entries.length - 1].cid + 1)))
  for (const { cid, glyph } of entries) glyphs.setUint16(cid * 2, glyph)
  return mem.withBytes(font, fontPtr =>
    mem.withBytes(new Uint8Array(glyphs.buffer), glyphsPtr =>
      m.FPDFText_LoadCidType2Font(
        docPtr,
        fontPtr,
        font.length,
        toUnicodeCMap(entries),
        glyphsPtr,
        glyphs.byteLength
      )
    )
  )
}

/** A text's UTF-16 code units in hexadecimal. */
export const hex = (text: string) =>
  Array.from({ length: text.length }, (_, i) =>
    text.charCodeAt(i).toString(16).toUpperCase().padStart(4, '0')
  ).join('')

/** A CMap holds at most this many lines in a section. */
const SECTION = 100

export const hexCid = (cid: number) => hex(String.fromCharCode(cid))

function bfranges(entries: CidEntry[], hexCode: typeof hexCid): string[] {
  const ranges: { first: CidEntry; last: CidEntry }[] = []
  for (const next of entries) {
    const range = ranges[ranges.length - 1]
    // Within a range only the low bytes may change.
    const follows =
      range?.last.cid === next.cid - 1 &&
      range.last.text.charCodeAt(0) === next.text.charCodeAt(0) - 1 &&
      next.cid & 0xff &&
      next.text.charCodeAt(0) & 0xff
    if (follows) range.last = next
    else ranges.push({ first: next, last: next })
  }
  return ranges.map(
    ({ first, last }) => `<${hexCode(first.cid)}> <${hexCode(last.cid)}> <${hex(first.text)}>`
  )
}

/** The lines of a CMap that map these codes. */
export function sectionsOf(kind: 'bfchar' | 'bfrange', lines: string[]): string[] {
  const sections: string[] = []
  for (let at = 0; at < lines.length; at += SECTION) {
    const section = lines.slice(at, at + SECTION)
    sections.push(`${section.length} begin${kind}`, ...section, `end${kind}`)
  }
  return sections
}

/** The codes of a simple font have one byte. */
export function toUnicodeCMap(entries: CidEntry[], codeBytes = 2): string {
  const hexCode = (cid: number) => hexCid(cid).slice(-2 * codeBytes)
  const longer = entries.filter(({ text }) => text.length > 1)
  const sections = [
    ...sectionsOf(
      'bfrange',
      bfranges(
        entries.filter(({ text }) => text.length === 1),
        hexCode
      )
    ),
    ...sectionsOf(
      'bfchar',
      longer.map(({ cid, text }) => `<${hexCode(cid)}> <${hex(text)}>`)
    )
  ]
  return [
    '/CIDInit /ProcSet findresource begin',
    '12 dict begin',
    'begincmap',
    '/CIDSystemInfo << /Registry (Adobe) /Ordering (UCS) /Supplement 0 >> def',
    '/CMapName /Adobe-Identity-UCS def',
    '/CMapType 2 def',
    '1 begincodespacerange',
    `<${hexCode(0)}> <${hexCode(0xffff)}>`,
    'endcodespacerange',
    ...sections,
    'endcmap',
    'CMapName currentdict /CMap defineresource pop',
    'end',
    'end',
    ''
  ].join('\n')
}
