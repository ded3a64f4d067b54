// How a print-shop or archival copy came out: what was changed in it, or what stopped it.
import type { PreflightIssue } from '../../../engine/preflight/check'
import type { CopyReport } from '../../../engine/preflight/copy'
import { app } from '../../core/app'
import { Button, Modal } from '../../core/controls'
import { Hint } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import { attempt } from '../../core/job'
import { basename } from '../../core/util'
import { velm } from '../../core/velm'
import { Finding } from './findings'

/**
 * What saving.ts hands over after trying to make a copy. The `report` comes in both cases: its
 * `problems` explain a refusal, its `changes` what was altered, or would have been. Without `kind`
 * the dialog uses its archival wording.
 */
export interface CopyOutcome {
  /** Whether the copy was saved. */
  ok: boolean
  report: CopyReport
  /**
   * Path of the written copy, set together with `ok: true`. A refusal has no file, and the dialog
   * then falls back to an empty string that it does not show.
   */
  file?: string
  /** Absent for an archival copy. */
  kind?: 'pdfx'
  /** The name of the PDF/X version. */
  std?: string
  /** The errors that preflight still finds in a print-shop copy. */
  issues?: PreflightIssue[]
}

const VERAPDF = 'https://verapdf.org'
const VERAPDF_DOWNLOAD = `${VERAPDF}/software/`

/**
 * One dialog serves four cases: saved or refused, print-shop or archival. `ok` picks the title,
 * the opening sentence and the "Open the copy" button, while `kind` picks the wording. The three
 * sections are rendered without conditions, because Section drops out when its list is empty; a
 * refused archival copy, for instance, shows its problems and the changes that would have
 * followed.
 */
export function ReportDialog(props: CopyOutcome & DialogProps) {
  const { ok, report, file = '', kind, std, issues = [], close } = props
  const isPdfx = kind === 'pdfx'
  const savedTitle = isPdfx ? 'Print-shop copy saved' : 'Archival copy saved'
  const refusedTitle = isPdfx
    ? 'The print-shop copy was not made'
    : 'The archival copy was not made'
  // Closes the report first, so that it does not stay over the document being opened. The button
  // is rendered just when `ok` is true, which is also when `file` holds a path.
  const open = () => {
    close()
    return attempt(() => app.openPath(file))
  }
  return (
    <Modal
      title={ok ? savedTitle : refusedTitle}
      icon={isPdfx ? 'printer-check' : 'archive'}
      size="mid"
      onClose={() => close()}
      footer={
        <>
          {ok && <Button label="Open the copy" onClick={open} />}
          <Button label="OK" kind="main" onClick={() => close()} />
        </>
      }
    >
      <div class="copy-report">
        {ok && (
          <p>
            Saved <b translate={false}>{basename(file)}</b>
            {isPdfx
              ? `: a print-shop copy (${std}).`
              : ': an archival copy (PDF/A-2b, not independently checked).'}
          </p>
        )}
        <Section
          heading={`Vellumora stopped because the file has things ${isPdfx ? `a ${std}` : 'an archival'} copy cannot hold:`}
          kind="error"
          lines={report.problems}
        />
        <Section
          heading="Vellumora's Preflight still finds:"
          kind="error"
          lines={issues.map(({ text }) => text)}
        />
        <Section
          heading={
            ok
              ? 'What Vellumora changed in the copy (the open document is not changed):'
              : 'What it would have changed:'
          }
          kind="ok"
          lines={report.changes}
        />
        {ok && isPdfx && (
          <Hint>
            {!issues.length && "Vellumora's Preflight finds nothing against the standard. "}
            {
              "Vellumora has no independent PDF/X checker; a print shop's own preflight is the final word."
            }
          </Hint>
        )}
        {ok && !isPdfx && <CheckerHint />}
      </div>
    </Modal>
  )
}

/**
 * Renders nothing, not even the heading, for an empty list, so callers need no check of their own.
 * The text of a line doubles as its key in the list.
 */
function Section({
  heading,
  kind,
  lines
}: {
  heading: string
  kind: 'error' | 'ok'
  lines: string[]
}) {
  if (!lines.length) return null
  return (
    <>
      <p>{heading}</p>
      <ul class="findings">
        {lines.map(text => (
          <Finding key={text} kind={kind} text={text} />
        ))}
      </ul>
    </>
  )
}

/**
 * Shown for a saved archival copy in place of the Preflight hint, since saveArchivalCopy runs no
 * preflight and so has no findings to report.
 */
function CheckerHint() {
  // Stops the link from navigating the app's own window and hands the address to the host instead.
  // The same handler serves `onAuxClick`, because a middle click raises that event and not
  // `click`.
  const download = (event: MouseEvent) => {
    event.preventDefault()
    return attempt(() => velm.openExternal(VERAPDF_DOWNLOAD))
  }
  return (
    <>
      <Hint>
        {`Vellumora makes the copy to the PDF/A-2b rules but cannot check it with an independent checker. To be sure before sending it to an archive or a court, check it with veraPDF, the free checker (${VERAPDF}).`}
      </Hint>
      <a href={VERAPDF_DOWNLOAD} onClick={download} onAuxClick={download} draggable={false}>
        Get veraPDF
      </a>
    </>
  )
}
