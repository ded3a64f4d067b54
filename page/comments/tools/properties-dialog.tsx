// One comment's author, text, look and flags.
import { useEffect, useState } from 'preact/hooks'
import { FREE_TEXT } from '../../../common/annot-subtypes'
import type { Annot } from '../../../engine/types'
import { CheckBox, ColorButton, NumberField } from '../../core/controls'
import { FormDialog, Row, Slider, TextField } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { attempt } from '../../core/job'
import { kindOf } from '../records'
import { type Format, type FormatKey, formatKeys, formatOf, restyled } from './format'

/**
 * The dialog gets a page and an id instead of a record, and reads the comment itself when it
 * opens.
 */
interface PropertiesProps extends DialogProps<true> {
  doc: Doc
  page: number
  id: string
}

export function PropertiesDialog(props: PropertiesProps) {
  const { doc, page, id, close } = props
  const [annot, setAnnot] = useState<Annot>()
  // Runs once, when the dialog opens. If no comment on the page has this id, found stays unset and
  // the dialog closes itself.
  useEffect(() => {
    let found: Annot | undefined
    void attempt(async () => {
      found = (await doc.annots(page)).find(annot => annot.id === id)
    }).then(() => (found ? setAnnot(found) : close()))
  }, [])
  // The form is a component of its own, so its state starts only when there is a record to start
  // from. Until then nothing is shown.
  return annot ? <PropertiesForm {...props} annot={annot} /> : null
}

function PropertiesForm({ doc, page, annot, close }: PropertiesProps & { annot: Annot }) {
  // Only what the user changed is written, so a comment of another program keeps its appearance.
  const [details, setDetails] = useState<Partial<Annot>>({})
  // Kept apart from the details because the look has to go through restyled, which turns it into
  // fields of the record, while details are such fields already.
  const [changes, setChanges] = useState<Format>({})
  // Edited values lie over the stored ones. The defaults stand in for fields the record doesn't
  // have, and are not written unless the user changes them.
  const { author = '', subject = '', contents = '', flags = [] } = { ...annot, ...details }
  const format = { ...formatOf(annot), ...changes }
  // Merging into the latest state keeps earlier edits: a new author followed by a new subject
  // leaves both in details.
  const set = (part: Partial<Annot>) => setDetails(details => ({ ...details, ...part }))
  const restyle = (part: Format) => setChanges(changes => ({ ...changes, ...part }))
  // The kind of comment decides which controls appear, so the form offers no property that
  // formatKeys doesn't list for it.
  const has = (key: FormatKey) => formatKeys(annot.type).includes(key)
  const isText = annot.type === FREE_TEXT

  // The dialog closes before the change is written and doesn't wait for it. Details are spread
  // last, so they win over a field of the same name from restyled. The label becomes the name of
  // the step in Undo.
  const save = () => {
    close(true)
    return attempt(async () => {
      const after = { ...(await restyled(doc, annot, changes)), ...details }
      await doc.updateAnnot(page, annot, after, 'Change comment properties')
    })
  }
  // Starts from the flags as edited so far, so both boxes can be changed before OK and flags
  // without a box stay. Ticking Locked on a comment with ['print'] gives ['print', 'locked'].
  const flagBox = (flag: string, label: string) => (
    <Row>
      <CheckBox
        label={label}
        value={flags.includes(flag)}
        onChange={on =>
          set({ flags: on ? [...flags, flag] : flags.filter(other => other !== flag) })
        }
      />
    </Row>
  )

  // Sizes and widths are rounded for display only; the exact number stays in the record unless the
  // user enters another. Opacity is shown in percent, so 0.4 appears as 40 and is divided by 100
  // on its way back. A fill can be taken away, which gives null, only where a stroke can still
  // show the shape; a stroke without a color becomes black.
  return (
    <FormDialog
      title={`${kindOf(annot.type).name} properties`}
      icon="sliders-horizontal"
      onOk={save}
      onClose={close}
    >
      <Row label="Author">
        <TextField value={author} onChange={author => set({ author })} />
      </Row>
      <Row label="Subject">
        <TextField value={subject} onChange={subject => set({ subject })} />
      </Row>
      {!isText && (
        <Row label="Comment">
          <TextField rows={3} value={contents} onChange={contents => set({ contents })} />
        </Row>
      )}
      {(has('stroke') || has('fill')) && (
        <Row label="Color">
          {has('stroke') && (
            <ColorButton
              label="Color"
              value={format.stroke}
              onPick={color => restyle({ stroke: color ?? '#000000' })}
            />
          )}
          {has('fill') && (
            <ColorButton
              label="Fill"
              value={format.fill}
              allowNone={has('stroke')}
              onPick={color => restyle({ fill: color ?? null })}
            />
          )}
        </Row>
      )}
      {isText && (
        <Row label="Text">
          <NumberField
            label="Text size"
            value={Number(format.fontSize.toFixed(2))}
            min={4}
            max={144}
            suffix="pt"
            onChange={fontSize => restyle({ fontSize })}
          />
          <ColorButton
            label="Text color"
            value={format.fontColor}
            onPick={color => restyle({ fontColor: color ?? '#000000' })}
          />
        </Row>
      )}
      {has('width') && !isText && (
        <Row label="Line width">
          <NumberField
            value={Number(format.width.toFixed(2))}
            min={0}
            max={50}
            step={0.5}
            suffix="pt"
            onChange={width => restyle({ width })}
          />
        </Row>
      )}
      {has('opacity') && (
        <Row label="See-through">
          <Slider
            value={Math.round(format.opacity * 100)}
            min={5}
            max={100}
            suffix="%"
            onChange={percent => restyle({ opacity: percent / 100 })}
          />
        </Row>
      )}
      {flagBox('locked', 'Locked (cannot be moved or deleted)')}
      {flagBox('print', 'Print it')}
    </FormDialog>
  )
}
