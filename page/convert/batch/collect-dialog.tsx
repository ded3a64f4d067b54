// Boxes drawn around the values on a sample page, and the files to read them from.
import { useEffect, useState } from 'preact/hooks'
import { Button, CheckBox, IconButton, NumberField } from '../../core/controls'
import { FormDialog, Hint, TextField } from '../../core/controls/form'
import { usePagePicture } from '../../core/controls/page-picture'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { PDF_FILTER } from '../../core/files/filters'
import { attempt } from '../../core/job'
import { basename, clamp, normRect, plural } from '../../core/util'
import { velm } from '../../core/velm'
import { type CollectBox, type CollectSpec, collectBoxes, valuesOf } from './collect'
import './collect-dialog.css'

const MOST_WIDTH_PX = 500
const MOST_SCALE = 1.2
/** In points; less is a click that slipped. */
const SMALLEST_SIDE = 4

/**
 * Holds the choices until the dialog closes. OK hands them over as one spec, and closing without
 * it gives no value, which collectDataCommand takes as a cancel. The page counts from 0 here and
 * from 1 in the number field.
 */
export function CollectDialog({ doc, close }: DialogProps<CollectSpec> & { doc: Doc }) {
  const [page, setPage] = useState(doc.view.page)
  // Boxes drawn earlier on this same document come back; another document starts without any.
  const [boxes, setBoxes] = useState(collectBoxes.get(doc) ?? [])
  // A document that has no path yet starts with an empty list, and OK stays off until a file is
  // added.
  const [files, setFiles] = useState(doc.path ? [doc.path] : [])
  const [ocr, setOcr] = useState(false)
  const samples = useSamples(doc, page, boxes)

  const addFiles = async () => {
    const title = 'Choose the files to read'
    const added = await velm.openDialog({ title, multi: true, filters: PDF_FILTER })
    // The list may have changed while the system dialog was open, so the update starts from the
    // current one. The set drops paths that are spelt exactly alike, which would otherwise also
    // repeat as list keys.
    setFiles(listed => [...new Set([...listed, ...added])])
  }
  // With two boxes the next is "Value 3". Names need not be unique, because columns and samples go
  // by position.
  const add = (rect: Omit<CollectBox, 'name'>) =>
    setBoxes([...boxes, { ...rect, name: `Value ${boxes.length + 1}` }])
  return (
    <FormDialog
      title="Collect data from files"
      icon="table-properties"
      size="wide"
      ok="Collect…"
      disabled={!boxes.length || !files.length}
      onOk={() => close({ boxes, page, files, ocr })}
      // A name that is typed isn't the last one.
      onEnter={() => {}}
      onClose={() => close()}
      extra={`${plural(files.length, 'file')} · ${plural(boxes.length, 'box', 'boxes')}`}
    >
      <div class="collect">
        <div>
          <Hint>
            Drag boxes around the values to collect on this page. The same places are read on every
            file.
          </Hint>
          <SamplePage doc={doc} page={page} boxes={boxes} onDraw={add} />
          {doc.count > 1 && (
            <p class="collect-page">
              Page
              <NumberField
                label="Page of the sample"
                whole
                min={1}
                max={doc.count}
                value={page + 1}
                onChange={number => setPage(number - 1)}
              />
            </p>
          )}
        </div>
        <div class="collect-lists">
          <h3>Boxes</h3>
          {!boxes.length && <Hint>None yet. Drag on the page.</Hint>}
          <ul>
            {boxes.map((box, i) => (
              <li key={i}>
                <TextField
                  label={`Name of box ${i + 1}`}
                  value={box.name}
                  onChange={name => setBoxes(boxes.with(i, { ...box, name }))}
                />
                <span data-tip={samples[i]} translate={!samples[i]}>
                  {samples[i] || '(nothing here)'}
                </span>
                <IconButton
                  icon="x"
                  label={`Remove box ${i + 1}`}
                  onClick={() => setBoxes(boxes.toSpliced(i, 1))}
                />
              </li>
            ))}
          </ul>
          <h3>Files</h3>
          <ul>
            {files.map(path => (
              <li key={path}>
                <span data-tip={path} translate={false}>
                  {basename(path)}
                </span>
                <IconButton
                  icon="x"
                  label={`Leave out ${basename(path)}`}
                  onClick={() => setFiles(files.filter(other => other !== path))}
                />
              </li>
            ))}
          </ul>
          <Button label="Add files…" onClick={() => attempt(addFiles)} />
          <CheckBox
            label="Read scanned files with text recognition (slower)"
            value={ocr}
            onChange={setOcr}
          />
        </div>
      </div>
    </FormDialog>
  )
}

/** What the boxes hold on the sample page. They are remembered for the next time. */
function useSamples(doc: Doc, page: number, boxes: CollectBox[]): string[] {
  // Goes by position, like the boxes. An entry that is empty or not read yet shows as "(nothing
  // here)".
  const [samples, setSamples] = useState<string[]>([])
  useEffect(() => {
    // Stored before anything is read, so the boxes are kept even if the reading fails or the
    // dialog is cancelled. Removing the last box stores an empty list.
    collectBoxes.set(doc, boxes)
    // Readings can finish out of order. Without this flag, a slow one for the previous page or
    // boxes could overwrite the newer values; the cleanup clears it before the next run and when
    // the dialog goes away.
    let isLatest = true
    void attempt(async () => {
      // No job for text recognition is passed, so the sample of a scanned page can stay empty even
      // with the check box on.
      const values = await valuesOf(doc, page, boxes)
      if (isLatest) setSamples(values)
    })
    return () => {
      isLatest = false
    }
  }, [doc, page, boxes])
  return samples
}

interface SamplePageProps {
  doc: Doc
  page: number
  boxes: CollectBox[]
  /**
   * Gets the area in page points, not in pixels; the dialog adds the name.
   */
  onDraw: (rect: Omit<CollectBox, 'name'>) => void
}

/**
 * Keeps areas in page points and turns them into pixels just for drawing, so the boxes don't
 * depend on the size of the picture.
 */
function SamplePage({ doc, page, boxes, onDraw }: SamplePageProps) {
  // Both corners in page points, or undefined while nothing is dragged.
  const [drag, setDrag] = useState<{ from: [number, number]; to: [number, number] }>()
  const { w, h } = doc.pages[page]!
  // A page 1000 points wide is shown at 0.5, so 500 pixels wide. One of 300 points would need 1.67
  // to fill that width and stops at 1.2, which gives 360 pixels.
  const scale = Math.min(MOST_SCALE, MOST_WIDTH_PX / w)
  const canvas = usePagePicture(doc, page, scale)

  // The canvas is measured for each event, so scrolling doesn't shift the result. At a scale of
  // 0.5, 100 pixels from the left edge is 200 points. A captured pointer can leave the picture,
  // and the clamp keeps the corner on the page.
  const pointOf = (event: PointerEvent): [number, number] => {
    const { left, top } = canvas.current!.getBoundingClientRect()
    const [x, y] = [(event.clientX - left) / scale, (event.clientY - top) / scale]
    return [clamp(x, 0, w), clamp(y, 0, h)]
  }
  const live = drag && normRect(...drag.from, ...drag.to)
  // The area still holds the value of this render after the drag is cleared. Both sides must be
  // more than 4 points: 40 by 3 is dropped. A cancelled pointer clears the drag without adding a
  // box.
  const release = () => {
    setDrag(undefined)
    if (live && live.w > SMALLEST_SIDE && live.h > SMALLEST_SIDE) onDraw(live)
  }
  // The way back from pointOf: x 100 at a scale of 0.8 is drawn 80 pixels from the left. Finished
  // boxes and the one being dragged both use it.
  const placeOf = (box: Omit<CollectBox, 'name'>) => ({
    left: `${box.x * scale}px`,
    top: `${box.y * scale}px`,
    width: `${box.w * scale}px`,
    height: `${box.h * scale}px`
  })
  return (
    <div class="collect-sample">
      <div
        role="img"
        aria-label={`Page ${page + 1} of the sample`}
        style={{ width: `${w * scale}px`, height: `${h * scale}px` }}
        onPointerDown={event => {
          // Other buttons than the main one start nothing, nor does a press directly on a finished
          // box, which is a b element.
          if (event.button || (event.target as Element).matches('b')) return
          // Moves and the release still arrive here when the pointer leaves the picture; otherwise
          // the drag could stay open.
          event.currentTarget.setPointerCapture(event.pointerId)
          // Both corners start at the same point, so a click without a move has no size and is
          // dropped on release.
          setDrag({ from: pointOf(event), to: pointOf(event) })
        }}
        onPointerMove={event => drag && setDrag({ ...drag, to: pointOf(event) })}
        onPointerUp={release}
        onPointerCancel={() => setDrag(undefined)}
      >
        <canvas ref={canvas} />
        {boxes.map((box, i) => (
          <b key={i} style={placeOf(box)} translate={false}>
            <span>{box.name}</span>
          </b>
        ))}
        {live && <i style={placeOf(live)} />}
      </div>
    </div>
  )
}
