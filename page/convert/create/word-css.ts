// The properties of a Word document's paragraphs and runs as CSS (ECMA-376, part 1, 17.3).
import { byName } from '../../../common/by-name'
import type { XmlElement } from '../../../common/xml-reader'
import { first, isOn, valOf } from './word-xml'

/** Lengths are in twentieths of a point. */
export const points = (twips: string | undefined): number | undefined => {
  const length = Number(twips)
  return twips === undefined || !Number.isFinite(length) ? undefined : length / 20
}

/** The lengths of drawings are in English Metric Units. */
export const EMU_PER_POINT = 12_700

const COLOUR = /^[\da-f]{6}$/i
export const colourOf = (text: string | undefined): string | undefined =>
  text && COLOUR.test(text) ? `#${text}` : undefined

/** Lengths without a unit are in points. What is undefined is left out. */
export function css(rules: Record<string, string | number | undefined | false>): string {
  return Object.entries(rules)
    .map(([name, value]) =>
      value === undefined || value === false
        ? ''
        : `${name}:${typeof value === 'number' ? `${Math.round(value * 100) / 100}pt` : value};`
    )
    .join('')
}

const ALIGNMENTS = byName<string>({
  both: 'justify',
  distribute: 'justify',
  center: 'center',
  right: 'end',
  end: 'end',
  left: 'start',
  start: 'start'
})

/** Word's lines are as high as their font asks for, which is about this much of its size. */
const SINGLE_LINE = 1.2
const LINE_UNITS = 240

function lineHeight(spacing: XmlElement | undefined): string | number | undefined {
  const line = spacing?.attributes.get('w:line')
  if (!line) return undefined
  const isMultiple = (spacing?.attributes.get('w:lineRule') ?? 'auto') === 'auto'
  return isMultiple
    ? String(Math.round((Number(line) / LINE_UNITS) * SINGLE_LINE * 100) / 100)
    : points(line)
}

const LINES = byName<string>({
  double: 'double',
  dotted: 'dotted',
  dashed: 'dashed',
  dashSmallGap: 'dashed'
})

/** A border as CSS; undefined when nothing is said of it. Widths are in eighths of a point. */
export function lineOf(borders: XmlElement | undefined, ...names: string[]): string | undefined {
  const border = names.map(name => first(borders, name)).find(Boolean)
  if (!border) return undefined
  const kind = border.attributes.get('w:val') ?? 'none'
  if (/^(nil|none)$/.test(kind)) return 'none'
  const width = (Number(border.attributes.get('w:sz')) || 4) / 8
  // Two lines and what lies between them.
  const whole = kind === 'double' ? width * 3 : width
  const colour = colourOf(border.attributes.get('w:color')) ?? '#000'
  return `${whole}pt ${LINES.get(kind) ?? 'solid'} ${colour}`
}

export function paragraphCss(properties: XmlElement | undefined): string {
  if (!properties) return ''
  const spacing = first(properties, 'spacing')
  const indent = first(properties, 'ind')?.attributes
  const hanging = points(indent?.get('w:hanging'))
  const shade = first(properties, 'shd')?.attributes.get('w:fill')
  const borders = first(properties, 'pBdr')
  return css({
    'border-top': lineOf(borders, 'top'),
    'border-bottom': lineOf(borders, 'bottom'),
    'border-left': lineOf(borders, 'left'),
    'border-right': lineOf(borders, 'right'),
    'text-align': ALIGNMENTS.get(valOf(properties, 'jc') ?? ''),
    // As padding, the space of one paragraph adds to that of the other.
    'padding-top': points(spacing?.attributes.get('w:before')),
    'margin-bottom': points(spacing?.attributes.get('w:after')),
    'line-height': lineHeight(spacing),
    'margin-inline-start': points(indent?.get('w:start') ?? indent?.get('w:left')),
    'margin-inline-end': points(indent?.get('w:end') ?? indent?.get('w:right')),
    'text-indent': hanging === undefined ? points(indent?.get('w:firstLine')) : -hanging,
    'background-color': colourOf(shade),
    'break-before': isOn(first(properties, 'pageBreakBefore')) && 'page',
    'break-after': isOn(first(properties, 'keepNext')) && 'avoid',
    direction: isOn(first(properties, 'bidi')) && 'rtl'
  })
}

/** Of the marker's names, those that CSS knows otherwise or not at all. */
const MARKERS = byName<string>({ darkYellow: 'olive', none: 'transparent' })

/** Answers the CSS value for a run's fonts. */
export type FontOf = (fonts: XmlElement | undefined) => string | undefined

export function runCss(properties: XmlElement | undefined, fontOf: FontOf): string {
  if (!properties) return ''
  const switched = (name: string, on: string, off: string) => {
    const element = first(properties, name)
    return element && (isOn(element) ? on : off)
  }
  const underline = valOf(properties, 'u')
  const lines = [
    underline && underline !== 'none' && 'underline',
    (isOn(first(properties, 'strike')) || isOn(first(properties, 'dstrike'))) && 'line-through'
  ].filter(Boolean)
  const size = valOf(properties, 'sz')
  const marker = valOf(properties, 'highlight')
  const raised = valOf(properties, 'vertAlign')
  const isRaised = raised === 'superscript' || raised === 'subscript'
  return css({
    'font-weight': switched('b', 'bold', 'normal'),
    'font-style': switched('i', 'italic', 'normal'),
    'text-decoration': lines.length ? lines.join(' ') : underline && 'none',
    'font-family': fontOf(first(properties, 'rFonts')),
    'font-size': size ? Number(size) / 2 : isRaised && '65%',
    'vertical-align': isRaised && raised.slice(0, -'script'.length),
    color: colourOf(valOf(properties, 'color')),
    'background-color':
      marker && /^\w+$/.test(marker)
        ? (MARKERS.get(marker) ?? marker.toLowerCase())
        : colourOf(first(properties, 'shd')?.attributes.get('w:fill')),
    'text-transform': switched('caps', 'uppercase', 'none'),
    'font-variant-caps': switched('smallCaps', 'small-caps', 'normal'),
    display: isOn(first(properties, 'vanish')) && 'none'
  })
}
