// The dialog that puts a redaction mark on other pages too.
import { useState } from 'preact/hooks'
import type { Annot } from '../../../engine/types'
import { FormDialog, Hint, Row } from '../../core/controls/form'
import { PageRangeField } from '../../core/controls/page-range'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { attempt, runJob } from '../../core/job'
import { parseRanges, plural } from '../../core/util'
import { repeatMark, toastMarked } from './marking'

interface RepeatDialogProps extends DialogProps {
  doc: Doc
  page: number
  mark: Annot
}

export function RepeatDialog({ doc, page, mark, close }: RepeatDialogProps) {
  // Starts as the whole document: with 12 pages the field reads "1-12".
  const [typed, setTyped] = useState(`1-${doc.count}`)
  // Worked out again on each render from what is typed. A null result becomes an empty list, which
  // disables Mark.
  const pages = parseRanges(typed, doc.count) ?? []
  const repeat = async () => {
    // Closes first, so the dialog is gone while the job runs. The mark and the pages stay usable,
    // because this closure holds them.
    close()
    const count = await runJob('Marking', job => repeatMark(doc, page, mark, pages, job))
    // The count is what repeatMark returns, not the length of the typed list. If the job throws,
    // this line is skipped.
    toastMarked(doc, `Marked the same place on ${plural(count, 'more page')}.`)
  }
  return (
    <FormDialog
      title="Repeat the mark on other pages"
      icon="copy"
      ok="Mark"
      disabled={!pages.length}
      onOk={() => attempt(repeat)}
      onClose={close}
    >
      <Hint>
        Puts the same box on other pages, for things in the same place on every page (a letterhead,
        an account number in the corner).
      </Hint>
      <Row label="Pages">
        <PageRangeField count={doc.count} value={typed} onChange={setTyped} />
      </Row>
    </FormDialog>
  )
}
