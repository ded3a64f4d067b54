// The dialog that says how a document opens for everyone.
import { useState } from 'preact/hooks'
import type { OpeningView } from '../../../engine/document/opening-view'
import { app } from '../../core/app'
import { CheckBox, NumberField } from '../../core/controls'
import { FormDialog, Hint, Row, Select } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { NotRead, useReading } from '../properties/reading'
import { setInitialView } from './opening-view'

/**
 * Each pair is the value kept in the view and the words shown for it. The type ties the values to
 * what the engine accepts.
 */
const PANES: [OpeningView['pane'], string][] = [
  ['none', 'Pages only'],
  ['bookmarks', 'Bookmarks'],
  ['thumbs', 'Page thumbnails'],
  ['attachments', 'Attachments'],
  ['layers', 'Layers']
]

/**
 * "default" is a value of its own, so leaving the layout to the reader can be chosen again after
 * another choice.
 */
const LAYOUTS: [OpeningView['layout'], string][] = [
  ['default', "The reader's choice"],
  ['SinglePage', 'One page'],
  ['OneColumn', 'Scrolling'],
  ['TwoPageLeft', 'Two pages'],
  ['TwoColumnLeft', 'Two pages, scrolling'],
  ['TwoPageRight', 'Two pages, cover alone'],
  ['TwoColumnRight', 'Two pages, scrolling, cover alone']
]

const FITS: [OpeningView['fit'], string][] = [
  ['default', "The reader's choice"],
  ['page', 'Fit the page'],
  ['width', 'Fit the width'],
  ['actual', 'Actual size']
]

/**
 * The type names just the fields that are on or off, so that `view[flag]` fits a check box.
 */
const FLAGS: ['fullScreen' | 'title' | 'hideToolbar' | 'hideMenubar' | 'center', string][] = [
  ['fullScreen', 'Open in full screen'],
  ['title', 'Show the document title instead of the file name'],
  ['hideToolbar', "Hide the reader's toolbar"],
  ['hideMenubar', "Hide the reader's menu bar"],
  ['center', 'Center the window on screen']
]

/**
 * Reads the present view, lays the user's changes over it for display, and hands over only those
 * changes when OK is pressed.
 */
export function OpeningViewDialog({ doc, close }: DialogProps<true> & { doc: Doc }) {
  // Holds just the fields that were touched. `setInitialView` fills in the rest from the document
  // as it is when applied.
  const [edits, setEdits] = useState<Partial<OpeningView>>({})
  const [busy, setBusy] = useState(false)
  // Until the reading ends there is neither value nor failure, and the dialog shows that it is
  // reading.
  const { value: present, failure } = useReading(true, () => doc.engine.call('openingView', doc.id))
  const apply = async () => {
    setBusy(true)
    try {
      // False means that nothing differed: the dialog closes all the same, but without claiming to
      // have saved.
      if (await setInitialView(doc, edits))
        app.toast('Saved with the file: PDF readers will open it this way.', 'ok')
      close(true)
    } catch (error) {
      app.error(error)
      // Only a failure frees the OK button again. The dialog stays open with its edits, so the
      // user can try once more.
      setBusy(false)
    }
  }
  // Undefined until the view has been read, which keeps OK disabled, also after a failed reading.
  const view = present && { ...present, ...edits }
  // Adds to the earlier edits instead of replacing them. Pages count from 0 here and from 1 in the
  // field, so typing 3 stores 2.
  const set = (change: Partial<OpeningView>) => setEdits({ ...edits, ...change })
  return (
    <FormDialog
      title="Opening view"
      icon="app-window"
      disabled={busy || !view}
      onOk={apply}
      onClose={() => close()}
    >
      {failure && <NotRead what="how this PDF opens" failure={failure} />}
      {!view && !failure && <Hint>Reading…</Hint>}
      {view && (
        <>
          <Row label="Side pane">
            <Select value={view.pane} options={PANES} onChange={pane => set({ pane })} />
          </Row>
          <Row label="Layout">
            <Select value={view.layout} options={LAYOUTS} onChange={layout => set({ layout })} />
          </Row>
          <Row label="Open at page">
            <NumberField
              value={view.page + 1}
              min={1}
              max={doc.count}
              whole
              onChange={page => set({ page: page - 1 })}
            />
          </Row>
          <Row label="Zoom">
            <Select value={view.fit} options={FITS} onChange={fit => set({ fit })} />
          </Row>
          <div class="radio-group">
            {FLAGS.map(([flag, label]) => (
              <CheckBox
                key={flag}
                label={label}
                value={view[flag]}
                onChange={on => set({ [flag]: on })}
              />
            ))}
          </div>
        </>
      )}
    </FormDialog>
  )
}
