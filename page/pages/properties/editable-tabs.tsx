// The tabs of the document properties with fields. What couldn't be read gets no field: it would look
// empty, and be written over.
import { useId, useLayoutEffect, useRef } from 'preact/hooks'
import { customInfoKey, STANDARD_INFO_KEYS } from '../../../common/info-keys'
import type { DocExtras } from '../../../engine/document/extras'
import { Button, IconButton } from '../../core/controls'
import { Hint, Row, Select, TextField } from '../../core/controls/form'
import type { Doc } from '../../core/document/doc'
import { allows } from '../../core/document/permissions'
import { attempt } from '../../core/job'
import { fmtBytes, fmtDate, fmtVersion } from '../../core/util'
import { type Description, saveXmp } from './extras'
import { Fact } from './fact-tabs'
import { NotRead, type Reading } from './reading'

type CustomRow = [name: string, value: string]

/** Only what the user has touched. */
export interface Edits {
  description?: Partial<Description>
  rows?: CustomRow[]
  lang?: string
  direction?: DocExtras['direction']
}

interface TabProps {
  doc: Doc
  edits: Edits
  onEdit: (edits: Edits) => void
  extras: Reading<DocExtras>
}

const FIELDS: [keyof Description, label: string][] = [
  ['title', 'Title'],
  ['author', 'Author'],
  ['subject', 'Subject'],
  ['keywords', 'Keywords']
]

const LANGUAGES =
  'en-US en-GB es es-MX fr de it pt-BR nl ru uk pl ar he zh-CN zh-TW ja ko hi vi tl yi'.split(' ')

const BINDINGS = [
  ['L2R', 'Left edge (left to right reading)'],
  ['R2L', 'Right edge (right to left reading)']
] as const

const FORM_KINDS = ['None', 'Fillable form', 'XFA form', 'XFA form (only partly supported)']

const isLocked = (doc: Doc) => !allows(doc.info, 'modify')

function LockedHint({ doc }: { doc: Doc }) {
  if (!isLocked(doc)) return null
  return <Hint>The security settings of this PDF do not allow changing its properties.</Hint>
}

export function DescriptionTab({ doc, edits: { description }, onEdit }: TabProps) {
  const { metadata } = doc.info!
  // An entry that the file lacks is null.
  const wasRead = metadata.title !== undefined
  return (
    <>
      <Fact label="File" text={doc.path ?? doc.name} own />
      {FIELDS.map(([key, label]) =>
        wasRead && !isLocked(doc) ? (
          <Row key={key} label={label}>
            <TextField
              value={description?.[key] ?? metadata[key] ?? ''}
              onChange={text => onEdit({ description: { ...description, [key]: text } })}
            />
          </Row>
        ) : (
          <Fact key={key} label={label} text={metadata[key]} own />
        )
      )}
      <Fact label="Created" text={fmtDate(metadata.creationDate)} />
      <Fact label="Modified" text={fmtDate(metadata.modificationDate)} />
      <Fact label="Made with" text={metadata.creator} own />
      <Fact label="PDF made by" text={metadata.producer} own />
      {!wasRead && <NotRead what="the description" failure="It stays as it is." />}
      <LockedHint doc={doc} />
    </>
  )
}

export function CustomTab({ doc, edits, onEdit, extras }: TabProps) {
  const list = useRef<HTMLDivElement>(null)
  /** The row that gets the focus once it is drawn; past the last one lies the button. */
  const focusRow = useRef<number | null>(null)
  useLayoutEffect(() => {
    if (focusRow.current === null) return
    list.current?.children[focusRow.current]?.querySelector<HTMLElement>('input, button')?.focus()
    focusRow.current = null
  })
  if (extras.failure) return <NotRead what="the custom properties" failure={extras.failure} />
  if (!extras.value) return <Hint>Reading…</Hint>

  const rows = edits.rows ?? [...extras.value.custom]
  const disabled = isLocked(doc)
  const setRows = (changed: CustomRow[], focus: number | null = null) => {
    focusRow.current = focus
    onEdit({ rows: changed })
  }
  const isStandard = (name: string) => STANDARD_INFO_KEYS.has(customInfoKey(name))
  const standard = rows.find(([name]) => isStandard(name))?.[0].trim()
  return (
    <>
      <Hint>
        Your own named details stored in the file, such as a case number or department. Other PDF
        programs show them as custom properties.
      </Hint>
      <div class="properties-custom" ref={list}>
        {rows.map(([name, value], row) => (
          <div key={row}>
            <TextField
              label="Name"
              placeholder="Name"
              value={name}
              disabled={disabled}
              wrong={isStandard(name)}
              onChange={text => setRows(rows.with(row, [text, value]))}
            />
            <TextField
              label="Value"
              placeholder="Value"
              value={value}
              disabled={disabled}
              onChange={text => setRows(rows.with(row, [name, text]))}
            />
            <IconButton
              icon="trash"
              label="Remove"
              disabled={disabled}
              onClick={() => setRows(rows.toSpliced(row, 1), row)}
            />
          </div>
        ))}
        <p>
          <Button
            icon="plus"
            label="Add a property"
            disabled={disabled}
            onClick={() => setRows([...rows, ['', '']], rows.length)}
          />
        </p>
      </div>
      {standard && (
        <Hint wrong>{`"${standard}" is a standard property, so this row will not be stored.`}</Hint>
      )}
      <LockedHint doc={doc} />
    </>
  )
}

export function AdvancedTab(props: TabProps) {
  const { doc, extras } = props
  const { version, fileSize, tagged, lang, formType, jsCount, attachmentCount } = doc.info!
  return (
    <>
      <Fact label="PDF version" text={version ? fmtVersion(version) : null} />
      <Fact label="Pages" text={String(doc.count)} />
      <Fact label="File size" text={fmtBytes(fileSize)} />
      <Fact label="Tagged" text={tagged ? 'Yes (helps screen readers)' : 'No'} />
      {extras.value ? (
        <ExtrasRows {...props} read={extras.value} />
      ) : (
        <>
          <Fact label="Language" text={lang} />
          <Fact label="Binding" />
          <Fact label="XMP record" text={extras.failure ? null : '…'} />
        </>
      )}
      <Fact label="Forms" text={FORM_KINDS[formType] ?? 'XFA form'} />
      <Fact label="Scripts" text={jsCount ? `${jsCount} (Vellumora does not run them)` : 'None'} />
      <Fact label="Attachments" text={attachmentCount ? String(attachmentCount) : 'None'} />
      {extras.failure && <NotRead what="the binding and the XMP record" failure={extras.failure} />}
      <LockedHint doc={doc} />
    </>
  )
}

function ExtrasRows({ doc, edits, onEdit, read }: TabProps & { read: DocExtras }) {
  const languages = useId()
  return (
    <>
      <Row label="Language">
        <input
          type="text"
          aria-label="Language"
          placeholder="such as en-US"
          list={languages}
          value={edits.lang ?? read.lang}
          disabled={isLocked(doc)}
          onInput={event => onEdit({ lang: event.currentTarget.value })}
        />
        <datalist id={languages}>
          {LANGUAGES.map(code => (
            <option key={code} value={code} />
          ))}
        </datalist>
      </Row>
      <Row label="Binding">
        <Select
          options={BINDINGS}
          value={edits.direction ?? read.direction}
          disabled={isLocked(doc)}
          onChange={direction => onEdit({ direction })}
        />
      </Row>
      {read.xmp ? (
        <Row label="XMP record">
          <Button
            label={`Save as a file… (${fmtBytes(read.xmp.length)})`}
            onClick={() => attempt(() => saveXmp(doc))}
          />
        </Row>
      ) : (
        <Fact label="XMP record" text="None" />
      )}
    </>
  )
}
