// The dialogs that come after recognition: the review of doubtful words, and the words read in an area.
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks'
import { app } from '../../core/app'
import { Button, Modal } from '../../core/controls'
import { FormDialog, Hint, Row, TextField } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { attempt } from '../../core/job'
import { clamp, plural } from '../../core/util'
import { velm } from '../../core/velm'
import { dropDoubts, fixDoubt, type OcrDoubt, ocrDoubts } from './doubts'
import './ocr.css'

/**
 * The length that a word's cutout is scaled towards, measured along its line.
 */
const PICTURE_WIDTH_PX = 420
/** Of the page that shows above the word, in points. */
const ABOVE_WORD = 60

/**
 * Goes through the doubtful words one at a time and closes with the number of corrected ones.
 * Settling a word takes it off the document's list, while "Later" only moves on, and from the last
 * word back to the first.
 */
export function OcrReviewDialog({ doc, close }: DialogProps<number> & { doc: Doc }) {
  const [list, setList] = useState(() => ocrDoubts(doc))
  const [position, setPosition] = useState(0)
  const [corrected, setCorrected] = useState(0)
  const [text, setText] = useState('')
  const [correcting, setCorrecting] = useState(false)
  const form = useRef<HTMLDivElement>(null)
  // The list shrinks as words are settled: after the last of five, position 4 becomes 3. With an
  // empty list this is -1, so there is no doubt and the closing message shows.
  const at = Math.min(position, list.length - 1)
  const doubt = list[at]

  useLayoutEffect(() => {
    setText(doubt?.text ?? '')
    if (!doubt) return
    // Not above the top of the page: a word at y 45 gives 0, not -15.
    doc.goTo({ page: doubt.page, y: Math.max(0, doubt.y - ABOVE_WORD) })
    // The field has the new word with the next drawing.
    const frame = requestAnimationFrame(() => {
      const field = form.current?.querySelector('input')
      field?.focus()
      field?.select()
    })
    // Without this, a frame asked for by an earlier word could still fire after the next one has
    // come or the dialog has closed.
    return () => cancelAnimationFrame(frame)
  }, [doubt])

  // The doubts are dropped before the list is read again. The position stays, so the word that
  // followed moves into the place of the settled one.
  const settle = (settled: OcrDoubt[]) => {
    dropDoubts(doc, settled)
    setPosition(at)
    setList(ocrDoubts(doc))
  }
  // Spaces around the text don't count as a change, and a correction under way blocks a second
  // one.
  const canCorrect = !correcting && !!text.trim() && text.trim() !== doubt?.text
  const correct = async () => {
    if (!doubt || !canCorrect) return
    setCorrecting(true)
    await attempt(async () => {
      if (await fixDoubt(doc, doubt, text.trim())) setCorrected(count => count + 1)
      else app.toast('That word could not be found on the page any more.')
      // Also for a word that is gone from the page, which would otherwise be asked about again. If
      // fixDoubt throws, this is skipped and the doubt stays.
      settle([doubt])
    })
    setCorrecting(false)
  }
  const enter = (event: KeyboardEvent) => {
    // Enter may also just confirm what an input method has composed, and on a button it presses
    // that button.
    if (event.key === 'Enter' && !event.isComposing && event.target instanceof HTMLInputElement)
      return correct()
  }

  // A count of zero is falsy and gets filtered out, along with its separator.
  const status = [
    list.length && `${plural(list.length, 'word')} to look at`,
    corrected && `${corrected} corrected`
  ]
  // The key of the Close button changes when the last doubt goes, so a new button is mounted with
  // its focus set.
  return (
    <Modal
      title="Review recognized words"
      icon="spell-check"
      onClose={() => close(corrected)}
      footer={
        <>
          <span class="form-extra" role="status">
            {status.filter(Boolean).join(' · ')}
          </span>
          <Button key={!doubt} label="Close" focus={!doubt} onClick={() => close(corrected)} />
        </>
      }
    >
      {doubt ? (
        // biome-ignore lint/a11y/noStaticElementInteractions: it hears the keys of its field
        <div class="form ocr-review" ref={form} onKeyDown={enter}>
          <Row label="Page">{doubt.page + 1}</Row>
          <Row label="In the scan">
            <ScannedWord doc={doc} doubt={doubt} />
          </Row>
          <Row label="Read as">
            <b dir="auto" translate={false}>
              {doubt.text}
            </b>
            <span>{`(${Math.round(doubt.conf)}% sure)`}</span>
          </Row>
          <Row label="Correct to">
            <TextField value={text} onChange={setText} />
          </Row>
          <Row>
            <Button label="Correct" kind="main" disabled={!canCorrect} onClick={correct} />
            <Button label="It is right" onClick={() => settle([doubt])} />
            <Button label="Later" onClick={() => setPosition((at + 1) % list.length)} />
            <Button label="They are all right" onClick={() => settle(list)} />
          </Row>
        </div>
      ) : (
        <p class="ocr-review">{corrected ? 'All done.' : 'There are no more doubtful words.'}</p>
      )}
    </Modal>
  )
}

/** The word with a little of its line, cut out of the page. */
function ScannedWord({ doc, doubt }: { doc: Doc; doubt: OcrDoubt }) {
  /** Null when the page can't be drawn. */
  const [url, setUrl] = useState<string | null>()
  // Pictures are drawn asynchronously, so one may arrive after the dialog has moved on to another
  // word. Until the right one is there the URL is undefined, which shows the dots.
  useEffect(() => {
    let made: string | undefined
    let isCurrent = true
    setUrl(undefined)
    wordPicture(doc, doubt).then(
      png => {
        // Comes before the URL is made, since the cleanup has already run and would not revoke it.
        if (!isCurrent) return
        made = URL.createObjectURL(png)
        setUrl(made)
      },
      () => isCurrent && setUrl(null)
    )
    // An object URL holds on to its picture until it is revoked.
    return () => {
      isCurrent = false
      if (made) URL.revokeObjectURL(made)
    }
  }, [doubt])
  return (
    <div class="ocr-scanned">
      {url === undefined && '…'}
      {url && <img src={url} alt={`The scanned word read as ${doubt.text}`} />}
    </div>
  )
}

/**
 * Cuts out the word with half its height as margin across the line and four times that along it. A
 * level word of 40 by 12 points has a margin of 6, so the cutout is 88 by 24 and is drawn at 420 /
 * 88, about 4.8 times its size.
 */
async function wordPicture(doc: Doc, { page, x, y, w, h, angle }: OcrDoubt): Promise<Blob> {
  const isLevel = angle % 180 === 0
  const margin = Math.max(4, (isLevel ? h : w) / 2)
  const [dx, dy] = isLevel ? [4 * margin, margin] : [margin, 4 * margin]
  const rect = { x: Math.max(0, x - dx), y: Math.max(0, y - dy), w: w + 2 * dx, h: h + 2 * dy }
  // Short words stop at 5 times their size: a cutout 40 points long becomes 200 pixels, not 420.
  const scale = clamp(PICTURE_WIDTH_PX / (isLevel ? rect.w : rect.h), 1, 5)
  const look = { rect, scale, annots: false, forms: false }
  const { bmp } = await doc.engine.call('bitmap', doc.id, page, look)
  // A word that lies on its side shows upright.
  const canvas = isLevel
    ? new OffscreenCanvas(bmp.width, bmp.height)
    : new OffscreenCanvas(bmp.height, bmp.width)
  const context = canvas.getContext('2d')!
  // Moving the origin to the middle first makes the bitmap turn about its own centre, so that it
  // fills the canvas, whose sides are swapped for a word on its side.
  context.translate(canvas.width / 2, canvas.height / 2)
  context.rotate((angle * Math.PI) / 180)
  context.drawImage(bmp, -bmp.width / 2, -bmp.height / 2)
  // Frees the bitmap's memory, which is possible only once it has been drawn.
  bmp.close()
  return canvas.convertToBlob()
}

/**
 * Edits a copy of the words for the clipboard alone; the page's text is not touched.
 */
export function OcrTextDialog({ text: read, close }: DialogProps & { text: string }) {
  const [text, setText] = useState(read)
  // If writing to the clipboard fails, the dialog stays open with the edited text.
  const copy = async () => {
    await velm.writeClipboard({ text })
    app.toast('Copied.', 'ok', undefined, 1500)
    close()
  }
  return (
    <FormDialog
      title="Words read"
      icon="scan-text"
      ok="Copy"
      cancel="Close"
      onOk={() => attempt(copy)}
      onClose={() => close()}
    >
      <Hint>Already copied. Fix any misread words here first if you like, then copy again.</Hint>
      <div class="ocr-text">
        <TextField label="Words read" rows={10} value={text} onChange={setText} />
      </div>
    </FormDialog>
  )
}
