// The sections of a Word document as CSS pages (ECMA-376, part 1, 17.6 and 17.10): each has its paper, its
// margins, and the headers and footers in them. CSS has three boxes in each margin, which hold text and
// pictures, but no markup.
import { byName } from '../../../common/by-name'
import { TooLarge } from '../../../common/unzip'
import { escapeXml } from '../../../common/xml'
import { elementsNamed, localName, textIn, type XmlElement } from '../../../common/xml-reader'
import type { Markup } from './markup'
import { EMU_PER_POINT, type FontOf, points, runCss } from './word-css'
import type { Styles } from './word-styles'
import { all, first, flattened, isOn, valOf } from './word-xml'

const POINTS_PER_INCH = 72
/** A PDF's (ISO 32000-1, annex C). */
const LARGEST_PAPER = 14_400

export interface Paper {
  /** In points, as all that follows. */
  width: number
  height: number
  margins: Record<'top' | 'bottom' | 'left' | 'right', number>
  /** From the edges of the paper. */
  header: number
  footer: number
}

export function paperOf(section: XmlElement | undefined): Paper {
  const length = (name: string, side: string, usual: number) =>
    Math.abs(points(first(section, name)?.attributes.get(`w:${side}`)) ?? usual)
  const [width, height] = [length('pgSz', 'w', 612), length('pgSz', 'h', 792)]
  const margin = (side: string) => length('pgMar', side, POINTS_PER_INCH)
  const margins = {
    top: margin('top'),
    bottom: margin('bottom'),
    left: margin('left'),
    right: margin('right')
  }
  const paper = {
    width,
    height,
    margins,
    header: margin('header') / 2,
    footer: margin('footer') / 2
  }
  for (const side of ['header', 'footer'] as const) paper[side] = length('pgMar', side, paper[side])
  // Nobody can print on less than an inch between the margins, and no program on a paper of more than this.
  const isTooNarrow = width - margins.left - margins.right < POINTS_PER_INCH
  const isTooLow = height - margins.top - margins.bottom < POINTS_PER_INCH
  const isTooLarge = Math.max(width, height) > LARGEST_PAPER
  return section && (isTooNarrow || isTooLow || isTooLarge) ? paperOf(undefined) : paper
}

/** For the host, which prints what has no paper of its own. */
export const markupPaper = ({
  width,
  height
}: Paper): Pick<Markup, 'pageSize' | 'cssPageSize'> => ({
  pageSize: { width: width / POINTS_PER_INCH, height: height / POINTS_PER_INCH },
  cssPageSize: true
})

export interface HeaderPart {
  root: XmlElement
  /** The address of a picture that the part names. */
  picture(id: string): string | null
}

interface HeaderTools {
  styles: Styles
  fontOf: FontOf
  part(id: string): HeaderPart | null
  /** Answers how to name this value, which all pages share. */
  share(value: string): string
}

/** The left, the middle and the right third of a line, each as a CSS `content` list. */
interface Line {
  thirds: [string[], string[], string[]]
  height: number
}

interface Band {
  lines: Line[]
  /** How the text of each third looks. */
  looks: [string, string, string]
}

const quoted = (text: string) =>
  `"${text.replace(/["\\<>&\n\r]/g, char => `\\${char.charCodeAt(0).toString(16)} `)}"`

const COUNTERS = byName<string>({
  PAGE: 'counter(page)',
  NUMPAGES: 'counter(pages)',
  SECTIONPAGES: 'counter(pages)'
})
const counterOf = (instruction: string): string | undefined =>
  COUNTERS.get(/^\s*(\w+)/.exec(instruction)?.[1]?.toUpperCase() ?? '')

/** Of the three parts of a line: left, middle and right. */
const PLACES = byName({ center: 1, right: 2, end: 2 })

const LINE_HEIGHT = 14
/** Larger ones are paper to write on, and have no room in a margin. */
const HIGHEST_PICTURE = 200

class BandReader {
  readonly lines: Line[] = []
  readonly looks: Band['looks'] = ['', '', '']
  /** The fields that are open, and whether what they show is known already. */
  readonly #fields: { instruction: string; isCounted: boolean }[] = []
  #line: Line = { thirds: [[], [], []], height: LINE_HEIGHT }
  #third = 0

  constructor(
    readonly part: HeaderPart,
    readonly tools: HeaderTools
  ) {
    this.#blocks(part.root)
  }

  #blocks(parent: XmlElement): void {
    for (const block of flattened(parent)) {
      if (localName(block) === 'p') this.#paragraph(block)
      if (localName(block) !== 'tbl') continue
      for (const row of all(block, 'tr')) this.#row(all(row, 'tc'))
    }
  }

  #begin(third: number): void {
    this.#line = { thirds: [[], [], []], height: LINE_HEIGHT }
    this.#third = third
    this.lines.push(this.#line)
  }

  /** The cells stand beside one another, so their lines do, too. */
  #row(cells: XmlElement[]): void {
    const from = this.lines.length
    for (const [i, cell] of cells.entries()) {
      const before = this.lines.splice(from)
      this.#blocks(cell)
      const third = cells.length < 2 ? null : Math.round((i / (cells.length - 1)) * 2)
      const own = this.lines.splice(from)
      for (let at = 0; at < Math.max(own.length, before.length); at++) {
        const line = before[at] ?? { thirds: [[], [], []], height: LINE_HEIGHT }
        for (const [side, parts] of own[at]?.thirds.entries() ?? [])
          if (parts.length) {
            const into = line.thirds[third ?? side]!
            if (into.length) into.push('" "')
            into.push(...parts)
            this.looks[third ?? side] ||= this.looks[side]!
          }
        line.height = Math.max(line.height, own[at]?.height ?? 0)
        this.lines.push(line)
      }
    }
  }

  #paragraph(paragraph: XmlElement): void {
    const properties = first(paragraph, 'pPr')
    const style = this.tools.styles.paragraph(valOf(properties, 'pStyle'))
    const side = [...style.properties, properties].map(it => valOf(it, 'jc')).findLast(Boolean)
    this.#begin(PLACES.get(side ?? '') ?? 0)
    this.#inline(paragraph, valOf(properties, 'pStyle'))
  }

  #inline(parent: XmlElement, style: string | undefined): void {
    for (const element of flattened(parent)) {
      const name = localName(element)
      if (name === 'hyperlink') this.#inline(element, style)
      if (name === 'fldSimple') {
        const counter = counterOf(element.attributes.get('w:instr') ?? '')
        if (counter) this.#add(counter, first(element, 'r'), style)
        else this.#inline(element, style)
      }
      if (name === 'r') for (const part of flattened(element)) this.#runPart(part, element, style)
    }
  }

  #add(content: string, run: XmlElement | undefined, style: string | undefined): void {
    this.#line.thirds[this.#third]!.push(content)
    this.looks[this.#third] ||=
      this.tools.styles.textLooks(style) + runCss(first(run, 'rPr'), this.tools.fontOf)
  }

  #runPart(part: XmlElement, run: XmlElement, style: string | undefined): void {
    const name = localName(part)
    const field = this.#fields.at(-1)
    if (name === 'fldChar') {
      const type = part.attributes.get('w:fldCharType')
      if (type === 'begin') this.#fields.push({ instruction: '', isCounted: false })
      if (type === 'end') this.#fields.pop()
      if (!field || type === 'begin') return
      const counter = field.isCounted ? undefined : counterOf(field.instruction)
      if (counter) this.#add(counter, run, style)
      field.isCounted ||= !!counter
    } else if (name === 'instrText' && field) field.instruction += textIn(part)
    else if (this.#fields.some(it => it.isCounted)) return
    else if (name === 't') this.#add(quoted(textIn(part)), run, style)
    else if (name === 'tab' || name === 'ptab') this.#third = Math.min(2, this.#third + 1)
    else if (name === 'br' || name === 'cr') this.#begin(this.#third)
    else if (name === 'drawing' || name === 'pict') this.#drawing(part, run, style)
  }

  #drawing(drawing: XmlElement, run: XmlElement, style: string | undefined): void {
    const size = elementsNamed(drawing, 'wp:extent')[0]?.attributes
    const [width = 0, height = 0] = ['cx', 'cy'].map(it => Number(size?.get(it)) / EMU_PER_POINT)
    const id = elementsNamed(drawing, 'a:blip')[0]?.attributes.get('r:embed')
    const picture = id && height < HIGHEST_PICTURE ? this.part.picture(id) : null
    if (picture && width && height) {
      // Pictures in margins have no other way to get a size.
      const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}pt" height="${height}pt"><image width="100%" height="100%" preserveAspectRatio="none" href="${escapeXml(picture)}"/></svg>`
      const address = `url("data:image/svg+xml,${encodeURIComponent(svg)}")`
      this.#add(this.tools.share(address), run, style)
      this.#line.height = Math.max(this.#line.height, height)
    }
    for (const box of elementsNamed(drawing, 'w:txbxContent')) this.#blocks(box)
  }
}

const THIRDS = ['left', 'center', 'right']

/** The rules for the boxes of a margin, and how much room they take. */
function boxes(edge: 'top' | 'bottom', band: Band | null, distance: number): [string, number] {
  const lines = band?.lines ?? []
  while (lines.length && !lines.at(-1)!.thirds.some(it => it.length)) lines.pop()
  const rules = THIRDS.map((side, i) => {
    const isEmpty = !lines.some(({ thirds }) => thirds[i]!.length)
    const content = lines.map(({ thirds }) => thirds[i]!.join(' ')).join(' "\\a " ')
    const looks = isEmpty
      ? 'content: none'
      : `content: ${content}; font: 10pt "Times New Roman", serif; white-space: pre-wrap; vertical-align: ${edge}; padding-${edge}: ${distance}pt; text-align: ${side}; ${band!.looks[i]}`
    return `@${edge}-${side} { ${looks} }`
  })
  const height = lines.reduce((sum, line) => sum + line.height, 0)
  return [rules.join('\n'), height ? distance + height : 0]
}

/** Of all rules: each of a thousand sections can repeat a long header. */
const MOST_LETTERS = 50_000_000

/** Answers a function that is given each section that begins a page, and answers the rules for its pages. */
export function pageRules(tools: HeaderTools, hasLeftPages: boolean) {
  /** A section that names no header has that of the one before. */
  const references = new Map<string, string>()
  let room = MOST_LETTERS
  return (name: string, section: XmlElement | undefined, isFirst: boolean): string => {
    for (const kind of ['header', 'footer'])
      for (const { attributes } of all(section, `${kind}Reference`))
        references.set(
          `${kind} ${attributes.get('w:type') ?? 'default'}`,
          attributes.get('r:id') ?? ''
        )
    const { width, height, margins, header, footer } = paperOf(section)
    const rule = (selector: string, type: string) => {
      const [top, bottom] = (['header', 'footer'] as const).map(kind => {
        const part = tools.part(references.get(`${kind} ${type}`) ?? '')
        const band = part && new BandReader(part, tools)
        return kind === 'header' ? boxes('top', band, header) : boxes('bottom', band, footer)
      })
      const room = [
        Math.max(margins.top, top![1]),
        margins.right,
        Math.max(margins.bottom, bottom![1]),
        margins.left
      ]
      const size = `size: ${width}pt ${height}pt; margin: ${room.map(it => `${it}pt`).join(' ')}`
      return `@page ${name}${selector} { ${size};\n${top![0]}\n${bottom![0]} }`
    }
    const rules = [
      rule('', 'default'),
      hasLeftPages ? rule(':left', 'even') : '',
      // CSS only knows the first page of the whole document.
      isFirst && isOn(first(section, 'titlePg')) ? rule(':first', 'first') : ''
    ].join('\n')
    room -= rules.length
    if (room < 0) throw new TooLarge()
    return rules
  }
}
