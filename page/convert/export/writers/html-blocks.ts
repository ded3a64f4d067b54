// The elements of a web page or an e-book, which must be well-formed XML.

import { joinAlike } from '../../../../common/layout/lines'
import type {
  PageBlock,
  PictureBlock,
  StyledRun,
  TableCell,
  TextBlock
} from '../../../../common/layout/model'
import type { WordPicture } from '../../../../common/layout/source-types'
import { escapeXml } from '../../../../common/xml'
import { type Group, listingText, withPicturesApart } from './markup'

/** Where the picture is found. */
type PictureAddress = (picture: Pick<PictureBlock, 'png'>) => string

/**
 * Sets pictures apart and joins runs of one format before any tags are written, so a phrase split
 * into several runs needs only one set of tags.
 */
function runsHtml(runs: StyledRun[], addressOf: PictureAddress, isHeading = false): string {
  // Headings are bold by default, so their b is dropped. The first three letters of a script are
  // its tag: super gives sup.
  const tagsOf = ({ look, script }: StyledRun) => [
    look.b && !isHeading && 'b',
    look.i && 'i',
    script?.slice(0, 3)
  ]
  // Font and size aren't part of the key, so runs that differ only in these count as alike.
  const format = (run: StyledRun) =>
    run.look.picture ? undefined : [run.href, ...tagsOf(run)].join(' ')
  return joinAlike(runs.flatMap(withPicturesApart), format)
    .map(run => {
      const { text, href, look } = run
      if (look.picture) return formulaHtml(look.picture, text, look.size, addressOf)
      const tags = tagsOf(run)
      // Wraps from the inside out: in bold italic text, b is innermost and i goes round it.
      const html = tags.reduce<string>(
        (inner, tag) => (tag ? `<${tag}>${inner}</${tag}>` : inner),
        escapeXml(text)
      )
      // The check comes first because new URL throws on what it can't parse, such as a relative
      // address; that text stays without a link.
      const address = href && URL.canParse(href) && new URL(href).href
      return address ? `<a href="${escapeXml(address)}">${html}</a>` : html
    })
    .join('')
}

/** As large as the text around it, whose size is the reader's. */
function formulaHtml(
  { png, h, drop }: WordPicture,
  text: string,
  size: number,
  addressOf: PictureAddress
): string {
  // Points become ems of the run's size: with h 12, drop 3 and size 10, the height is 1.20em and
  // the picture sinks 0.30em below the baseline.
  const [height, below] = [h, drop].map(points => (points / size).toFixed(2))
  return `<img src="${addressOf({ png })}" alt="${escapeXml(text)}" style="height: ${height}em; vertical-align: -${below}em"/>`
}

const direction = ({ rtl }: TextBlock) => (rtl ? ' dir="rtl"' : '')

function cellHtml(
  { content, colSpan, rowSpan, align, covered }: TableCell,
  addressOf: PictureAddress
): string {
  // The spans of a merged cell already fill this place; another td would push the row's other
  // cells aside.
  if (covered) return ''
  const attributes = [
    colSpan > 1 ? ` colspan="${colSpan}"` : '',
    rowSpan > 1 ? ` rowspan="${rowSpan}"` : '',
    align === 'left' ? '' : ` style="text-align: ${align}"`
  ]
  return `<td${attributes.join('')}>${content.map(runs => runsHtml(runs, addressOf)).join('<br/>')}</td>`
}

function pictureHtml(picture: PictureBlock, addressOf: PictureAddress): string {
  const { bb, labels } = picture
  // With both sizes, the text below doesn't move when the picture has loaded.
  const [w, h] = [bb.w, bb.h].map(points => Math.round((points * 4) / 3))
  return `<img src="${addressOf(picture)}" width="${w}" height="${h}" alt="${escapeXml(labels)}"/>`
}

/** The text beside it flows round it, unless a narrow screen leaves no room. */
function figureHtml(
  { block, side, caption }: Extract<Group, { kind: 'figure' }>,
  addressOf: PictureAddress
): string {
  const width = Math.round((block.bb.w * 4) / 3)
  // The wide margin faces the text: it is the left one when the figure floats right.
  const style = `float: ${side}; width: ${width}px; max-width: 50%; margin: .3em ${side === 'right' ? '0 .6em 1.2em' : '1.2em .6em 0'}`
  const text = caption.map(({ runs }) => runsHtml(runs, addressOf)).join('<br/>')
  return `<figure style="${style}">${pictureHtml(block, addressOf)}${text && `<figcaption>${text}</figcaption>`}</figure>`
}

function blockHtml(block: PageBlock, addressOf: PictureAddress): string {
  if (block.kind === 'img') return `<figure>${pictureHtml(block, addressOf)}</figure>`
  if (block.kind === 'table') {
    // One left border anywhere marks the whole table as ruled.
    const isRuled = block.rows.flat().some(({ borders }) => borders.left)
    const rows = block.rows.map(
      cells => `<tr>${cells.map(cell => cellHtml(cell, addressOf)).join('')}</tr>`
    )
    return `<table${isRuled ? ' class="ruled"' : ''}>${rows.join('')}</table>`
  }
  const { kind, text, runs } = block
  // HTML would show a tab as a mere space, so a paragraph with tabs becomes a table of one row:
  // Total, a tab and 12 give two cells.
  if (kind !== 'p' || !text.includes('\t'))
    return `<${kind}${direction(block)}>${runsHtml(runs, addressOf, kind !== 'p')}</${kind}>`
  return `<table${direction(block)}><tr>${text
    .split('\t')
    .map(cell => `<td>${escapeXml(cell)}</td>`)
    .join('')}</tr></table>`
}

/**
 * Asks for an address just once for each picture it writes. That matters to toEpub, whose
 * addressOf stores a picture at every call.
 */
export function groupHtml(group: Group, addressOf: PictureAddress): string {
  if (group.kind === 'single') return blockHtml(group.block, addressOf)
  if (group.kind === 'figure') return figureHtml(group, addressOf)
  if (group.kind === 'listing') return `<pre>${escapeXml(listingText(group.items))}</pre>`
  const tag = group.items[0].kind === 'ol' ? 'ol' : 'ul'
  // The number is read from the marker, so "3." gives the value 3 and a list that doesn't begin at
  // 1 keeps its count.
  const items = group.items.map(
    ({ runs, marker }) =>
      `<li${tag === 'ol' ? ` value="${Number.parseInt(marker!, 10)}"` : ''}>${runsHtml(runs, addressOf)}</li>`
  )
  return `<${tag}${direction(group.items[0])}>${items.join('')}</${tag}>`
}
