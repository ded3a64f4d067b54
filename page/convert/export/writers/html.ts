// Pages as one web page, with the pictures in it.
import { toBase64 } from '../../../../common/crypto/bytes'
import type { PictureBlock } from '../../../../common/layout/model'
import type { PageSource } from '../../../../common/layout/source-types'
import { escapeXml } from '../../../../common/xml'
import { flowingModel } from '../../layout/running-lines'
import type { WriterOptions } from '../kinds'
import { groupHtml } from './html-blocks'
import { grouped } from './markup'

/**
 * Writes each page as a section of one document that holds its own styles and pictures, so it
 * needs no other files beside it. The blocks become HTML through the same groupHtml as in the
 * e-book; what differs is the address of a picture, here a data URL with the PNG itself.
 */
const STYLE = `body { font: 16px/1.55 "Segoe UI", system-ui, sans-serif; color: #1b1b1b; max-width: 46em; margin: 2em auto; padding: 0 1em; }
h1, h2, h3 { line-height: 1.25; }
figure { margin: 1em 0; }
img { max-width: 100%; height: auto; }
ul, ol { display: flow-root; }
pre, table { display: block; overflow-x: auto; }
table { border-collapse: collapse; margin: .4em 0; }
td { padding: .1em 1em .1em 0; vertical-align: top; }
.ruled td { border: 1px solid #ccc; padding: .1em .5em; }
.page { border-bottom: 1px solid #ddd; padding-bottom: 1em; margin-bottom: 2em; }`

const asDataUrl = ({ png }: Pick<PictureBlock, 'png'>) => `data:image/png;base64,${toBase64(png)}`

export function toHtml(sources: PageSource[], { title, lang }: WriterOptions): string {
  // Page indexes count from 0 and ids from 1: the page with i 0 becomes page-1. A page without
  // blocks still gets its section.
  const sections = flowingModel(sources).pages.flatMap(({ i, blocks }) => [
    `<section class="page" id="page-${i + 1}">`,
    ...grouped(blocks).map(group => groupHtml(group, asDataUrl)),
    '</section>'
  ])
  // Title and language come from the options and are escaped for that reason; an empty language
  // becomes en.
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
