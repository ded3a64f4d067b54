// The dialog "Get it signed".
import { useState } from 'preact/hooks'
import { app } from '../../core/app'
import { CheckBox } from '../../core/controls'
import { FormDialog, Hint, Row, TextField } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { emailDoc } from '../../core/files/mail'
import { attempt } from '../../core/job'
import { plural } from '../../core/util'
import { prepareForSigning } from './prepare-signing'

const REQUEST =
  'Please sign the attached PDF.\n\nOpen it in a PDF reader, click your signature box to sign, fill in the date, save it, and send it back to me.\n'

export function PrepareSignDialog({ doc, close }: DialogProps & { doc: Doc }) {
  const [names, setNames] = useState('')
  const [mails, setMails] = useState(true)
  // Runs from adding the boxes to the email, in that order, so the message is prepared once the
  // boxes are in the document. Errors on the way go to `attempt`.
  const add = async () => {
    // Closed first, since the next step may ask its own question about signatures that would
    // become invalid.
    close()
    // Blank lines needn't be removed here: names are trimmed and empty ones dropped there, and the
    // count covers the rest.
    const count = await prepareForSigning(doc, names.split('\n'))
    // Zero when the user decides against changing a signed file; then there is nothing to show or
    // send.
    if (!count) return
    // Read after the boxes are added, as they may have brought new pages. The last page holds the
    // last signer's row.
    doc.goTo({ page: doc.count - 1 })
    const boxes = plural(count, 'signature box', 'signature boxes')
    app.toast(
      `Added ${boxes} with dates. Move them where they belong with Forms > Prepare form.`,
      'ok'
    )
    if (mails) await emailDoc(doc, { subject: `Please sign: ${doc.name}`, body: REQUEST })
  }
  return (
    <FormDialog
      title="Get it signed"
      icon="signature"
      ok="Add boxes"
      disabled={!names.trim()}
      onOk={() => attempt(add)}
      onClose={close}
    >
      <Hint>
        Adds a signature box and a date for each person, below the last text (or on a new page),
        ready for them to sign in any PDF reader.
      </Hint>
      <Row label="Who signs">
        <TextField rows={3} placeholder="One name per line" value={names} onChange={setNames} />
      </Row>
      <Row>
        <CheckBox label="Then email the PDF" value={mails} onChange={setMails} />
      </Row>
    </FormDialog>
  )
}
