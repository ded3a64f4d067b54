// The comments of an XFDF file as annotation dictionaries.

import { byName } from '../../common/by-name'
import { IDENTITY } from '../../common/matrix'
import {
  childrenOf,
  elementsNamed,
  readXml,
  textIn,
  type XmlElement
} from '../../common/xml-reader'
import { plainText } from '../annots/rich-text'
import { dictionary, type EditedFile } from '../file/edited-file'
import { decimal, type PdfDict, type PdfValue, textString } from '../file/pdf-syntax'
import { boundsOf } from '../polygons'
import type { Incoming } from './comment-copies'
import { decodeObject, nameToken } from './xfdf-objects'
import * as Xfdf from './xfdf-tables'

/**
 * Only for comments that come with neither a colour nor an appearance. colorIn turns it into 1,
 * 0.92157 and 0.23138.
 */
const DEFAULT_COLOR = '#ffeb3b'
const TEXT_MARKUP = ['Highlight', 'Underline', 'Squiggly', 'StrikeOut']

/** Without any of these entries a comment of this subtype shows nothing. */
const NEEDED = byName<string[]>({
  Line: ['L'],
  Ink: ['InkList'],
  Polygon: ['Vertices'],
  PolyLine: ['Vertices'],
  Stamp: ['AP', 'Name']
})

/** One entry for each element of the list, null for those that can't be read. Streams go into `file`. */
export function* readXfdf(file: EditedFile, bytes: Uint8Array): Iterable<Incoming | null> {
  // The root may be the annots element itself or have one somewhere inside it. With neither, or
  // when nothing could be parsed, the loop has no elements and nothing is yielded.
  const root = readXml(bytes)
  const list = root?.name === 'annots' ? root : root && elementsNamed(root, 'annots')[0]
  for (const [at, element] of (list ? childrenOf(list) : []).entries()) {
    const { attributes } = element
    const annot = annotOf(file, element)
    const page = Number(attributes.get('page') ?? 0)
    const name = attributes.get('name') ?? ''
    const parent = attributes.get('inreplyto') || undefined
    // Unnamed comments get their position as key, so that two of them don't share the empty one.
    // The newline sets such a key apart from an ordinary name. An empty inreplyto counts as no
    // parent.
    yield annot && { annot, page, name, key: name || `\n${at}`, parent, matrix: IDENTITY }
  }
}

/** None when one of them is no number that a PDF could hold. */
function numbersIn(text = ''): number[] {
  // Commas, semicolons and white space all separate, so "1,2;3 4" gives four numbers. A word that
  // is no number becomes NaN, which fails the comparison and empties the whole list; leaving out
  // just that one would shift the coordinates after it.
  const numbers = text.match(/[^,;\s]+/g)?.map(Number) ?? []
  return numbers.every(number => Math.abs(number) < 1e9) ? numbers : []
}

/** Whole groups of `size` numbers; nothing when there is none. */
function groups(text: string | undefined, size: number): PdfValue[] | undefined {
  const numbers = numbersIn(text)
  // Seven numbers in groups of two keep the first six.
  const whole = numbers.slice(0, numbers.length - (numbers.length % size))
  return whole.length ? whole.map(decimal) : undefined
}

function colorIn(text = ''): string[] | undefined {
  // \w also lets through letters that are no hex digits. Those become NaN, which the test for
  // `part >= 0` turns away.
  const bytes = /^#(\w\w)(\w\w)(\w\w)$/.exec(text)?.slice(1)
  const parts = bytes?.map(byte => Number(`0x${byte}`) / 255)
  // Rounded up: PDFium cuts the fraction off when it scales a component to 255.
  return parts?.every(part => part >= 0)
    ? parts.map(part => decimal(Math.ceil(part * 1e5) / 1e5))
    : undefined
}

function entryOf(text: string | undefined, form: Xfdf.Form): PdfValue | undefined {
  if (!text) return undefined
  if (form === 'text') return textString(text)
  if (form === 'name') return `/${nameToken(text)}`
  if (form === 'color') return colorIn(text)
  return form === 'number' ? groups(text, 1)?.[0] : groups(text, 2)
}

type Entries = Record<string, PdfValue | undefined>

function annotOf(file: EditedFile, element: XmlElement): PdfDict | null {
  const subtype = Xfdf.SUBTYPES.find(name => name.toLowerCase() === element.name.toLowerCase())
  const { attributes } = element
  const [x1, y1, x2, y2] = numbersIn(attributes.get('rect'))
  // numbersIn gives all or nothing, so a missing y2 covers a short, absent or unreadable rect
  // alike.
  if (!subtype || y2 === undefined) return null
  // A file may name any two opposite corners; the code below relies on left, bottom, right, top.
  const rect = [Math.min(x1, x2), Math.min(y1, y2), Math.max(x1, x2), Math.max(y1, y2)].map(decimal)
  const entries: Entries = { Type: '/Annot', Subtype: `/${subtype}`, Rect: rect }
  // Absent attributes leave undefined values here. The ??= defaults further down fill some of
  // them, and defined() drops the rest at the end.
  for (const [name, key, form] of Xfdf.ATTRIBUTES)
    entries[key] = entryOf(attributes.get(name), form)
  Object.assign(entries, borderEntries(attributes), shapeEntries(element), textEntries(element))
  entries.F = String(flagsOf(subtype, attributes))
  if (attributes.get('replyType') === 'group') entries.RT = '/Group'
  if (attributes.get('symbol') === 'paragraph') entries.Sy = '/P'
  if (entries.State) entries.StateModel ??= textString('Review')
  if (subtype === 'Text') entries.Name ??= '/Comment'
  // Has to follow the assignment of the border and text entries, because it reads the DA and BS
  // that they set.
  if (subtype === 'FreeText') Object.assign(entries, freeTextEntries(attributes, entries))
  if (TEXT_MARKUP.includes(subtype)) {
    const [left, bottom, right, top] = rect
    // Corner order of a quad: top left, top right, bottom left, bottom right. Without usable
    // coords the whole rectangle counts as marked.
    const whole = [left, top, right, top, left, bottom, right, bottom]
    entries.QuadPoints = groups(attributes.get('coords'), 8) ?? whole
    entries.Rect = rectAround(entries.QuadPoints.map(Number), rect)
  }
  const [appearance] = elementsNamed(element, 'appearance')
  const streams = appearance && decodeObject(file, textIn(appearance))
  if (streams?.has('N')) entries.AP = streams
  // These come after the standard attributes and so win over them, but only for keys that
  // OWN_ENTRIES lets through; a file can't replace /Subtype or /Rect this way.
  for (const own of elementsNamed(element, Xfdf.OWN_ELEMENT))
    for (const [key, value] of decodeObject(file, textIn(own)))
      if (Xfdf.OWN_ENTRIES.test(key)) entries[key] = value
  // Waits until both sources of an /AP have been read, since a comment with an appearance needs no
  // colour made up for it. A FreeText is left out because /C would fill its box.
  if (subtype !== 'FreeText' && subtype !== 'Stamp' && !entries.AP)
    entries.C ??= colorIn(DEFAULT_COLOR)
  // Dropped only when all the listed entries are missing: a stamp with just a Name or just an AP
  // stays.
  if (NEEDED.get(subtype)?.every(key => !entries[key])) return null
  return defined(entries)
}

/** Some programs write a /Rect beside the marked words; an appearance would be squeezed into it. */
function rectAround(quadPoints: number[], stated: string[]): string[] {
  const box = boundsOf(quadPoints.flatMap((x, i) => (i % 2 ? [] : [[x, quadPoints[i + 1]]])))
  const [left, bottom, right, top] = stated.map(Number)
  const [x, y] = [(box.left + box.right) / 2, (box.bottom + box.top) / 2]
  // The stated rectangle stays if the middle of the words lies in it. For words from 10,700 to
  // 50,712 the middle is 30,706, so a stated 0,0,20,20 gives way to the box of the words.
  if (x >= left && x <= right && y >= bottom && y <= top) return stated
  return [box.left, box.bottom, box.right, box.top].map(decimal)
}

function defined(entries: Entries): PdfDict {
  return new Map(Object.entries(entries).flatMap(([key, value]) => (value ? [[key, value]] : [])))
}

function flagsOf(subtype: string, attributes: Map<string, string>): number {
  const usual = subtype === 'Text' ? 'print,nozoom,norotate' : 'print'
  // An empty flags attribute is not the same as none: it sets no flags, while a missing one gets
  // the usual ones.
  const names = (attributes.get('flags') ?? usual).toLowerCase().split(/[,\s]+/)
  // Many viewers would draw a reply as one more note over its comment.
  if (attributes.get('inreplyto') && attributes.get('replyType') !== 'group') names.push('hidden')
  // The place of a name in FLAGS is its bit. The usual flags of a Text comment are bits 2, 3 and
  // 4: 4 + 8 + 16 = 28.
  return Xfdf.FLAGS.reduce(
    (flags, name, bit) => (names.includes(name) ? flags | (1 << bit) : flags),
    0
  )
}

function borderEntries(attributes: Map<string, string>): Entries {
  const style = attributes.get('style')
  const dashes = groups(attributes.get('dashes'), 1)
  // A missing or unknown style, and "cloudy" too, goes by the dashes: D when there are some, S
  // when not. The cloud itself is stated in BE.
  const [kind] = Object.entries(Xfdf.STYLES).find(([, name]) => name === style) ?? [
    dashes ? 'D' : 'S'
  ]
  const width = entryOf(attributes.get('width'), 'number')
  const intensity = entryOf(attributes.get('intensity'), 'number') ?? '1'
  return {
    BS: defined({ W: width ?? '1', S: `/${kind}`, D: dashes }),
    BE: style === 'cloudy' ? dictionary({ S: '/C', I: intensity }) : undefined
  }
}

function shapeEntries(element: XmlElement): Entries {
  const get = (name: string) => element.attributes.get(name)
  const [head, tail] = [get('head'), get('tail')].map(name => entryOf(name, 'name'))
  const strokes = elementsNamed(element, 'gesture').flatMap(stroke => {
    const points = groups(textIn(stroke), 2)
    return points ? [points] : []
  })
  const [vertices] = elementsNamed(element, 'vertices')
  // When start or end is missing, the template holds the word "undefined", which numbersIn
  // rejects, so L stays out. LE is a single name for a callout and otherwise a pair, with /None
  // for the end that isn't given.
  return {
    L: groups(`${get('start')},${get('end')}`, 4)?.slice(0, 4),
    LE: get('callout') ? head : (head ?? tail) && [head ?? '/None', tail ?? '/None'],
    Cap: get('caption') === 'yes' ? 'true' : undefined,
    InkList: strokes.length ? strokes : undefined,
    Vertices: vertices && groups(textIn(vertices), 2)
  }
}

function textEntries(element: XmlElement): Entries {
  const entries: Entries = {}
  for (const [tag, key] of Object.entries(Xfdf.TEXT_ELEMENTS)) {
    const [found] = elementsNamed(element, tag)
    entries[key] = found && entryOf(textIn(found), 'text')
  }
  // Some programs write a comment's text as rich text only.
  const [rich] = elementsNamed(element, 'contents-richtext')
  // An empty contents element gives undefined as well, so the rich text also steps in then.
  if (rich) entries.Contents ??= entryOf(plainText(rich), 'text')
  return entries
}

function freeTextEntries(attributes: Map<string, string>, { DA, BS }: Entries): Entries {
  const justification = Xfdf.JUSTIFICATIONS.indexOf(attributes.get('justification') ?? '')
  // An unknown or missing justification is found at -1, which becomes 0, left.
  const Q = String(Math.max(0, justification))
  const isTyped = /typewriter/i.test(attributes.get('intent') ?? '')
  // borderEntries gives width 1 where none is stated, which would put a frame around typewriter
  // text.
  const own = { Q, BS: isTyped && !attributes.has('width') ? dictionary({ W: '0' }) : BS }
  // With a default appearance in the file, the text's look and the meaning of "color" are left as
  // they came.
  if (DA) return own
  const [size = 12] = numbersIn(attributes.get('fontsize'))
  const color = colorIn(attributes.get('textcolor')) ?? ['0', '0', '0']
  // Files without a default appearance mean the border by "color"; /C would fill the box with it.
  return { ...own, C: undefined, DA: textString(`/Helv ${decimal(size)} Tf ${color.join(' ')} rg`) }
}
