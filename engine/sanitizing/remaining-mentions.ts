// Where a file still holds redacted words: one pass over its text, strings, names and streams, so that
// what cleaning had to leave is never passed over in silence.
import { ContentScanner } from '../content/content-scanner'
import type { Content } from '../content/content-walker'
import { readTexts } from '../content/glyph-positions'
import { readableFile } from '../file/document-edit'
import { decodeName, type EditedFile } from '../file/edited-file'
import { embeddedStreams, fileNameIn } from '../file/file-specification'
import { pageRefs } from '../file/page-tree'
import {
  isStringToken,
  type PdfDict,
  type PdfValue,
  Ref,
  stringBytes,
  textOfString,
  toBytes,
  tokens,
  toText
} from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { pacer } from '../pacing'
import { pageNumbers } from '../pages/page-order'
import { pageText } from '../reading/text-reading'
import { annotTexts } from '../redaction/annot-texts'
import { glyphReadings } from '../redaction/glyph-text'
import { attachedText } from './attached-text'
import { eachContent, type Pace } from './content-mentions'
import { NAME_TABLES } from './dictionaries'
import { COMMON_FONT_FILE, fontMentions, isEverybodys } from './font-mentions'
import { unescaped } from './mentions'

/** The place that an entry leads into. All below it belongs to that place, up to the next such entry. */
const PLACES = {
  fields: ['AcroForm'],
  signatures: ['DSS', 'Perms'],
  attachments: ['EmbeddedFiles', 'EF', 'FS', 'AF'],
  properties: ['Info', 'Metadata', 'PieceInfo'],
  scripts: ['JavaScript', 'JS'],
  bookmarks: ['Outlines'],
  links: ['Dests', 'Dest', 'URI'],
  comments: ['Annots'],
  tags: ['StructTreeRoot'],
  layers: ['OCProperties'],
  fonts: ['Font', 'FontDescriptor'],
  pictures: ['XObject'],
  colors: ['ColorSpace', 'OutputIntents'],
  templates: ['Templates'],
  other: ['Pages']
}

export type MentionPlace = keyof typeof PLACES | 'fieldNames'

interface RemainingMentions {
  /** The pages whose text has the words. */
  pages: number[]
  places: MentionPlace[]
  /** The names of attached files that can't be searched, such as those of an office program. */
  sealed: string[]
}

const PLACE_OF_KEY = new Map(
  Object.entries(PLACES).flatMap(([place, keys]) => keys.map(key => [key, place as MentionPlace]))
)

/** Entries whose values are the format's own vocabulary, and say nothing of the document. */
const VOCABULARY = new Set([
  ...['Type', 'Subtype', 'S', 'Filter', 'SubFilter', 'BaseEncoding', 'Differences', 'ProcSet'],
  ...['BM', 'PageMode', 'PageLayout', 'Intent', 'Registry', 'Ordering']
])

/**
 * `words` is a global expression. Looking at the text of all pages takes most of the time. Without it, pages are named
 * only for what can't be marked there.
 */
export async function remainingMentions(
  doc: OpenDocument,
  words: RegExp,
  withPages: boolean,
  progress?: number
): Promise<RemainingMentions> {
  const pace = pacer(doc, progress)
  const file = readableFile(doc)
  const mentions = (text: string) => text.search(words) >= 0
  const pages = new Set<number>()
  const places = new Set<MentionPlace>()
  const contents = new Set<number>()
  await eachContent(file, pageRefs(file, pageNumbers(doc)), pace, (content, page) => {
    for (const { ref } of content.parts) contents.add(ref.num)
    const isMarkable = page !== undefined && content.kind !== 'pattern' && !content.inMask
    if (isMarkable && !withPages) {
      if (descriptionsIn(content.text).some(mentions)) places.add('tags')
      return
    }
    if (!textsOfContent(file, content).some(mentions)) return
    if (page === undefined) places.add('other')
    else pages.add(page)
  })
  // PDFium knows the encodings of fonts without a ToUnicode CMap, and where words end.
  const length = withPages ? doc.pages.length : 0
  for (let page = 0; page < length; page++) {
    await pace(page, length)
    if (!pages.has(page) && extractedTexts(doc, page).some(mentions)) pages.add(page)
  }
  const sealed = await eachText(file, contents, pace, (text, place, key) => {
    if (places.has(place)) return
    const isNamed = place === 'fonts' ? fontMentions(text, key, words) : mentions(text)
    if (isNamed) places.add(place)
  })
  return { pages: [...pages], places: [...places], sealed }
}

const extractedTexts = (doc: OpenDocument, page: number) => [
  pageText(doc, page).chars.join('').normalize('NFKC'),
  ...annotTexts(doc, page).map(({ text }) => text)
]

/** What describes a picture or spells out an abbreviation. Most pages have none, which a search tells fastest. */
const DESCRIPTION = /^\/(?:Alt|E)$/
const HAS_DESCRIPTIONS = /\/(?:Alt|E)\s*[(<]/

function descriptionsIn(text: string): string[] {
  if (!HAS_DESCRIPTIONS.test(text)) return []
  const texts: string[] = []
  const scan = new ContentScanner(text)
  while (scan.next()) {
    if (scan.op !== 'BDC' && scan.op !== 'DP') continue
    const entries = [...tokens(scan.operand())].filter(token => token.trim())
    const described = entries.filter((_, i) => DESCRIPTION.test(entries[i - 1] ?? ''))
    texts.push(...described.filter(isStringToken).map(textOfString))
  }
  return texts
}

/** What it shows, the strings of its property lists, and its comments. */
function textsOfContent(file: EditedFile, { text, resources }: Content): string[] {
  const shown = readTexts(file, text, resources, { settings: {} }).texts
  const texts = glyphReadings(file, shown).map(reading => reading.text)
  const scan = new ContentScanner(text)
  let from = 0
  while (scan.next()) {
    if (scan.start - from > 2) texts.push(text.slice(from, scan.start))
    if (scan.op === 'BDC' || scan.op === 'DP')
      for (const token of tokens(scan.operand()))
        if (token !== '<<' && isStringToken(token)) texts.push(textOfString(token))
    from = scan.end
  }
  return [...texts, text.slice(from)]
}

/**
 * Visits every string, name and stream that the trailer leads to, but for the `contents` streams' data. Answers the
 * names of the attached files that have no plain text to visit.
 */
async function eachText(
  file: EditedFile,
  contents: Set<number>,
  pace: Pace,
  visit: (text: string, place: MentionPlace, key: string) => void
): Promise<string[]> {
  /** The streams of attached files, by their numbers. Clips that a page plays have another place. */
  const attached = new Map<number, string>()
  const sealed = new Set<string>()
  const reached = new Map<number, [place: MentionPlace, key: string]>()
  const walk = (value: PdfValue, place: MentionPlace, key: string): void => {
    if (value instanceof Ref) {
      if (!reached.has(value.num)) reached.set(value.num, [place, key])
    } else if (Array.isArray(value)) for (const item of value) walk(item, place, key)
    else if (value instanceof Map) walkDict(value, placeOf(file, value) ?? place, key)
    else if (isStringToken(value)) {
      visit(textOfString(value), place, key)
      visit(legible(stringBytes(value)), place, key)
      if (key === 'URI') visit(unescaped(textOfString(value)), place, key)
    } else if (value[0] === '/' && !VOCABULARY.has(key))
      visit(textOfName(value.slice(1)), place, key)
  }
  const walkDict = (dict: PdfDict, place: MentionPlace, ownKey: string) => {
    const isTable = NAME_TABLES.has(ownKey) || ownKey === 'Info'
    const font = dict.get('FontName')
    const isCommon = !!font && isEverybodys(String(font).slice(1))
    if (place === 'attachments')
      for (const stream of embeddedStreams(file, dict))
        attached.set((stream as Ref).num, fileNameIn(file, dict) || '?')
    for (const [name, item] of dict) {
      const key = isCommon && name.startsWith('FontFile') ? COMMON_FONT_FILE : name
      if (isTable) visit(textOfName(key), place, key)
      if (key === 'T' && place === 'fields') walk(item, 'fieldNames', key)
      else walk(item, (!isTable && PLACE_OF_KEY.get(key)) || place, key)
    }
  }
  for (const key of ['Root', 'Info'])
    walk(file.trailer.get(key) ?? [], PLACE_OF_KEY.get(key) ?? 'other', key)
  let done = 0
  // A map's iterator also visits what is added meanwhile.
  for (const [num, [place, key]] of reached) {
    await pace(done++, reached.size)
    const object = file.object(num)
    if (!object) continue
    walk(object.value, place, key)
    if (!object.data || contents.has(num)) continue
    const dict = file.dict(object.value)
    // Pixels spell nothing, but a JPEG file has comments and metadata as it is stored.
    let data = dict.get('Subtype') === '/Image' ? object.data : file.decoded(object)
    const name = attached.get(num)
    if (name) {
      const text = attachedText(file.underCryptFilter(new Ref(num)) ?? data)
      if (text) data = text
      else sealed.add(name)
    }
    for (let at = 0; at < data.length; at += CHUNK) {
      await pace(done, reached.size)
      const text = legible(toText(data.subarray(at, at + CHUNK + OVERLAP)))
      visit(text, placeOf(file, dict) ?? place, key)
    }
  }
  return [...sealed]
}

/** Streams are searched in pieces of this many bytes, which overlap by more than a mark's text. */
const CHUNK = 1 << 16
const OVERLAP = 2048

/** The place of a dictionary that tells what it is, however it was reached. */
function placeOf(file: EditedFile, dict: PdfDict): MentionPlace | undefined {
  if (dict.has('ByteRange')) return 'signatures'
  if (dict.get('Subtype') === '/Widget' || file.inherited(dict, 'FT')) return 'fields'
  if (dict.get('Subtype') === '/Link') return 'links'
  if (dict.has('Rect')) return 'comments'
  return dict.get('Type') === '/Page' ? 'other' : undefined
}

const utf8 = new TextDecoder()

const textOfName = (name: string) => utf8.decode(toBytes(decodeName(name)))

/** Runs of printable ASCII or UTF-8, and of Latin-1 in UTF-16. Shorter ones come about by chance. */
const LEGIBLE = /(?:[\t\n\r -~]|[\xc2-\xf4][\x80-\xbf]{1,3}){8,}|(?:\0[ -~\xa0-\xff]){4,}/g

/** The text inside bytes of any kind, such as a certificate or a font program. */
function legible(bytes: string): string {
  if (/^[\t\n\r -~]*$/.test(bytes)) return bytes
  return Array.from(bytes.matchAll(LEGIBLE), ([run]) =>
    run[0] === '\0' ? run.replaceAll('\0', '') : utf8.decode(toBytes(run))
  ).join('\n')
}
