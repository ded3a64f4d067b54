// Pages as an e-book (EPUB 3): chapters that reflow, their pictures and a table of contents.
import { strToU8, type Zippable, zipSync } from 'fflate'
import { isText, type PictureBlock } from '../../../../common/layout/model'
import type { PageSource } from '../../../../common/layout/source-types'
import { escapeXml } from '../../../../common/xml'
import { withWholeSentences } from '../../layout/continued'
import { richModel } from '../../layout/running-lines'
import type { WriterOptions } from '../kinds'
import { groupHtml } from './html-blocks'
import { type Group, grouped } from './markup'

/**
 * Turns the pages' blocks into a zip archive of XHTML chapters, a navigation page, a package
 * document and PNG files. The blocks are rendered first, because rendering also fills the list of
 * pictures: each request for an address stores the picture and hands back its numbered name. The
 * package document and the picture entries are made from that list, so they must come afterwards.
 * Two small helpers name chapters and pictures for the links, the manifest and the archive alike,
 * which keeps the three in step.
 */
interface Chapter {
  title: string
  html: string
  /** How many pages have begun since it started. */
  pages: number
}

/** A chapter without a heading to end it spans no more pages than these. */
const MOST_PAGES = 11
/** A heading after less than this, such as a title page's second line, starts no new chapter. */
const SHORTEST_HTML = 200
const LONGEST_TITLE = 80

const STYLE = `body { font-family: serif; line-height: 1.5; }
h1, h2, h3 { font-family: sans-serif; line-height: 1.25; }
figure { margin: 1em 0; }
img { max-width: 100%; height: auto; }
pre { white-space: pre-wrap; }
table { border-collapse: collapse; }
td { padding: 2px 8px 2px 0; vertical-align: top; }
`

/**
 * The path in it must match the entry that toEpub writes for the package document: the OEBPS/
 * prefix plus content.opf.
 */
const CONTAINER = `<?xml version="1.0"?>
<container version="1.0" xmlns="urn:oasis:names:tc:opendocument:xmlns:container"><rootfiles><rootfile full-path="OEBPS/content.opf" media-type="application/oebps-package+xml"/></rootfiles></container>`

export function toEpub(sources: PageSource[], options: WriterOptions): Uint8Array<ArrayBuffer> {
  const pictures: Uint8Array[] = []
  // push returns the new length, so the first picture becomes images/img1.png. A picture asked for
  // twice is stored twice.
  const addressOf = ({ png }: Pick<PictureBlock, 'png'>) => pictureName(pictures.push(png))
  const chapters = chaptersOf(sources, addressOf, options.title)
  // Takes tags such as en or pt-BR; an empty or malformed value falls back to en. The tag is later
  // written without escaping, which works because the pattern admits only letters, digits and
  // hyphens.
  const lang = /^[a-z]{2,3}(-[a-z\d]{1,8})*$/i.test(options.lang) ? options.lang : 'en'
  const files: Record<string, string> = {
    'style.css': STYLE,
    'nav.xhtml': navigation(chapters),
    'content.opf': packageDocument(chapters, pictures.length, { ...options, lang })
  }
  const zip: Zippable = {
    // First and stored plainly: that is how a reader tells the file's type.
    mimetype: [strToU8('application/epub+zip'), { level: 0 }],
    'META-INF/container.xml': strToU8(CONTAINER)
  }
  // Pictures are compressed already.
  for (const [i, png] of pictures.entries())
    zip[`OEBPS/${pictureName(i + 1)}`] = [png, { level: 0 }]
  for (const [i, { title, html }] of chapters.entries())
    zip[`OEBPS/${chapterName(i)}`] = strToU8(xhtml(title, html, lang))
  for (const [name, text] of Object.entries(files)) zip[`OEBPS/${name}`] = strToU8(text)
  return zipSync(zip) as Uint8Array<ArrayBuffer>
}

/**
 * Counts from 1, whereas chapterName takes an index from 0. Both names are relative to OEBPS,
 * where the chapters and the package document lie too.
 */
const pictureName = (number: number) => `images/img${number}.png`
const chapterName = (index: number) => `ch${index + 1}.xhtml`

function chaptersOf(
  sources: PageSource[],
  addressOf: (picture: Pick<PictureBlock, 'png'>) => string,
  bookTitle: string
): Chapter[] {
  const chapters: Chapter[] = []
  const pages = richModel(sources).pages.map(({ blocks }) => blocks)
  for (const blocks of withWholeSentences(pages)) {
    const open = chapters.at(-1)
    // Counted before the page's groups are looked at: a chapter begun on page 1 reaches 12 on page
    // 12, which is over MOST_PAGES, so the first group there starts a new one.
    if (open) open.pages++
    for (const group of grouped(blocks)) {
      const chapter = chapters.at(-1)
      // Only an h1 can end a chapter early, and the length it is measured by includes the tags.
      const isHeading = headingOf(group, 'h1') && chapter && chapter.html.length > SHORTEST_HTML
      if (!chapter || isHeading || chapter.pages > MOST_PAGES)
        chapters.push({
          title: headingOf(group) || `Part ${chapters.length + 1}`,
          html: '',
          pages: 1
        })
      chapters.at(-1)!.html += `${groupHtml(group, addressOf)}\n`
    }
  }
  // Pages without any blocks still give one chapter, so the contents list and the spine are never
  // empty.
  return chapters.length ? chapters : [{ title: bookTitle, html: '<p></p>', pages: 0 }]
}

/** The text of a heading; empty for anything else. */
function headingOf(group: Group, kind = ''): string {
  if (group.kind !== 'single' || !isText(group.block)) return ''
  const { block } = group
  if (!/^h\d$/.test(block.kind) || !block.kind.startsWith(kind)) return ''
  const words = block.text.replace(/\s+/g, ' ').trim()
  // Spreading splits by code point, so the cut can't leave half of a surrogate pair, which XML
  // doesn't allow.
  return [...words].slice(0, LONGEST_TITLE).join('')
}

function xhtml(title: string, body: string, lang = ''): string {
  const language = lang && ` xml:lang="${lang}" lang="${lang}"`
  return `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE html>
<html xmlns="http://www.w3.org/1999/xhtml" xmlns:epub="http://www.idpf.org/2007/ops"${language}>
<head><title>${escapeXml(title)}</title><link rel="stylesheet" type="text/css" href="style.css"/></head>
<body>
${body}</body>
</html>
`
}

function navigation(chapters: Chapter[]): string {
  const links = chapters.map(
    ({ title }, i) => `<li><a href="${chapterName(i)}">${escapeXml(title)}</a></li>`
  )
  return xhtml(
    'Contents',
    `<nav epub:type="toc" id="toc"><h1>Contents</h1><ol>${links.join('\n')}</ol></nav>\n`
  )
}

function packageDocument(
  chapters: Chapter[],
  pictureCount: number,
  { title, author, lang }: WriterOptions
): string {
  const item = (id: string, href: string, type: string, more = '') =>
    `<item id="${id}" href="${href}" media-type="${type}"${more}/>`
  const items = [
    item('nav', 'nav.xhtml', 'application/xhtml+xml', ' properties="nav"'),
    item('css', 'style.css', 'text/css'),
    ...chapters.map((_, i) => item(`ch${i + 1}`, chapterName(i), 'application/xhtml+xml')),
    ...Array.from({ length: pictureCount }, (_, i) =>
      item(`img${i + 1}`, pictureName(i + 1), 'image/png')
    )
  ]
  // The ids repeat those of the chapters in the manifest, and their order is the reading order.
  const spine = chapters.map((_, i) => `<itemref idref="ch${i + 1}"/>`)
  const creator = author.trim() && `<dc:creator>${escapeXml(author)}</dc:creator>\n`
  // Each export gets a new random identifier. EPUB wants the time of change in whole seconds, so
  // 10:20:30.456Z becomes 10:20:30Z.
  return `<?xml version="1.0" encoding="UTF-8"?>
<package xmlns="http://www.idpf.org/2007/opf" version="3.0" unique-identifier="bookid">
<metadata xmlns:dc="http://purl.org/dc/elements/1.1/">
<dc:identifier id="bookid">urn:uuid:${crypto.randomUUID()}</dc:identifier>
<dc:title>${escapeXml(title)}</dc:title>
${creator}<dc:language>${lang}</dc:language>
<meta property="dcterms:modified">${new Date().toISOString().replace(/\.\d+/, '')}</meta>
</metadata>
<manifest>
${items.join('\n')}
</manifest>
<spine>${spine.join('')}</spine>
</package>
`
}
