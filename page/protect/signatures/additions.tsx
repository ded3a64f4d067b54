// What was added to a file after one of its signatures: a line for each kind and page, which leads there.
import type { Addition } from '../../../engine/signatures/verdict'
import { selectComment } from '../../comments/records'
import type { Doc } from '../../core/document/doc'
import { attempt } from '../../core/job'
import { plural } from '../../core/util'
import { openSignedVersion } from './signed-versions'
import type { SignatureCheck } from './verify'

/** Whether a page shows any of it, so that the signed version looks different. */
export const isAddedTo = ({ additions }: SignatureCheck): boolean =>
  !!additions?.some(({ page }) => page !== undefined)

/**
 * Deliberately partial: a change without an entry here gives undefined, and Words then speaks of a
 * signature instead.
 */
const WORDS: { [change in Addition['change']]?: (count: number) => string } = {
  validationData: () => 'Data for checking signatures',
  timeStamps: () => 'Time stamp',
  lockedFields: count => `${plural(count, 'field')} locked`,
  answers: count => plural(count, 'answer'),
  ticks: count => plural(count, 'tick'),
  calculated: count => plural(count, 'calculated value'),
  changedAnswers: count => plural(count, 'changed answer'),
  emptySignatureFields: count => plural(count, 'empty signature field'),
  comments: count => plural(count, 'comment'),
  sidePane: () => 'The side pane to open with',
  tabOrder: () => 'Order of the Tab key',
  noteWindows: count => `${plural(count, 'note')} moved or opened`
}

/**
 * Pages count from 0 and are shown from 1, so 2 comments on page 0 read as “2 comments on page 1”.
 * Without a page the place is left out.
 */
function Words({ change, count, signer, page }: Addition) {
  const place = page === undefined ? '' : ` on page ${page + 1}`
  const words = WORDS[change]?.(count)
  // A change with no words and no signer becomes plain “Signature”. With a signer, the name gets
  // an element of its own below, which keeps it from being translated and from upsetting the text
  // direction around it.
  if (words || !signer) return <>{`${words ?? 'Signature'}${place}`}</>
  return (
    <>
      {count > 1 ? `${count} signatures by ` : 'Signed by '}
      <bdi translate={false}>{signer}</bdi>
      {place}
    </>
  )
}

/**
 * Scrolls to the addition and, if it is a comment, selects it. Without a rectangle nothing
 * happens.
 */
async function goTo(doc: Doc, { change, page, rect }: Addition): Promise<void> {
  if (page === undefined || !rect) return
  doc.goTo({ page, rect })
  if (change !== 'comments') return
  // An addition carries no comment id, so the comment is found by its corner, with less than 1
  // unit of distance allowed. Being off by 0.6 both ways is about 0.85 and matches; 0.8 both ways
  // is about 1.13 and doesn't.
  const isThere = ({ x, y }: { x: number; y: number }) => Math.hypot(x - rect.x, y - rect.y) < 1
  const comment = (await doc.annots(page)).find(({ rect: { origin } }) => isThere(origin))
  // When no comment lies there now, the view has still moved to the place and nothing is selected.
  if (comment) selectComment(doc, page, comment.id)
}

interface AdditionsProps {
  doc: Doc
  check: SignatureCheck
  index: number
}

/**
 * Needs a check that has additions. Those without a page are plain text, as there is nowhere to
 * go, and the signed version is offered only if at least one addition lies on a page.
 */
export function Additions({ doc, check, index }: AdditionsProps) {
  return (
    <div class="signature-additions">
      <p>Added since:</p>
      <ul>
        {check.additions!.map((addition, at) => (
          <li key={at}>
            {addition.page === undefined ? (
              <Words {...addition} />
            ) : (
              <button type="button" onClick={() => attempt(() => goTo(doc, addition))}>
                <Words {...addition} />
              </button>
            )}
          </li>
        ))}
      </ul>
      {isAddedTo(check) && (
        <button
          type="button"
          class="button"
          onClick={() => attempt(() => openSignedVersion(doc, index))}
        >
          Show the signed version
        </button>
      )}
    </div>
  )
}
