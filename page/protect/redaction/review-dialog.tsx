// The dialog that lists every redaction mark, and applies the ticked ones with a reason code.
import { useEffect, useState } from 'preact/hooks'
import { props } from '../../comments/records'
import { app } from '../../core/app'
import { Button, CheckBox, ColorButton } from '../../core/controls'
import { FormDialog, Hint, Row, TextField } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { attempt, runJob } from '../../core/job'
import { plural } from '../../core/util'
import {
  applyChosen,
  BLACK,
  type Mark,
  mayRedact,
  offerCleaning,
  type RedactLook,
  redactionMarks
} from './applying'
import { quoted } from './quotes'

/** The exemptions of the US Freedom of Information Act, and three that need no law. */
const REASONS = [
  ...['(b)(1)', '(b)(2)', '(b)(3)', '(b)(4)', '(b)(5)', '(b)(6)'],
  ...['(b)(7)(A)', '(b)(7)(C)', '(b)(7)(E)', 'Privileged', 'Personal information', 'Confidential']
]

/**
 * Unticked marks are named because applying takes them away too. With 3 ticked and 0 unticked that
 * clause is left out; with 1 ticked the text says "it" rather than "them".
 */
function questionOf(ticked: number, unticked: number): string {
  const applied = `${plural(ticked, 'mark')} will remove what is under ${ticked === 1 ? 'it' : 'them'} for good`
  const dropped = `, and ${plural(unticked, 'unticked mark is', 'unticked marks are')} taken away`
  return `${applied}${unticked ? dropped : ''}. After you save, this cannot be undone.`
}

/**
 * Loads the marks once, lets the user untick some, and hands both groups to applyChosen. Ticks
 * live only in this dialog: closing it without applying changes no mark.
 */
export function ReviewDialog({ doc, close }: DialogProps & { doc: Doc }) {
  // Null while the marks are being looked for, an empty list when there are none. The status text
  // tells the two apart.
  const [marks, setMarks] = useState<Mark[] | null>(null)
  // Holds the exceptions, so every mark starts ticked. Membership goes by object identity, which
  // works because the list is loaded once and its objects are kept.
  const [unticked, setUnticked] = useState<ReadonlySet<Mark>>(new Set())
  // The function form reads the stored look on the first render only. Edits stay local until apply
  // stores them, so closing the dialog drops them.
  const [look, setLook] = useState(() =>
    app.toolProps<RedactLook>('redactLook', { reason: '', fill: props('redact').fill ?? BLACK })
  )
  // Disables the button from the click until the whole run ends, the question included, so that a
  // second run can't start meanwhile.
  const [applying, setApplying] = useState(false)
  const ticked = marks?.filter(mark => !unticked.has(mark)) ?? []

  // The empty dependency list makes this run once. A failed search reports its error and closes,
  // as the dialog would otherwise say "Finding marks…" forever.
  useEffect(() => {
    redactionMarks(doc).then(setMarks, failure => {
      app.error(failure)
      close()
    })
  }, [])

  const tick = (mark: Mark, on: boolean) => {
    // A copy, because setting the same changed set would not cause a render.
    const next = new Set(unticked)
    if (on) next.delete(mark)
    else next.add(mark)
    setUnticked(next)
  }
  const apply = async () => {
    setApplying(true)
    await attempt(async () => {
      // Asked before the look is stored or a mark is applied. A refusal leaves only the inner
      // function, so the dialog stays open and the button is enabled again below.
      if (!(await mayRedact(doc, questionOf(ticked.length, unticked.size)))) return
      await app.setToolProps('redactLook', look)
      // The unticked marks go along because they are taken away in the same job.
      const result = await runJob('Removing marked content', job =>
        applyChosen(doc, ticked, [...unticked], look, job)
      )
      // Only after the job has succeeded: if it throws, the dialog stays open with its ticks.
      close()
      const done = `Redacted ${plural(result.applied, 'area')}. Save the file to keep the change.`
      await offerCleaning(doc, result, done)
    }, 'Vellumora could not apply the redactions.')
    setApplying(false)
  }

  return (
    <FormDialog
      title="Review redactions"
      icon="list-checks"
      size="mid"
      ok={`Apply ${ticked.length}`}
      danger
      disabled={applying || !ticked.length}
      onOk={apply}
      onClose={close}
    >
      {!marks?.length ? (
        <p role="status">
          {marks
            ? 'Nothing is marked for redaction yet. Use Mark for redaction, Mark an area or Find & redact first.'
            : 'Finding marks…'}
        </p>
      ) : (
        <>
          <ul class="redact-list">
            {marks.map(mark => (
              <li key={`${mark.page} ${mark.annot.id}`}>
                <CheckBox
                  label={`Page ${mark.page + 1} · ${mark.annot.contents ? quoted(mark.annot.contents, 70) : 'an area'}`}
                  value={!unticked.has(mark)}
                  onChange={on => tick(mark, on)}
                />
              </li>
            ))}
          </ul>
          <div class="redact-list-actions">
            <Button label="Tick all" onClick={() => setUnticked(new Set())} />
            <Button label="Untick all" onClick={() => setUnticked(new Set(marks))} />
            Unticked marks are taken away, not applied.
          </div>
          <Row label="Reason code">
            <TextField
              placeholder="None, or a code such as (b)(6)"
              suggestions={REASONS}
              value={look.reason}
              onChange={reason => setLook({ ...look, reason })}
            />
            <ColorButton
              label="Box color"
              value={look.fill}
              onPick={fill => setLook(now => ({ ...now, fill: fill ?? BLACK }))}
            />
          </Row>
          <Hint>
            The code is written on each box it fits in, so readers know why something was removed.
          </Hint>
        </>
      )}
    </FormDialog>
  )
}
