// The context menu and the shortcuts of the selected blocks.
import type { Point } from '../../../engine/types'
import { type MenuItem, openColorPopover } from '../../core/controls'
import type { IconName } from '../../core/controls/icons'
import type { Doc } from '../../core/document/doc'
import { attempt } from '../../core/job'
import type { ContentBlock } from '../blocks/blocks'
import { openEditor, openText } from '../text/editing'
import { deleteSel, isShape, shapeStyle, THICKNESSES } from '../tool/selection'
import { editState, isStraightText, onePicture } from '../tool/state'
import {
  ARRANGEMENTS,
  type Arrangement,
  alignSel,
  arrange,
  flipSel,
  outlineText,
  rotateSel
} from './actions'
import { copySel, copyWords, duplicateSel, pasteClip } from './copies'
import { copyPicture, replacePicture, savePicture } from './pictures'
import type { Alignment } from './placement'
import { copyLook, hasCopiedLook, pasteLook } from './text-look'

/**
 * One shared object serves as the dividing row wherever a menu needs one, so it must not be
 * changed in place.
 */
const SEPARATOR: MenuItem = { sep: true }

/**
 * Builds one menu row. The work starts only when the row is chosen, and it goes through `attempt`,
 * so the rows built here don't handle failures themselves. Rows with no icon or no shortcut leave
 * those fields undefined.
 */
function item(label: string, icon: IconName | undefined, work: () => unknown, keys?: string) {
  return { label, icon, keys, run: () => attempt(work) }
}

export function pasteMenu(doc: Doc, page: number, at: Point): MenuItem[] {
  return [item('Paste here', 'clipboard-paste', () => pasteClip(doc, page, at), 'Ctrl+V')]
}

/** `x` and `y` are where the menu opens in the window. */
export function blockMenu(doc: Doc, page: number, x: number, y: number): MenuItem[] {
  const { sels } = editState
  // `Object.entries` gives its keys as plain strings, hence the cast back to `Arrangement`. Labels
  // and shortcut texts come from the same table.
  const stacking = Object.entries(ARRANGEMENTS).map(([how, { label, keys }]) =>
    item(label, undefined, () => arrange(doc, how as Arrangement), keys)
  )
  // One text block among the selected is enough to get the text rows instead of the rotate and
  // flip rows. The shape rows are added to either set: a text block and a shape together give text
  // rows, then shape rows, and nothing for rotating.
  return [
    ...(sels.some(block => block.kind === 'text') ? textItems(doc, page, sels) : graphicItems(doc)),
    ...(sels.some(isShape) ? [SEPARATOR, ...shapeItems(doc, x, y)] : []),
    SEPARATOR,
    item('Duplicate', 'copy-plus', () => duplicateSel(doc), 'Ctrl+D'),
    item('Copy', 'copy', () => copySel(doc), 'Ctrl+C'),
    item('Cut', 'scissors', () => copySel(doc, true), 'Ctrl+X'),
    { label: 'Arrange', icon: 'layers', sub: stacking },
    {
      label: sels.length > 1 ? 'Align' : 'Align on the page',
      icon: 'align-horizontal-justify-center',
      sub: alignItems(doc, sels.length)
    },
    SEPARATOR,
    item('Delete', 'trash', () => deleteSel(doc), 'Delete')
  ]
}

/**
 * Rows that need one particular block come first and appear only when it is the whole selection.
 * With two text blocks, just the look row (if a look was copied) and the outline row remain.
 */
function textItems(doc: Doc, page: number, sels: ContentBlock[]): MenuItem[] {
  const items: MenuItem[] = []
  if (sels.length === 1) {
    const [block] = sels
    // Works on the block that was selected when the menu was built, whereas the rows that are
    // given only `doc` name no block.
    const edit = () => openEditor(() => openText(doc, page, block))
    items.push(
      item(block.fixed ? 'Change the words…' : 'Edit text', 'type', edit, 'Enter'),
      item('Copy the words', 'copy', () => copyWords(doc, page, block)),
      item('Copy the look', 'paintbrush', () => copyLook(block))
    )
  }
  // Needs both a copied look and at least one straight text among the selected blocks.
  if (hasCopiedLook() && sels.some(isStraightText))
    items.push(item('Give it the copied look', 'paintbrush', () => pasteLook(doc)))
  return [...items, item('Turn into outlines…', 'pen-tool', () => outlineText(doc))]
}

function graphicItems(doc: Doc): MenuItem[] {
  const pictureItems = [
    item('Replace picture…', 'image', () => replacePicture(doc)),
    item('Save picture as…', 'file-down', () => savePicture(doc)),
    item('Copy picture to the clipboard', 'copy', () => copyPicture(doc))
  ]
  // The picture rows need `onePicture()` to find something; turning and flipping are offered
  // without that. Angles are in degrees, positive to the right.
  return [
    ...(onePicture() ? pictureItems : []),
    item('Rotate right', 'rotate-cw', () => rotateSel(doc, 90)),
    item('Rotate left', 'rotate-ccw', () => rotateSel(doc, -90)),
    item('Flip left to right', 'arrow-left-right', () => flipSel(doc, true)),
    item('Flip top to bottom', 'arrow-up-down', () => flipSel(doc, false))
  ]
}

/**
 * `x` and `y` are only passed on, so that the color popover opens where the menu did.
 */
function shapeItems(doc: Doc, x: number, y: number): MenuItem[] {
  const colorItem = (label: string, icon: IconName, part: 'fill' | 'stroke') => {
    // The computed key makes this either `{ fill: color }` or `{ stroke: color }`, so one picker
    // changes one part and leaves the other unnamed. As a callback handed to the popover, it has
    // its own `attempt` instead of relying on the row's.
    const paint = (color: string | null) => attempt(() => shapeStyle(doc, { [part]: color }, label))
    return item(`${label}…`, icon, () => openColorPopover(x, y, null, true, paint))
  }
  const widths = THICKNESSES.map(width =>
    item(`${width} pt`, undefined, () => shapeStyle(doc, { width }, 'Line thickness'))
  )
  return [
    colorItem('Fill color', 'paint-bucket', 'fill'),
    colorItem('Line color', 'pen-line', 'stroke'),
    { label: 'Line thickness', icon: 'minus', sub: widths }
  ]
}

/** Groups of rows, each with the number of blocks that it takes. */
const ALIGN_GROUPS: [least: number, rows: Partial<Record<Alignment, string>>][] = [
  [
    2,
    {
      left: 'Left edges',
      center: 'Centers (side to side)',
      right: 'Right edges',
      top: 'Top edges',
      middle: 'Middles (up and down)',
      bottom: 'Bottom edges'
    }
  ],
  [3, { 'spread-h': 'Space evenly across', 'spread-v': 'Space evenly down' }],
  [1, { 'page-h': 'Center on the page, side to side', 'page-v': 'Center on the page, up and down' }]
]

function alignItems(doc: Doc, count: number): MenuItem[] {
  // Keeps the groups for which enough blocks are selected: one block gives just the two page rows,
  // two add the edges and centers, three add the even spacing. `i` counts the groups that are
  // left, so the first one shown has no separator above it, whichever it is.
  return ALIGN_GROUPS.filter(([least]) => count >= least).flatMap(([, rows], i) => [
    ...(i ? [SEPARATOR] : []),
    ...Object.entries(rows).map(([how, label]) =>
      item(label, undefined, () => alignSel(doc, how as Alignment))
    )
  ])
}

/** What the key does to the selection while Ctrl is held. */
export function shortcutFor(doc: Doc, event: KeyboardEvent): (() => unknown) | undefined {
  // Ctrl is not tested here; the caller must have done so. Shift is read now, and the returned
  // function keeps that answer however late it runs.
  const { key, shiftKey } = event
  const shortcuts: Record<string, () => unknown> = {
    ']': () => arrange(doc, shiftKey ? 'front' : 'forward'),
    '[': () => arrange(doc, shiftKey ? 'back' : 'backward'),
    // What Shift makes of the brackets on many keyboards.
    '}': () => arrange(doc, 'front'),
    '{': () => arrange(doc, 'back'),
    ...(!shiftKey && {
      // With Shift held, `false` is spread, which adds nothing, so Ctrl+Shift+C and Ctrl+Shift+X
      // find no entry here.
      c: () => copySel(doc),
      x: () => copySel(doc, true)
    })
  }
  // Caps Lock turns "c" into "C", so the key is lowered before the lookup. A key that isn't listed
  // gives undefined.
  return shortcuts[key.toLowerCase()]
}
