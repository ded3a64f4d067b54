// The elements of a web page or an e-book, which must be well-formed XML.
import { escapeXml } from '../../../../common/xml'
import type { PageBlock, PictureBlock, StyledRun, TableCell, TextBlock } from '../../layout/model'
import { type Group, listingText } from './markup'

/** Where the picture is found. */
type PictureAddress = (picture: PictureBlock) => string

function runsHtml(runs: StyledRun[], isHeading = false): string {
  return runs
    .map(({ text, look, href, script }) => {
      const tags = [look.b && !isHeading && 'b', look.i && 'i', script?.slice(0, 3)]
      const html = tags.reduce<string>(
        (inner, tag) => (tag ? `<${tag}>${inner}</${tag}>` : inner),
        escapeXml(text)
      )
      const address = href && URL.canParse(href) && new URL(href).href
      return address ? `<a href="${escapeXml(address)}">${html}</a>` : html
    })
    .join('')
}

const direction = ({ rtl }: TextBlock) => (rtl ? ' dir="rtl"' : '')

function cellHtml({ content, colSpan, rowSpan, align, covered }: TableCell): string {
  if (covered) return ''
  const attributes = [
    colSpan > 1 ? ` colspan="${colSpan}"` : '',
    rowSpan > 1 ? ` rowspan="${rowSpan}"` : '',
    align === 'left' ? '' : ` style="text-align: ${align}"`
  ]
  return `<td${attributes.join('')}>${content.map(runs => runsHtml(runs)).join('<br/>')}</td>`
}

function blockHtml(block: PageBlock, addressOf: PictureAddress): string {
  if (block.kind === 'img') {
    // With both sizes, the text below doesn't move when the picture has loaded.
    const [w, h] = [block.bb.w, block.bb.h].map(points => Math.round((points * 4) / 3))
    return `<figure><img src="${addressOf(block)}" width="${w}" height="${h}" alt="${escapeXml(block.labels)}"/></figure>`
  }
  if (block.kind === 'table') {
    const isRuled = block.rows.flat().some(({ borders }) => borders.left)
    const rows = block.rows.map(cells => `<tr>${cells.map(cellHtml).join('')}</tr>`)
    return `<table${isRuled ? ' class="ruled"' : ''}>${rows.join('')}</table>`
  }
  const { kind, text, runs } = block
  if (kind !== 'p' || !text.includes('\t'))
    return `<${kind}${direction(block)}>${runsHtml(runs, kind !== 'p')}</${kind}>`
  return `<table${direction(block)}><tr>${text
    .split('\t')
    .map(cell => `<td>${escapeXml(cell)}</td>`)
    .join('')}</tr></table>`
}

export function groupHtml(group: Group, addressOf: PictureAddress): string {
  if (group.kind === 'single') return blockHtml(group.block, addressOf)
  if (group.kind === 'listing') return `<pre>${escapeXml(listingText(group.items))}</pre>`
  const tag = group.items[0].kind === 'ol' ? 'ol' : 'ul'
  const items = group.items.map(
    ({ runs, marker }) =>
      `<li${tag === 'ol' ? ` value="${Number.parseInt(marker!, 10)}"` : ''}>${runsHtml(runs)}</li>`
  )
  return `<${tag}${direction(group.items[0])}>${items.join('')}</${tag}>`
}
