// The flows of the commands that recognise a document's text and review it.
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { dismiss } from '../../core/document/messages'
import { attempt, runJob } from '../../core/job'
import { plural } from '../../core/util'
import { ocrDoubts } from './doubts'
import { SHIPPED_OCR_LANGS } from './languages'
import { BEST_DPI, drawAhead, type OcrOptions, type OcrResultCounts, ocrDoc } from './ocr-doc'
import { prepareOcr } from './recognize'

const DOUBTS_AFTER_MS = 2600
const DOUBTS_SHOWN_MS = 9000

/**
 * Preselects retyping in the dialog when `editable` is set; what is done follows from the options
 * the dialog answers with, and nothing is recognized if it answers with none.
 */
export async function runOcrCommand(doc: Doc, editable = false): Promise<void> {
  // While the user reads the dialog. Other languages might
  // have to be downloaded, which nobody has asked for yet.
  const { ocrLang } = app.settings
  if (SHIPPED_OCR_LANGS.includes(ocrLang)) prepareOcr([ocrLang])
  // Started before the dialog is awaited, so that drawing the first page overlaps with the time
  // spent choosing. The result is handed to `ocrDoc` along with the options.
  const ahead = drawAhead(doc, 0, BEST_DPI)
  const options = await app.dialog<OcrOptions>('ocr', { doc, editable })
  if (!options) return
  await attempt(async () => {
    const counts = await runJob('Recognizing text', job => ocrDoc(doc, { ...options, ahead }, job))
    // The notice about a scan stays while no words were found, since the document still can't be
    // searched.
    if (counts.words) dismiss(doc, 'scan')
    app.toast(outcomeText(counts, !!options.editable), counts.words ? 'ok' : 'info')
    // Not awaited: the command ends here, and `offerReview` looks at the state of the document
    // when the timer fires.
    setTimeout(offerReview, DOUBTS_AFTER_MS, doc)
  }, 'Text recognition did not work.')
}

function outcomeText(
  { done, words, typed, skipped }: OcrResultCounts,
  isEditable: boolean
): string {
  if (!words)
    return skipped
      ? 'Those pages already have text, so there was nothing to recognize.'
      : 'No text was found on those pages.'
  const found = words === 1 ? '1 word' : `${words.toLocaleString()} words`
  // `done` includes the skipped pages: of 10 done with 3 skipped, the text speaks of 7.
  const pages = plural(done - skipped, 'page')
  if (isEditable) {
    // With 120 words of which 100 were typed, 100 can be edited and 20 stay as scanned.
    const became = `${typed.toLocaleString()} became text that you can edit`
    const stayed = `${(words - typed).toLocaleString()} stay as they were scanned`
    return `Recognized ${found} on ${pages}: ${became}, ${stayed}. You can search, select and copy them all.`
  }
  const had = skipped ? ` ${plural(skipped, 'page')} already had text.` : ''
  return `Recognized ${found} on ${pages}. You can now search, select and copy the text.${had}`
}

const isReviewing = () => app.dialogs.some(({ name }) => name === 'ocr-review')

function offerReview(doc: Doc): void {
  const { length } = ocrDoubts(doc)
  // All of this may have changed during the delay: the words may be settled, the document closed,
  // or the review opened by the user.
  if (!length || doc.closed || isReviewing()) return
  const text = `${plural(length, 'recognized word was', 'recognized words were')} hard to read.`
  const review = { label: 'Review them', run: () => reviewWords(doc), docId: doc.id }
  app.toast(text, 'info', review, DOUBTS_SHOWN_MS)
}

export async function reviewWords(doc: Doc): Promise<void> {
  // Checked again because the offer's button can be pressed well after it appeared, when the
  // document may be closed or its doubtful words gone.
  if (doc.closed || !ocrDoubts(doc).length)
    return app.toast(
      'There are no doubtful recognized words in this document. Recognize text first; the words it is unsure of can then be reviewed until the document is closed.'
    )
  // The notice that offers the review may still show over it.
  if (!isReviewing()) await app.dialog('ocr-review', { doc })
}
