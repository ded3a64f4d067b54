// The font programs that a file came with, as far as PDF/A has rules for them (ISO 19005-2, 6.2.11).
import { decodedOrNull } from '../content/content-walker'
import type { EditedFile } from '../file/edited-file'
import { type PdfDict, Ref } from '../file/pdf-syntax'
import { readTables, viewOf, writeTables } from '../text/opentype/sfnt'
import { cffWidths } from './cff-widths'
import { allDicts, type Copy, nameOf } from './copy'
import { fontName, type ShownCodes } from './font-embedding'

const SYMBOLIC = 4
/** Platform 3, encoding 0. */
const WINDOWS_SYMBOL = 0x0003_0000
/** In thousandths of an em: the standard allows 1, and programs round. */
const WIDTH_TOLERANCE = 1.5

/** What a damaged font program answers is unknown, and no reason to fail: readers draw what they can. */
function ifReadable<Answer>(read: () => Answer): Answer | undefined {
  try {
    return read()
  } catch (failure) {
    if (failure instanceof RangeError || failure instanceof TypeError) return undefined
    throw failure
  }
}

/** Leaves a symbolic TrueType font only the cmap subtable that readers take (ISO 32000-1, 9.6.6.4). */
export function trimSymbolicCmaps({ file }: Copy): void {
  const fonts = allDicts(file).filter(dict => nameOf(file, dict.get('Subtype')) === 'TrueType')
  const programOf = (font: PdfDict) => file.dict(font.get('FontDescriptor')).get('FontFile2')
  const isSymbolic = (font: PdfDict) =>
    !font.has('Encoding') &&
    Number(file.resolve(file.dict(font.get('FontDescriptor')).get('Flags'))) & SYMBOLIC
  // Fonts may share a program, and one with an encoding needs the other subtables.
  const done = new Set(
    fonts.filter(font => !isSymbolic(font)).map(font => file.stream(programOf(font)))
  )
  for (const ref of fonts.map(programOf)) {
    const stream = file.stream(ref)
    if (!stream || !(ref instanceof Ref) || done.has(stream)) continue
    const program = ifReadable(() => withSymbolCmapOnly(file.decoded(stream)))
    if (program) {
      const entries = new Map(file.dict(ref)).set('Length1', String(program.length))
      file.setCompressed(ref.num, entries, program)
    }
    done.add(file.stream(ref))
  }
}

function withSymbolCmapOnly(program: Uint8Array): Uint8Array | undefined {
  const tables = readTables(program)
  const cmap = tables.get('cmap')!.slice()
  const view = viewOf(cmap)
  const records = Array.from({ length: view.getUint16(2) }, (_, i) => 4 + 8 * i)
  const kept = records.find(at => view.getUint32(at) === WINDOWS_SYMBOL)
  if (records.length < 2 || !kept) return undefined
  cmap.copyWithin(4, kept, kept + 8)
  view.setUint16(2, 1)
  return writeTables(tables.set('cmap', cmap))
}

/**
 * The widths in the PDF and in the program must agree (6.2.11.5). Changing the former would move the
 * letters, so the copy is refused. Only CFF fonts whose codes are their CIDs are looked at.
 */
export function findWrongWidths({ file, report }: Copy, shown: ShownCodes): void {
  const wrong = [...shown].filter(([font, cids]) => ifReadable(() => disagrees(file, font, cids)))
  const names = new Set(wrong.map(([font]) => fontName(file, font)))
  if (names.size)
    report.problems.push(
      `The letter widths in these fonts differ from those that the pages use, which archival files may not have: ${[...names].join(', ')}. Make the PDF again from its source, or convert those pages to pictures, then try again.`
    )
}

function disagrees(file: EditedFile, font: PdfDict, cids: Set<number>): boolean {
  const cidFont = file.dict(file.items(font.get('DescendantFonts'))[0])
  const stream = file.stream(file.dict(cidFont.get('FontDescriptor')).get('FontFile3'))
  if (!stream || nameOf(file, file.dict(stream.value).get('Subtype')) !== 'CIDFontType0C')
    return false
  const program = decodedOrNull(file, stream)
  if (!program || !nameOf(file, font.get('Encoding')).startsWith('Identity')) return false
  const [own, stated] = [cffWidths(program), statedWidths(file, cidFont)]
  return [...cids].some(cid => Math.abs((own(cid) ?? stated(cid)) - stated(cid)) > WIDTH_TOLERANCE)
}

/** ISO 32000-1, 9.7.4.3. */
function statedWidths(file: EditedFile, cidFont: PdfDict): (cid: number) => number {
  const items = file.list(cidFont.get('W')).map(item => file.resolve(item))
  return cid => {
    for (let i = 0; i < items.length; ) {
      const [first, next] = [Number(items[i]), items[i + 1]]
      const last = Array.isArray(next) ? first + next.length - 1 : Number(next)
      if (cid >= first && cid <= last)
        return Number(Array.isArray(next) ? file.resolve(next[cid - first]) : items[i + 2])
      i += Array.isArray(next) ? 2 : 3
    }
    return Number(file.resolve(cidFont.get('DW')) ?? 1000)
  }
}
