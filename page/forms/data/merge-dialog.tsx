// The dialog that fills in a copy of the form for each row of a spreadsheet.
import { useState } from 'preact/hooks'
import { app } from '../../core/app'
import { Button, CheckBox, Segmented } from '../../core/controls'
import { FormDialog, Hint, Row, Select } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { endTyping } from '../../core/document/typing'
import { openAction, openUnsaved, writeNew } from '../../core/files/results'
import { attempt, runJob } from '../../core/job'
import type { Table } from '../../core/tables/csv'
import { basename, plural, stripExt } from '../../core/util'
import { velm } from '../../core/velm'
import { dataFields, leftOutNote, lockedNote, tellNoFields } from './answers'
import { lockedFields, type Merge, mailMerge, matchColumns, mergeIntoOne } from './mail-merge'
import { readSheet } from './sheet'
import './merge-dialog.css'

const WORKING = 'Filling in the forms'
const SPREADSHEETS = [{ name: 'Spreadsheets', extensions: ['csv', 'xlsx', 'txt', 'tsv'] }]
const MODES = [
  ['files', 'A file for each row'],
  ['one', 'One PDF with every copy']
] as const

interface Sheet {
  fileName: string
  headings: string[]
  rows: Table
  isWorkbook: boolean
}

export async function askForMerge(doc: Doc): Promise<void> {
  await endTyping(doc)
  const fields = (await dataFields(doc)).map(({ name }) => name)
  if (fields.length) await app.dialog('form-merge', { doc, fields })
  else tellNoFields()
}

async function chooseSheet(): Promise<Sheet | null> {
  const [path] = await velm.openDialog({ title: 'Choose the data', filters: SPREADSHEETS })
  if (!path) return null
  const bytes = await velm.readFile(path)
  const isWorkbook = /\.xlsx$/i.test(path)
  const [headings, ...rows] = await runJob('Reading the spreadsheet', job =>
    readSheet(bytes, isWorkbook, job)
  )
  if (rows.length) return { fileName: basename(path), headings, rows, isWorkbook }
  app.toast('That file needs a row of column names and at least one row of data.', 'error')
  return null
}

/** What was saved is told also when a later row fails. */
async function saveCopies(doc: Doc, merge: Merge, folder: string): Promise<void> {
  const kept = lockedNote((await lockedFields(doc, merge)).length)
  let saved = 0
  let unfit = 0
  try {
    await runJob(WORKING, job =>
      mailMerge(doc, merge, job, async ({ name, bytes, leftOut }) => {
        await writeNew(folder, `${stripExt(doc.name)} - ${name}.pdf`, bytes)
        saved++
        unfit += leftOut.length
      })
    )
  } finally {
    const show = openAction(folder, 'Show')
    const text = `Saved ${plural(saved, 'filled form')} in ${basename(folder)}.`
    const note = leftOutNote(unfit) + kept
    if (saved) app.toast(text + note, note ? 'info' : 'ok', show)
  }
}

async function openCopies(doc: Doc, merge: Merge): Promise<void> {
  const kept = lockedNote((await lockedFields(doc, merge)).length)
  const made = await runJob(WORKING, job => mergeIntoOne(doc, merge, job))
  if (!made || !(await openUnsaved(made.bytes, `${stripExt(doc.name)} (filled).pdf`, doc))) return
  const note = leftOutNote(made.leftOut.length) + kept
  const copies = plural(made.count, 'filled copy', 'filled copies')
  app.toast(`Made one PDF with ${copies}.${note}`, note ? 'info' : 'ok')
}

export function MergeDialog({ doc, fields, close }: DialogProps & { doc: Doc; fields: string[] }) {
  const [sheet, setSheet] = useState<Sheet | null>(null)
  const [columns, setColumns] = useState(new Map<string, number>())
  const [mode, setMode] = useState<'files' | 'one'>('files')
  const [nameCol, setNameCol] = useState(0)
  const [flatten, setFlatten] = useState(false)
  const matched = [...columns.values()].filter(column => column >= 0).length
  const choices = (sheet?.headings ?? []).map((text, i) => [i, text || `Column ${i + 1}`] as const)
  const isHeading = (column: number) => !!sheet?.headings[column]

  const choose = async () => {
    const chosen = await chooseSheet()
    if (!chosen) return
    setSheet(chosen)
    setColumns(matchColumns(fields, chosen.headings))
    const naming = chosen.headings.findIndex(heading => /name/i.test(heading))
    setNameCol(Math.max(naming, 0))
  }
  const fill = async () => {
    const merge = { ...sheet!, columns, nameCol, flatten }
    const title = 'Choose a folder for the filled forms'
    const [folder] = mode === 'files' ? await velm.openDialog({ title, folder: true }) : []
    if (mode === 'files' && !folder) return
    close()
    await (folder ? saveCopies(doc, merge, folder) : openCopies(doc, merge))
  }
  return (
    <FormDialog
      title="Fill from a spreadsheet"
      icon="sheet"
      size="mid"
      ok={sheet ? `Fill ${plural(sheet.rows.length, 'form')}` : 'Fill forms'}
      disabled={!matched}
      extra={sheet && `${matched} of ${plural(fields.length, 'field')} matched to a column.`}
      onOk={() => attempt(fill, 'Vellumora could not fill in the forms.')}
      onClose={() => close()}
    >
      <Hint>
        Makes one filled copy of this form for each row of a spreadsheet (CSV or Excel), for
        letters, certificates, name badges and the like.
      </Hint>
      <Row label="Data">
        <Button
          label="Choose…"
          onClick={() => attempt(choose, 'Vellumora could not read that file.')}
        />
        <span class="form-file">
          {sheet
            ? `${sheet.fileName}: ${plural(sheet.rows.length, 'row')}`
            : 'The first row must hold column names'}
        </span>
      </Row>
      {sheet && (
        <>
          <Row label="Columns">
            <ul class="merge-columns">
              {fields.map(name => (
                <li key={name}>
                  <span data-tip={name} translate={false}>
                    <bdi>{name}</bdi>
                  </span>
                  <Select
                    label={`Column for ${name}`}
                    value={columns.get(name) ?? -1}
                    options={[[-1, '(leave empty)'], ...choices]}
                    isName={isHeading}
                    onChange={column => setColumns(new Map(columns).set(name, column))}
                  />
                </li>
              ))}
            </ul>
          </Row>
          <Row label="Make">
            <Segmented value={mode} options={MODES} onChange={setMode} />
          </Row>
          <Row label="Name files by">
            <Select
              value={nameCol}
              options={[[-1, 'Row number'], ...choices]}
              isName={isHeading}
              disabled={mode !== 'files'}
              onChange={setNameCol}
            />
          </Row>
          <Row>
            <CheckBox
              label="Make the answers part of the page (fields can no longer be changed)"
              value={flatten}
              onChange={setFlatten}
            />
          </Row>
        </>
      )}
    </FormDialog>
  )
}
