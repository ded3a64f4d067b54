// The print dialog's picture of one sheet, with the buttons that leaf through them.

import { useEffect, useMemo, useRef, useState } from 'preact/hooks'
import { noteFault } from '../../../common/faults'
import type { PrintContent } from '../../../engine/printing/sheet-types'
import { IconButton } from '../../core/controls'
import { Hint } from '../../core/controls/form'
import type { PrintSheet } from './layouts'
import { drawSheet } from './printing'
import { remarkOn } from './sheet-remarks'

const BOX_PX = 300
const REDRAW_AFTER_MS = 120

interface SheetPreviewProps {
  sheets: PrintSheet[]
  what: PrintContent
  color: boolean
  /** Each is one side of the paper. */
  areSides: boolean
}

export function SheetPreview({ sheets, what, color, areSides }: SheetPreviewProps) {
  const [wanted, setWanted] = useState(0)
  const index = Math.max(0, Math.min(wanted, sheets.length - 1))
  if (index !== wanted) setWanted(index)
  const sheet: PrintSheet | undefined = sheets[index]
  const canvas = useRef<HTMLCanvasElement>(null)

  useEffect(() => {
    let isCurrent = true
    const draw = async () => {
      const dpi = sheet ? (BOX_PX / Math.max(sheet.w, sheet.h)) * devicePixelRatio : 0
      // Printing tells why a sheet can't be drawn; here it only must not look like the one before.
      const pixels = sheet && (await drawSheet(sheet, { dpi, what, color }).catch(noteFault))
      const shown = canvas.current
      if (!isCurrent || !shown) return
      shown.hidden = !pixels
      if (!pixels) return
      const { w, h, data } = pixels
      Object.assign(shown, { width: w, height: h })
      shown.style.width = `${w / devicePixelRatio}px`
      shown.getContext('2d')?.putImageData(new ImageData(new Uint8ClampedArray(data), w), 0, 0)
    }
    const timer = setTimeout(draw, REDRAW_AFTER_MS)
    return () => {
      isCurrent = false
      clearTimeout(timer)
    }
  }, [sheet, what, color])

  const place = areSides
    ? `Side ${index + 1} of ${sheets.length}`
    : `Sheet ${index + 1} of ${sheets.length}`
  const remark = useMemo(() => remarkOn(sheets, index), [sheets, index])
  return (
    <div class="print-preview">
      <div class="print-desk">
        <canvas ref={canvas} hidden role="img" aria-label="Preview of the printed sheet" />
      </div>
      <div class="print-leaf">
        <IconButton
          icon="chevron-left"
          label="Previous sheet"
          disabled={index === 0}
          onClick={() => setWanted(index - 1)}
        />
        <output>{sheet ? place : 'Nothing to print'}</output>
        <IconButton
          icon="chevron-right"
          label="Next sheet"
          disabled={index >= sheets.length - 1}
          onClick={() => setWanted(index + 1)}
        />
      </div>
      <span class="print-remark">
        {sheet && `${sheet.w.toFixed(2)} × ${sheet.h.toFixed(2)} in`}
      </span>
      {remark && <Hint>{remark}</Hint>}
    </div>
  )
}
