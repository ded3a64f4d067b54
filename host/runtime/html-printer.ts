// Prints markup and web pages to PDF in headless browsers of their own, which have neither the key to the
// page server nor the rule for its name.
import { setTimeout as wait } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import { needsLogin, siteError } from '../web/site-error'
import { type Headless, startHeadless } from './browser'
import type { Session } from './pipe'

const FLAGS = {
  // No name and no address resolves. That also stops connections that are no requests, such as preconnect.
  markup: ['--host-resolver-rules=MAP * ~NOTFOUND', '--no-proxy-server'],
  web: ['--deny-permission-prompts', '--block-new-web-contents']
}
type Kind = keyof typeof FLAGS

/** A browser stays this long for the next file of a batch. */
const IDLE_MS = 15_000
const LONGEST_LOAD_MS = 30_000
const LONGEST_JOB_MS = 180_000
/** For what arrives after the load event. */
const LATE_MS = { markup: 200, web: 1500 }

const CSS_PX_PER_INCH = 96
/** The browser shrinks a page by up to 1.5 itself; the rest is room for the page's own margins. */
const OWN_SHRINKING = 1.3
const SMALLEST_SCALE = 0.1

interface Printer {
  browser: Headless
  jobs: number
  idle?: NodeJS.Timeout
}

const printers = new Map<Kind, Printer>()

function retire(kind: Kind, printer: Printer): void {
  if (printers.get(kind) === printer) printers.delete(kind)
  printer.browser.kill()
}

/** Ends the browsers that wait for more work. */
export function closePrinters(): void {
  for (const [kind, printer] of printers) retire(kind, printer)
}

function printerFor(kind: Kind): Printer {
  const running = printers.get(kind)
  if (running) return running
  const printer = { browser: startHeadless(FLAGS[kind]), jobs: 0 }
  printers.set(kind, printer)
  void printer.browser.ended.then(() => printers.get(kind) === printer && printers.delete(kind))
  return printer
}

/** Null when the address leads to a PDF or a download, of which the browser prints nothing. */
export async function printToPdf(
  source: { url: string } | { html: string },
  paper: Protocol.Page.PrintToPDFRequest,
  signal: AbortSignal
): Promise<Uint8Array | null> {
  const kind = 'url' in source ? 'web' : 'markup'
  const printer = printerFor(kind)
  clearTimeout(printer.idle)
  printer.jobs++
  const limit = AbortSignal.timeout(LONGEST_JOB_MS)
  const over = AbortSignal.any([signal, limit])
  // Nothing stops a page that is being laid out as surely. Another window's job is let finish.
  over.addEventListener('abort', () => printer.jobs === 1 && retire(kind, printer))
  try {
    return await withPage(printer.browser, over, async page => {
      if ('html' in source) await loadMarkup(page, source.html)
      else if (!(await loadAddress(page, source.url))) return null
      await wait(LATE_MS[kind])
      const scale = kind === 'markup' ? await scaleToFit(page, paper) : 1
      const { data } = await page.send('Page.printToPDF', { ...paper, scale }).catch(cause => {
        throw new Error('It may be too large to print.', { cause })
      })
      return new Uint8Array(withOwnName(Buffer.from(data, 'base64')))
    })
  } catch (failure) {
    signal.throwIfAborted()
    throw limit.aborted ? new Error('The page took too long to turn into a PDF.') : failure
  } finally {
    if (!--printer.jobs) printer.idle = setTimeout(retire, IDLE_MS, kind, printer).unref()
  }
}

/**
 * The browser names itself in the document's information, which is the file's first object. Blanks fill
 * the room, so that every other object stays in its place.
 */
function withOwnName(pdf: Buffer): Buffer {
  const info = pdf.subarray(0, pdf.indexOf('endobj')).toString('latin1')
  const named = info.replace(/\/(Creator|Producer) \((?:\\.|[^\\)])*\)/gs, (entry, key) =>
    `/${key} (Vellumora)`.padEnd(entry.length)
  )
  if (named.length === info.length) pdf.write(named, 'latin1')
  return pdf
}

/** What is wider than the paper would be cut off at the margin. */
async function scaleToFit(page: Session, paper: Protocol.Page.PrintToPDFRequest): Promise<number> {
  const { landscape, paperWidth = 0, paperHeight = 0, marginLeft = 0, marginRight = 0 } = paper
  const inches = (landscape ? paperHeight : paperWidth) - marginLeft - marginRight
  const width = Math.round(inches * CSS_PX_PER_INCH)
  await page.send('Emulation.setEmulatedMedia', { media: 'print' })
  const screen = { width, height: width, deviceScaleFactor: 1, mobile: false }
  await page.send('Emulation.setDeviceMetricsOverride', screen)
  const { cssContentSize } = await page.send('Page.getLayoutMetrics')
  return Math.max(SMALLEST_SCALE, Math.min(1, (OWN_SHRINKING * width) / cssContentSize.width))
}

/** Runs `use` with an empty page whose storage is its own and lives in memory. The signal closes it early. */
async function withPage<Result>(
  { pipe, ended }: Headless,
  signal: AbortSignal,
  use: (page: Session) => Promise<Result>
): Promise<Result> {
  const steer = pipe.session()
  const work = async () => {
    const { browserContextId } = await steer.send('Target.createBrowserContext', {})
    const close = () => {
      void steer.send('Target.disposeBrowserContext', { browserContextId }).catch(() => {})
    }
    signal.addEventListener('abort', close)
    try {
      signal.throwIfAborted()
      await steer.send('Browser.setDownloadBehavior', { behavior: 'deny', browserContextId })
      const url = 'about:blank'
      const { targetId } = await steer.send('Target.createTarget', { url, browserContextId })
      const { sessionId } = await steer.send('Target.attachToTarget', { targetId, flatten: true })
      const page = pipe.session(sessionId)
      await page.send('Page.enable')
      return await use(page)
    } finally {
      signal.removeEventListener('abort', close)
      close()
    }
  }
  const gone = ended.then(() =>
    Promise.reject(new Error('The page could not be turned into a PDF.'))
  )
  const calledOff = new Promise<never>((_, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason))
  })
  return Promise.race([work(), gone, calledOff])
}

/** Lets the page's requests pass or not. "Aborted" leaves the page in place when it tries to navigate. */
async function filterRequests(page: Session, allowed: RegExp): Promise<void> {
  page.on('Fetch.requestPaused', ({ requestId, request }) => {
    const answer = allowed.test(request.url)
      ? page.send('Fetch.continueRequest', { requestId })
      : page.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    // The page may have closed meanwhile.
    answer.catch(() => {})
  })
  await page.send('Fetch.enable', {})
}

/** The page stays "about:blank", which may read no files. */
async function loadMarkup(page: Session, html: string): Promise<void> {
  await page.send('Emulation.setScriptExecutionDisabled', { value: true })
  await filterRequests(page, /^data:/)
  const { frameTree } = await page.send('Page.getFrameTree')
  await page.send('Page.setDocumentContent', { frameId: frameTree.frame.id, html })
}

/** False when there is no page at the address, but a file. */
async function loadAddress(page: Session, url: string): Promise<boolean> {
  await filterRequests(page, /^(https?|data|about):/)
  page.on('Page.javascriptDialogOpening', () => {
    page.send('Page.handleJavaScriptDialog', { accept: false }).catch(() => {})
  })
  const loaded = new Promise(resolve => page.on('Page.loadEventFired', resolve))
  const shown = new Promise<string>(resolve =>
    page.on('Page.frameNavigated', ({ frame }) => resolve(frame.mimeType))
  )
  let status = 0
  page.on('Network.responseReceived', ({ type, response }) => {
    // The first document is the page; frames in it come later.
    if (type === 'Document') status ||= response.status
  })
  await page.send('Network.enable', {})
  const { errorText, isDownload } = await page.send('Page.navigate', { url })
  if (isDownload) return false
  // The page that a site shows with other errors may be what is wanted.
  if (errorText || needsLogin(status))
    throw siteError(status) ?? new Error(`That web page could not be loaded (${errorText}).`)
  if ((await shown) === 'application/pdf') return false
  // A page that never stops loading is printed as far as it has come.
  await Promise.race([loaded, wait(LONGEST_LOAD_MS, undefined, { ref: false })])
  return true
}
