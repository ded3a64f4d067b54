// The choices for one kind of export.
import { useState } from 'preact/hooks'
import { app } from '../../core/app'
import { CheckBox, Segmented } from '../../core/controls'
import { FormDialog, Hint, Row, Select } from '../../core/controls/form'
import { choicePages, PageChoice } from '../../core/controls/page-range'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { attempt } from '../../core/job'
import {
  EXPORT_DEFAULTS,
  EXPORTS,
  type ExportChoices,
  type ExportKind,
  type ExportOptions
} from './kinds'

/**
 * The first of each pair goes into `choices.imgFormat`, so it must be a key of the table that
 * `extensionOf` looks up; the second is what the user reads.
 */
const FORMATS = [
  ['png', 'PNG'],
  ['jpeg', 'JPEG'],
  ['tiff', 'TIFF']
] as const

const RESOLUTIONS = [
  [72, '72 dpi (screen)'],
  [96, '96 dpi'],
  [150, '150 dpi (good)'],
  [200, '200 dpi'],
  [300, '300 dpi (print)'],
  [600, '600 dpi']
] as const

/**
 * Names only on/off fields of `ExportChoices`, because `check` and `either` read and write
 * `choices[key]` as a boolean.
 */
type Switch = 'images' | 'pageBreaks' | 'oneSheet' | 'multiTiff' | 'editable' | 'layout'

interface ExportDialogProps extends DialogProps<ExportOptions> {
  doc: Doc
  kind: ExportKind
}

export function ExportDialog({ doc, kind, close }: ExportDialogProps) {
  // Page choices aren't remembered: each dialog begins with the whole document.
  const [range, setRange] = useState('all')
  // The key holds the kind, so Word and Markdown remember their choices apart. As a function, the
  // lookup runs for the first render only.
  const [choices, setChoices] = useState(() => app.toolProps(`export-${kind}`, EXPORT_DEFAULTS))
  // The patch is laid over the choices of this render, so two calls in one event would keep only
  // the second patch.
  const set = (patch: Partial<ExportChoices>) => setChoices({ ...choices, ...patch })
  // Worked out again at every render, so OK is disabled as soon as the range selects no page.
  const pages = choicePages(doc, range)
  const isFor = (...kinds: ExportKind[]) => kinds.includes(kind)
  const check = (key: Switch, label: string) => (
    <Row>
      <CheckBox label={label} value={choices[key]} onChange={on => set({ [key]: on })} />
    </Row>
  )
  // `Segmented` works with strings, so the boolean is turned into "on" or "off" and back. The
  // caller's order is free: the text layout lists "off" first.
  const either = (key: Switch, label: string, options: ['on' | 'off', string][]) => (
    <Row label={label}>
      <Segmented
        options={options}
        value={choices[key] ? 'on' : 'off'}
        onChange={value => set({ [key]: value === 'on' })}
      />
    </Row>
  )
  // Closes first, so the export needn't wait for the choices to be stored. The pages go only to
  // the caller and aren't stored, as they belong to this document. Closing without OK passes
  // nothing, which `exportDoc` takes as a cancel.
  const finish = () => {
    close({ ...choices, pages })
    return attempt(() => app.setToolProps(`export-${kind}`, choices))
  }
  return (
    <FormDialog
      title={`Export to ${EXPORTS[kind].label}`}
      icon={EXPORTS[kind].icon}
      ok="Export…"
      disabled={!pages.length}
      onOk={finish}
      onClose={() => close()}
    >
      <Row label="Pages">
        <PageChoice doc={doc} value={range} onChange={setRange} />
      </Row>
      {isFor('word', 'html', 'markdown') && check('images', 'Include pictures')}
      {isFor('word', 'rtf') && check('pageBreaks', 'Start each PDF page on a new page')}
      {isFor('excel') &&
        check('oneSheet', 'Put everything on one sheet (instead of a sheet per page)')}
      {isFor('ppt') &&
        either('editable', 'Slides', [
          ['on', 'Editable text'],
          ['off', 'Exact picture of each page']
        ])}
      {isFor('text') &&
        either('layout', 'Layout', [
          ['off', 'Flowing text'],
          ['on', 'Keep columns lined up']
        ])}
      {isFor('images') && (
        <>
          <Row label="Format">
            <Segmented
              options={FORMATS}
              value={choices.imgFormat}
              onChange={imgFormat => set({ imgFormat })}
            />
          </Row>
          <Row label="Resolution">
            <Select<number>
              options={RESOLUTIONS}
              value={choices.dpi}
              onChange={dpi => set({ dpi })}
            />
          </Row>
          {choices.imgFormat === 'tiff' && check('multiTiff', 'All pages in one TIFF file')}
        </>
      )}
      {isFor('word', 'excel', 'ppt') && (
        <Hint>
          {
            'Scanned pages need their text recognized first (Convert > Recognize text), or they come out as pictures only.'
          }
        </Hint>
      )}
    </FormDialog>
  )
}
