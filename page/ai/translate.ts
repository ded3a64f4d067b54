// A translated copy of a document: the text of each page, translated by the AI service, as a new PDF.
import { htmlPage } from '../convert/create/markup'
import { printToPdf } from '../convert/create/printed'
import { app } from '../core/app'
import type { Doc } from '../core/document/doc'
import { errorText, Refusal } from '../core/errors'
import { openUnsaved, pdfFileName } from '../core/files/results'
import { calledOffBy, runJob } from '../core/job'
import { escapeHtml, plural, stripExt, uid } from '../core/util'
import { consent, isReady, mayRead, NO_WORDS, send, stop } from './chat'
import { pageTexts } from './context'
import type { ChosenModel } from './services'
import { WRITING_INSTRUCTIONS } from './texts'

const LONGEST_ANSWER = 8000

interface Translation {
  /** Empty for a page without text. */
  text: string
  /** The service stopped before the end of the page. */
  isCut?: boolean
}

interface Translated extends Translation {
  page: number
}

/** What a translation that failed has paid for, by language and text: the next attempt goes on from there. */
const paidFor = new WeakMap<Doc, Map<string, Translation>>()

/** The new document, or null when it wasn't made. */
export async function translateDocument(
  doc: Doc,
  language: string,
  pages: number[]
): Promise<Doc | null> {
  if (!(await isReady()) || !mayRead(doc)) return null
  const which = pages.length === doc.count ? 'every page' : plural(pages.length, 'page')
  const service = await consent(`the text of ${which} of this PDF, one page at a time`, doc)
  if (!service) return null

  const before = paidFor.get(doc)
  paidFor.delete(doc)
  const translated = await runJob(`Translating into ${language}`, async job => {
    const texts = await pageTexts(doc, () => job.signal.throwIfAborted())
    if (!pages.some(page => texts[page])) throw new Refusal(NO_WORDS)
    const keyOf = (page: number) => `${language}\n${texts[page]}`
    const done: Translated[] = []
    for (const page of pages) {
      job.step(done.length, pages.length)
      const id = uid()
      const ask = () => translatePage(id, service, texts[page]!, language)
      try {
        const known = before?.get(keyOf(page))
        done.push({ ...(known ?? (await calledOffBy(job, () => stop(id), ask))), page })
      } catch (failure) {
        if (job.signal.aborted) throw failure
        paidFor.set(doc, new Map(done.map(part => [keyOf(part.page), part])))
        throw new Refusal(`Page ${page + 1} could not be translated: ${errorText(failure)}`, {
          label: done.length ? 'Go on' : 'Try again',
          run: () => translateDocument(doc, language, pages)
        })
      }
    }
    return done
  })
  if (!translated.length) return null

  const name = `${stripExt(doc.name)} (${language})`
  const html = htmlPage(name, translated.map(part => section(part, language)).join(''), STYLE)
  const bytes = await runJob('Making the translated PDF', job => printToPdf({ html }, job))
  const copy = await openUnsaved(bytes, pdfFileName(name), doc)
  if (copy) report(translated)
  return copy
}

async function translatePage(
  id: string,
  service: ChosenModel,
  text: string,
  language: string
): Promise<Translation> {
  if (!text) return { text }
  const request = `Translate this page of a document into ${language}. Keep the paragraphs and line breaks where they are. Keep names, numbers and codes as they are.\n\n${text}`
  const answer = await send(id, service, {
    system: WRITING_INSTRUCTIONS,
    messages: [{ role: 'user', content: request }],
    maxTokens: LONGEST_ANSWER
  })
  const translation = answer.text.trim()
  if (!translation) throw new Error('The AI service sent back an empty answer.')
  return { text: translation, isCut: !!answer.cut }
}

const STYLE = `
  body { margin: 0; font: 11.5pt/1.5 "Segoe UI", "Noto Sans", Arial, sans-serif; color: #1a1a1a; overflow-wrap: break-word }
  section:not(:last-child) { break-after: page }
  h2 { margin: 0 0 12pt; color: #666; font-size: 8.5pt; font-weight: normal }
  p { margin: 0 0 9pt }
  .cut { color: #b00020 }`

function section({ page, text, isCut }: Translated, language: string): string {
  const paragraphs = text
    .split(/\n\s*\n/)
    .map(part => `<p dir="auto">${escapeHtml(part.trim()).replaceAll('\n', '<br>')}</p>`)
  const body = text ? paragraphs.join('') : '<p><i>(This page has no text.)</i></p>'
  const rest = isCut ? '<p class="cut">(The translation of this page is not complete.)</p>' : ''
  const title = `Page ${page + 1} of the original · translated by an AI into ${escapeHtml(language)}`
  return `<section><h2>${title}</h2>${body}${rest}</section>`
}

const NOTICE_MS = 7000

function report(translated: Translated[]): void {
  app.toast(
    'The translation is open in a new tab. An AI translated it: check it before relying on it.',
    'ok',
    undefined,
    NOTICE_MS
  )
  const cut = translated.filter(({ isCut }) => isCut).map(({ page }) => page + 1)
  if (cut.length)
    app.toast(
      `The AI service stopped before the end of ${cut.length === 1 ? 'page' : 'pages'} ${cut.join(', ')}, so the translation lacks text there.`,
      'error'
    )
}
