// Embedding the fonts that a copy shows text in without having their programs.
import { withoutSubsetTag } from '../../common/font-names'
import { libFileFor, standardFontFor } from '../../common/standard-fonts'
import { ContentWalker, resourceOf } from '../content/content-walker'
import { TEXT_SHOWING } from '../content/page-content'
import { codeNumber } from '../editing/to-unicode'
import { readableFile } from '../file/document-edit'
import { dictionary, type EditedFile } from '../file/edited-file'
import {
  isStringToken,
  type PdfDict,
  type PdfValue,
  stringBytes,
  tokens,
  writeValue
} from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import type { PdfEngine } from '../pdf-engine'
import { type CodeSplitter, codeSplitterOf } from '../text/character-codes'
import { faceNamed } from '../text/fonts'
import { allDicts, type Copy, listed, nameOf, type Pace } from './copy'
import { follower } from './saved-values'
import { embedSimpleFont } from './simple-fonts'

/** By the name of a font in the file: the registered face that is installed under that name. */
export type InstalledFaces = Record<string, string>

/** The character codes that are shown in each font. */
export type ShownCodes = Map<PdfDict, Set<number>>

const SYMBOL_FONT = /^(Symbol|ZapfDingbats|ZaDb|Wingdings|Webdings)/i

export const fontName = (file: EditedFile, font: PdfDict): string =>
  withoutSubsetTag(nameOf(file, font.get('BaseFont'))) || 'a font'

export function lacksProgram(file: EditedFile, font: PdfDict): boolean {
  const subtype = nameOf(file, font.get('Subtype'))
  if (!font.size || subtype === 'Type3') return false
  const described =
    subtype === 'Type0' ? file.dict(file.items(font.get('DescendantFonts'))[0]) : font
  const descriptor = file.dict(described.get('FontDescriptor'))
  return !['FontFile', 'FontFile2', 'FontFile3'].some(key => file.stream(descriptor.get(key)))
}

/** The /Font dictionaries of all resources. */
const fontTables = (file: EditedFile) =>
  allDicts(file).flatMap(dict => (dict.has('Font') ? [file.dict(dict.get('Font'))] : []))

/** The names of the fonts that a copy can only take from the installed ones. */
export function fontsToFind(doc: OpenDocument): string[] {
  const file = readableFile(doc)
  const fonts = fontTables(file).flatMap(table =>
    Array.from(table.values(), font => file.dict(font))
  )
  const names = fonts.filter(font => lacksProgram(file, font)).map(font => fontName(file, font))
  return [...new Set(names)].filter(name => !standardFontFor(name))
}

/** Answers what is shown in all fonts, embedded or not. */
export async function embedFonts(
  engine: PdfEngine,
  copy: Copy,
  installed: InstalledFaces,
  pace: Pace
): Promise<ShownCodes> {
  const { file, report } = copy
  const shown = await shownCodes(copy, pace)
  replaceUnused(engine, file, shown)
  // Some programs write the same font anew for every page.
  const alike = new Map<string, PdfDict[]>()
  for (const font of shown.keys()) {
    if (!lacksProgram(file, font)) continue
    const key = writeValue(font)
    alike.set(key, [...(alike.get(key) ?? []), font])
  }
  const [embedded, uninstalled, unsuitable] = [
    new Set<string>(),
    new Set<string>(),
    new Set<string>()
  ]
  for (const [font, ...others] of alike.values()) {
    const name = fontName(file, font)
    const codes = new Set([font, ...others].flatMap(one => [...shown.get(one)!]))
    const source = sourceOf(file, font, installed)
    if (source && tryToEmbed(engine, file, font, source.face, codes)) {
      embedded.add(`${name} ${source.description}`)
      for (const other of others) {
        other.clear()
        for (const entry of font) other.set(...entry)
      }
    } else if (source || !isEmbeddable(file, font)) unsuitable.add(name)
    else uninstalled.add(name)
  }
  if (embedded.size)
    report.changes.push(
      `Embedded ${embedded.size} font${embedded.size === 1 ? '' : 's'}: ${listed(embedded, 6, '; ')}`
    )
  const refuse = (names: Set<string>, advice: string) => {
    if (names.size)
      report.problems.push(
        `These fonts are not in the file and Vellumora cannot embed them: ${[...names].join(', ')}. ${advice}, then try again.`
      )
  }
  refuse(uninstalled, 'Install them on this computer, or convert those pages to pictures')
  refuse(
    unsuitable,
    'Make the PDF again from its source with its fonts embedded, or convert those pages to pictures'
  )
  return shown
}

async function shownCodes({ file, pages }: Copy, pace: Pace): Promise<ShownCodes> {
  const shown: ShownCodes = new Map()
  const splitters = new Map<PdfDict, CodeSplitter>()
  const follow = follower<PdfDict>()
  /** A form may show text in the font that it was painted with. */
  let latest: PdfDict = new Map()
  const walker = new ContentWalker(file, {
    annots: () => true,
    operation(scanner, _, content) {
      const { op } = scanner
      let set: PdfValue | undefined
      if (op === 'Tf') set = resourceOf(file, content, 'Font', scanner.operand(1)) ?? 'null'
      if (op === 'gs')
        [set] = file.list(
          file.dict(resourceOf(file, content, 'ExtGState', scanner.operand())).get('Font')
        )
      const font = follow(scanner, content, set ? file.dict(set) : undefined) ?? latest
      latest = font
      if (!TEXT_SHOWING.has(op)) return
      const split = splitters.get(font) ?? codeSplitterOf(file, font)
      splitters.set(font, split)
      for (const token of tokens(scanner.operand()))
        if (isStringToken(token))
          for (const code of split(stringBytes(token)))
            shown.set(font, (shown.get(font) ?? new Set()).add(codeNumber(code)))
    }
  })
  for (const [i, page] of pages.entries()) {
    walker.page(page)
    await pace(i + 1, pages.length)
  }
  return shown
}

/**
 * A font that shows nothing is no reason to refuse the copy, but checkers look at all resources. Content
 * may still select it, so its name stays, for a font that is embedded.
 */
function replaceUnused(engine: PdfEngine, file: EditedFile, shown: ShownCodes): void {
  const formFonts = file.dict(
    file.dict(file.dict(file.catalog.get('AcroForm')).get('DR')).get('Font')
  )
  let standIn: PdfValue | undefined
  const addStandIn = () => {
    const font = dictionary({
      Subtype: '/Type1',
      BaseFont: '/Helvetica',
      Encoding: '/WinAnsiEncoding'
    })
    tryToEmbed(engine, file, font, libFileFor('Helvetica')!, new Set())
    return file.add(font)
  }
  for (const table of fontTables(file))
    for (const [name, value] of table === formFonts ? [] : table) {
      const font = file.dict(value)
      if (shown.has(font) || !lacksProgram(file, font)) continue
      standIn ??= addStandIn()
      table.set(name, standIn)
    }
}

/** The codes of composite and symbol fonts don't say which glyphs of an installed face they mean. */
const isEmbeddable = (file: EditedFile, font: PdfDict) =>
  nameOf(file, font.get('Subtype')) !== 'Type0' && !SYMBOL_FONT.test(fontName(file, font))

function sourceOf(file: EditedFile, font: PdfDict, installed: InstalledFaces) {
  const name = fontName(file, font)
  if (!isEmbeddable(file, font)) return null
  const shipped = libFileFor(standardFontFor(name) ?? '')
  if (shipped)
    return { face: shipped, description: `as ${shipped.replace('.ttf', '').replaceAll('-', ' ')}` }
  if (!Object.hasOwn(installed, name)) return null
  return { face: installed[name], description: '(installed on this computer)' }
}

function tryToEmbed(
  engine: PdfEngine,
  file: EditedFile,
  font: PdfDict,
  name: string,
  codes: Set<number>
) {
  try {
    const face = faceNamed(engine, name)
    return !!face && embedSimpleFont(engine, file, font, face, codes)
  } catch (failure) {
    if (failure instanceof WebAssembly.RuntimeError) throw failure
    // A damaged font file: the report names the font among those that can't be embedded.
    return false
  }
}
