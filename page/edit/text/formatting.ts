// Looks, spacing and lists: for the words in the open editor, or else for the selected text blocks.
import { listMarkerOf, markerOf } from '../../../common/list-markers'
import type { BlockChange, BlockSpacing } from '../../../engine/editing/editing-types'
import type { Doc } from '../../core/document/doc'
import { type ContentBlock, cachedBlocks, pageBlocks } from '../blocks/blocks'
import { changeSel, keysOf } from '../tool/selection'
import { editState, isStraightText, redraw } from '../tool/state'
import { markerBehind, recounted } from './list-numbers'
import { withMarksOnWords } from './marked-words'
import { noteOverrun } from './overrun'
import {
  BULLET,
  lineStartsIn,
  type RichRun,
  restyleRange,
  runText,
  sameLook,
  type TextLook
} from './rich-runs'
import { blockRuns, changeBlocks, noteSubstitution } from './set-text'
import { refill, refocus, select, selectionOf, syncRich, type } from './surface'
import { runsOf, type TextEdit, type TextStyle } from './text-edit'

export type RichKind = 'bold' | 'italic' | 'underline' | 'strike' | 'sup' | 'sub'

const BROWSER_COMMANDS: Record<RichKind, string> = {
  bold: 'bold',
  italic: 'italic',
  underline: 'underline',
  strike: 'strikeThrough',
  sup: 'superscript',
  sub: 'subscript'
}

/** Gives the selected words a look. With only a caret, `forced` gives it to what is typed next. */
export function richCmd(doc: Doc, kind: RichKind, forced = false): void {
  const edit = editState.editing
  if (!edit) return
  const [start, end] = selectionOf(edit)
  if (start === end && !forced && (kind === 'bold' || kind === 'italic')) {
    editState.style[kind] = !edit[kind]
    styleEdit(edit, { [kind]: !edit[kind] })
  } else if (start < end && (kind === 'sup' || kind === 'sub')) {
    // The browser doesn't know our spans as raised or lowered, so it couldn't take that off again.
    const script = kind === 'sup' ? 1 : -1
    let isOn = true
    const runs = restyleRange(runsOf(edit), start, end, run => {
      isOn &&= run.script === script
      return { script }
    })
    refill(edit, isOn ? restyleRange(runs, start, end, () => ({ script: 0 })) : runs)
  } else {
    refocus(edit)
    document.execCommand(BROWSER_COMMANDS[kind])
    syncRich(edit)
  }
  redraw(doc)
}

export async function applyStyle(doc: Doc, style: Partial<TextStyle>): Promise<void> {
  Object.assign(editState.style, style)
  const { family, align, ...look } = style
  const isColorOnly = Object.keys(style).join() === 'color'
  const texts = editState.sels.filter(block => block.kind === 'text')
  if (editState.editing) styleEdit(editState.editing, style)
  else if (isColorOnly && texts.length)
    await changeSel(doc, 'Text color', page => recolor(doc, page, texts, style.color!))
  else await resetSelected(doc, 'Change text', { align }, look, family)
  redraw(doc)
}

async function recolor(
  doc: Doc,
  page: number,
  blocks: ContentBlock[],
  color: string
): Promise<void> {
  await doc.engine.call('setObjectsColor', doc.id, page, keysOf(blocks), color)
  // An underline may be a stroked line.
  const bars = blocks.flatMap(({ lines }) => lines.flatMap(line => line.bars))
  if (bars.length) await doc.engine.call('setObjectsColor', doc.id, page, bars, color, true)
}

function styleEdit(edit: TextEdit, style: Partial<TextStyle>): void {
  const [start, end] = selectionOf(edit)
  const keys = Object.keys(style) as (keyof TextStyle)[]
  refocus(edit)
  if (start < end && keys.every(key => key === 'size' || key === 'color')) {
    const { size, color } = style
    if (color) document.execCommand('foreColor', false, color)
    syncRich(edit)
    if (size)
      refill(
        edit,
        restyleRange(runsOf(edit), start, end, () => ({ size }))
      )
    return
  }
  Object.assign(edit, style)
  for (const key of keys) edit.touched[key] = true
  syncRich(edit)
}

export async function applySpacing(doc: Doc, spacing: BlockSpacing): Promise<void> {
  const edit = editState.editing
  if (edit) {
    Object.assign(edit, spacing)
    for (const key of Object.keys(spacing) as (keyof BlockSpacing)[]) edit.touched[key] = true
    // After the menu has given the focus back to its button.
    setTimeout(() => refocus(edit))
  } else await resetSelected(doc, 'Change spacing', spacing)
  redraw(doc)
}

/** Wraps the selected paragraph at another width. */
export function setTextWidth(doc: Doc, width: number): Promise<void> {
  return resetSelected(doc, 'Change text width', { width })
}

/** Lays the selected paragraphs out anew with their own words. */
async function resetSelected(
  doc: Doc,
  label: string,
  layout: Omit<BlockChange, 'runs'>,
  look: Partial<TextLook> = {},
  family?: string
): Promise<void> {
  const blocks = editState.sels.filter(isStraightText)
  if (!blocks.length) return
  const write = async (page: number) => {
    const changes: [ContentBlock, BlockChange][] = []
    for (const block of blocks) {
      const text = runText(await blockRuns(doc, page, block))
      changes.push([block, { ...layout, runs: [{ ...look, text }] }])
    }
    const change = () => changeBlocks(doc, page, changes, family)
    noteSubstitution(await withMarksOnWords(doc, [page], change))
  }
  const { page } = editState
  const before = pageBlocks(doc, page)
  await changeSel(doc, label, write, null)
  await noteOverrun(doc, page, (await before).objs)
}

/** The run of the letter before an offset. */
function runAt(runs: RichRun[], at: number): RichRun | undefined {
  let end = 0
  return runs.find(({ text }) => {
    end += text.length
    return end >= at
  })
}

/**
 * Ends raised or lowered text with a space that was typed behind it, or pasted before other words: they are no part of
 * a footnote mark.
 */
export function leaveScript(edit: TextEdit, length: number): void {
  const [at] = selectionOf(edit)
  const runs = runsOf(edit)
  const run = runAt(runs, at)
  const isAtEnd = run !== runAt(runs, at + 1)
  if (run?.script && isAtEnd && run.text.at(-length) === ' ')
    refill(
      edit,
      restyleRange(runs, at - length, at, () => ({ script: 0 }))
    )
}

const lineAt = (text: string, start: number) => text.slice(start).split('\n', 1)[0]

/** Enter: in a list it starts the next item, or ends the list after an empty one. */
export function breakLine(edit: TextEdit): void {
  const [start, end] = selectionOf(edit)
  const [lineStart] = lineStartsIn(edit.text, start, start)
  const line = lineAt(edit.text, lineStart)
  const isAtEnd = start === end && start === lineStart + line.length
  const marker = isAtEnd ? nextMarkerIn(edit, start) : undefined
  if (marker && line.trim() === markerOf(line)!.text) {
    select(edit, lineStart, start)
    type('')
  } else type(`\n${marker ?? ''}`)
  syncRich(edit)
  if (!marker) return
  styleMarker(edit, lineStart, marker)
  countOn(edit)
}

/** Gives a new marker the look of the one above, whose text may have another colour or size. */
function styleMarker(edit: TextEdit, above: number, marker: string): void {
  const start = selectionOf(edit)[0] - marker.length
  const [like, own] = [above, start].map(at => runAt(runsOf(edit), at + 1))
  if (!like || !own || sameLook(like, own)) return
  // What is typed behind its space looks like the text.
  const end = start + marker.trimEnd().length
  refill(
    edit,
    restyleRange(runsOf(edit), start, end, () => like)
  )
}

/** What the entry behind the one at `at` begins with. Those of its list may be texts of their own. */
function nextMarkerIn({ doc, page, block, text }: TextEdit, at: number): string | undefined {
  const blocks = cachedBlocks(doc, page)?.blocks ?? []
  const others = [true, false].map(isAbove =>
    blocks
      .filter(({ id, box }) => block && id !== block.id && box.y < block.box.y === isAbove)
      .flatMap(({ text }) => text.split('\n'))
  )
  const i = others[0]!.length + text.slice(0, at).split('\n').length - 1
  return markerBehind([...others[0]!, ...text.split('\n'), ...others[1]!], i)
}

/** Gives the entries behind a new one the next numbers. */
function countOn(edit: TextEdit): void {
  const [at] = selectionOf(edit)
  const changes = recounted(edit.text, at)
  // From the end, so that the earlier offsets stay right.
  for (const { at, length, number } of changes.toReversed()) {
    select(edit, at, at + length)
    type(number)
  }
  if (!changes.length) return
  syncRich(edit)
  select(edit, at)
}

/** Makes the selected lines a list of this kind, or takes that list away. */
export function toggleList(doc: Doc, kind: 'bullet' | 'number'): void {
  const edit = editState.editing
  if (!edit) return
  const { text } = edit
  const starts = lineStartsIn(text, ...selectionOf(edit))
  const markers = starts.map(start => listMarkerOf(lineAt(text, start)))
  const isThere = markers.every(marker => marker?.kind === kind)
  const last = starts[starts.length - 1]
  const rest = text.length - last - lineAt(text, last).length
  // From the end, so that the earlier offsets stay right.
  for (let i = starts.length - 1; i >= 0; i--) {
    const { text = '', gap = '' } = markers[i] ?? {}
    select(edit, starts[i], starts[i] + text.length + gap.length)
    type(isThere ? '' : kind === 'bullet' ? BULLET : `${i + 1}. `)
  }
  syncRich(edit)
  select(edit, edit.text.length - rest)
  redraw(doc)
}
