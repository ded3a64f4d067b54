// PDFs of what is on the screen or on the clipboard.
import { app } from '../../core/app'
import { openUnsaved } from '../../core/files/results'
import { runJob } from '../../core/job'
import { velm } from '../../core/velm'
import { lacksPictures, textPage, wholePage } from './markup'
import { imagesToPdf } from './pictures-to-pdf'
import { printToPdf } from './printed'

/** Null after telling the user why there is none. */
function screenToPdf(): Promise<Uint8Array | null> {
  return app.working('Taking a picture of the screen', async () => {
    const bytes = await velm.screenCapture().catch(() => null)
    if (bytes) return imagesToPdf([{ name: 'of the screen', bytes }])
    app.toast('Vellumora could not take a picture of the screen.', 'error')
    return null
  })
}

/** Null after telling the user why there is none. */
export async function clipboardToPdf(): Promise<Uint8Array | null> {
  const { image, html, text = '' } = await velm.readClipboard()
  if (!image && !html && !text.trim()) {
    app.toast('The clipboard is empty. Copy a picture or some text first.')
    return null
  }
  const pdf = await runJob('Making the PDF', job => {
    if (image) return imagesToPdf([{ name: 'on the clipboard', bytes: image }], {}, job)
    return printToPdf(html ? wholePage(html, 'Clipboard') : textPage(text, 'Clipboard', false), job)
  })
  if (!image && lacksPictures(html ?? ''))
    app.toast('The clipboard has only the addresses of its pictures, so they were left out.')
  return pdf
}

export async function createScreenCommand(): Promise<void> {
  const bytes = await screenToPdf()
  if (bytes) await openUnsaved(bytes, 'Screen.pdf')
}

export async function createClipboardCommand(): Promise<void> {
  const bytes = await clipboardToPdf()
  if (bytes) await openUnsaved(bytes, 'Clipboard.pdf')
}
