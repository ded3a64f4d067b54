// The looks of a Word document as CSS: paragraph, run and table properties, and the styles made of them.
import type { XmlElement } from '../../../common/xml-reader'
import { type Place, placeIn } from './word-numbers'
import { all, first, isOn, valOf } from './word-xml'

/** Lengths are in twentieths of a point. */
export const points = (twips: string | undefined): number | undefined => {
  const length = Number(twips)
  return twips === undefined || !Number.isFinite(length) ? undefined : length / 20
}

const COLOUR = /^[\da-f]{6}$/i
export const colourOf = (text: string | undefined): string | undefined =>
  text && COLOUR.test(text) ? `#${text}` : undefined

/** Lengths without a unit are in points. What is undefined is left out. */
function css(rules: Record<string, string | number | undefined | false>): string {
  return Object.entries(rules)
    .map(([name, value]) =>
      value === undefined || value === false
        ? ''
        : `${name}:${typeof value === 'number' ? `${Math.round(value * 100) / 100}pt` : value};`
    )
    .join('')
}

const ALIGNMENTS: Record<string, string> = {
  both: 'justify',
  distribute: 'justify',
  center: 'center',
  right: 'end',
  end: 'end',
  left: 'start',
  start: 'start'
}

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

export function paragraphCss(properties: XmlElement | undefined): string {
  if (!properties) return ''
  const spacing = first(properties, 'spacing')
  const indent = first(properties, 'ind')?.attributes
  const hanging = points(indent?.get('w:hanging'))
  const shade = first(properties, 'shd')?.attributes.get('w:fill')
  return css({
    'text-align': ALIGNMENTS[valOf(properties, 'jc') ?? ''],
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
const MARKERS: Record<string, string> = { darkYellow: 'olive', none: 'transparent' }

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
  const font = fontOf(first(properties, 'rFonts'))
  const isRaised = raised === 'superscript' || raised === 'subscript'
  return css({
    'font-weight': switched('b', 'bold', 'normal'),
    'font-style': switched('i', 'italic', 'normal'),
    'text-decoration': lines.length ? lines.join(' ') : underline && 'none',
    'font-family': font && `"${font.replace(/["\\;{}<>]/g, '')}"`,
    'font-size': size ? Number(size) / 2 : isRaised && '65%',
    'vertical-align': isRaised && raised.slice(0, -'script'.length),
    color: colourOf(valOf(properties, 'color')),
    'background-color':
      marker && /^\w+$/.test(marker)
        ? (MARKERS[marker] ?? marker.toLowerCase())
        : colourOf(first(properties, 'shd')?.attributes.get('w:fill')),
    'text-transform': switched('caps', 'uppercase', 'none'),
    'font-variant-caps': switched('smallCaps', 'small-caps', 'normal'),
    display: isOn(first(properties, 'vanish')) && 'none'
  })
}

export interface ParagraphStyle {
  className: string
  /** 1 to 6. */
  heading?: number
  place: Place
}

export interface Styles {
  /** The rules for all styles of the document. */
  sheet: string
  paragraph(id: string | undefined): ParagraphStyle
  /** A run's class, or "". */
  run(id: string | undefined): string
  /** The list that a numbering style stands for. */
  list(id: string): string | undefined
  hasBorders(tableStyle: string | undefined): boolean
}

/** More styles than that are based on one another in a circle. */
const DEEPEST = 30

export function readStyles(part: XmlElement | null, fontOf: FontOf): Styles {
  const styles = new Map(
    all(part, 'style').map(it => [it.attributes.get('w:styleId'), it] as const)
  )
  const names = new Map(Array.from(styles.keys(), (id, i) => [id, `s${i}`] as const))
  /** The style after those that it is based on. */
  const chain = (id: string | undefined): XmlElement[] => {
    const found: XmlElement[] = []
    for (
      let at = styles.get(id);
      at && found.length < DEEPEST;
      at = styles.get(valOf(at, 'basedOn'))
    )
      found.unshift(at)
    return found
  }
  const defaults = first(part, 'docDefaults')
  const rules = Array.from(names, ([id, name]) => {
    const looks = chain(id).map(
      it => paragraphCss(first(it, 'pPr')) + runCss(first(it, 'rPr'), fontOf)
    )
    // Paragraphs of one style may stand closer together.
    const isClose = chain(id).some(it => isOn(first(first(it, 'pPr'), 'contextualSpacing')))
    const close = isClose
      ? `.${name}:has(+ .${name}) { margin-bottom: 0 } .${name} + .${name} { padding-top: 0 }`
      : ''
    return `.${name} { ${looks.join('')} }\n${close}`
  })
  const ordinary = all(part, 'style').find(
    ({ attributes }) =>
      attributes.get('w:type') === 'paragraph' &&
      /^(1|true|on)$/.test(attributes.get('w:default') ?? '')
  )
  const known = new Map<string | undefined, ParagraphStyle>()
  const paragraphStyle = (id: string | undefined): ParagraphStyle => {
    const looks = chain(id)
    const title = valOf(styles.get(id), 'name') ?? ''
    const outline = looks.map(it => valOf(first(it, 'pPr'), 'outlineLvl')).findLast(Boolean)
    const heading = Number(/^heading ([1-6])$/i.exec(title)?.[1] ?? Number(outline ?? 9) + 1)
    const places = looks.map(it => placeIn(first(it, 'pPr')))
    return {
      className: names.get(id) ?? '',
      heading: heading <= 6 ? heading : undefined,
      place: {
        list: places.findLast(({ list }) => list)?.list,
        level: places.findLast(({ level }) => level !== undefined)?.level
      }
    }
  }
  return {
    sheet: `body { ${runCss(first(first(defaults, 'rPrDefault'), 'rPr'), fontOf)} }
p, li, h1, h2, h3, h4, h5, h6 { ${paragraphCss(first(first(defaults, 'pPrDefault'), 'pPr'))} }
${rules.join('\n')}`,
    paragraph(wanted) {
      const id = styles.has(wanted) ? wanted : ordinary?.attributes.get('w:styleId')
      const style = known.get(id) ?? paragraphStyle(id)
      known.set(id, style)
      return style
    },
    run: id => names.get(id) ?? '',
    list: id => placeIn(first(styles.get(id), 'pPr')).list,
    hasBorders: id => chain(id).some(it => hasLines(first(first(it, 'tblPr'), 'tblBorders')))
  }
}

export const hasLines = (borders: XmlElement | undefined): boolean =>
  !!borders &&
  ['insideH', 'insideV', 'top'].some(side => !/^(nil|none)$/.test(valOf(borders, side) ?? 'none'))

const SIDES = {
  top: 'top',
  bottom: 'bottom',
  left: 'left',
  start: 'left',
  right: 'right',
  end: 'right'
}

/** The lines and the ground of a table's cell. Widths are in eighths of a point. */
export function cellCss(properties: XmlElement | undefined): string {
  const borders = first(properties, 'tcBorders')
  const lines = Object.entries(SIDES).flatMap(([name, side]) => {
    const border = first(borders, name)
    if (!border) return []
    const isDrawn = !/^(nil|none)$/.test(border.attributes.get('w:val') ?? 'none')
    const width = (Number(border.attributes.get('w:sz')) || 4) / 8
    const colour = colourOf(border.attributes.get('w:color')) ?? '#000'
    return [[`border-${side}`, isDrawn ? `${width}pt solid ${colour}` : 'none']]
  })
  return css({
    'background-color': colourOf(first(properties, 'shd')?.attributes.get('w:fill')),
    'vertical-align': { center: 'middle', bottom: 'bottom' }[valOf(properties, 'vAlign') ?? ''],
    ...Object.fromEntries(lines)
  })
}
