// Describing the tagged pictures of a document.
import { useEffect, useRef, useState } from 'preact/hooks'
import { padRect } from '../../../common/rects'
import type { TaggedFigure } from '../../../engine/structure/structure-types'
import { app } from '../../core/app'
import { FormDialog, Hint, TextField } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { attempt } from '../../core/job'
import { describeFigures } from './describe'
import './alt-text-dialog.css'

/** The longer side of a picture in the list. */
const PICTURE_PX = 72
/**
 * In the units of the page, not pixels: it widens the box before the scale is worked out.
 */
const MARGIN = 2

/**
 * Typed texts are kept by ref in a map of their own, apart from the figures as they were read; the
 * two are compared only on saving. While `figures` is null the pictures are still being read, or
 * `failure` says that reading them failed.
 */
export function AltTextDialog({ doc, close }: DialogProps & { doc: Doc }) {
  const [figures, setFigures] = useState<TaggedFigure[] | null>(null)
  // Replaced by a copy at each change, never altered in place, because Preact skips an update that
  // sets the same object.
  const [texts, setTexts] = useState(new Map<string, string>())
  const [isSaving, setSaving] = useState(false)
  const [failure, setFailure] = useState('')
  useEffect(() => {
    doc.engine.call('figures', doc.id).then(setFigures, error => {
      // Saving from here would wipe the descriptions that couldn't be read.
      setFailure('Vellumora could not read the pictures of this file.')
      app.error(error)
    })
  }, [doc])

  const save = async () => {
    // Sends only real differences. A field nobody touched has no entry and is skipped, but an
    // emptied one counts: with the alt "Dog", typing " Dog " trims to the same text and is
    // dropped, while clearing it sends an empty alt.
    const changes = (figures ?? []).flatMap(({ ref, alt }) => {
      const text = texts.get(ref)?.trim()
      return text === undefined || text === alt ? [] : { ref, alt: text }
    })
    setSaving(true)
    await attempt(async () => {
      // Closing waits for the write, so if that is rejected the dialog stays open with the typed
      // texts.
      await describeFigures(doc, changes)
      close()
      app.toast('Saved the descriptions.', 'ok')
    })
    setSaving(false)
  }
  return (
    <FormDialog
      title="Describe the pictures"
      icon="image"
      size="mid"
      ok="Save"
      disabled={!figures?.length || isSaving}
      onOk={save}
      onClose={() => close()}
    >
      <Hint>
        Say what each picture shows or why it is there, in a sentence. Leave decorative pictures
        empty.
      </Hint>
      {failure && <Hint wrong>{failure}</Hint>}
      {!figures && !failure && <p>Looking for pictures…</p>}
      {figures?.length === 0 && <p>No tagged pictures.</p>}
      {!!figures?.length && (
        <ul class="alt-texts">
          {figures.map((figure, i) => {
            const label = `Picture ${i + 1} (page ${figure.page + 1})`
            return (
              <li key={figure.ref}>
                <FigurePicture doc={doc} figure={figure} />
                <div>
                  <span>{label}</span>
                  <TextField
                    label={label}
                    value={texts.get(figure.ref) ?? figure.alt}
                    onChange={text => setTexts(new Map(texts).set(figure.ref, text))}
                  />
                </div>
              </li>
            )
          })}
        </ul>
      )}
    </FormDialog>
  )
}

/** Drawn once it is scrolled to: a document may have hundreds. */
function FigurePicture({ doc, figure }: { doc: Doc; figure: TaggedFigure }) {
  const canvas = useRef<HTMLCanvasElement>(null)
  useEffect(() => {
    const element = canvas.current!
    const draw = async () => {
      const { page, mcids } = figure
      // A figure with a negative page has nothing to draw from. Without a box the canvas stays at
      // its first size of 1 by 1.
      const box = page < 0 ? null : await doc.engine.call('contentBox', doc.id, page, mcids)
      if (!box) return
      const rect = padRect(box, MARGIN)
      // Device pixels per page unit: a padded box of 144 by 96 on a screen with ratio 2 gives 72 *
      // 2 / 144 = 1, so the longer side gets 144 device pixels.
      const scale = (PICTURE_PX * devicePixelRatio) / Math.max(rect.w, rect.h)
      const { bmp } = await doc.engine.call('bitmap', doc.id, page, { rect, scale })
      // Must come before drawing, because setting the size of a canvas clears it.
      Object.assign(element, { width: bmp.width, height: bmp.height })
      element.getContext('2d')?.drawImage(bmp, 0, 0)
      bmp.close()
    }
    const observer = new IntersectionObserver(([{ isIntersecting }]) => {
      if (!isIntersecting) return
      // Stops watching before the drawing starts, so scrolling back and forth doesn't draw the
      // picture again.
      observer.disconnect()
      void attempt(draw)
    })
    observer.observe(element)
    return () => observer.disconnect()
  }, [])
  return <canvas ref={canvas} width={1} height={1} />
}
