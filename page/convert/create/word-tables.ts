// The lines and grounds of a Word document's tables as CSS (ECMA-376, part 1, 17.4 and 17.7.6).
import { byName } from '../../../common/by-name'
import type { XmlElement } from '../../../common/xml-reader'
import { colourOf, css, type FontOf, lineOf, paragraphCss, runCss } from './word-css'
import { all, first, valOf } from './word-xml'

const ALIGNMENTS = byName({ center: 'middle', bottom: 'bottom' })

export function cellCss(properties: XmlElement | undefined): string {
  const borders = first(properties, 'tcBorders')
  return css({
    'background-color': colourOf(first(properties, 'shd')?.attributes.get('w:fill')),
    'vertical-align': ALIGNMENTS.get(valOf(properties, 'vAlign') ?? ''),
    'border-top': lineOf(borders, 'top'),
    'border-bottom': lineOf(borders, 'bottom'),
    'border-left': lineOf(borders, 'left', 'start'),
    'border-right': lineOf(borders, 'right', 'end')
  })
}

/** The rules for the lines around and inside the tables of a class. */
export function tableLines(name: string, borders: XmlElement | undefined): string {
  if (!borders) return ''
  const across = lineOf(borders, 'insideH')
  const down = lineOf(borders, 'insideV')
  const rules = [
    [
      `.${name}`,
      css({
        'border-top': lineOf(borders, 'top'),
        'border-bottom': lineOf(borders, 'bottom'),
        'border-left': lineOf(borders, 'left', 'start'),
        'border-right': lineOf(borders, 'right', 'end')
      })
    ],
    // Both sides of a line, as merged cells may lack one of them.
    [`.${name} > * > tr:not(:last-child) > td`, css({ 'border-bottom': across })],
    [
      `.${name} > * > tr + tr > td, .${name} > thead + tbody > tr > td`,
      css({ 'border-top': across })
    ],
    [`.${name} > * > tr > td:not(:last-child)`, css({ 'border-right': down })],
    [`.${name} > * > tr > td + td`, css({ 'border-left': down })]
  ]
  return rules.map(([selector, looks]) => (looks ? `${selector} { ${looks} }\n` : '')).join('')
}

/** The parts of a table that its style can give other looks, the strongest last, with their bits in `tblLook`. */
const REGIONS: [name: string, bit: number, isOnUnlessSet?: boolean][] = [
  ['band1Horz', 0x200, true],
  ['band2Horz', 0x200, true],
  ['firstCol', 0x80],
  ['lastCol', 0x100],
  ['firstRow', 0x20],
  ['lastRow', 0x40]
]

/** The rules of one table style, without those that it is based on. */
export function tableStyleRules(name: string, style: XmlElement, fontOf: FontOf): string {
  const cells = `.${name} > * > tr > td`
  const looks = (part: XmlElement) => runCss(first(part, 'rPr'), fontOf)
  // Weaker than the styles of paragraphs, and stronger than the document's defaults.
  const paragraphs = `:where(${cells}) > p { ${paragraphCss(first(style, 'pPr'))} }`
  const regions = REGIONS.map(([type]) => {
    const region = all(style, 'tblStylePr').find(it => it.attributes.get('w:type') === type)
    if (!region) return ''
    const properties = first(region, 'tcPr')
    const borders = first(properties, 'tcBorders')
    const isColumn = type.endsWith('Col')
    const sides = isColumn
      ? { 'border-left': lineOf(borders, 'left'), 'border-right': lineOf(borders, 'right') }
      : { 'border-top': lineOf(borders, 'top'), 'border-bottom': lineOf(borders, 'bottom') }
    const ground = colourOf(first(properties, 'shd')?.attributes.get('w:fill'))
    const selector = isColumn ? `.${name} > * > tr > .${type}` : `.${name} > * > .${type} > td`
    return `${selector} { ${css({ 'background-color': ground, ...sides })}${looks(region)} }\n`
  })
  const lines = tableLines(name, first(first(style, 'tblPr'), 'tblBorders'))
  return `${paragraphs}\n${cells} { ${cellCss(first(style, 'tcPr'))}${looks(style)} }\n${lines}${regions.join('')}`
}

/** Which of its style's regions a table shows. */
export function regionsOf(table: XmlElement | undefined): Set<string> {
  const look = first(table, 'tblLook')?.attributes
  const bits = Number.parseInt(look?.get('w:val') ?? '0', 16)
  const isSet = (name: string, bit: number) =>
    look?.has(`w:${name}`) ? /^(1|true|on)$/.test(look.get(`w:${name}`)!) : (bits & bit) > 0
  return new Set(
    REGIONS.filter(([name, bit, isBand]) =>
      isBand ? !isSet('noHBand', bit) : isSet(name, bit)
    ).map(([name]) => name)
  )
}
