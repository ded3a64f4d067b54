// What fonts tell of redacted text. Many programs list a subset's letters in the order of their first use, so that the
// tables of a font that only set a name spell it out.
import { readTexts } from '../content/glyph-positions'
import { ownContent } from '../file/content-owners'
import { decodeName, dictionary, type EditedFile } from '../file/edited-file'
import { eachRef, type PdfDict, type PdfValue, Ref, textIfString, toText } from '../file/pdf-syntax'
import type { SavedObject } from '../file/saved-file'
import { changeEveryDict } from '../sanitizing/dictionaries'
import { isVertical } from '../text/character-codes'
import { programOf } from './embedded-glyphs'
import { withLetters } from './font-tables'

/** By a font's object number, some of its character codes. */
export type FontCodes = Map<number, Set<string>>

interface FontUse {
  /** What was redacted and hasn't been seen anywhere else yet. */
  missing: Set<string>
  shown: Set<string>
  /** Whether any content selects it, if only to show nothing. */
  isSelected: boolean
}

/**
 * Removes each font that shows nothing any more since these codes were redacted, and from the others' tables the glyphs
 * that they no longer show. Pauses after each content that it reads. Where it can't tell what a font shows, it leaves it.
 */
export function* removeUnshownLetters(file: EditedFile, redacted: FontCodes): Generator<void> {
  if (!redacted.size) return
  const uses = new Map<number, FontUse>()
  const typedIn = fontsOfFields(file)
  for (const [num, codes] of redacted)
    if (!typedIn.has(num))
      uses.set(num, { missing: new Set(codes), shown: new Set(), isSelected: false })
  const programs = yield* findUses(file, uses)
  if (!programs) return
  const gone = new Set<number>()
  for (const [num, { missing, shown, isSelected }] of uses) {
    if (!missing.size) continue
    const font = file.dict(new Ref(num))
    const own = programOf(file, font)
    // Fonts with other encodings may need other glyphs of the same program.
    const isShared = programs.indexOf(own) !== programs.lastIndexOf(own)
    if (shown.size) file.set(num, withLetters(file, font, shown, redacted.get(num)!, !isShared))
    else if (!isSelected) gone.add(num)
    else if (!isVertical(file, font)) file.set(num, STAND_IN)
  }
  if (gone.size) removeFonts(file, gone)
}

/** Also from resources that list them for other pages. */
function removeFonts(file: EditedFile, gone: Set<number>): void {
  const unlist = (resources: PdfDict) => {
    const value = resources.get('Font')
    const fonts = file.dict(value)
    const left = Array.from(fonts).filter(
      ([, font]) => !(font instanceof Ref && gone.has(font.num))
    )
    if (left.length === fonts.size) return
    if (value instanceof Ref) file.set(value.num, new Map(left))
    else resources.set('Font', new Map(left))
  }
  changeEveryDict(file, unlist, ['Font'])
  for (const num of gone) file.set(num, 'null')
}

/** For content that only moves on by the size of a font. */
const STAND_IN = dictionary({ Type: '/Font', Subtype: '/Type1', BaseFont: '/Helvetica' })

/** The fonts in which people type into fields and text boxes. */
function fontsOfFields(file: EditedFile): Set<number> {
  const fonts = file.dict(file.dict(file.dict(file.catalog.get('AcroForm')).get('DR')).get('Font'))
  const found = new Set<number>()
  if (!fonts.size) return found
  const look = (dict: PdfDict) => {
    const [, name] = SELECTED.exec(textIfString(file.resolve(dict.get('DA')))) ?? []
    for (const [key, font] of fonts)
      if (name && font instanceof Ref && decodeName(key) === decodeName(name)) found.add(font.num)
  }
  changeEveryDict(file, look, ['DA'])
  return found
}

const SELECTED = /\/([^\s/<>[\]()]+)\s+[-+.\d]+\s+Tf/
const SHOWS_TEXT = /T[jJ]|[)>]\s*['"]/

/**
 * Fills in the uses, and answers the embedded programs of all fonts. Null where no letter is missing, or where some text has
 * a font that it doesn't select itself.
 */
function* findUses(
  file: EditedFile,
  uses: Map<number, FontUse>
): Generator<void, (number | undefined)[] | null> {
  const isSought = (font: PdfValue) => font instanceof Ref && !!uses.get(font.num)?.missing.size
  const programs: (number | undefined)[] = []
  for (const object of liveObjects(file)) {
    const dict = file.dict(object.value)
    programs.push(programOf(file, dict))
    const own = ownContent(file, object)
    // Forms and patterns; not all of them have a Subtype.
    const isForm = !!object.data && dict.has('BBox')
    if (!own) {
      const glyphs = [...file.dict(dict.get('CharProcs')).values()]
      const text = isForm ? toText(file.decoded(object)) : file.joined(glyphs)
      if (SHOWS_TEXT.test(text)) return null
      continue
    }
    const fonts = Array.from(file.dict(own.resources.get('Font')))
    const sought = fonts.filter(([, font]) => isSought(font))
    const states = Array.from(file.dict(own.resources.get('ExtGState')).values())
    const mayUseOthers = states.some(state => file.dict(state).has('Font'))
    if (!sought.length && !isForm && !mayUseOthers) continue
    const text = own.text()
    // Many pages share resources, and use few of them.
    const spelled = text.includes('#') ? decodeName(text) : text
    const selected = sought.filter(([name]) => spelled.includes(`/${decodeName(name)}`))
    const takesOthers = mayUseOthers || (isForm && !fonts.length && SHOWS_TEXT.test(text))
    if (!selected.length && !takesOthers) continue
    for (const [, font] of selected) uses.get((font as Ref).num)!.isSelected = true
    for (const { code, font } of readTexts(file, text, own.resources, { settings: {} }).glyphs) {
      if (font.value === undefined && isForm) return null
      const use = font.value instanceof Ref && uses.get(font.value.num)
      if (!use) continue
      use.shown.add(code)
      use.missing.delete(code)
    }
    if ([...uses.values()].every(({ missing }) => !missing.size)) return null
    yield
  }
  return programs
}

/** What the document leads to. The pages come first: mostly, they soon show all letters again. */
function* liveObjects(file: EditedFile): Generator<SavedObject> {
  const reached = new Set<number>()
  const reach = ({ num }: Ref) => reached.add(num)
  eachRef(file.catalog.get('Pages') ?? 'null', reach)
  eachRef(file.trailer.get('Root')!, reach)
  // A set's iterator also visits what is added meanwhile.
  for (const num of reached) {
    const object = file.object(num)
    if (!object) continue
    eachRef(object.value, reach)
    yield object
  }
}
