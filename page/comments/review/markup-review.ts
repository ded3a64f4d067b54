// Review work on marked text: suggesting other words, and turning markup into redaction marks.
import { CARET, REDACTION, STRIKEOUT, TEXT_MARKUP } from '../../../common/annot-subtypes'
import { GROUP, withThreads } from '../../../common/threads'
import type { Annot } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { selRects, type TextPiece, textOf } from '../../core/document/text-geometry'
import { isLocked } from '../../viewer/tools/comment-picking'
import { annotBase, piecesOf, selectComment } from '../records'
import { caretRect, markupRecord } from '../tools/markup'
import { quoteOf } from './threads'

const SHOWN_QUOTE = 60

/** Crosses out the selected words, with a caret behind them that holds the words to use instead. */
export async function replaceText(doc: Doc): Promise<Annot | null> {
  const { sel } = doc
  if (sel?.kind !== 'text' || (sel.page2 ?? sel.page) !== sel.page) {
    app.toast('Select the words to replace first (on one page).')
    return null
  }
  const { page, start, end } = sel
  const text = await doc.text(page)
  const rects = selRects(text, start, end)
  const last = rects.at(-1)
  if (!last) return null
  const quote = textOf(text, start, end)
  const label = `Replace “${quote.slice(0, SHOWN_QUOTE)}${quote.length > SHOWN_QUOTE ? '…' : ''}” with:`
  const contents = await app.prompt('Replace text', label, '', { multiline: true })
  if (contents === null) return null

  const says = { contents, subject: 'Replace text', opacity: 1 }
  const strikeout = { ...markupRecord('strikeout', STRIKEOUT, rects, quote), ...says }
  const caret = annotBase(CARET, caretRect(last, true), {
    ...says,
    strokeColor: strikeout.strokeColor,
    inReplyToId: strikeout.id,
    replyType: GROUP
  })
  const add = async () => {
    for (const annot of [strikeout, caret])
      await doc.engine.call('createAnnot', doc.id, page, annot)
  }
  await doc.change('Replace text', add, [page], 'annotate')
  selectComment(doc, page, strikeout.id)
  return { ...strikeout, pageIndex: page }
}

/** Records no undo step: it runs inside its caller's `change`. */
async function addRedactionMark(
  doc: Doc,
  page: number,
  rects: TextPiece[],
  text: string
): Promise<Annot> {
  const within = await doc.engine.call('withinLines', doc.id, page, rects)
  const mark = { ...markupRecord('redact', REDACTION, within, text), overlayColor: '#000000' }
  await doc.engine.call('createAnnot', doc.id, page, mark)
  return { ...mark, pageIndex: page }
}

export async function markToRedaction(doc: Doc): Promise<void> {
  const { sel } = doc
  if (sel?.kind !== 'annots') return
  const { page, ids } = sel
  const all = await doc.annots(page)
  const markups = all.filter(({ id, type }) => ids.includes(id) && TEXT_MARKUP.has(type))
  if (!markups.length) return app.toast('Select a highlight, underline or strikethrough first.')
  if (markups.some(isLocked)) return app.toast('This comment is locked. Unlock it first.')
  const mark = async () => {
    for (const markup of markups) {
      const words = quoteOf(markup) || markup.contents || ''
      await addRedactionMark(doc, page, piecesOf(markup), words)
    }
    await doc.engine.call('removeAnnots', doc.id, page, withThreads(all, markups))
  }
  await doc.change('Mark for redaction', mark, [page], 'annotate')
  doc.sel = null
  doc.touch()
  app.toast(
    'Marked for redaction. Apply redactions (Protect tab) to remove the words for good.',
    'ok'
  )
}
