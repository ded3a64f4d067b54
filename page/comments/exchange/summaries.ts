// New PDFs about a document's comments: the summary of them all, and the collected highlights.
import { TEXT_MARKUP } from '../../../common/annot-subtypes'
import type { Annot } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { box, hasBox } from '../../core/document/text-geometry'
import { openUnsaved } from '../../core/files/results'
import { type Job, runJob } from '../../core/job'
import { escapeHtml, fmtDate, fromE, inRect, plural, stripExt } from '../../core/util'
import { velm } from '../../core/velm'
import { kindOf } from '../records'
import { pageLabel, paintOf, quoteOf, readThreads, type Thread } from '../review/threads'

/**
 * The left border has no colour here because each section sets its own inline. The pre-wrap rule
 * keeps the line breaks that people typed in their comments, plaintext lets the direction follow
 * the text itself, and break-after keeps a page heading together with the comment below it.
 */
const STYLE = `
body { margin: 0; color: #222; font: 11pt/1.45 "Segoe UI", Arial, sans-serif; overflow-wrap: anywhere }
h1 { margin: 0; font-size: 18pt }
h2 { margin: 16pt 0 0; border-bottom: 1px solid #ccc; font-size: 12pt; break-after: avoid }
p { margin: 0; white-space: pre-wrap; unicode-bidi: plaintext }
small { color: #666; font-size: 9pt }
section { margin-top: 8pt; padding: 4pt 10pt; border-left: 3pt solid; break-inside: avoid }
.comment { background: #f7f7f7 }
.reply { margin: 3pt 0 0 14pt; font-size: 10pt }
.passage { line-height: 1.5 }
.note { color: #444; font-size: 10pt }`

/**
 * A missing author or text becomes an empty string, which callers can filter out or join without
 * printing "undefined".
 */
const html = (text = '') => escapeHtml(text)

/**
 * Title and subtitle are escaped here, but the blocks go in as they are. Whoever builds a block
 * must escape the text of the document and its comments first.
 */
function printed(title: string, subtitle: string, blocks: string[], job?: Job) {
  const head = `<meta charset="utf-8"><title>${html(title)}</title><style>${STYLE}</style>`
  const body = `<h1>${html(title)}</h1><p><small>${html(subtitle)}</small></p>${blocks.join('')}`
  // The host can't be stopped, but nobody has to wait for it.
  return new Promise<Uint8Array>((resolve, reject) => {
    // A signal that has already been aborted doesn't fire its event again, so that case is checked
    // before listening. The throw rejects the promise.
    job?.signal.throwIfAborted()
    // Whichever comes first, the abort or the PDF, settles the promise. What the conversion
    // delivers after an abort is ignored.
    job?.signal.addEventListener('abort', () => reject(job.signal.reason))
    velm.htmlToPdf({ html: `<!doctype html>${head}${body}` }).then(resolve, reject)
  })
}

/**
 * Builds the HTML for one thread: a line about the comment, the marked words, its text, then the
 * replies. An absent quote or text leaves an empty or undefined entry, which join turns into
 * nothing.
 */
function summaryBlock({ comment, records }: Thread): string {
  const { type, author, modified, created, contents } = comment
  const about = [`<b>${kindOf(type).name}</b>`, html(author), fmtDate(modified ?? created)]
  const quote = quoteOf(comment)
  return [
    `<section class="comment" style="border-color: ${paintOf(comment, '#999')}">`,
    `<p><small>${about.filter(Boolean).join(' · ')}</small></p>`,
    quote && `<p><i>“${html(quote)}”</i></p>`,
    contents && `<p>${html(contents)}</p>`,
    ...records.map(
      record =>
        `<p class="reply"><small>${html(record.author)}:</small> ${html(record.contents)}</p>`
    ),
    '</section>'
  ].join('')
}

/** Null when the document has no comment. */
export async function commentSummaryPdf(doc: Doc, job?: Job): Promise<Uint8Array | null> {
  const threads = await readThreads(doc)
  if (!threads.length) return null
  const blocks = threads.map((thread, at) => {
    const page = thread.comment.pageIndex
    // A heading is due when the page differs from that of the thread before. The first thread has
    // none before it, so it gets one too: page indexes 0, 0, 2 give headings above the first and
    // third. This counts on threads of the same page standing together.
    const isFirst = threads[at - 1]?.comment.pageIndex !== page
    return (isFirst ? `<h2>Page ${html(pageLabel(doc, page))}</h2>` : '') + summaryBlock(thread)
  })
  const subtitle = `${plural(threads.length, 'comment')} · summarized ${fmtDate(new Date())}`
  return printed(`Comments on ${doc.name}`, subtitle, blocks, job)
}

export async function summarizeComments(doc: Doc): Promise<void> {
  // Null from the job means that there were no comments, so no document is opened and the message
  // appears instead.
  const bytes = await runJob('Summarizing comments', job => commentSummaryPdf(doc, job))
  if (bytes) await openUnsaved(bytes, `Comment summary - ${stripExt(doc.name)}.pdf`, doc)
  else app.toast('This document has no comments.')
}

/** The words that a text markup covers. Other programs don't keep them with it. */
async function passageOf(doc: Doc, markup: Annot): Promise<string> {
  // Words already kept with the comment are taken as they are. Without them and without segment
  // rectangles there is nothing to look up, and the empty quote is returned.
  const quote = quoteOf(markup)
  if (quote || !markup.segmentRects?.length) return quote
  const rects = markup.segmentRects.map(fromE)
  const text = await doc.text(markup.pageIndex)
  const covered = text.chars.map((char, i) => {
    const { x, y, w, h } = box(text, i)
    // The middle of the character decides. With x 10 and width 6 that is 13, so a rectangle
    // starting at 14 leaves the character out although the two overlap. Neighbours that a
    // highlight merely grazes stay out this way.
    const isCovered = hasBox(text, i) && rects.some(rect => inRect(rect, x + w / 2, y + h / 2))
    // Line ends and some blanks have no box, and still part the words.
    return isCovered ? char : ' '
  })
  // Everything uncovered has become a blank, so the long runs between covered pieces shrink to one
  // space. Two marked parts "red" and "blue" come out as "red blue".
  return covered.join('').replace(/\s+/g, ' ').trim()
}

async function highlightsPdf(doc: Doc, job: Job): Promise<Uint8Array | null> {
  const markups = (await readThreads(doc))
    .map(({ comment }) => comment)
    .filter(({ type }) => TEXT_MARKUP.has(type))
  const blocks: string[] = []
  for (const [at, markup] of markups.entries()) {
    // Progress counts the markups looked at, including those skipped below for having no words.
    job.step(at, markups.length)
    const passage = await passageOf(doc, markup)
    // A markup without words is left out together with its note, so the subtitle counts blocks and
    // not markups.
    if (!passage) continue
    const about = `Page ${html(pageLabel(doc, markup.pageIndex))} · ${kindOf(markup.type).name}`
    const note = markup.contents ? `<p class="note">${html(markup.contents)}</p>` : ''
    blocks.push(
      `<section class="passage" style="border-color: ${paintOf(markup, '#ffeb3b')}"><p><small>${about}</small></p><p>${html(passage)}</p>${note}</section>`
    )
  }
  // This is also the result when there are markups but no words were found under them.
  if (!blocks.length) return null
  const subtitle = `${plural(blocks.length, 'passage')} · ${fmtDate(new Date())}`
  return printed(`Highlights from ${doc.name}`, subtitle, blocks, job)
}

/**
 * Gives the new, unsaved document, or null after saying that there was nothing to collect.
 */
export async function highlightsToDoc(doc: Doc): Promise<Doc | null> {
  const bytes = await runJob('Collecting highlights', job => highlightsPdf(doc, job))
  if (bytes) return openUnsaved(bytes, `Highlights - ${stripExt(doc.name)}.pdf`, doc)
  app.toast('This document has no highlighted text.')
  return null
}
