// Word documents as pages of markup, for computers without an office program (ECMA-376, WordprocessingML).

import { byName } from '../../../common/by-name'
import { escapeXml } from '../../../common/xml'
import { localName, textIn, type XmlElement } from '../../../common/xml-reader'
import { htmlPage, type Markup } from './markup'
import { css, EMU_PER_POINT, type FontOf, paragraphCss, points, runCss } from './word-css'
import { fontReader } from './word-fonts'
import { formulaMath } from './word-formulas'
import { chartHtml, diagramHtml, drawnText, type Graphic } from './word-graphics'
import { listCounter, placeIn } from './word-numbers'
import { WordPackage } from './word-package'
import { markupPaper, pageRules, paperOf } from './word-sections'
import { readStyles } from './word-styles'
import { symbolText } from './word-symbols'
import { cellCss, regionsOf, tableLines } from './word-tables'
import { withTabStops } from './word-tabs'
import { all, first, flattened, isOn, valOf } from './word-xml'

/**
 * Turns a Word package into one HTML page with its own style sheet. `wordPage` makes a `Reader`,
 * whose `page` cuts the body into sections, sections into paragraphs and tables, and those into
 * runs, each level returning HTML as a string. What reaches beyond one element lives in fields of
 * the reader: open fields, a pending break, joined text, the width at hand and the notes so far.
 * Elements must therefore be read once and in document order. Notes, shared rules and counts of
 * what was left out are written last, because reading the body is what fills them.
 */
const STYLE = `
  body { margin: 0; font: 10pt "Times New Roman", serif; overflow-wrap: break-word }
  p, li, h1, h2, h3, h4, h5, h6 { margin: 0; font-weight: inherit; font-size: inherit; line-height: 1.2; white-space: pre-wrap; tab-size: 36pt }
  ul { margin: 0; padding: 0; list-style: none }
  .label { display: inline-block; text-indent: 0 }
  .label::after { content: " " }
  img, .missing { max-width: 100% }
  .missing { display: inline-block; border: 0.5pt solid #999; font-size: 8pt; text-indent: 0; overflow: hidden }
  .drawn { box-sizing: border-box; max-width: 100%; border: 0.5pt solid #999; padding: 3pt 5pt; text-indent: 0; break-inside: avoid }
  .drawn td { padding: 0 8pt 0 0 }
  table { border-collapse: collapse; max-width: 100% }
  td { padding: 0 5.4pt; vertical-align: top }
  .tab { display: inline-flex; align-items: baseline; text-indent: 0; white-space: pre }
  .gap { flex: 1; border-bottom: 0.75pt }
  .centered { display: inline-flex; justify-content: center; width: 0; text-indent: 0; white-space: pre }
  math { font-family: "Cambria Math", "STIX Two Math", "Latin Modern Math", math }
  mi { text-transform: none; font-style: italic }
  a { color: inherit; text-decoration: none }
  .ahead { position: absolute; width: 1px; height: 1px; visibility: hidden }
  .notes { margin-top: 18pt; border-top: 0.5pt solid; font-size: 9pt }`

/**
 * A reader is good for one call of `page`: notes, rules and counts pile up in its fields, and
 * nothing resets them.
 */
class Reader {
  readonly #files: WordPackage
  readonly #fontOf: FontOf
  readonly #styles
  readonly #numberOf
  /**
   * Finished HTML in the order of the references, so a note's number is its index plus one.
   */
  readonly #notes: string[] = []
  /** The notes of each type by their ids. */
  readonly #noteOf: Record<string, Map<string | undefined, XmlElement>> = {}
  /**
   * True while the text of a note is read; `#note` then answers nothing.
   */
  #isInNote = false
  /** Those that are open. Most lead nowhere. */
  readonly #fields: { instruction: string; address: string | null; isShown: boolean }[] = []
  /** A page or column ended in the paragraph before. */
  #ended: 'page' | 'column' | null = null
  /** What a paragraph held whose end was deleted: the next one goes on with it. */
  #joined = ''
  /** Of the column or cell that is being read, in points. */
  #width = 0
  /** How many of each kind can't be shown as they look. */
  readonly #leftOut = new Map<Graphic, number>()
  /** Of pages and tables with looks of their own. */
  readonly #rules = new Map<string, { name: string; rules: string }>()

  /**
   * The order matters: styles need the fonts, and list numbers need the lists that styles name.
   */
  constructor(files: WordPackage) {
    this.#files = files
    this.#fontOf = fontReader(files.part('theme'), files.part('fontTable'))
    this.#styles = readStyles(files.part('styles'), this.#fontOf)
    this.#numberOf = listCounter(files.part('numbering'), this.#styles.list)
  }

  /**
   * The sections must be read first, since that fills the notes, rules and counts taken out below.
   */
  page(title: string): Markup {
    const body = this.#files.body()
    const sections = this.#sections(body)
    const notes = this.#notes.map((note, i) => `<div><sup>${i + 1}</sup> ${note}</div>`).join('')
    const html = sections + (notes && `<div class="notes">${notes}</div>`)
    const style = [
      STYLE,
      this.#styles.sheet(),
      ...Array.from(this.#rules.values(), it => it.rules)
    ].join('\n')
    // The paper comes from the section properties in the body itself, which in WordprocessingML
    // belong to the last section.
    const paper = markupPaper(paperOf(first(body, 'sectPr')))
    return { html: htmlPage(title, html, style), ...paper, leftOut: [...this.#leftOut] }
  }

  /**
   * Word puts the properties of a section at its end, inside its last paragraph, so blocks are
   * collected until such a paragraph turns up. The last section has its properties in the body,
   * hence the extra call of `end` after the loop.
   */
  #sections(body: XmlElement): string {
    const isLeftOther = isOn(first(this.#files.part('settings'), 'evenAndOddHeaders'))
    const shared = new Map<string, string>()
    const rulesOf = pageRules(
      {
        styles: this.#styles,
        fontOf: this.#fontOf,
        part: id => this.#files.linked(id),
        // Equal values share one CSS variable: the first value becomes `--shared0`, the next
        // different one `--shared1`, and a repeated one gets its old name back.
        share(value) {
          const name = shared.get(value) ?? `--shared${shared.size}`
          shared.set(value, name)
          return `var(${name})`
        }
      },
      isLeftOther
    )
    const sections: string[] = []
    let blocks: XmlElement[] = []
    let page = ''
    const end = (section: XmlElement | undefined) => {
      // A continuous section keeps the page name of the one before, because a change of the CSS
      // `page` property would itself start a new page. The first section gets a name of its own
      // even if it is marked as continuous.
      const isNewPage = !page || valOf(section, 'type') !== 'continuous'
      const breaks = page && isNewPage ? 'break-before:page;' : ''
      // The `!page` inside tells `rulesOf` whether this is the first section. It still sees the
      // old value, as the assignment happens after `#className` has returned.
      if (isNewPage) page = this.#className('page', name => rulesOf(name, section, !page))
      const { width, margins } = paperOf(section)
      const columns = first(section, 'cols')?.attributes
      // A missing, zero or unreadable number counts as one column.
      const count = Math.min(Number(columns?.get('w:num')) || 1, MOST_COLUMNS)
      const gap = points(columns?.get('w:space')) ?? 36
      // For example, a page 612 wide with margins of 72 and two columns 36 apart leaves (612 - 144
      // - 36) / 2 = 216 points for each. This must be set before `#blocks` runs below, because tab
      // stops and table cells measure by it.
      this.#width = (width - margins.left - margins.right - gap * (count - 1)) / count
      const inColumns = count > 1 ? `columns:${count};column-gap:${gap}pt;` : ''
      sections.push(`<div style="page:${page};${breaks}${inColumns}">${this.#blocks(blocks)}</div>`)
      blocks = []
    }
    for (const block of flattened(body)) {
      // The paragraph that carries the section properties still belongs to the section it ends.
      blocks.push(block)
      const section = first(first(block, 'pPr'), 'sectPr')
      if (section) end(section)
    }
    end(first(body, 'sectPr'))
    // The browser loads pictures of margins too late, unless the page itself has them.
    for (const [value, name] of shared) {
      this.#rules.set(name, { name, rules: `:root { ${name}: ${value} }` })
      sections.unshift(`<i class="ahead" style="background:var(${name})"></i>`)
    }
    return sections.join('')
  }

  /** The name of a class or page with these rules, which may be known already. */
  #className(kind: string, rulesOf: (name: string) => string): string {
    // The rules under a neutral name serve as the key, so two tables with the same lines share one
    // class. They are made a second time once the real name is known.
    const unnamed = rulesOf(kind)
    if (!unnamed) return ''
    const known = this.#rules.get(unnamed)
    if (known) return known.name
    // The map only grows, so its size gives a number not used before: a page and then a table
    // become `page0` and `table1`.
    const name = kind + this.#rules.size
    this.#rules.set(unnamed, { name, rules: rulesOf(name) })
    return name
  }

  /**
   * Wraps neighbouring list items in one `ul`. It tells them by the start of their HTML, so a
   * numbered heading, which comes back as an `h` tag, ends the list.
   */
  #blocks(elements: XmlElement[]): string {
    const blocks: string[] = []
    let inList = false
    for (const element of elements) {
      const name = localName(element)
      if (name !== 'p' && name !== 'tbl') continue
      const block = name === 'p' ? this.#paragraph(element) : this.#table(element)
      const isItem = block.startsWith('<li')
      // The two differ just where a list begins or ends; between two items nothing is added.
      if (isItem !== inList) blocks.push(isItem ? '<ul>' : '</ul>')
      inList = isItem
      blocks.push(block)
    }
    // If the last paragraph lost its end, no other one here can take its text, so it gets a
    // paragraph of its own. Clearing the field keeps it from leaking into the next cell or
    // section.
    const rest = this.#joined && `<p>${this.#joined}</p>`
    this.#joined = ''
    return blocks.join('') + (inList ? '</ul>' : '') + rest
  }

  #paragraph(element: XmlElement): string {
    const properties = first(element, 'pPr')
    const style = this.#styles.paragraph(valOf(properties, 'pStyle'))
    const own = placeIn(properties)
    // A deletion mark among the run properties of the paragraph itself concerns its end, not its
    // text.
    const isDeleted = !!first(first(properties, 'rPr'), 'del')
    // List and level fall back to the style separately: a paragraph that sets only a level moves
    // within the list of its style.
    const place = { list: own.list ?? style.place.list, level: own.level ?? style.place.level }
    // A paragraph without its end asks for no number, as its text will appear in the next one,
    // which asks for its own.
    const number = isDeleted ? null : this.#numberOf(place, valOf(properties, 'pStyle'))

    // The break and the joined text are taken and cleared before the content is read. Reading may
    // come upon notes and text boxes with paragraphs of their own, which would otherwise pick them
    // up, and may set a new break for the next paragraph.
    const ended = this.#ended
    this.#ended = null
    const boxes: string[] = []
    const joined = this.#joined
    this.#joined = ''
    const content = joined + this.#inline(element, boxes)
    if (isDeleted) {
      this.#joined = content
      // The waiting break is passed on too, unless this paragraph brought a later one.
      this.#ended ??= ended
      return boxes.join('')
    }
    // The properties run from the general to the particular: style, list level, then the paragraph
    // itself.
    const inner = withTabStops(content, {
      properties: [...style.properties, first(number?.level, 'pPr'), properties],
      hasLabel: !!number?.label,
      width: this.#width
    })
    // In CSS the later declaration wins, so the paragraph's own settings follow those of its list
    // level.
    const looks = [
      paragraphCss(first(number?.level, 'pPr')),
      paragraphCss(properties),
      ended ? `break-before:${ended};` : ''
    ].join('')
    const label = number?.label
      ? `<span class="label" style="${this.#labelCss(number.level, properties)}">${escapeXml(number.label)}</span>`
      : ''
    // A heading stays a heading even with a number; its label is then written inside the `h` tag.
    const tag = style.heading ? `h${style.heading}` : label ? 'li' : 'p'
    const attributes = `class="${style.className}"${looks && ` style="${escapeXml(looks)}"`}`
    // Without the `<br>`, an empty paragraph would collapse instead of keeping the height of a
    // line.
    return `<${tag} ${attributes}>${label}${inner || '<br>'}</${tag}>${boxes.join('')}`
  }

  /** A label reaches to where its text begins, and looks like the paragraph's end. */
  #labelCss(level: XmlElement, paragraph: XmlElement | undefined): string {
    // The paragraph's own indent is looked at first and the level's second. For the looks below
    // the order is turned round in effect: the level's come later in the CSS and so win.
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
        if (name === 'oMath') return formulaMath(element, !!first(parent, 'oMathPara'))
        if (name === 'hyperlink') {
          const id = element.attributes.get('r:id')
          const anchor = element.attributes.get('w:anchor')
          // An address outside the document goes before an anchor inside it.
          const outside = id && this.#files.target(id)
          return linked(this.#inline(element, boxes), outside ?? (anchor ? `#${anchor}` : null))
        }
        // The counterpart of `#name` links, which come from hyperlinks and from fields with `\l`.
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
    // The innermost open field that has an address counts, so a field without one, nested in a
    // link, stays part of the link.
    return linked(html, this.#fields.findLast(({ address }) => address)?.address ?? null)
  }

  #runPart(element: XmlElement, boxes: string[]): string {
    const { attributes } = element
    switch (localName(element)) {
      case 't':
        return this.#isInCondition() ? '' : escapeXml(textIn(element))
      case 'ruby': {
        const [base, above] = ['rubyBase', 'rt'].map(name => {
          const part = first(element, name)
          return part ? this.#inline(part, boxes) : ''
        })
        return `<ruby>${base}<rt>${above}</rt></ruby>`
      }
      case 'ptab':
      case 'tab':
        // Stays a tab character in the text; `withTabStops` receives it with the content of the
        // paragraph.
        return '\t'
      case 'cr':
        return '<br>'
      case 'br':
        if (!/^(page|column)$/.test(attributes.get('w:type') ?? '')) return '<br>'
        // Nothing is written at the break itself. The next paragraph to be read turns it into
        // `break-before`.
        this.#ended = attributes.get('w:type') as 'page' | 'column'
        return ''
      case 'noBreakHyphen':
        return '\u2011'
      case 'softHyphen':
        return '\u00ad'
      case 'sym': {
        // The code is hexadecimal: `F0B7` gives 61623. A missing one gives NaN, which fails both
        // comparisons below and leaves no text.
        const code = Number.parseInt(attributes.get('w:char') ?? '', 16)
        return code > 0 && code < 0x10000
          ? escapeXml(symbolText(String.fromCharCode(code), attributes.get('w:font') ?? ''))
          : ''
      }
      case 'fldChar':
        this.#field(attributes.get('w:fldCharType'))
        return checkBox(element)
      case 'instrText':
        // Word may spread one instruction over several runs, so the pieces are added up for the
        // innermost open field.
        if (this.#fields.length) this.#fields.at(-1)!.instruction += textIn(element)
        return ''
      case 'footnoteReference':
      case 'endnoteReference':
        // `footnoteReference` becomes `footnote`, which names the note's element and, with an "s",
        // the part that holds it.
        return this.#note(localName(element).replace('Reference', ''), attributes.get('w:id'))
      case 'drawing':
      case 'pict':
      case 'object':
        return this.#drawing(element, boxes)
      default:
        return ''
    }
  }

  /**
   * A field runs from `begin` over its instruction to `separate`, then over its result to `end`.
   * The list works as a stack, since fields may stand inside one another.
   */
  #field(type: string | undefined): void {
    if (type === 'begin') this.#fields.push({ instruction: '', address: null, isShown: false })
    if (type === 'end') this.#fields.pop()
    const field = this.#fields.at(-1)
    if (type !== 'separate' || !field) return
    field.isShown = true
    // The instruction is complete only now, at `separate`. `HYPERLINK \l "intro"` gives `#intro`;
    // without `\l` the quoted text is taken as it is. Other instructions leave the address null.
    const [, isInside, address] = /^\s*HYPERLINK\s+(\\l\s+)?"([^"]*)"/.exec(field.instruction) ?? []
    if (address) field.address = (isInside ? '#' : '') + address
  }

  /** What a field shows inside the instruction of another one is only compared there. */
  #isInCondition(): boolean {
    // For example, in an IF field that compares a page number, the number is the result of an
    // inner field while the outer one is still at its instruction.
    return !!this.#fields.at(-1)?.isShown && this.#fields.some(it => !it.isShown)
  }

  #note(type: string, id: string | undefined): string {
    // The part is indexed at the first reference of its type and kept for the later ones.
    this.#noteOf[type] ??= new Map(
      all(this.#files.part(`${type}s`), type).map(it => [it.attributes.get('w:id'), it])
    )
    const note = this.#noteOf[type].get(id)
    // A note that refers to notes could refer to itself.
    if (!note || this.#isInNote) return ''
    this.#isInNote = true
    // `push` answers the new length, which is the number to show: 1 for the first note. Two
    // references to the same note give two entries.
    const number = this.#notes.push(this.#blocks(flattened(note)))
    this.#isInNote = false
    return `<sup>${number}</sup>`
  }

  /** Pictures, also those in the older VML, the text of boxes, and the words of what Word draws itself. */
  #drawing(drawing: XmlElement, boxes: string[]): string {
    // Pictures are returned and stay in the line of text, while everything else goes to `boxes`
    // and follows the paragraph.
    const pictures: string[] = []
    // Counts the graphic even if neither words nor a size are there to make a box of.
    const drawn = (kind: Graphic, size: string, html: string) => {
      this.#leave(kind)
      if (html || size) boxes.push(`<div class="drawn" style="${size}">${html}</div>`)
    }
    // Walks down the drawing with the size and description found so far. Outside groups the
    // outermost size holds for what lies within, whereas the nearest description replaces the one
    // from above.
    const look = (element: XmlElement, size: string, meaning: string) => {
      const name = localName(element)
      const { attributes } = element
      // In a group, each picture has a size of its own.
      const inner = name === 'wgp' ? '' : size || sizeOf(element)
      if (name === 'txbxContent')
        return void boxes.push(`<div>${this.#blocks(flattened(element))}</div>`)
      if (name === 'chart' || name === 'relIds') {
        const part = this.#files.linked(attributes.get(name === 'chart' ? 'r:id' : 'r:dm') ?? '')
        // If the linked part isn't there, a box of the right size can still hold the place.
        const html = part ? (name === 'chart' ? chartHtml : diagramHtml)(part.root) : ''
        return drawn(name === 'chart' ? 'chart' : 'diagram', size, html)
      }
      // A drawn shape ends the walk here: its words are shown and its children aren't looked at
      // one by one.
      if (isDrawnShape(element)) {
        const text = first(first(element, 'txbx') ?? first(element, 'textbox'), 'txbxContent')
        const words = text ? this.#blocks(flattened(text)) : wordsOfShape(element)
        // What lies on the text or behind it takes no room.
        return drawn('drawn shape', words || takesRoom(drawing) ? inner : '', words)
      }
      const id =
        name === 'blip' ? attributes.get('r:embed') : name === 'imagedata' && attributes.get('r:id')
      if (id) return void pictures.push(this.#picture(id, size, meaning))
      // The description often sits on the frame around a picture, so it is handed down until a
      // picture uses it as its `alt`.
      const told = first(element, 'docPr')?.attributes.get('descr') ?? attributes.get('alt')
      for (const child of flattened(element)) look(child, inner, told ?? meaning)
    }
    look(drawing, '', '')
    return pictures.join('')
  }

  #leave(kind: Graphic): void {
    this.#leftOut.set(kind, (this.#leftOut.get(kind) ?? 0) + 1)
  }

  #picture(id: string, size: string, meaning: string): string {
    const address = this.#files.picture(id)
    const text = escapeXml(meaning)
    // When there is no address, a box of the same size takes the picture's place, with the
    // description as its text.
    if (address) return `<img alt="${text}" style="${size}" src="${address}">`
    this.#leave('picture')
    return `<span class="missing" style="${size}">${text || 'Picture'}</span>`
  }

  #table(table: XmlElement): string {
    const properties = first(table, 'tblPr')
    const widths = all(first(table, 'tblGrid'), 'gridCol').map(
      column => points(column.attributes.get('w:w')) ?? 0
    )
    const borders = first(properties, 'tblBorders')
    const classes = [
      this.#styles.table(valOf(properties, 'tblStyle')),
      this.#className('table', name => tableLines(name, borders))
    ]
    const width = widths.reduce((sum, next) => sum + next, 0)
    const columns = widths.map(column => `<col style="width:${column}pt">`).join('')
    // A fixed layout is asked for only if the grid gives widths to hold to.
    const looks = css({
      width: width || undefined,
      'table-layout': width > 0 && 'fixed',
      direction: isOn(first(properties, 'bidiVisual')) && 'rtl',
      ...PLACES.get(valOf(properties, 'jc') ?? '')
    })
    const rows = this.#rows(table, widths, regionsOf(properties))
    return `<table class="${classes.join(' ')}" style="${looks}"><colgroup>${columns}</colgroup>${rows}</table>`
  }

  #rows(table: XmlElement, widths: number[], regions: Set<string>): string {
    /** The cells that may reach down to the next row, by column. */
    const above: (Cell | undefined)[] = []
    // Deleted rows go first, so that bands, first and last row are counted among the rows that are
    // shown.
    const rows = flattened(table).filter(
      row => localName(row) === 'tr' && !first(first(row, 'trPr'), 'del')
    )
    // All rows are read before any HTML is made, because a cell may still grow in `rows` while the
    // rows below it are read.
    const cells = rows.map(row => this.#cells(row, above, widths))
    const lines = cells.map((line, i) => {
      const height = points(valOf(first(rows[i], 'trPr'), 'trHeight')) ?? 0
      // A special first row isn't counted for the bands: with it, row 1 gives (1 + 1) % 2 = 0 and
      // starts with `band1Horz`; without it, row 0 does.
      const band = (i + Number(regions.has('firstRow'))) % 2 ? 'band2Horz' : 'band1Horz'
      const place = { 0: 'firstRow', [rows.length - 1]: 'lastRow' }[i] ?? ''
      // The first or last row goes before the band, but just if the table uses that region.
      const region = [place, band].find(it => regions.has(it)) ?? ''
      const html = line.map((cell, at) => {
        const side = { 0: 'firstCol', [line.length - 1]: 'lastCol' }[at] ?? ''
        return cellHtml(cell, regions.has(side) ? side : '')
      })
      return `<tr class="${region}" style="height:${height}pt">${html.join('')}</tr>`
    })
    const isHeading = (row: XmlElement) => isOn(first(first(row, 'trPr'), 'tblHeader'))
    // Only the unbroken run of heading rows at the top counts: two of them before a plain row give
    // 2. If all rows are headings, `findIndex` gives -1, and all go to the body.
    const headings = Math.max(
      0,
      rows.findIndex(row => !isHeading(row))
    )
    const head = lines.slice(0, headings).join('')
    return `${head && `<thead>${head}</thead>`}<tbody>${lines.slice(headings).join('')}</tbody>`
  }

  /**
   * `column` counts columns of the grid, not cells, so that merged cells find their upper part in
   * `above` even after wide ones.
   */
  #cells(row: XmlElement, above: (Cell | undefined)[], widths: number[]): Cell[] {
    const cells: Cell[] = []
    // The columns that a row leaves free at its start.
    let column = Math.min(Number(valOf(first(row, 'trPr'), 'gridBefore')) || 0, MOST_COLUMNS)
    // An empty cell without borders pushes the others to their places.
    if (column) cells.push({ columns: column, rows: 1, look: 'border:none', html: '' })
    const around = this.#width
    for (const element of flattened(row)) {
      if (localName(element) !== 'tc') continue
      const properties = first(element, 'tcPr')
      const columns = Math.min(Number(valOf(properties, 'gridSpan')) || 1, MOST_COLUMNS)
      const merge = first(properties, 'vMerge')
      const upper = above[column]
      // A `vMerge` without a value continues the cell above, so one restart and two such cells
      // make a single cell with `rows` 3. With nothing above to continue, the cell is read as a
      // normal one.
      if (upper && merge && merge.attributes.get('w:val') !== 'restart') upper.rows++
      else {
        const look = cellCss(properties)
        const width = widths.slice(column, column + columns).reduce((sum, next) => sum + next, 0)
        // A cell of 100 points leaves 100 - 2 * 5.4 = 89.2 for its text.
        this.#width = width ? width - 2 * CELL_PADDING : around
        const cell = { columns, rows: 1, look, html: this.#blocks(flattened(element)) }
        cells.push(cell)
        // A cell without `vMerge` empties the entry, so a later row can't grow what lies above it.
        above[column] = merge && cell
      }
      column += columns
    }
    // What follows, perhaps in an outer cell, must measure by the surrounding width again.
    this.#width = around
    return cells
  }
}

/**
 * Bounds what a file can ask for as text columns, free columns before a row, and columns of one
 * cell.
 */
const MOST_COLUMNS = 63
/** In points, as in the style above. */
const CELL_PADDING = 5.4

const PLACES = byName<Record<string, string>>({
  center: { 'margin-inline': 'auto' },
  right: { 'margin-inline-start': 'auto' },
  end: { 'margin-inline-start': 'auto' }
})

interface Cell {
  columns: number
  rows: number
  look: string
  html: string
}

const cellHtml = ({ columns, rows, look, html }: Cell, region: string) =>
  `<td class="${region}" colspan="${columns}" rowspan="${rows}" style="${look}">${html}</td>`

/** A box of a form is drawn by what shows the document. */
function checkBox(field: XmlElement): string {
  const box = first(first(field, 'ffData'), 'checkBox')
  if (!box) return ''
  // The box's present state goes before its default.
  return isOn(first(box, 'checked') ?? first(box, 'default')) ? '☒' : '☐'
}

/**
 * Addresses of other schemes keep their text but get no link.
 */
const linked = (html: string, address: string | null): string =>
  html && address && /^(#|https?:|mailto:)/i.test(address)
    ? `<a href="${escapeXml(address)}">${html}</a>`
    : html

/** The shapes of VML. */
const VML_SHAPES = new Set('shape rect roundrect oval line polyline arc curve'.split(' '))
/** Of VML, what people call a text box. */
const TEXT_BOX = '#_x0000_t202'

/** Whether people drew it. A text box is there for its text, and a picture has a shape around it. */
function isDrawnShape(element: XmlElement): boolean {
  const name = localName(element)
  // A `wsp` marked as a text box isn't a drawn shape, so `look` goes on into it and reads its
  // content as ordinary blocks.
  if (name === 'wsp')
    return !/^(1|true)$/.test(first(element, 'cNvSpPr')?.attributes.get('txBox') ?? '')
  if (name === 'sp') return true
  return (
    VML_SHAPES.has(name) &&
    element.attributes.get('type') !== TEXT_BOX &&
    !first(element, 'imagedata')
  )
}

/** In the older forms of drawings, and as WordArt. */
const wordsOfShape = (shape: XmlElement): string =>
  drawnText(shape) || escapeXml(first(shape, 'textpath')?.attributes.get('string') ?? '')

/**
 * An anchored drawing takes room unless it has `wrapNone` or lies behind the text. One with
 * neither an anchor nor an inline frame, such as VML, counts as taking none.
 */
const takesRoom = (drawing: XmlElement): boolean => {
  const anchor = first(drawing, 'anchor')
  if (anchor) return !first(anchor, 'wrapNone') && anchor.attributes.get('behindDoc') !== '1'
  return !!first(drawing, 'inline')
}

/**
 * The name must follow the start or a semicolon, so `max-width` doesn't pass for `width`.
 */
const VML_SIZE = /(?:^|;)\s*(width|height):([\d.]+)(pt|in|px)?/g
/**
 * Points and lengths without a unit aren't listed and count as they are.
 */
const POINTS = byName<number>({ in: 72, px: 0.75 })

/** Of a drawing, a picture or a shape, as CSS; "" for other elements. */
function sizeOf(element: XmlElement): string {
  const shape = first(first(element, 'spPr'), 'xfrm')
  const { attributes } = first(element, 'extent') ?? first(shape, 'ext') ?? {}
  // An extent of 1828800 EMU is 144 points. Without attributes this gives NaN, which is sorted out
  // below unless a VML style supplies the size.
  let [width, height] = ['cx', 'cy'].map(side => Number(attributes?.get(side)) / EMU_PER_POINT)
  for (const [, side, length, unit = ''] of (element.attributes.get('style') ?? '').matchAll(
    VML_SIZE
  )) {
    const inPoints = Number(length) * (POINTS.get(unit) ?? 1)
    if (side === 'width') width = inPoints
    else height = inPoints
  }
  // Catches zero as well as NaN, so the ratio below has two usable numbers.
  if (!width || !height) return ''
  const side = textIn(first(first(element, 'positionH'), 'align') ?? element).trim()
  const float = /^(left|right)$/.test(side) ? `float:${side};` : ''
  // The ratio stands in for a height, so a picture narrowed by `max-width` keeps its shape: 144 by
  // 72 points gives a ratio of 2.0000.
  return `${float}width:${width.toFixed(1)}pt;aspect-ratio:${(width / height).toFixed(4)};`
}

/** Fails for what is no Word document. */
export function wordPage(bytes: Uint8Array, title: string): Markup {
  return new Reader(new WordPackage(bytes)).page(title)
}
