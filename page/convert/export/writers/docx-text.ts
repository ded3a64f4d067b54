// Styles, runs and list numbering of a Word document (ECMA-376, WordprocessingML).
import { hasRightToLeft } from '../../../../common/bidi'
import { groupBy } from '../../../../common/group-by'
import { joinAlike, mostCounted } from '../../../../common/layout/lines'
import {
  isText,
  type RichModel,
  type StyledRun,
  type TextBlock
} from '../../../../common/layout/model'
import type { Look } from '../../../../common/layout/source-types'
import { escapeXml } from '../../../../common/xml'
import { type Relationship, SCHEMAS } from '../../../core/tables/ooxml'
import { pictureXml } from './docx-pictures'
import { type Faces, isPale } from './fonts'
import { withPicturesApart } from './markup'

export const WORD_NAMESPACE = `xmlns:w="${SCHEMAS}/wordprocessingml/2006/main"`

export const twips = (points: number): number => Math.round(points * 20)

type StyleId = 'Normal' | 'Heading1' | 'Heading2' | 'Heading3'
const HEADINGS = ['Heading1', 'Heading2', 'Heading3'] as const

export function styleOf({ kind }: TextBlock): StyleId {
  return HEADINGS[['h1', 'h2', 'h3'].indexOf(kind)] ?? 'Normal'
}

/** What runs are written with. */
export interface Typography {
  faces: Faces
  /** The usual look of each style's text; runs say only where they differ. */
  styles: Record<StyleId, Look>
  relationships: Relationship[]
  pictures: Uint8Array[]
}

/** The number of a picture's relationship. */
export const pictureId = ({ relationships, pictures }: Typography, png: Uint8Array): number =>
  relationships.push(['image', `media/picture${pictures.push(png)}.png`])

export function usualLooks({ pages, body }: RichModel): Record<StyleId, Look> {
  const blocks = pages.flatMap(page => page.blocks).filter(isText)
  const byStyle = groupBy(blocks, styleOf)
  const usual = (style: StyleId, size: number): Look => {
    const looks = new Map<string, Look>()
    const tally = new Map<string, number>()
    for (const { runs } of byStyle.get(style) ?? [])
      for (const { look, text } of runs) {
        const key = `${look.font} ${look.size}`
        looks.set(key, look)
        tally.set(key, (tally.get(key) ?? 0) + text.length)
      }
    const isHeading = style !== 'Normal'
    const found = looks.get(mostCounted(tally) ?? '')
    const look = found ?? { font: 'Calibri', generic: 'sans', size, b: isHeading }
    return { ...look, b: isHeading && look.b, i: false, color: '' }
  }
  return {
    Normal: usual('Normal', body),
    Heading1: usual('Heading1', 1.8 * body),
    Heading2: usual('Heading2', 1.4 * body),
    Heading3: usual('Heading3', 1.2 * body)
  }
}

const halfPoints = (size: number) => Math.min(3276, Math.max(2, Math.round(size * 2)))

/**
 * The run properties in which a look differs from a style's, in the order that the schema asks.
 * `tightening` is added to what follows each character.
 */
function lookXml(look: Look, faces: Faces, style?: Look, tightening = 0): string {
  const { family, scale, size, spacing } = faces.of(look)
  const inherited = style && faces.of(style)
  const between = twips(spacing + tightening)
  const toggle = (name: string, on: boolean, was = false) =>
    on === was ? '' : `<w:${name} w:val="${+on}"/><w:${name}Cs w:val="${+on}"/>`
  return [
    family !== inherited?.family &&
      `<w:rFonts w:ascii="${family}" w:hAnsi="${family}" w:cs="${family}"/>`,
    toggle('b', look.b, style?.b),
    toggle('i', look.i, style?.i),
    look.color && `<w:color w:val="${look.color}"/>`,
    between !== twips(inherited?.spacing ?? 0) && `<w:spacing w:val="${between}"/>`,
    scale !== (inherited?.scale ?? 100) && `<w:w w:val="${scale}"/>`,
    size !== inherited?.size &&
      `<w:sz w:val="${halfPoints(size)}"/><w:szCs w:val="${halfPoints(size)}"/>`
  ]
    .filter(Boolean)
    .join('')
}

export function stylesXml({ styles, faces }: Typography, body: number, lang: string): string {
  const headings = HEADINGS.map(
    (id, level) =>
      `<w:style w:type="paragraph" w:styleId="${id}"><w:name w:val="heading ${level + 1}"/><w:basedOn w:val="Normal"/><w:next w:val="Normal"/><w:qFormat/><w:pPr><w:outlineLvl w:val="${level}"/></w:pPr><w:rPr>${lookXml(styles[id], faces, styles.Normal)}</w:rPr></w:style>`
  )
  const language = /^[a-z]{2,3}(-\w{2,8})*$/i.test(lang) ? `<w:lang w:val="${lang}"/>` : ''
  return `<w:styles ${WORD_NAMESPACE}>
<w:docDefaults><w:rPrDefault><w:rPr><w:rFonts w:ascii="Calibri" w:hAnsi="Calibri" w:cs="Calibri"/><w:sz w:val="${halfPoints(body)}"/>${language}</w:rPr></w:rPrDefault><w:pPrDefault/></w:docDefaults>
<w:style w:type="paragraph" w:default="1" w:styleId="Normal"><w:name w:val="Normal"/><w:qFormat/><w:rPr>${lookXml(styles.Normal, faces)}</w:rPr></w:style>
${headings.join('')}
<w:style w:type="character" w:styleId="Hyperlink"><w:name w:val="Hyperlink"/><w:rPr><w:color w:val="0563c1"/><w:u w:val="single"/></w:rPr></w:style>
</w:styles>`
}

/** `onWhite`: nothing is painted behind the text, so a pale colour would hide it. */
export function runsXml(
  runs: StyledRun[],
  style: StyleId,
  onWhite: boolean,
  type: Typography,
  tightening = 0
): string {
  const formatted = runs.flatMap(withPicturesApart).map(run => {
    const { text, href, script } = run
    if (run.look.picture) return { text, href, format: '', picture: run.look.picture }
    const color = onWhite && (href || isPale(run.look.color)) ? '' : run.look.color
    // Word processors make raised and lowered text smaller themselves.
    const size = script ? run.look.size * 1.45 : run.look.size
    // A page's runs share their looks, whose faces are known.
    const isOwn = color !== run.look.color || size !== run.look.size
    const look = isOwn ? { ...run.look, color, size } : run.look
    const properties = [
      href && '<w:rStyle w:val="Hyperlink"/>',
      lookXml(look, type.faces, type.styles[style], tightening),
      run.underlined && '<w:u w:val="single"/>',
      script && `<w:vertAlign w:val="${script}"/>`
    ]
    return { text, href, format: properties.filter(Boolean).join('') }
  })
  return joinAlike(formatted, ({ href = '', format, picture }) =>
    picture ? undefined : `${href} ${format}`
  )
    .map(({ text, href, format, picture }) => {
      if (picture) return pictureXml({ bb: picture, labels: text }, pictureId(type, picture.png))
      const xml = byDirection(text).map(piece => {
        const own = format + (hasRightToLeft(piece) ? '<w:rtl/>' : '')
        const content = piece
          .split('\t')
          .map(part => part && `<w:t xml:space="preserve">${escapeXml(part)}</w:t>`)
        return `<w:r>${own && `<w:rPr>${own}</w:rPr>`}${content.join('<w:tab/>')}</w:r>`
      })
      if (!href) return xml.join('')
      const id = type.relationships.push(['hyperlink', asUri(href)])
      return `<w:hyperlink r:id="rId${id}">${xml.join('')}</w:hyperlink>`
    })
    .join('')
}

/** Word lays out every word of a right-to-left run that way, so Latin words get runs of their own. */
function byDirection(text: string): string[] {
  return hasRightToLeft(text)
    ? text.split(/([A-Za-z](?:[ -~]*[A-Za-z\d])?)/).filter(Boolean)
    : [text]
}

/** One malformed address makes Word refuse the whole file. */
function asUri(href: string): string {
  return new URL(href).href.replace(/[ "<>\\^`{|}]|%(?![\da-f]{2})/gi, char =>
    encodeURIComponent(char)
  )
}

/** The lists of a document, each with the number that its next item would have. */
export interface Numbering {
  lists: { marker: string; hangs: boolean; start: number; next: number }[]
}

/**
 * The id of an item's list. Lists with one marker share a counter in Word, so only the latest can go on:
 * an item with any other number starts a list at that number.
 */
export function listOf({ lists }: Numbering, block: TextBlock): number {
  const { kind, marker = '' } = block
  const hangs = hangsMarker(block)
  const number = kind === 'ol' ? Number.parseInt(marker, 10) : 1
  const pattern = marker.replace(/\d+/, '%1')
  let list = lists.findLast(one => one.marker === pattern && one.hangs === hangs)
  if (list?.next !== number) lists.push((list = { marker: pattern, hangs, start: number, next: 1 }))
  if (kind === 'ol') list.next = number + 1
  return lists.lastIndexOf(list) + 1
}

/** Whether the marker stands left of all lines; else the later lines begin below or before it. */
export const hangsMarker = ({ lines, x, left, size }: TextBlock): boolean =>
  lines.length === 1 || left - x > size / 2

export function numberingXml({ lists }: Numbering): string {
  const keyOf = ({ marker, hangs }: Numbering['lists'][number]) => `${marker} ${hangs}`
  const kinds = [...new Map(lists.map(list => [keyOf(list), list])).values()]
  const definitions = kinds.map(({ marker, hangs }, i) => {
    const name = marker === '%1.' ? '<w:name w:val="pdf-numbers"/>' : ''
    const format = marker.includes('%1') ? 'decimal' : 'bullet'
    const suffix = hangs ? '' : '<w:suff w:val="space"/>'
    return `<w:abstractNum w:abstractNumId="${i}">${name}<w:lvl w:ilvl="0"><w:start w:val="1"/><w:numFmt w:val="${format}"/>${suffix}<w:lvlText w:val="${escapeXml(marker)}"/><w:lvlJc w:val="left"/><w:pPr><w:ind w:left="720" w:hanging="360"/></w:pPr></w:lvl></w:abstractNum>`
  })
  const instances = lists.map(
    (list, i) =>
      `<w:num w:numId="${i + 1}"><w:abstractNumId w:val="${kinds.findIndex(kind => keyOf(kind) === keyOf(list))}"/><w:lvlOverride w:ilvl="0"><w:startOverride w:val="${list.start}"/></w:lvlOverride></w:num>`
  )
  return `<w:numbering ${WORD_NAMESPACE}>${definitions.join('')}${instances.join('')}</w:numbering>`
}
