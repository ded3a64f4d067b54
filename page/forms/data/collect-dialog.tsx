// The dialog that puts the answers of many filled-in forms into a spreadsheet.
import { useState } from 'preact/hooks'
import { app } from '../../core/app'
import { Button } from '../../core/controls'
import { FileList, FormDialog, Hint, Row } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import { PDF_FILTER } from '../../core/files/filters'
import { pdfsIn } from '../../core/files/folders'
import { openAction } from '../../core/files/results'
import { attempt, runJob } from '../../core/job'
import { toCsv } from '../../core/tables/csv'
import { writeXlsx } from '../../core/tables/xlsx-writer'
import { basename, dirname, firstOf, joinPath, plural } from '../../core/util'
import { velm } from '../../core/velm'
import { collectData } from './collect'

const MOST_NAMED = 8
const TABLE_FILTERS = [
  { name: 'Excel workbook', extensions: ['xlsx'] },
  { name: 'CSV (comma separated)', extensions: ['csv'] }
]

/**
 * Reads all the forms before writing, so nothing is saved when none of them yields a row.
 */
async function saveAnswers(paths: string[], target: string): Promise<void> {
  const { rows, numberAt, skipped } = await runJob('Reading the forms', job =>
    collectData(paths, job)
  )
  // The first row holds the headings and is there even without forms, so a table with data has at
  // least two rows.
  if (rows.length < 2) return app.toast('None of those PDFs had form fields.', 'error')
  // The ending of the chosen name decides the format, in capitals or not. Any other ending, or
  // none, gives a workbook.
  const isCsv = /\.csv$/i.test(target)
  // Only the workbook gets `numberAt`, which tells the cells that are numbers to their forms; the
  // CSV gets the rows as text.
  const table = isCsv ? new TextEncoder().encode(toCsv(rows)) : writeXlsx(rows, () => numberAt)
  await velm.writeFile(target, table)
  const note = skipped.length
    ? ` ${plural(skipped.length, 'file was', 'files were')} skipped (no fields or unreadable): ${firstOf(skipped.map(basename), MOST_NAMED)}.`
    : ''
  // Counts the rows without the headings: 13 rows are 12 forms.
  app.toast(
    `Saved the answers from ${plural(rows.length - 1, 'form')} in ${basename(target)}.${note}`,
    'ok',
    openAction(target)
  )
}

export function CollectDialog({ close }: DialogProps) {
  const [paths, setPaths] = useState<string[]>([])
  // A file chosen twice, or by itself and again with its folder, is listed once, at its first
  // place. Working from `listed` rather than `paths` keeps files that were added while a dialog
  // was open.
  const add = (added: string[]) => setPaths(listed => [...new Set([...listed, ...added])])
  const addFiles = async () =>
    add(await velm.openDialog({ title: 'Choose filled forms', multi: true, filters: PDF_FILTER }))
  const addFolder = async () => {
    const title = 'Choose a folder of filled forms'
    const [folder] = await velm.openDialog({ title, folder: true })
    // Without a folder in the answer there is nothing to add, and the list stays as it is.
    if (folder) add(await pdfsIn(folder))
  }
  const save = async () => {
    // The OK button is disabled while the list is empty, so `paths[0]` exists. The name offered
    // lies beside the first form: for /forms/a.pdf it is /forms/Form answers.xlsx.
    const target = await velm.saveDialog({
      title: 'Save the answers',
      defaultPath: joinPath(dirname(paths[0]), 'Form answers.xlsx'),
      filters: TABLE_FILTERS
    })
    // Without a target the dialog stays open with its list, so that the user can try again.
    if (!target) return
    // Closes before the reading starts; from here on, the job and the notices tell how it goes.
    close()
    await saveAnswers(paths, target)
  }
  return (
    <FormDialog
      title="Collect form answers"
      icon="inbox"
      size="mid"
      ok="Save answers…"
      disabled={!paths.length}
      extra={paths.length > 0 && plural(paths.length, 'file')}
      onOk={() => attempt(save, 'Vellumora could not collect the answers.')}
      onClose={() => close()}
    >
      <Hint>
        Puts the answers from many filled-in copies of a form into one spreadsheet, a row for each
        file.
      </Hint>
      <Row label="Files">
        <Button label="Add files…" onClick={() => attempt(addFiles)} />
        <Button label="Add a folder…" onClick={() => attempt(addFolder)} />
        {paths.length > 0 && <Button label="Clear" onClick={() => setPaths([])} />}
      </Row>
      <FileList label="Filled forms" paths={paths} />
    </FormDialog>
  )
}
