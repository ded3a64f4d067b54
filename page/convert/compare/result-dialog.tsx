// The list of changes, from which each can be shown in the marked copies.
import { useState } from 'preact/hooks'
import type { DiffKind } from '../../../common/diff'
import { Button, Modal } from '../../core/controls'
import { Hint } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { plural } from '../../core/util'
import { sideDoc, workIn } from '../../viewer/side-by-side'
import type { WordChange } from './word-diff'
import './compare.css'

interface ResultProps extends DialogProps {
  changes: WordChange[]
  /** What else differs, and what was not compared, as sentences. */
  note: string
  /**
   * Either copy may be null. Without the newer one the list can still be read, but a click on a
   * row does nothing; without the older one only the newer copy scrolls.
   */
  olderCopy: Doc | null
  newerCopy: Doc | null
  olderName: string
  newerName: string
}

/**
 * Limits the rows, not the totals: with 620 changes the summary still counts all 620, while the
 * list shows 500 buttons and "…and 120 more."
 */
const MOST_LISTED = 500
const KINDS: Record<DiffKind, string> = { insert: 'Added', delete: 'Removed', replace: 'Changed' }

export function CompareResultDialog(props: ResultProps) {
  const { changes, note, olderCopy, newerCopy, olderName, newerName, close } = props
  // Holds the change object itself, and a row is current when it is that same object. Copies of
  // the changes passed in on a later render would lose the highlight.
  const [shown, setShown] = useState<WordChange>()
  const count = (kind: DiffKind) => changes.filter(change => change.kind === kind).length
  const show = (change: WordChange) => {
    // Stands before `setShown`, so that no row is marked as current when there is no open copy to
    // show it in.
    if (!newerCopy || newerCopy.closed) return
    setShown(change)
    workIn(newerCopy)
    // Works for a removal too: `newPlace` is set even when `newWords` is empty. Pages count from 0
    // here, and the row's label adds 1.
    newerCopy.goTo({ page: change.newPage, y: change.newPlace.y, smooth: true })
    // Asked after `workIn`, so it goes by the document that is at the side then. An older copy
    // that isn't there stays where it was.
    if (olderCopy && olderCopy === sideDoc())
      olderCopy.goTo({ page: change.oldPage, y: change.oldPlace.y, smooth: true })
  }
  return (
    <Modal
      title="What changed"
      icon="git-compare"
      size="mid"
      onClose={() => close()}
      footer={<Button label="Close" kind="main" onClick={() => close()} />}
    >
      <div class="compare-result">
        <p>
          <b>
            <bdi translate={false}>{newerName}</bdi>
          </b>
          {' compared with '}
          <b>
            <bdi translate={false}>{olderName}</bdi>
          </b>
          {`: ${plural(count('replace'), 'change')}, ${plural(count('insert'), 'addition')}, ${plural(count('delete'), 'removal')}.`}
        </p>
        {note && <Hint>{note}</Hint>}
        <div class="compare-changes">
          {changes.slice(0, MOST_LISTED).map((change, index) => (
            <button
              key={index}
              type="button"
              aria-current={change === shown}
              onClick={() => show(change)}
            >
              <b data-kind={change.kind}>{KINDS[change.kind]}</b>
              <span class="compare-page">{`p. ${change.newPage + 1}`}</span>
              <span translate={false}>
                {change.kind !== 'insert' && <del dir="auto">{change.oldText}</del>}
                {change.kind === 'replace' && ' → '}
                {change.kind !== 'delete' && <ins dir="auto">{change.newText}</ins>}
              </span>
            </button>
          ))}
          {changes.length > MOST_LISTED && (
            <Hint>{`…and ${changes.length - MOST_LISTED} more.`}</Hint>
          )}
        </div>
      </div>
    </Modal>
  )
}
