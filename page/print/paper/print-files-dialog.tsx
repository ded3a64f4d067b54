// The dialog that prints PDF files without opening them.
import { useState } from 'preact/hooks'
import { app } from '../../core/app'
import { Button } from '../../core/controls'
import { FileList, FormDialog, Hint, Row } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import { PDF_FILTER } from '../../core/files/filters'
import { attempt, runJob } from '../../core/job'
import { basename, plural } from '../../core/util'
import { velm } from '../../core/velm'
import { lastPrinter, printerDefaults } from './options'
import { PrinterRow } from './printer-rows'
import { printFiles, sentTo } from './printing'
import './print-dialog.css'

/** More would no longer be read in a notice. */
const MOST_REASONS = 3

async function printAndTell(paths: string[], printer: string): Promise<void> {
  const { done, failed } = await runJob('Printing files', job =>
    printFiles(paths, printerDefaults(printer), job)
  )
  const files = plural(done.length, 'file')
  if (failed.length) {
    const names = failed.map(({ path }) => basename(path)).join(', ')
    const reasons = [...new Set(failed.map(({ reason }) => reason))].slice(0, MOST_REASONS)
    app.toast(`Printed ${files}. These did not print: ${names}.\n${reasons.join(' ')}`, 'error')
  } else if (done.length) app.toast(await sentTo(files, printer), 'ok')
}

export function PrintFilesDialog({ close }: DialogProps) {
  const [printer, setPrinter] = useState(lastPrinter)
  const [paths, setPaths] = useState<string[]>([])
  const add = async () => {
    const title = 'Choose PDFs to print'
    const added = await velm.openDialog({ title, multi: true, filters: PDF_FILTER })
    setPaths(listed => [...new Set([...listed, ...added])])
  }
  const print = () => {
    close()
    return attempt(() => printAndTell(paths, printer), 'Printing did not work.')
  }
  return (
    <FormDialog
      title="Print several files"
      icon="printer"
      size="mid"
      ok={paths.length ? `Print ${paths.length}` : 'Print'}
      disabled={!paths.length}
      onOk={print}
      onClose={() => close()}
    >
      <Hint>
        Prints each file with the settings last used for the chosen printer, without opening them.
      </Hint>
      <PrinterRow printer={printer} onChange={setPrinter} />
      <Row label="Files">
        <Button label="Add files…" onClick={() => attempt(add)} />
        {paths.length > 0 && <Button label="Clear" onClick={() => setPaths([])} />}
      </Row>
      <FileList label="Files to print" paths={paths} />
    </FormDialog>
  )
}
