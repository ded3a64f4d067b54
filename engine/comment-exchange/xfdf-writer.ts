// A document's comments as XFDF. Coordinates are the file's own: unrotated PDF user space.
import { escapeXml } from '../../common/xml'
import { hexOfComponents } from '../colour/hex-color'
import { decodeName, type EditedFile } from '../file/edited-file'
import type { PdfDict, PdfValue } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { ownSource } from '../pages/copying/page-copies'
import { commentsOn, fingerprint, HIDDEN, textAt } from './comment-entries'
import { encodeObject } from './xfdf-objects'
import * as Xfdf from './xfdf-tables'

/** A paperclip would arrive without its file, and a redaction mark quotes what is to be removed. */
const WRITTEN = new Set(
  Xfdf.SUBTYPES.filter(name => name !== 'FileAttachment' && name !== 'Redact')
)

/** In characters. A comment with a larger appearance is drawn anew by its reader; a stamp can't be. */
const LARGEST_APPEARANCE = 500_000
const LARGEST_STAMP = 100_000_000

/**
 * An undefined value leaves the attribute out; an empty string is written as an empty attribute.
 */
type Attributes = Record<string, string | undefined>

interface XfdfExport {
  xfdf: string
  written: number
  skipped: number
}

export function exportXfdf(doc: OpenDocument, documentName: string): XfdfExport {
  const { file, pages } = ownSource(doc)
  // Each comment gives one element or null, so the nulls are the count of those skipped. `page` is
  // the index in the document, from 0, as the reader expects it.
  const elements = pages.flatMap((ref, page) =>
    commentsOn(file, ref).map(annot => elementOf(file, file.dict(annot), page))
  )
  const written = elements.filter(element => element !== null)
  const lines = [
    '<?xml version="1.0" encoding="UTF-8"?>',
    `<xfdf xmlns="${Xfdf.XFDF_NAMESPACE}" xml:space="preserve">`,
    '<annots>',
    ...written,
    '</annots>',
    `<f href="${escaped(documentName)}"/>`,
    '</xfdf>\n'
  ]
  const skipped = elements.length - written.length
  return { xfdf: lines.join('\n'), written: written.length, skipped }
}

/** Line breaks as references: a parser would change them, and each comment keeps to one line. */
function escaped(text: string): string {
  // A newline becomes &#10; and a tab &#9;. This runs after escapeXml, which would otherwise
  // escape the ampersands of these references.
  return escapeXml(text).replace(/[\t\n\r]/g, char => `&#${char.charCodeAt(0)};`)
}

const listed = (numbers: number[]) => numbers.map(number => number.toFixed(2)).join(',')

function pointList(numbers: number[]): string {
  // A comma goes before each odd index and a semicolon before each even one but the first: 10, 20,
  // 30, 40 becomes "10.00,20.00;30.00,40.00".
  return numbers.map((number, i) => (i ? ';,'[i % 2] : '') + number.toFixed(2)).join('')
}

/** The comment at the start of its thread. */
function firstOfThread(file: EditedFile, dict: PdfDict): PdfDict {
  let first = dict
  // The limit ends the walk in a damaged file whose replies refer to each other in a circle.
  for (let steps = 0; steps < 1000 && file.dict(first.get('IRT')).size; steps++)
    first = file.dict(first.get('IRT'))
  return first
}

function elementOf(file: EditedFile, dict: PdfDict, page: number): string | null {
  const subtype = textAt(file, dict, 'Subtype')
  // The start of the thread is tested too, so a reply to a file attachment or redaction mark stays
  // out along with it.
  if (!WRITTEN.has(subtype) || !WRITTEN.has(textAt(file, firstOfThread(file, dict), 'Subtype')))
    return null
  const isStamp = subtype === 'Stamp'
  const appearance = isStamp && encodeObject(file, 'AP', dict.get('AP') ?? new Map(), LARGEST_STAMP)
  // Only a stamp can get null here; for other subtypes `appearance` is false and they go on. A
  // stamp whose appearance can't be encoded is skipped as a whole, as nothing could draw it anew.
  if (appearance === null) return null
  const attributes = Object.entries({
    page: String(page),
    ...commonAttributes(file, dict, page),
    ...borderAttributes(file, dict),
    ...lineAttributes(file, dict),
    ...(subtype === 'FreeText' && textAttributes(file, dict))
  }).flatMap(([name, value]) => (value === undefined ? [] : `${name}="${escaped(value)}"`))
  const children = [
    ...childElements(file, dict),
    appearance ? `<appearance>${appearance}</appearance>` : '',
    ownElement(file, dict, !isStamp && !(Number(dict.get('F')) & HIDDEN))
  ]
  const tag = subtype.toLowerCase()
  return `<${tag} ${attributes.join(' ')}>${children.join('')}</${tag}>`
}

function commonAttributes(file: EditedFile, dict: PdfDict, page: number): Attributes {
  const { left, bottom, right, top } = file.box(dict.get('Rect'))
  const flags = Number(file.resolve(dict.get('F'))) || 0
  const parent = file.dict(dict.get('IRT'))
  // Names both the comment and the parent in `inreplyto`, so that the two match even where a
  // comment has no /NM.
  const nameOf = (annot: PdfDict) => textAt(file, annot, 'NM') || fingerprint(file, annot, page)
  const attributes: Attributes = {
    rect: listed([left, bottom, right, top]),
    name: nameOf(dict),
    title: ''
  }
  // An empty result falls back to what was there: the empty title stays, other attributes are left
  // out.
  for (const [name, key, form] of Xfdf.ATTRIBUTES)
    if (dict.has(key)) attributes[name] = attributeOf(file, dict, key, form) || attributes[name]
  if (attributes.state) attributes.statemodel ??= 'Review'
  // `flags` is written even when it is empty. Without it the reader would assume its usual flags,
  // and a comment that isn't to be printed would come back printable.
  return {
    ...attributes,
    flags: Xfdf.FLAGS.filter((_, bit) => flags & (1 << bit)).join(','),
    inreplyto: parent.size ? nameOf(parent) : undefined,
    replyType: textAt(file, dict, 'RT') === 'Group' ? 'group' : undefined,
    symbol: textAt(file, dict, 'Sy') === 'P' ? 'paragraph' : undefined
  }
}

function attributeOf(file: EditedFile, dict: PdfDict, key: string, form: Xfdf.Form): string {
  if (form === 'text') return textAt(file, dict, key)
  if (form === 'name') return decodeName(textAt(file, dict, key))
  if (form === 'number') return plain(file, dict.get(key))
  const numbers = file.numbers(dict.get(key))
  return form === 'color' ? hexOfComponents(numbers) : listed(numbers)
}

function plain(file: EditedFile, value: PdfValue | undefined): string {
  // Four decimals at most and no trailing zeros: 0.50000 becomes "0.5". What is no number becomes
  // "0".
  return String(Number((Number(file.resolve(value)) || 0).toFixed(4)))
}

function borderAttributes(file: EditedFile, dict: PdfDict): Attributes {
  const border = file.list(dict.get('Border'))
  const [style, effect] = [file.dict(dict.get('BS')), file.dict(dict.get('BE'))]
  // /BS goes before the older /Border array, whose third item is the width and fourth the dashes.
  // Once /BS has any entry, dashes and kind come from it alone; only the width can still come from
  // /Border.
  const width = style.get('W') ?? border[2]
  const dashes = file.numbers(style.size ? style.get('D') : border[3])
  const kind = style.size ? textAt(file, style, 'S') : dashes.length ? 'D' : ''
  const isCloudy = textAt(file, effect, 'S') === 'C'
  return {
    width: width === undefined ? undefined : plain(file, width),
    style: isCloudy ? 'cloudy' : Object.entries(Xfdf.STYLES).find(([key]) => key === kind)?.[1],
    dashes: kind === 'D' && dashes.length ? listed(dashes) : undefined,
    intensity: isCloudy ? plain(file, effect.get('I')) : undefined
  }
}

function lineAttributes(file: EditedFile, dict: PdfDict): Attributes {
  const line = file.numbers(dict.get('L'))
  const endings = file.items(dict.get('LE')).map(name => String(file.resolve(name)).slice(1))
  // A callout has one ending, which some write as the second of two.
  const [head, tail] = dict.has('CL') ? endings.slice(-1) : endings
  return {
    ...(line.length === 4 && { start: listed(line.slice(0, 2)), end: listed(line.slice(2)) }),
    head,
    tail,
    caption: file.resolve(dict.get('Cap')) === 'true' ? 'yes' : undefined
  }
}

function textAttributes(file: EditedFile, dict: PdfDict): Attributes {
  const words = textAt(file, dict, 'DA').split(/\s+/)
  // The numbers just before the operator's first use, or false without it. In "/Helv 12 Tf 1 0 0
  // rg", asking for three before rg gives 1, 0, 0 and for one before Tf gives 12.
  const operands = (operator: string, count: number) =>
    words.includes(operator) && words.slice(0, words.indexOf(operator)).slice(-count).map(Number)
  // Where text and border differ in colour, /DA has the border's.
  const color = dict.has('TextColor')
    ? file.numbers(dict.get('TextColor'))
    : operands('rg', 3) || operands('g', 1) || operands('k', 4) || [0]
  return {
    textcolor: hexOfComponents(color),
    fontsize: String((operands('Tf', 1) || [])[0] || 12),
    justification: Xfdf.JUSTIFICATIONS[Number(file.resolve(dict.get('Q'))) || 0]
  }
}

function childElements(file: EditedFile, dict: PdfDict): string[] {
  // Empty content gives no element, so a comment without strokes has no inklist.
  const wrap = (tag: string, inner: string) => (inner ? `<${tag}>${inner}</${tag}>` : '')
  const strokes = file.list(dict.get('InkList')).map(stroke => pointList(file.numbers(stroke)))
  return [
    ...Object.entries(Xfdf.TEXT_ELEMENTS).map(([tag, key]) =>
      wrap(tag, escaped(textAt(file, dict, key)))
    ),
    wrap('inklist', strokes.map(stroke => wrap('gesture', stroke)).join('')),
    wrap('vertices', pointList(file.numbers(dict.get('Vertices'))))
  ]
}

function ownElement(file: EditedFile, dict: PdfDict, withAppearance: boolean): string {
  const own = new Map([...dict].filter(([key]) => Xfdf.OWN_ENTRIES.test(key)))
  const encode = () => (own.size ? encodeObject(file, 'Annot', own, LARGEST_APPEARANCE) : '')
  // Encoding gives null when it fails, for one with an appearance over the limit. The second try
  // goes without /AP, which keeps the small entries. An empty string, for nothing to write, is not
  // tried again.
  let encoded = withAppearance ? encode() : null
  own.delete('AP')
  encoded ??= encode()
  if (!encoded) return ''
  return `<${Xfdf.OWN_ELEMENT} xmlns:vellumora="${Xfdf.OWN_NAMESPACE}">${encoded}</${Xfdf.OWN_ELEMENT}>`
}
