// What can be done with the selected blocks where they are. Each action is one undo step.
import { apply, type Matrix } from '../../../common/matrix'
import type { Rect } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { clamp, normRect, unionRects } from '../../core/util'
import type { ContentBlock } from '../blocks/blocks'
import { changeSel, keysOf } from '../tool/selection'
import { editState, redraw } from '../tool/state'
import { type Alignment, aligned, boxOnto, centreOf, turnAbout } from './placement'

/**
 * The names of the entries are sent to the engine as they are, so they cannot be renamed here
 * alone. The labels also name the undo steps.
 */
export const ARRANGEMENTS = {
  front: { label: 'Bring to front', keys: 'Ctrl+Shift+]' },
  forward: { label: 'Bring forward', keys: 'Ctrl+]' },
  backward: { label: 'Send backward', keys: 'Ctrl+[' },
  back: { label: 'Send to back', keys: 'Ctrl+Shift+[' }
}

export type Arrangement = keyof typeof ARRANGEMENTS

export const selectionBox = (): Rect => unionRects(editState.sels.map(block => block.box))

export function alignSel(doc: Doc, how: Alignment): Promise<void> {
  const { sels, page } = editState
  const boxes = sels.map(block => block.box)
  // All places are worked out from the boxes as they were before the first move. They are in the
  // order of sels, which is how placeOf finds the one for a block.
  const places = aligned(boxes, how, doc.pages[page])
  const placeOf = (block: ContentBlock) => places[sels.indexOf(block)]
  const move = async () => {
    // Each block has its own distance to go, so each gets its own call; changeSel still wraps them
    // in one change.
    for (const block of sels) {
      const [dx, dy] = [placeOf(block).x - block.box.x, placeOf(block).y - block.box.y]
      // A block that is already in place within 0.01 is left untouched.
      if (Math.abs(dx) > 0.01 || Math.abs(dy) > 0.01)
        await doc.engine.call('transformObjects', doc.id, page, block.ks, [1, 0, 0, 1, dx, dy])
    }
  }
  return changeSel(doc, 'Align', move, placeOf)
}

export function arrange(doc: Doc, how: Arrangement): Promise<void> {
  return changeSel(doc, ARRANGEMENTS[how].label, (page, blocks) =>
    doc.engine.call('arrangeObjects', doc.id, page, keysOf(blocks), how)
  )
}

/**
 * Applies one matrix to all selected blocks together, so they keep their arrangement among
 * themselves.
 */
function transformSel(doc: Doc, label: string, matrix: Matrix, staysSelected = false) {
  // Maps two opposite corners and puts them in order again, since a mirror swaps them. This gives
  // the right box only while the sides stay parallel to the page's, so a matrix with a slanting
  // turn must not use it.
  const mapped = ({ box: { x, y, w, h } }: ContentBlock) =>
    normRect(...apply(matrix, x, y), ...apply(matrix, x + w, y + h))
  const transform = (page: number, blocks: ContentBlock[]) =>
    doc.engine.call('transformObjects', doc.id, page, keysOf(blocks), matrix)
  return changeSel(doc, label, transform, staysSelected ? mapped : null)
}

/** Positive degrees turn clockwise. */
export function rotateSel(doc: Doc, degrees: 90 | -90): Promise<void> {
  // The centre is that of the whole selection, so several blocks turn as a group and not each
  // about itself.
  return transformSel(doc, 'Rotate', turnAbout(centreOf(selectionBox()), degrees))
}

export function flipSel(doc: Doc, leftToRight: boolean): Promise<void> {
  const { x, y } = centreOf(selectionBox())
  // A mirror about the centre takes x to twice the centre less x: with the centre at 100, a point
  // at 80 lands on 120. The other coordinate stays.
  const mirror: Matrix = leftToRight ? [-1, 0, 0, 1, 2 * x, 0] : [1, 0, 0, -1, 0, 2 * y]
  return transformSel(doc, 'Flip', mirror, true)
}

/** Stretches the selection to this box, and turns it clockwise about the box's centre. */
export function setBox(doc: Doc, to: Rect, degrees = 0): Promise<void> {
  return transformSel(doc, 'Size and position', boxOnto(selectionBox(), to, degrees))
}

/** From 0 (invisible) to 1 (solid). */
export function setOpacity(doc: Doc, alpha: number): Promise<void> {
  // The engine takes whole levels from 0 to 255: 0.5 becomes 128, and anything above 1 becomes
  // 255.
  const level = Math.round(clamp(alpha, 0, 1) * 255)
  return changeSel(doc, 'See-through', (page, blocks) =>
    doc.engine.call('setObjectsAlpha', doc.id, page, keysOf(blocks), level)
  )
}

/** Turns the selected text into shapes, after asking. */
export async function outlineText(doc: Doc): Promise<void> {
  const agreed = await app.confirm(
    'Turn text into outlines?',
    'The words become shapes. They will look the same on every computer, but they can no longer be searched, copied, read aloud or changed as text. Undo brings them back.',
    'Turn into outlines'
  )
  if (!agreed) return
  // Counts the page's objects that have text. The difference before and after tells how many were
  // really turned into shapes.
  const textCount = async (page: number) =>
    (await doc.engine.call('objects', doc.id, page)).filter(({ text }) => text !== undefined).length
  const outline = async (page: number, blocks: ContentBlock[]) => {
    // Other kinds of blocks may be selected too; their objects are left out, so that the count
    // below is compared with text alone.
    const ks = keysOf(blocks.filter(block => block.kind === 'text'))
    const before = await textCount(page)
    if (!(await doc.engine.call('textToOutlines', doc.id, page, ks)))
      throw new Error(
        'That text could not be turned into outlines (its font has no readable letter shapes).'
      )
    // With 5 objects to turn and a count that falls from 12 to 9, only 3 became shapes, so the
    // user is told that some stay text. When the engine reports failure, the error above ends the
    // action before this.
    if (before - (await textCount(page)) < ks.length)
      app.toast('Some of the text stays text: its font has no readable letter shapes.')
  }
  await changeSel(doc, 'Turn text into outlines', outline, null)
  redraw(doc)
}
