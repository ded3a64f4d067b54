// The styles of a Word document as CSS classes (ECMA-376, part 1, 17.7).
import type { XmlElement } from '../../../common/xml-reader'
import { type FontOf, paragraphCss, runCss } from './word-css'
import { type Place, placeIn } from './word-numbers'
import { tableStyleRules } from './word-tables'
import { all, first, isOn, valOf } from './word-xml'

interface ParagraphStyle {
  className: string
  /** 1 to 6. */
  heading?: number
  place: Place
  /** Its own paragraph properties after those of the styles that it is based on. */
  properties: (XmlElement | undefined)[]
}

export interface Styles {
  /** The rules for the styles of the document, and for the tables that were asked for. */
  sheet(): string
  paragraph(id: string | undefined): ParagraphStyle
  /** A run's class, or "". */
  run(id: string | undefined): string
  /** The list that a numbering style stands for. */
  list(id: string): string | undefined
  /** A table's class, or "". */
  table(id: string | undefined): string
  /** How text of a paragraph style looks where no class applies. */
  textLooks(id: string | undefined): string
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
      properties: looks.map(it => first(it, 'pPr')),
      heading: heading <= 6 ? heading : undefined,
      place: {
        list: places.findLast(({ list }) => list)?.list,
        level: places.findLast(({ level }) => level !== undefined)?.level
      }
    }
  }
  const ordinaryRun = runCss(first(first(defaults, 'rPrDefault'), 'rPr'), fontOf)
  const ordinaryParagraph = paragraphCss(first(first(defaults, 'pPrDefault'), 'pPr'))
  const idOf = (id: string | undefined) =>
    styles.has(id) ? id : ordinary?.attributes.get('w:styleId')
  const tables = new Map<string, string>()
  return {
    sheet: () => `body { ${ordinaryRun} }
p, li, h1, h2, h3, h4, h5, h6 { ${ordinaryParagraph} }
${[...tables.values(), ...rules].join('\n')}`,
    paragraph(wanted) {
      const id = idOf(wanted)
      const style = known.get(id) ?? paragraphStyle(id)
      known.set(id, style)
      return style
    },
    run: id => names.get(id) ?? '',
    list: id => placeIn(first(styles.get(id), 'pPr')).list,
    table(id) {
      const name = names.get(id) ?? ''
      if (name && !tables.has(name))
        tables.set(
          name,
          chain(id)
            .map(it => tableStyleRules(name, it, fontOf))
            .join('\n')
        )
      return name
    },
    textLooks: id =>
      ordinaryRun +
      chain(idOf(id))
        .map(it => runCss(first(it, 'rPr'), fontOf))
        .join('')
  }
}
