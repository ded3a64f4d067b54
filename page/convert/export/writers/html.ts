// Pages as one web page, with the pictures in it.
import { toBase64 } from '../../../../common/crypto/bytes'
import { escapeXml } from '../../../../common/xml'
import type { PageSource } from '../../../../engine/layout/source-types'
import type { PageBlock, StyledRun, TableCell, TextBlock } from '../../layout/model'
import { docModel } from '../../layout/page-model'
import type { WriterOptions } from '../kinds'
import { type Group, grouped, listingText } from './markup'

const STYLE = `body { font: 16px/1.55 "Segoe UI", system-ui, sans-serif; color: #1b1b1b; max-width: 46em; margin: 2em auto; padding: 0 1em; }
h1, h2, h3 { line-height: 1.25; }
figure { margin: 1em 0; }
img { max-width: 100%; height: auto; }
pre, table { display: block; overflow-x: auto; }
table { border-collapse: collapse; margin: .4em 0; }
td { padding: .1em 1em .1em 0; vertical-align: top; }
.ruled td { border: 1px solid #ccc; padding: .1em .5em; }
.page { border-bottom: 1px solid #ddd; padding-bottom: 1em; margin-bottom: 2em; }`

function runsHtml(runs: StyledRun[], isHeading = false): string {
  return runs
    .map(({ text, look, href, script }) => {
      const tags = [look.b && !isHeading && 'b', look.i && 'i', script?.slice(0, 3)]
      const html = tags.reduce<string>(
        (inner, tag) => (tag ? `<${tag}>${inner}</${tag}>` : inner),
        escapeXml(text)
      )
      return href ? `<a href="${escapeXml(href)}">${html}</a>` : html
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
  return `<td${attributes.join('')}>${content.map(runs => runsHtml(runs)).join('<br>')}</td>`
}

function blockHtml(block: PageBlock): string {
  if (block.kind === 'img')
    return `<figure><img src="data:image/png;base64,${toBase64(block.png)}" width="${Math.round((block.bb.w * 4) / 3)}" alt="${escapeXml(block.labels)}"></figure>`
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

function groupHtml(group: Group): string {
  if (group.kind === 'single') return blockHtml(group.block)
  if (group.kind === 'listing') return `<pre>${escapeXml(listingText(group.items))}</pre>`
  const tag = group.items[0].kind === 'ol' ? 'ol' : 'ul'
  const items = group.items.map(
    ({ runs, marker }) =>
      `<li${tag === 'ol' ? ` value="${Number.parseInt(marker!, 10)}"` : ''}>${runsHtml(runs)}</li>`
  )
  return `<${tag}${direction(group.items[0])}>${items.join('')}</${tag}>`
}

export function toHtml(sources: PageSource[], { title, lang }: WriterOptions): string {
  const sections = docModel(sources).pages.flatMap(({ i, blocks }) => [
    `<section class="page" id="page-${i + 1}">`,
    ...grouped(blocks).map(groupHtml),
    '</section>'
  ])
  return `<!doctype html>
<html lang="${escapeXml(lang || 'en')}">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${escapeXml(title)}</title>
<meta name="generator" content="Vellumora">
<style>
${STYLE}
</style>
</head>
<body>
${sections.join('\n')}
</body>
</html>
`
}
