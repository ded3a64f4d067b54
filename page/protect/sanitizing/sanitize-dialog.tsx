// The dialog that chooses which hidden information to remove; in its "examine" form it counts it first.
import { useEffect, useState } from 'preact/hooks'
import type { HiddenKind, SanitizeOptions } from '../../../engine/sanitizing/sanitizing'
import { app } from '../../core/app'
import { CheckBox } from '../../core/controls'
import { FormDialog, Hint } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { buildsOwnPages } from '../../core/document/file-pages'
import { cancelled } from '../../core/errors'
import { attempt, runJob } from '../../core/job'
import { plural } from '../../core/util'
import { type ExamineReport, examine, redactedIn, reportCleaning, sanitize } from './sanitize'
import './sanitize-dialog.css'

/**
 * Shows a checklist of hidden information and removes the ticked kinds through sanitize. The form
 * sets the title and what is ticked at first; 'examine' starts with nothing ticked and keeps its
 * boxes disabled until the counts are in. An effect at opening asks the engine for unapplied
 * redaction marks and, in the examine form, for those counts. Confirming runs the removal as a
 * job, closes the dialog and then reports what went and whether redacted text is still in the
 * file.
 */
const FORMS = {
  sanitize: {
    title: 'Sanitize document',
    icon: 'sparkles',
    first: ['meta', 'attachments', 'comments', 'scripts', 'layers']
  },
  hidden: {
    title: 'Remove hidden information',
    icon: 'eye-off',
    first: ['meta', 'attachments', 'scripts', 'hiddenText', 'layers']
  },
  examine: { title: 'Examine document', icon: 'scan-search', first: [] }
} as const

/**
 * The rows in the order shown. The examine form also walks this list to choose what to tick, so a
 * kind without a row here would be neither offered nor ticked.
 */
const ROWS: [kind: HiddenKind, label: string, note?: string][] = [
  [
    'meta',
    'Document properties and metadata',
    'Title, author, the program that made it, dates, and XML metadata.'
  ],
  ['attachments', 'Attached files'],
  ['comments', 'Comments and markup'],
  [
    'scripts',
    'Scripts and automatic actions',
    'JavaScript and actions that run when the file or a page opens.'
  ],
  [
    'hiddenText',
    'Invisible text',
    'Text that cannot be seen. This also removes the searchable layer OCR adds.'
  ],
  [
    'layers',
    'Layer settings',
    'What lies on hidden layers is deleted; the rest stays as it shows.'
  ],
  ['links', 'Links'],
  ['forms', 'Form fields (keep the values as page content)'],
  ['bookmarks', 'Bookmarks']
]

/** Readers see and use these, so finding them doesn't tick them. */
const IN_PLAIN_SIGHT: HiddenKind[] = ['links', 'forms', 'bookmarks']

/**
 * Kinds that are not listed stay undefined, which reads as unticked: ['meta', 'layers'] gives {
 * meta: true, layers: true }.
 */
const ticked = (kinds: readonly HiddenKind[]): Partial<SanitizeOptions> =>
  Object.fromEntries(kinds.map(kind => [kind, true]))

interface SanitizeDialogProps extends DialogProps {
  doc: Doc
  form?: keyof typeof FORMS
  /** Finds the redacted text; missing for all that was redacted since the document was opened. */
  redacted?: RegExp
}

export function SanitizeDialog({ doc, form = 'sanitize', close, ...props }: SanitizeDialogProps) {
  const { title, icon, first } = FORMS[form]
  const [options, setOptions] = useState(ticked(first))
  // Worked out once at opening, so the checkbox, the removal and the final check all use the same
  // expression while the dialog is open.
  const [redacted] = useState(() => props.redacted ?? redactedIn(doc))
  // Starts out ticked when there is redacted text. Unticking stores undefined, and ticking again
  // puts the same expression back.
  const [mentions, setMentions] = useState(redacted)
  // Stays null in the other forms, which therefore show no counts.
  const [report, setReport] = useState<ExamineReport | null>(null)
  const [hasMarks, setHasMarks] = useState(false)
  // Disables the button while a removal runs, so that a second one can't be started on top of it.
  const [cleaning, setCleaning] = useState(false)
  const isWaiting = form === 'examine' && !report

  useEffect(() => {
    // Lets the cleanup below stop an examination that is still running when the dialog goes away.
    const control = new AbortController()
    const look = async () => {
      // Asked in every form, because the comments can be ticked in each, and removing them takes
      // the unapplied marks along.
      setHasMarks((await doc.engine.call('redactionPages', doc.id)).length > 0)
      if (form !== 'examine') return
      // A minimal job: it passes on the signal and ignores progress, since the dialog shows its
      // own waiting text.
      const found = await examine(doc, { signal: control.signal, step() {} })
      const kinds = ROWS.map(([kind]) => kind)
      // Ticks what was found, except what readers can see anyway. With 2 scripts, 5 links and 0
      // attached files, only the scripts are ticked: 0 counts as not found, and links are in plain
      // sight.
      setOptions(ticked(kinds.filter(kind => found[kind] && !IN_PLAIN_SIGHT.includes(kind))))
      // Ends the waiting, which enables the boxes and brings up the counts.
      setReport(found)
    }
    // A failure closes the dialog in any form, as its warnings or counts would be incomplete.
    // After an abort the dialog is already gone, so close is not called again.
    look().catch(failure => {
      app.error(failure, 'Vellumora could not look through the file.')
      if (!control.signal.aborted) close()
    })
    return () => control.abort(cancelled())
  }, [])

  const remove = async () => {
    setCleaning(true)
    await attempt(async () => {
      // The mentions travel beside the ticked kinds, so both are removed in the same undo step.
      const removed = await runJob('Cleaning up', job =>
        sanitize(doc, { ...options, mentions }, job)
      )
      // Reached only when the removal succeeded; one that throws leaves the dialog open with its
      // choices.
      close()
      // Passes redacted and not mentions, so the file is checked for remaining text even when the
      // user unticked that box.
      await reportCleaning(doc, removed, redacted)
    }, 'Vellumora could not clean the file.')
    setCleaning(false)
  }

  // The button needs at least one choice. An unticked box leaves a false in the options, so the
  // test looks for a true value and doesn't count the keys.
  return (
    <FormDialog
      title={title}
      icon={icon}
      ok={cleaning ? 'Cleaning…' : 'Remove'}
      danger
      disabled={cleaning || isWaiting || !(mentions || Object.values(options).includes(true))}
      onOk={remove}
      onClose={close}
    >
      <p role="status">
        {form !== 'examine'
          ? 'Before you share a PDF, remove what readers do not see but could still find.'
          : report
            ? 'This is what the file holds besides its pages. Tick what to remove.'
            : 'Looking through the file…'}
      </p>
      {!!report?.versions && (
        <Hint>
          The file also keeps {plural(report.versions, 'earlier version')} of itself (from changes
          saved on top). Removing anything here saves a clean copy without them.
        </Hint>
      )}
      <ul class="hidden-kinds">
        {redacted && (
          <li>
            <CheckBox
              label="Other mentions of the redacted text"
              value={!!mentions}
              onChange={on => setMentions(on ? redacted : undefined)}
            />
            <small>
              In bookmarks, tags, tooltips, comments, links, page labels, list choices, page
              templates and background patterns.
            </small>
          </li>
        )}
        {ROWS.map(([kind, label, note]) => (
          <li key={kind}>
            <CheckBox
              label={label}
              value={!!options[kind]}
              disabled={isWaiting}
              onChange={on => setOptions({ ...options, [kind]: on })}
            />
            {report && (
              <span class={report[kind] ? 'found' : undefined}>
                {report[kind] ? `${report[kind]} found` : 'none'}
              </span>
            )}
            {note && <small>{note}</small>}
          </li>
        ))}
      </ul>
      {doc.info!.signatureCount > 0 && (
        <Hint wrong>
          This PDF has certificate signatures. Cleaning it will make them no longer valid.
        </Hint>
      )}
      {hasMarks && options.comments && (
        <Hint wrong>
          Some redaction marks are not applied yet. They go with the comments, and what is under
          them stays in the file.
        </Hint>
      )}
      {buildsOwnPages(doc) && options.forms && (
        <Hint wrong>
          This form builds its own pages. Removing its fields removes those pages and their answers.
        </Hint>
      )}
    </FormDialog>
  )
}
