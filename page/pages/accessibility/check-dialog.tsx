// The accessibility check as a list, with a button for each problem that the program can put right.
import { useEffect, useState } from 'preact/hooks'
import { app } from '../../core/app'
import { run } from '../../core/commands'
import { Button, Modal } from '../../core/controls'
import { Hint } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { attempt, runJob } from '../../core/job'
import { plural, stripExt } from '../../core/util'
import { autoBookmarks } from '../structure/heading-bookmarks'
import { type AccessibilityRow, type CheckId, checkAccessibility } from './check'
import { describeFields, setTitleAndLanguage } from './describe'
import './check-dialog.css'

/**
 * Looked up by strict equality with a row's `ok`. All three values need an entry, since CheckRow
 * takes it for granted that one is found.
 */
const MARKS = [
  { ok: true, sign: '✓', look: 'check-good', words: 'Passed' },
  { ok: false, sign: '!', look: 'check-bad', words: 'To look at' },
  { ok: null, sign: '?', look: 'check-bad', words: 'Not checked' }
]

/**
 * Checks once when it opens, and again after each repair made from here, so the list shows what
 * the document holds now rather than what a repair was meant to do. Rows are null while a check is
 * running.
 */
export function AccessibilityDialog({ doc, close }: DialogProps & { doc: Doc }) {
  const [rows, setRows] = useState<AccessibilityRow[] | null>(null)
  const [fixing, setFixing] = useState<CheckId | null>(null)

  const check = async () => {
    // Brings back the waiting text and disables "Check again", so that button can't start a second
    // check during the first.
    setRows(null)
    try {
      setRows(await runJob('Checking', job => checkAccessibility(doc, job)))
    } catch (failure) {
      // Without rows the dialog would wait forever, so it closes. A check that was stopped ends up
      // here too.
      app.error(failure)
      close()
    }
  }
  useEffect(() => {
    void check()
  }, [])

  const fix = async (id: CheckId) => {
    // Has no entry in FIXES: the dialog makes way for the command and doesn't check again
    // afterwards.
    if (id === 'scanned') {
      close()
      await run('ocr')
      return
    }
    setFixing(id)
    // The check is repeated even if the user backed out of a repair. That costs little when no
    // page has changed, since the readability of the pages is remembered.
    await attempt(() => FIXES[id]?.(doc))
    setFixing(null)
    await check()
  }

  // Counts rows that couldn't be checked as well as failed ones: true, false and null make 2 to
  // look at.
  const open = rows?.filter(({ ok }) => !ok).length ?? 0
  return (
    <Modal
      title="Accessibility check"
      icon="accessibility"
      size="mid"
      onClose={() => close()}
      footer={
        <>
          <span class="form-extra" aria-live="polite">
            {rows && (open ? `${plural(open, 'thing')} to look at` : 'Nothing found to fix')}
          </span>
          <Button label="Check again" disabled={!rows || !!fixing} onClick={check} />
          <Button label="Close" kind="main" onClick={() => close()} />
        </>
      }
    >
      {!rows && <p class="check-waiting">Checking…</p>}
      {rows && (
        <>
          <ul class="check-rows">
            {rows.map(row => (
              <CheckRow key={row.id} row={row} fixing={fixing} onFix={() => fix(row.id)} />
            ))}
          </ul>
          <Hint>
            This check covers the common problems. It does not certify a file as meeting a standard
            such as PDF/UA or WCAG.
          </Hint>
        </>
      )}
    </Modal>
  )
}

/**
 * `fixing` names the row under repair, which may be another one. Each row's button is disabled
 * meanwhile, but only the one concerned reads "Working…".
 */
interface RowProps {
  row: AccessibilityRow
  fixing: CheckId | null
  onFix: () => unknown
}

function CheckRow({ row, fixing, onFix }: RowProps) {
  const { sign, look, words } = MARKS.find(({ ok }) => ok === row.ok)!
  return (
    <li>
      <i class={look} role="img" aria-label={words}>
        {sign}
      </i>
      <div>
        <b>{row.label}</b>
        {/* What the document says of itself stands in quotes. */}
        <p translate={!row.detail.startsWith('“')}>{row.detail}</p>
      </div>
      {row.fix && (
        <Button
          label={fixing === row.id ? 'Working…' : row.fix}
          disabled={!!fixing}
          onClick={onFix}
        />
      )}
    </li>
  )
}

/**
 * Repairs by row. An id that checkAccessibility gives a `fix` text needs an entry here or a case
 * of its own in `fix`, or its button does nothing but check again.
 */
const FIXES: Partial<Record<CheckId, (doc: Doc) => Promise<unknown>>> = {
  async title(doc) {
    const label = 'Title (shown in the window and read out first):'
    // A blank title counts as none: for "report.pdf" the suggestion is then "report".
    const now = doc.info?.metadata.title?.trim() || stripExt(doc.name)
    const title = (await app.prompt('Document title', label, now))?.trim()
    // A dismissed prompt or a blank answer leaves the title as it was.
    if (title) await setTitleAndLanguage(doc, { title })
  },
  async lang(doc) {
    const lang = await app.dialog<string>('doc-language')
    if (lang) await setTitleAndLanguage(doc, { lang })
  },
  security: () => run('protect-remove'),
  tagged: () => run('a11y-autotag'),
  bookmarks: doc => autoBookmarks(doc, false),
  async tooltips(doc) {
    // The number of pages, not of fields, which is why the message counts pages.
    const pages = await describeFields(doc)
    app.toast(
      `Described the fields on ${plural(pages, 'page')} from their names. Change any in the field's settings.`,
      'ok'
    )
  },
  alt: doc => app.dialog('alt-text', { doc })
}
