// The numbers of a Word document's lists (ECMA-376, part 1, 17.9): each paragraph only names its list and
// level, and counting them is left to whoever shows the document.

import { byName } from '../../../common/by-name'
import { toLetters, toRoman } from '../../../common/roman'
import type { XmlElement } from '../../../common/xml-reader'
import { symbolText } from './word-symbols'
import { all, first, isOn, valOf } from './word-xml'

interface Level {
  /** The first number. */
  start: number
  /** A name of 17.18.59, such as "lowerRoman". */
  format: string
  /** "%1.%2" */
  text: string
  /** All numbers in it are Arabic. */
  isLegal: boolean
  /** The level after which it starts anew, counted from 1; 0 for none. */
  restart: number
  font: string
  properties: XmlElement
}

interface List {
  /** Lists that are made from one definition count on together. */
  definition: string
  levels: (Level | undefined)[]
  /** What the first paragraph of this list starts anew with. */
  restarts: [level: number, start: number][]
}

interface ParagraphNumber {
  /** "1.1", "(iv)", "•" */
  label: string
  /** The level's own paragraph and run properties. */
  level: XmlElement
}

/** Where a paragraph or its style stands in a list. */
export interface Place {
  list?: string
  level?: number
}

export function placeIn(properties: XmlElement | undefined): Place {
  const place = first(properties, 'numPr')
  const level = first(place, 'ilvl')
  return { list: valOf(place, 'numId'), level: level && levelAt(level) }
}

function readLevel(level: XmlElement): Level {
  return {
    start: Number(valOf(level, 'start') ?? 1),
    format: valOf(level, 'numFmt') ?? 'decimal',
    text: valOf(level, 'lvlText') ?? '',
    isLegal: isOn(first(level, 'isLgl')),
    restart: Number(valOf(level, 'lvlRestart') ?? Number.POSITIVE_INFINITY),
    font: first(first(level, 'rPr'), 'rFonts')?.attributes.get('w:ascii') ?? '',
    properties: level
  }
}

/** Documents that say otherwise are made to be counted for hours. */
const MOST_LEVELS = 9

function levelAt(element: XmlElement): number | undefined {
  const level = Number(element.attributes.get('w:ilvl') ?? element.attributes.get('w:val'))
  return level >= 0 && level < MOST_LEVELS ? Math.floor(level) : undefined
}

function levelsOf(element: XmlElement): (Level | undefined)[] {
  const levels: (Level | undefined)[] = []
  for (const level of all(element, 'lvl').slice(0, MOST_LEVELS))
    levels[levelAt(level) ?? 0] = readLevel(level)
  return levels
}

function readLists(numbering: XmlElement | null, listOfStyle: (id: string) => string | undefined) {
  const definitions = new Map(
    all(numbering, 'abstractNum').map(it => [it.attributes.get('w:abstractNumId'), it] as const)
  )
  const numbers = new Map(
    all(numbering, 'num').map(it => [it.attributes.get('w:numId'), it] as const)
  )
  const lists = new Map<string, List>()
  for (const [id = '', number] of numbers) {
    let definition = valOf(number, 'abstractNumId') ?? ''
    // A definition may only name the style that has the real one.
    const link = valOf(definitions.get(definition), 'numStyleLink')
    const linked = link && numbers.get(listOfStyle(link))
    if (linked) definition = valOf(linked, 'abstractNumId') ?? ''
    const found = definitions.get(definition)
    if (!found) continue
    const list: List = { definition, levels: levelsOf(found), restarts: [] }
    for (const change of all(number, 'lvlOverride')) {
      const level = levelAt(change) ?? 0
      const start = valOf(change, 'startOverride')
      const own = first(change, 'lvl')
      if (own) list.levels[level] = readLevel(own)
      if (start !== undefined) list.restarts.push([level, Number(start)])
    }
    lists.set(id, list)
  }
  return lists
}

/** Answers a function that is given each paragraph's place in turn, and its number or bullet. */
export function listCounter(
  numbering: XmlElement | null,
  listOfStyle: (id: string) => string | undefined
): (place: Place, style?: string) => ParagraphNumber | null {
  const lists = readLists(numbering, listOfStyle)
  const counts = new Map<string, (number | undefined)[]>()
  const begun = new Set<string>()

  return ({ list: id = '', level: stated }, style) => {
    const list = lists.get(id)
    // The levels of headings name the style that each belongs to.
    const ofStyle = list?.levels.findIndex(it => it && valOf(it.properties, 'pStyle') === style)
    const at = stated ?? Math.max(0, ofStyle ?? 0)
    const level = list?.levels[at]
    if (!list || !level) return null
    const count = counts.get(list.definition) ?? []
    counts.set(list.definition, count)
    const isNew = !begun.has(id)
    begun.add(id)
    if (isNew) for (const [anew, start] of list.restarts) count[anew] = start - 1
    count[at] = (count[at] ?? level.start - 1) + 1
    // A level that was passed over counts as begun.
    for (let above = 0; above < at; above++) count[above] ??= list.levels[above]?.start
    for (let below = at + 1; below < list.levels.length; below++)
      if (at < (list.levels[below]?.restart ?? 0)) count[below] = undefined
    return { label: labelOf(list.levels, at, count), level: level.properties }
  }
}

function labelOf(levels: List['levels'], at: number, count: (number | undefined)[]): string {
  const { format, text, font, isLegal } = levels[at]!
  if (format === 'bullet') return symbolText(text, font) || '•'
  return text.replace(/%(\d)/g, (_, digit) => {
    const level = levels[Number(digit) - 1]
    if (!level) return ''
    const number = count[Number(digit) - 1] ?? level.start
    return written(number, isLegal ? 'decimal' : level.format)
  })
}

function written(number: number, format: string): string {
  const forms = byName<() => string>({
    none: () => '',
    decimalZero: () => String(number).padStart(2, '0'),
    lowerRoman: () => toRoman(number),
    upperRoman: () => toRoman(number).toUpperCase(),
    lowerLetter: () => toLetters(number),
    upperLetter: () => toLetters(number).toUpperCase(),
    ordinal: () => number + ordinalEnding(number)
  })
  // A number made to be long would be written with millions of letters.
  return number > 0 && number < 10_000 ? (forms.get(format)?.() ?? String(number)) : String(number)
}

function ordinalEnding(number: number): string {
  const isTeen = Math.floor(number / 10) % 10 === 1
  return (!isTeen && ['th', 'st', 'nd', 'rd'][number % 10]) || 'th'
}
