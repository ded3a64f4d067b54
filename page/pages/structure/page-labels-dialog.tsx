// The dialog that numbers pages the way a book does, in sections.
import { useState } from 'preact/hooks'
import type { LabelRange } from '../../../engine/pages/page-labels'
import { app } from '../../core/app'
import { Button, IconButton, NumberField } from '../../core/controls'
import { FormDialog, Hint, Select, TextField } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { NotRead, useReading } from '../properties/reading'
import { LABEL_STYLES, labelsOf, setPageLabels, suggestedRanges } from './page-labels'
import './page-labels-dialog.css'

/**
 * Enough to show the change from one section to the next without filling the dialog.
 */
const SHOWN_LABELS = 12
const MOST = 99_999

/**
 * Works on a list of sections that the user may put in any order. It is written as a whole on OK,
 * and an empty list brings back plain numbers.
 */
export function PageLabelsDialog({ doc, close }: DialogProps<true> & { doc: Doc }) {
  // Null means untouched, which is not the same as edited back to what it was.
  const [edited, setEdited] = useState<LabelRange[] | null>(null)
  const [busy, setBusy] = useState(false)
  const { value: present, failure } = useReading(true, () => doc.engine.call('pageLabels', doc.id))
  // The user's edits come first, then the document's own labels, then a suggestion. The list is
  // never empty, since the last section cannot be removed.
  const ranges = edited ?? (present?.length ? present : suggestedRanges(doc.count))
  const starts = ranges.map(({ start }) => start)
  // A set drops repeated starts, so it is smaller when two sections share a page: 0, 4, 4 leaves
  // two of three.
  const isTwice = new Set(starts).size < starts.length
  // Without a section at 0 the first pages would belong to none. Either fault keeps OK disabled.
  const isWrong = isTwice || !starts.includes(0)

  const apply = async (wanted: LabelRange[]) => {
    setBusy(true)
    try {
      await setPageLabels(doc, wanted)
      // "Use plain numbers" passes an empty list, for which this message would not be true.
      if (wanted.length)
        app.toast(
          'Page numbering changed. The page box in the status bar shows the new labels.',
          'ok'
        )
      close(true)
    } catch (error) {
      app.error(error)
      // Freed only after a failure, as success closes the dialog.
      setBusy(false)
    }
  }
  const add = () => {
    // The page after the last start, but no further than the last page. In 10 pages, starts 0 and
    // 4 give 5, while 0 and 9 give 9 again, and the hint then asks for one of them to be moved.
    const start = Math.min(doc.count - 1, Math.max(...starts) + 1)
    setEdited([...ranges, { start, style: 'D', prefix: '', first: 1 }])
  }
  // OK writes if something was edited or if the document had no labels, so the suggestion can be
  // accepted as it stands. Existing labels left untouched close the dialog without a change.
  return (
    <FormDialog
      title="Page numbering"
      icon="list-ordered"
      size="mid"
      disabled={busy || !present || isWrong}
      onOk={() => (edited || !present?.length ? apply(ranges) : close(true))}
      onClose={() => close()}
      extra={
        <Button
          label="Use plain numbers"
          disabled={busy || !present?.length}
          onClick={() => apply([])}
        />
      }
    >
      <Hint>
        Each section starts on a page and numbers its pages its own way. These labels show in PDF
        readers' page boxes; they do not print on the pages (use Page numbers for that).
      </Hint>
      {failure && <NotRead what="the page numbering" failure={failure} />}
      {!present && !failure && <Hint>Reading…</Hint>}
      {present && (
        <>
          <div class="page-labels">
            {ranges.map((range, at) => (
              <Section
                key={at}
                range={range}
                count={doc.count}
                onChange={change => setEdited(ranges.with(at, { ...range, ...change }))}
                onRemove={ranges.length > 1 ? () => setEdited(ranges.toSpliced(at, 1)) : undefined}
              />
            ))}
            <p>
              <Button icon="plus" label="Add a section" onClick={add} />
            </p>
          </div>
          <Hint wrong={isWrong}>{hintFor(ranges, doc.count, isTwice)}</Hint>
        </>
      )}
    </FormDialog>
  )
}

/**
 * Faults come before the preview, in the same order of tests as `isWrong`, so the labels appear
 * only for a list that can be applied.
 */
function hintFor(ranges: LabelRange[], count: number, isTwice: boolean): string {
  if (isTwice) return 'Two sections start on the same page.'
  if (!ranges.some(({ start }) => start === 0)) return 'One section must start on page 1.'
  // `labelsOf` sorts by start, so the preview is right even when the rows are out of order.
  const labels = labelsOf(ranges, Math.min(count, SHOWN_LABELS))
  // The dots appear from the 13th page on.
  return `Pages will read: ${labels.join(', ')}${count > SHOWN_LABELS ? ', …' : ''}`
}

interface SectionProps {
  range: LabelRange
  count: number
  /**
   * Gets only the field that changed; the dialog merges it into the section.
   */
  onChange: (change: Partial<LabelRange>) => void
  /** Not for the last one. */
  onRemove?: () => void
}

/**
 * Keeps no state of its own. `start` counts from 0 and is shown from 1. Without a style the label
 * is the prefix alone, so the starting number is disabled.
 */
function Section({ range, count, onChange, onRemove }: SectionProps) {
  const { start, style, prefix, first } = range
  return (
    <div>
      <span>From page</span>
      <NumberField
        label="From page"
        value={start + 1}
        min={1}
        max={count}
        whole
        width={56}
        onChange={page => onChange({ start: page - 1 })}
      />
      <Select
        label="Style"
        value={style}
        options={LABEL_STYLES}
        onChange={chosen => onChange({ style: chosen })}
      />
      <TextField
        label="Prefix"
        placeholder="Prefix"
        value={prefix}
        onChange={text => onChange({ prefix: text })}
      />
      <span>start at</span>
      <NumberField
        label="Start at"
        value={first}
        min={1}
        max={MOST}
        whole
        width={60}
        disabled={!style}
        onChange={number => onChange({ first: number })}
      />
      <IconButton icon="trash" label="Remove" disabled={!onRemove} onClick={() => onRemove?.()} />
    </div>
  )
}
