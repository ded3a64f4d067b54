// Word documents as pages of markup, for computers without an office program (ECMA-376, WordprocessingML).

import { TooLarge, unzip } from '../../../common/unzip'
import { escapeXml } from '../../../common/xml'
import {
  elementsNamed,
  localName,
  readXml,
  textIn,
  type XmlElement
} from '../../../common/xml-reader'
import { htmlPage, type Markup } from './markup'
import { StoredPictures } from './stored-pictures'
import { listCounter, placeIn } from './word-numbers'
import {
  cellCss,
  type FontOf,
  hasLines,
  paragraphCss,
  points,
  readStyles,
  runCss
} from './word-styles'
import { symbolText } from './word-symbols'
import { all, first, isOn, valOf } from './word-xml'

const MOST_BYTES = 400_000_000
/** As a tree, a part takes some fifty times as much memory. Long books have less than ten million. */
const LARGEST_PART = 40_000_000

const PICTURE_TYPES: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  bmp: 'image/bmp',
  webp: 'image/webp',
  svg: 'image/svg+xml'
}

const STYLE = `
  body { margin: 0; font: 10pt "Times New Roman", serif; overflow-wrap: break-word }
  p, li, h1, h2, h3, h4, h5, h6 { margin: 0; font-weight: inherit; font-size: inherit; line-height: 1.2; white-space: pre-wrap; tab-size: 36pt }
  ul { margin: 0; padding: 0; list-style: none }
  .label { display: inline-block; text-indent: 0 }
  .label::after { content: " " }
  img, .missing { max-width: 100% }
  .missing { display: inline-block; border: 0.5pt solid #999; font-size: 8pt; text-indent: 0; overflow: hidden }
  table { border-collapse: collapse; max-width: 100% }
  td { padding: 0 5.4pt; vertical-align: top }
  .lines td { border: 0.5pt solid }
  a { color: inherit }
  .notes { margin-top: 18pt; border-top: 0.5pt solid; font-size: 9pt }`

const DAMAGED = 'It may be damaged or need a password.'

const EMU_PER_POINT = 12_700

interface Relation {
  type: string
  target: string
  isOutside: boolean
}

class Reader {
  readonly #files: Map<string, Uint8Array>
  readonly #parts = new Map<string, XmlElement | null>()
  readonly #folder: string
  readonly #relations: Map<string, Relation>
  readonly #fontOf: FontOf
  readonly #styles
  readonly #numberOf
  readonly #pictures = new StoredPictures()
  readonly #notes: string[] = []
  /** The notes of each type by their ids. */
  readonly #noteOf: Record<string, Map<string | undefined, XmlElement>> = {}
  #isInNote = false
  /** Those that are open. Most lead nowhere. */
  readonly #fields: { instruction: string; address: string | null }[] = []
  /** A page ended in the paragraph before. */
  #beginsPage = false

  constructor(
    files: Map<string, Uint8Array>,
    readonly path: string
  ) {
    this.#files = files
    this.#folder = folderOf(path)
    this.#relations = relationsOf(files, path)
    const themeFonts = first(first(this.#part('theme'), 'themeElements'), 'fontScheme')
    this.#fontOf = fonts => {
      const theme = fonts?.attributes.get('w:asciiTheme')
      const ofTheme = first(themeFonts, theme?.startsWith('major') ? 'majorFont' : 'minorFont')
      const named = first(ofTheme, 'latin')?.attributes.get('typeface')
      return (theme && named) || fonts?.attributes.get('w:ascii')
    }
    this.#styles = readStyles(this.#part('styles'), this.#fontOf)
    this.#numberOf = listCounter(this.#part('numbering'), this.#styles.list)
  }

  page(title: string): Markup {
    const body = first(readPart(this.#files, this.path), 'body')
    if (!body) throw new Error(DAMAGED)
    const blocks = this.#blocks(body)
    const notes = this.#notes.map((note, i) => `<div><sup>${i + 1}</sup> ${note}</div>`).join('')
    const html = blocks + (notes && `<div class="notes">${notes}</div>`)
    const style = `${STYLE}\n${this.#styles.sheet}`
    return { html: htmlPage(title, html, style), ...paperOf(first(body, 'sectPr')) }
  }

  /** The part that the document names as its styles, its numbering and so on. */
  #part(type: string): XmlElement | null {
    const known = this.#parts.get(type)
    if (known !== undefined) return known
    const relation = [...this.#relations.values()].find(it => it.type.endsWith(`/${type}`))
    const part = relation ? readPart(this.#files, this.#resolve(relation.target)) : null
    this.#parts.set(type, part)
    return part
  }

  #resolve(target: string): string {
    const steps: string[] = []
    for (const step of (target.startsWith('/') ? target : this.#folder + target).split('/'))
      if (step === '..') steps.pop()
      else if (step && step !== '.') steps.push(step)
    return steps.join('/')
  }

  #blocks(parent: XmlElement): string {
    const blocks: string[] = []
    let inList = false
    for (const element of flattened(parent)) {
      const name = localName(element)
      if (name !== 'p' && name !== 'tbl') continue
      const block = name === 'p' ? this.#paragraph(element) : this.#table(element)
      const isItem = block.startsWith('<li')
      if (isItem !== inList) blocks.push(isItem ? '<ul>' : '</ul>')
      inList = isItem
      blocks.push(block)
    }
    return blocks.join('') + (inList ? '</ul>' : '')
  }

  #paragraph(element: XmlElement): string {
    const properties = first(element, 'pPr')
    const style = this.#styles.paragraph(valOf(properties, 'pStyle'))
    const own = placeIn(properties)
    const isDeleted = !!first(first(properties, 'rPr'), 'del')
    const place = { list: own.list ?? style.place.list, level: own.level ?? style.place.level }
    const number = isDeleted ? null : this.#numberOf(place, valOf(properties, 'pStyle'))

    const beginsPage = this.#beginsPage
    this.#beginsPage = false
    const boxes: string[] = []
    const inner = this.#inline(element, boxes)
    const looks = [
      paragraphCss(first(number?.level, 'pPr')),
      paragraphCss(properties),
      beginsPage ? 'break-before:page;' : ''
    ].join('')
    const label = number?.label
      ? `<span class="label" style="${this.#labelCss(number.level, properties)}">${escapeXml(number.label)}</span>`
      : ''
    const tag = style.heading ? `h${style.heading}` : label ? 'li' : 'p'
    const attributes = `class="${style.className}"${looks && ` style="${escapeXml(looks)}"`}`
    return `<${tag} ${attributes}>${label}${inner || '<br>'}</${tag}>${boxes.join('')}`
  }

  /** A label reaches to where its text begins, and looks like the paragraph's end. */
  #labelCss(level: XmlElement, paragraph: XmlElement | undefined): string {
    const indents = [paragraph, first(level, 'pPr')].map(it => first(it, 'ind')?.attributes)
    const hanging = points(indents.map(it => it?.get('w:hanging')).find(Boolean))
    const looks = [first(paragraph, 'rPr'), first(level, 'rPr')].map(it => runCss(it, this.#fontOf))
    return escapeXml(`${looks.join('')}${hanging ? `min-width:${hanging}pt;` : ''}`)
  }

  /** Text boxes come after the paragraph that they are anchored in. */
  #inline(parent: XmlElement, boxes: string[]): string {
    return flattened(parent)
      .map(element => {
        const name = localName(element)
        if (name === 'r') return this.#run(element, boxes)
        if (name === 'fldSimple') return this.#inline(element, boxes)
        // Formulas lose their shape, but no letter.
        if (name === 'oMath') return escapeXml(elementsNamed(element, 'm:t').map(textIn).join(''))
        if (name === 'hyperlink') {
          const id = element.attributes.get('r:id')
          const anchor = element.attributes.get('w:anchor')
          const outside = id && this.#relations.get(id)?.target
          return linked(this.#inline(element, boxes), outside ?? (anchor ? `#${anchor}` : null))
        }
        if (name === 'bookmarkStart')
          return `<a id="${escapeXml(element.attributes.get('w:name') ?? '')}"></a>`
        return ''
      })
      .join('')
  }

  #run(run: XmlElement, boxes: string[]): string {
    const properties = first(run, 'rPr')
    const text = flattened(run)
      .map(element => this.#runPart(element, boxes))
      .join('')
    // The marks of notes are raised already.
    if (!text || text.startsWith('<sup>')) return text
    const className = this.#styles.run(valOf(properties, 'rStyle'))
    const looks = escapeXml(runCss(properties, this.#fontOf))
    const html =
      className || looks ? `<span class="${className}" style="${looks}">${text}</span>` : text
    return linked(html, this.#fields.findLast(({ address }) => address)?.address ?? null)
  }

  #runPart(element: XmlElement, boxes: string[]): string {
    const { attributes } = element
    switch (localName(element)) {
      case 't':
        return escapeXml(textIn(element))
      case 'tab':
        return '\t'
      case 'cr':
        return '<br>'
      case 'br':
        if (attributes.get('w:type') !== 'page') return '<br>'
        this.#beginsPage = true
        return ''
      case 'noBreakHyphen':
        return '\u2011'
      case 'softHyphen':
        return '\u00ad'
      case 'sym': {
        const code = Number.parseInt(attributes.get('w:char') ?? '', 16)
        return code > 0 && code < 0x10000
          ? escapeXml(symbolText(String.fromCharCode(code), attributes.get('w:font') ?? ''))
          : ''
      }
      case 'fldChar':
        this.#field(attributes.get('w:fldCharType'))
        return ''
      case 'instrText':
        if (this.#fields.length) this.#fields.at(-1)!.instruction += textIn(element)
        return ''
      case 'footnoteReference':
      case 'endnoteReference':
        return this.#note(localName(element).replace('Reference', ''), attributes.get('w:id'))
      case 'drawing':
      case 'pict':
      case 'object':
        return this.#drawing(element, boxes)
      default:
        return ''
    }
  }

  #field(type: string | undefined): void {
    if (type === 'begin') this.#fields.push({ instruction: '', address: null })
    if (type === 'end') this.#fields.pop()
    const field = this.#fields.at(-1)
    if (type !== 'separate' || !field) return
    const [, isInside, address] = /^\s*HYPERLINK\s+(\\l\s+)?"([^"]*)"/.exec(field.instruction) ?? []
    if (address) field.address = (isInside ? '#' : '') + address
  }

  #note(type: string, id: string | undefined): string {
    this.#noteOf[type] ??= new Map(
      all(this.#part(`${type}s`), type).map(it => [it.attributes.get('w:id'), it])
    )
    const note = this.#noteOf[type].get(id)
    // A note that refers to notes could refer to itself.
    if (!note || this.#isInNote) return ''
    this.#isInNote = true
    const number = this.#notes.push(this.#blocks(note))
    this.#isInNote = false
    return `<sup>${number}</sup>`
  }

  /** Pictures, also those in the older VML, and the text of boxes. */
  #drawing(drawing: XmlElement, boxes: string[]): string {
    const pictures: string[] = []
    const look = (element: XmlElement, size: string, meaning: string) => {
      const name = localName(element)
      const { attributes } = element
      if (name === 'txbxContent') return void boxes.push(`<div>${this.#blocks(element)}</div>`)
      const id =
        name === 'blip' ? attributes.get('r:embed') : name === 'imagedata' && attributes.get('r:id')
      if (id) return void pictures.push(this.#picture(id, size, meaning))
      // In a group, each picture has a size of its own.
      const inside = name === 'wgp' ? '' : size || sizeOf(element)
      const told = first(element, 'docPr')?.attributes.get('descr') ?? attributes.get('alt')
      for (const child of flattened(element)) look(child, inside, told ?? meaning)
    }
    look(drawing, '', '')
    return pictures.join('')
  }

  #picture(id: string, size: string, meaning: string): string {
    const { target = '', isOutside = true } = this.#relations.get(id) ?? {}
    const bytes = isOutside ? undefined : this.#files.get(this.#resolve(target))
    const type = PICTURE_TYPES[/\w*$/.exec(target)![0].toLowerCase()]
    const text = escapeXml(meaning)
    if (!bytes || !type) return `<span class="missing" style="${size}">${text || 'Picture'}</span>`
    return `<img alt="${text}" style="${size}" src="${this.#pictures.add(type, bytes)}">`
  }

  #table(table: XmlElement): string {
    const properties = first(table, 'tblPr')
    const widths = all(first(table, 'tblGrid'), 'gridCol').map(
      column => points(column.attributes.get('w:w')) ?? 0
    )
    const borders = first(properties, 'tblBorders')
    const isRuled = borders
      ? hasLines(borders)
      : this.#styles.hasBorders(valOf(properties, 'tblStyle'))
    const width = widths.reduce((sum, next) => sum + next, 0)
    const columns = widths.map(column => `<col style="width:${column}pt">`).join('')
    const looks = width ? ` style="width:${width}pt;table-layout:fixed"` : ''
    return `<table${isRuled ? ' class="lines"' : ''}${looks}><colgroup>${columns}</colgroup>${this.#rows(table)}</table>`
  }

  #rows(table: XmlElement): string {
    /** The cells that may reach down to the next row, by column. */
    const above: (Cell | undefined)[] = []
    const rows = flattened(table).filter(
      row => localName(row) === 'tr' && !first(first(row, 'trPr'), 'del')
    )
    const cells = rows.map(row => this.#cells(row, above))
    const lines = cells.map((line, i) => {
      const height = points(valOf(first(rows[i], 'trPr'), 'trHeight')) ?? 0
      return `<tr style="height:${height}pt">${line.map(cellHtml).join('')}</tr>`
    })
    const isHeading = (row: XmlElement) => isOn(first(first(row, 'trPr'), 'tblHeader'))
    const headings = Math.max(
      0,
      rows.findIndex(row => !isHeading(row))
    )
    const head = lines.slice(0, headings).join('')
    return `${head && `<thead>${head}</thead>`}<tbody>${lines.slice(headings).join('')}</tbody>`
  }

  #cells(row: XmlElement, above: (Cell | undefined)[]): Cell[] {
    const cells: Cell[] = []
    let column = 0
    for (const element of flattened(row)) {
      if (localName(element) !== 'tc') continue
      const properties = first(element, 'tcPr')
      const columns = Math.min(Number(valOf(properties, 'gridSpan')) || 1, MOST_COLUMNS)
      const merge = first(properties, 'vMerge')
      const upper = above[column]
      if (upper && merge && merge.attributes.get('w:val') !== 'restart') upper.rows++
      else {
        const look = cellCss(properties)
        const cell = { columns, rows: 1, look, html: this.#blocks(element) }
        cells.push(cell)
        above[column] = merge && cell
      }
      column += columns
    }
    return cells
  }
}

const MOST_COLUMNS = 63

interface Cell {
  columns: number
  rows: number
  look: string
  html: string
}

const cellHtml = ({ columns, rows, look, html }: Cell) =>
  `<td colspan="${columns}" rowspan="${rows}" style="${look}">${html}</td>`

const folderOf = (path: string) => path.slice(0, path.lastIndexOf('/') + 1)

function readPart(files: Map<string, Uint8Array>, path: string): XmlElement | null {
  const part = files.get(path)
  if (part && part.length > LARGEST_PART) throw new TooLarge()
  return part ? readXml(part) : null
}

function relationsOf(files: Map<string, Uint8Array>, path: string): Map<string, Relation> {
  const name = path.slice(folderOf(path).length)
  const list = readPart(files, `${folderOf(path)}_rels/${name}.rels`)
  return new Map(
    all(list, 'Relationship').map(({ attributes }) => [
      attributes.get('Id') ?? '',
      {
        type: attributes.get('Type') ?? '',
        target: attributes.get('Target') ?? '',
        isOutside: attributes.get('TargetMode') === 'External'
      }
    ])
  )
}

/** Elements that only hold what counts, such as what was inserted while changes were tracked. */
const WRAPPERS = new Set('ins moveTo smartTag customXml sdt sdtContent AlternateContent'.split(' '))

/** The child elements, with those of wrappers in their place. Deleted ones are left out. */
function flattened(parent: XmlElement, found: XmlElement[] = []): XmlElement[] {
  for (const child of parent.content) {
    if (typeof child === 'string') continue
    const name = localName(child)
    if (!WRAPPERS.has(name)) found.push(child)
    // What older programs show in place of the same thing comes after it.
    else if (name !== 'AlternateContent') flattened(child, found)
    else flattened(first(child, 'Choice') ?? first(child, 'Fallback') ?? child, found)
  }
  return found
}

const linked = (html: string, address: string | null): string =>
  html && address && /^(#|https?:|mailto:)/i.test(address)
    ? `<a href="${escapeXml(address)}">${html}</a>`
    : html

const VML_SIZE = /(?:^|;)\s*(width|height):([\d.]+)(pt|in|px)?/g
const POINTS: Record<string, number> = { in: 72, px: 0.75 }

/** Of a drawing, a picture or a shape, as CSS; "" for other elements. */
function sizeOf(element: XmlElement): string {
  const shape = first(first(element, 'spPr'), 'xfrm')
  const { attributes } = first(element, 'extent') ?? first(shape, 'ext') ?? {}
  let [width, height] = ['cx', 'cy'].map(side => Number(attributes?.get(side)) / EMU_PER_POINT)
  for (const [, side, length, unit = ''] of (element.attributes.get('style') ?? '').matchAll(
    VML_SIZE
  )) {
    const inPoints = Number(length) * (POINTS[unit] ?? 1)
    if (side === 'width') width = inPoints
    else height = inPoints
  }
  if (!width || !height) return ''
  const side = textIn(first(first(element, 'positionH'), 'align') ?? element).trim()
  const float = /^(left|right)$/.test(side) ? `float:${side};` : ''
  return `${float}width:${width.toFixed(1)}pt;aspect-ratio:${(width / height).toFixed(4)};`
}

const TWIPS_PER_INCH = 1440

function paperOf(section: XmlElement | undefined): Pick<Markup, 'pageSize' | 'margins'> {
  const inches = (name: string, side: string, usual: number) => {
    const length = Number(first(section, name)?.attributes.get(`w:${side}`)) / TWIPS_PER_INCH
    return Number.isFinite(length) ? Math.abs(length) : usual
  }
  const [width, height] = [inches('pgSz', 'w', 8.5), inches('pgSz', 'h', 11)]
  const [top, bottom] = [inches('pgMar', 'top', 1), inches('pgMar', 'bottom', 1)]
  const [left, right] = [inches('pgMar', 'left', 1), inches('pgMar', 'right', 1)]
  // Nobody can print on less than an inch between the margins.
  if (width - left - right < 1 || height - top - bottom < 1) return {}
  return { pageSize: { width, height }, margins: { top, bottom, left, right } }
}

function unpacked(bytes: Uint8Array): Map<string, Uint8Array> {
  try {
    return unzip(bytes, name => !/(^|\/)(embeddings|fonts)\//.test(name), MOST_BYTES)
  } catch (failure) {
    throw failure instanceof TooLarge ? failure : new Error(DAMAGED)
  }
}

/** Fails for what is no Word document. */
export function wordPage(bytes: Uint8Array, title: string): Markup {
  const files = unpacked(bytes)
  const main = [...relationsOf(files, '').values()].find(it => it.type.endsWith('/officeDocument'))
  const path = main?.target.replace(/^\//, '') ?? 'word/document.xml'
  return new Reader(files, path).page(title)
}
