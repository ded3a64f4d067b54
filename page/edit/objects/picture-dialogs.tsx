// The dialogs "Brightness and contrast" and "Crop picture", with their preview.
import { useEffect, useRef, useState } from 'preact/hooks'
import type { ImageCut } from '../../../engine/images/image-edits'
import { app } from '../../core/app'
import { Button } from '../../core/controls'
import { FormDialog, Hint, Row, Slider } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { attempt } from '../../core/job'
import { adjustPicture, cropPicture, selectedPicture } from './pictures'
import './picture-dialogs.css'

/**
 * The largest size of the preview in CSS pixels; smaller pictures aren't enlarged.
 */
const PREVIEW_PX = { w: 300, h: 220 }

/** Draws the selected picture the way up that the page shows it. */
async function drawPicture(doc: Doc, canvas: HTMLCanvasElement): Promise<void> {
  const [page, k] = selectedPicture()
  const { transposed, flipX, flipY } = await doc.engine.call('imageLie', doc.id, page, k)
  const pixels = await doc.engine.call('imagePixels', doc.id, page, k)
  // Without pixels the canvas keeps its size of 0 by 0, and the dialog shows no picture.
  if (!pixels) return
  const { w, h, data } = pixels
  // A picture that lies on its side swaps its sides here. Stored as 600 by 400, it is shown 400 by
  // 600, and the scale is the least of 1, 300 / 400 and 220 / 600, so it becomes about 147 by 220.
  const [across, down] = transposed ? [h, w] : [w, h]
  const scale = Math.min(1, PREVIEW_PX.w / across, PREVIEW_PX.h / down)
  const devicePx = (side: number) => Math.ceil(side * scale * devicePixelRatio)
  // The bitmap is resized as it is stored, with `w` and `h` not swapped, because it is turned only
  // when drawn. The view takes the whole buffer, so that must hold exactly four bytes for each
  // pixel.
  const bitmap = await createImageBitmap(
    new ImageData(new Uint8ClampedArray(data.buffer as ArrayBuffer), w, h),
    { resizeWidth: devicePx(w), resizeHeight: devicePx(h), resizeQuality: 'high' }
  )
  // Setting a canvas's size resets its context, so this has to come before the transforms. The
  // canvas gets device pixels while its style width is in CSS pixels, which keeps it sharp on
  // dense screens.
  canvas.width = devicePx(across)
  canvas.height = devicePx(down)
  canvas.style.width = `${across * scale}px`
  const context = canvas.getContext('2d')!
  // With the origin in the middle, flipping and swapping the axes leave the picture inside the
  // canvas.
  context.translate(canvas.width / 2, canvas.height / 2)
  context.scale(flipX ? -1 : 1, flipY ? -1 : 1)
  // Swaps x and y. Canvas transforms act on the drawing in the reverse order of the calls, so the
  // picture is transposed first and then flipped; exchanging these lines would mix up the two
  // flips of a transposed picture.
  if (transposed) context.transform(0, 1, 1, 0, 0, 0)
  context.drawImage(bitmap, -bitmap.width / 2, -bitmap.height / 2)
  bitmap.close()
}

function PicturePreview({ doc, filter, cut }: { doc: Doc; filter?: string; cut?: ImageCut }) {
  const canvas = useRef<HTMLCanvasElement>(null)
  // Depends on the document alone, so moving a slider doesn't fetch the pixels again: the filter
  // and the crop frame are laid over what has been drawn.
  useEffect(() => void attempt(() => drawPicture(doc, canvas.current!)), [doc])
  // CSS reads `inset` as top, right, bottom, left. A cut of 0.1 at the top and 0.2 at the bottom
  // gives "10% 0% 20% 0%".
  const inset = cut && [cut.t, cut.r, cut.b, cut.l].map(share => `${share * 100}%`).join(' ')
  return (
    <div class="picture-preview" role="img" aria-label="Preview of the picture">
      <div>
        <canvas ref={canvas} width={0} height={0} style={{ filter }} />
        {cut && <div class="picture-kept" style={{ inset }} />}
      </div>
    </div>
  )
}

/** Runs the dialog's work and closes it; after a failure it stays, to be tried again. */
function useWork(label: string, work: () => Promise<void>, close: () => void) {
  const [isBusy, setBusy] = useState(false)
  const start = async () => {
    setBusy(true)
    // Closing hangs on the success of the work, whereas the busy state ends after `attempt` either
    // way, so the button can be used again.
    await attempt(() => app.working(label, work).then(() => close()))
    setBusy(false)
  }
  return [isBusy, start] as const
}

export function PictureAdjustDialog({ doc, close }: DialogProps & { doc: Doc }) {
  const [brightness, setBrightness] = useState(0)
  const [contrast, setContrast] = useState(0)
  const adjust = () => adjustPicture(doc, brightness, contrast)
  const [isBusy, start] = useWork('Changing the picture', adjust, close)
  const reset = () => {
    setBrightness(0)
    setContrast(0)
  }
  const slope = 1 + contrast / 100
  // Contrast turns about middle grey, and brightness shifts the result. At contrast 50 the slope
  // is 1.5 and the intercept -0.25, so 0.5 stays 0.5, while 0.8 becomes 0.95. At -100 the slope is
  // 0 and everything turns to the same grey.
  const transfer = { type: 'linear', slope, intercept: (1 - slope) / 2 + brightness / 100 }
  return (
    <FormDialog
      title="Brightness and contrast"
      icon="sun"
      extra={<Button label="Reset" onClick={reset} />}
      disabled={isBusy || (!brightness && !contrast)}
      onClose={close}
      onOk={start}
    >
      {/* CSS's own brightness() multiplies, and so would show another picture than the saved one. */}
      <svg class="picture-levels" aria-hidden="true">
        <filter id="picture-levels" color-interpolation-filters="sRGB">
          <feComponentTransfer>
            <feFuncR {...transfer} />
            <feFuncG {...transfer} />
            <feFuncB {...transfer} />
          </feComponentTransfer>
        </filter>
      </svg>
      <PicturePreview doc={doc} filter="url(#picture-levels)" />
      <Row label="Brightness">
        <Slider min={-100} max={100} value={brightness} onChange={setBrightness} />
      </Row>
      <Row label="Contrast">
        <Slider min={-100} max={100} value={contrast} onChange={setContrast} />
      </Row>
    </FormDialog>
  )
}

/**
 * The order of the sliders. `as const` keeps the letters as literal types, so that they can index
 * an `ImageCut`.
 */
const SIDES = [
  ['t', 'Top'],
  ['b', 'Bottom'],
  ['l', 'Left'],
  ['r', 'Right']
] as const

export function PictureCropDialog({ doc, close }: DialogProps & { doc: Doc }) {
  // Each side is a share of the picture, not a percentage. The sliders stop at 45%, so even with
  // opposite sides at their most, a tenth of the width and height is left. While all four are 0,
  // there is nothing to crop and the button is disabled.
  const [cut, setCut] = useState<ImageCut>({ l: 0, t: 0, r: 0, b: 0 })
  const [isBusy, start] = useWork('Cropping the picture', () => cropPicture(doc, cut), close)
  return (
    <FormDialog
      title="Crop picture"
      icon="crop"
      ok="Crop"
      disabled={isBusy || !Object.values(cut).some(Boolean)}
      onClose={close}
      onOk={start}
    >
      <PicturePreview doc={doc} cut={cut} />
      {SIDES.map(([side, label]) => (
        <Row key={side} label={label}>
          <Slider
            min={0}
            max={45}
            suffix="%"
            value={Math.round(cut[side] * 100)}
            onChange={percent => setCut({ ...cut, [side]: percent / 100 })}
          />
        </Row>
      ))}
      <Hint>
        {doc.protection.incremental
          ? 'This file is signed, so its signed version keeps the whole picture.'
          : 'The cut-away part of the picture is removed from the file, not just hidden.'}
      </Hint>
    </FormDialog>
  )
}
