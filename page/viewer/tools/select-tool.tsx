// The tool that selects text and comments, and moves, resizes, opens and deletes comments.
import { isGrouped, withThreads } from '../../../common/threads'
import type { Annot } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc, Selection } from '../../core/document/doc'
import type { LinedText } from '../../core/document/doc-pages'
import {
  between,
  caretAt,
  charUnder,
  endAt,
  lineAt,
  type TextEnd,
  wordAt
} from '../../core/document/text-geometry'
import { hook } from '../../core/hook'
import { clamp, fromE } from '../../core/util'
import { ctl, type ToolEvent } from '../controller'
import {
  ghost,
  HANDLE_CURSORS,
  type Handle,
  handleAt,
  keepsShape,
  movePoint,
  resizeAnnot
} from './comment-handles'
import { annotsAt, isLocked, selectedAnnots } from './comment-picking'
import { mapAnnot } from './map-annot'
import { miniBar } from './text-selection'
import { ARROWS, registerTool, type Tool } from './tools'

/** A double click on a comment. */
export const openComment = hook<(doc: Doc, page: number, annot: Annot) => unknown>('openComment')
/** The comment to store after a handle of it was dragged. */
export const reshapedComment =
  hook<(annot: Annot, doc: Doc) => Annot | Promise<Annot>>('reshapedComment')
export const openContextMenu = hook<(event: ToolEvent) => unknown>('openContextMenu')
export const redactSelection = hook<(doc: Doc) => unknown>('redactSelection')
export const linkSelection = hook<(doc: Doc) => unknown>('linkSelection')

/** Presses this close in time and place are one run: a double click selects a word, the third a line. */
const RUN_MS = 450
const RUN_PX = 6
/** A comment stays where it is until the pointer has gone this far. */
const MOVE_PX = 3

interface Way {
  dx: number
  dy: number
}

type Drag =
  | { kind: 'text'; doc: Doc; page: number; anchor: TextEnd; t: LinedText }
  | (Way & {
      kind: 'move'
      doc: Doc
      page: number
      a: Annot[]
      sx: number
      sy: number
      moved: boolean
    })
  | { kind: 'resize' | 'point'; doc: Doc; page: number; a: Annot; k: number; cur: Annot }

let selectDrag: Drag | null = null
let clickRun = { time: Number.NEGATIVE_INFINITY, count: 0, x: 0, y: 0 }

/** The handle of a selected comment under the pointer. */
function handleUnder({ doc, i, x, y, ppp }: ToolEvent): { annot: Annot; handle: Handle } | null {
  for (const annot of selectedAnnots(doc, i)) {
    const handle = handleAt(annot, x, y, ppp)
    if (handle) return { annot, handle }
  }
  return null
}

/** Asks for a page's text, which the next move needs. */
function fetchText(doc: Doc, page: number): void {
  // A page that can't be read has no text to select.
  doc.text(page).catch(() => {})
}

function countPress({ clientX: x, clientY: y, timeStamp: time }: MouseEvent): number {
  const near = Math.hypot(x - clickRun.x, y - clickRun.y) < RUN_PX
  const count = near && time - clickRun.time <= RUN_MS ? clickRun.count + 1 : 1
  clickRun = { time, count, x, y }
  return count
}

function pressComments(event: ToolEvent): boolean {
  const { doc, i: page, x, y, e, ppp } = event
  const grabbed = handleUnder(event)
  if (grabbed) {
    const { annot: a, handle } = grabbed
    const kind = handle.kind === 'box' ? 'resize' : 'point'
    if (!isLocked(a)) selectDrag = { kind, doc, page, a, k: handle.k, cur: a }
    return true
  }
  const [top] = annotsAt(doc, page, x, y, ppp)
  if (!top) return false
  const ids = doc.sel?.kind === 'annots' && doc.sel.page === page ? doc.sel.ids : []
  if (e.shiftKey && ids.length) {
    const left = ids.includes(top.id) ? ids.filter(id => id !== top.id) : [...ids, top.id]
    doc.sel = left.length ? { kind: 'annots', page, ids: left } : null
  } else if (!ids.includes(top.id)) doc.sel = { kind: 'annots', page, ids: [top.id] }
  const a = selectedAnnots(doc, page)
  if (a.length && !a.some(isLocked))
    selectDrag = { kind: 'move', doc, page, a, sx: x, sy: y, dx: 0, dy: 0, moved: false }
  doc.touch()
  return true
}

/** A press on a page whose text is still being read. */
let early: Promise<void> | null = null

function pressText(event: ToolEvent): void {
  const { doc, i: page } = event
  const count = countPress(event.e)
  const t = doc.cachedText(page)
  if (t) {
    startText(event, t, count)
    return
  }
  doc.sel = null
  doc.touch()
  const press = doc.text(page).then(
    text => {
      if (early === press) startText(event, text, count)
    },
    // A page that can't be read has no text to select.
    () => {}
  )
  early = press
}

function startText({ doc, i: page, x, y, e }: ToolEvent, t: LinedText, count: number): void {
  if (count >= 2) {
    const at = charUnder(t, x, y) ?? caretAt(t, x, y)
    const [start, end] = count === 2 ? wordAt(t, at) : lineAt(t, at)
    doc.sel = { kind: 'text', page, start, end }
  } else if (e.shiftKey && doc.sel?.kind === 'text' && doc.sel.page === page) {
    const anchor = { caret: doc.sel.start, run: null }
    const [start, end] = between(anchor, endAt(t, x, y))
    doc.sel = { kind: 'text', page, start, end }
    selectDrag = { kind: 'text', doc, page, anchor, t }
  } else {
    doc.sel = null
    selectDrag = { kind: 'text', doc, page, anchor: endAt(t, x, y), t }
  }
  doc.touch()
}

function dragText(drag: Drag & { kind: 'text' }, { vc, i, x, y }: ToolEvent): void {
  const { doc, page, anchor, t } = drag
  if (i === page) {
    const [start, end] = between(anchor, endAt(t, x, y))
    if (end === start && !doc.sel) return
    const crossed = doc.sel?.kind === 'text' && doc.sel.page2 !== undefined
    doc.sel = { kind: 'text', page, start, end }
    // Coming back from other pages, their marks have to go as well.
    if (crossed) doc.touch()
    else vc.emitPage(page)
    return
  }
  const there = doc.cachedText(i)
  if (!there) {
    fetchText(doc, i)
    return
  }
  const [start, end] = between(anchor, { caret: i > page ? t.n : 0, run: null })
  const [, end2] = between({ caret: 0, run: null }, endAt(there, x, y))
  doc.sel = { kind: 'text', page, start, end, page2: i, end2 }
  doc.touch()
}

function dragComments(drag: Drag & { kind: 'move' }, { doc, vc, x, y, ppp }: ToolEvent): void {
  let dx = x - drag.sx
  let dy = y - drag.sy
  if (!drag.moved && Math.hypot(dx, dy) * ppp < MOVE_PX) return
  const { w: width, h: height } = doc.pages[drag.page]!
  for (const annot of drag.a) {
    const rect = fromE(annot.rect)
    dx = clamp(dx, -rect.x, width - rect.x - rect.w)
    dy = clamp(dy, -rect.y, height - rect.y - rect.h)
  }
  Object.assign(drag, { dx, dy, moved: true })
  vc.emitPage(drag.page)
}

function moved(annot: Annot, dx: number, dy: number): Annot {
  return mapAnnot(annot, p => ({ x: p.x + dx, y: p.y + dy }), true)
}

/** Stores moved comments one after the other; a refusal leaves the rest where they are. */
async function moveComments(doc: Doc, page: number, annots: Annot[], way: Way | Promise<Way>) {
  try {
    // The caret of a replacement goes along with its strike-out.
    const grouped = (doc.cachedAnnots(page) ?? []).filter(isGrouped)
    for (const chosen of annots)
      for (const annot of withThreads(grouped, [chosen])) {
        const after = Promise.resolve(way).then(({ dx, dy }) => moved(annot, dx, dy))
        await doc.updateAnnot(page, annot, after, 'Move comment')
        if (annot !== chosen) doc.mergeLastSteps()
      }
  } catch (error) {
    app.error(error)
  }
}

async function release(event: ToolEvent): Promise<void> {
  const { doc, vc, i, x, y } = event
  if (early) {
    await early
    if (selectDrag?.kind === 'text' && i >= 0) dragText(selectDrag, event)
  }
  const drag = selectDrag
  selectDrag = null
  if (!drag) return
  if (drag.kind === 'text') {
    const { sel } = doc
    if (sel?.kind === 'text' && sel.page2 === undefined && sel.start === sel.end) doc.sel = null
    miniBar.at = doc.sel?.kind === 'text' ? { doc: doc.id, page: i, x, y, sel: doc.sel } : null
    doc.touch()
  } else if (drag.kind === 'move') {
    if (drag.moved) await moveComments(drag.doc, drag.page, drag.a, drag)
  } else if (drag.cur !== drag.a) {
    try {
      const after = await reshapedComment(drag.cur, doc)
      await drag.doc.updateAnnot(drag.page, drag.a, after, 'Resize comment')
    } catch (error) {
      app.error(error)
    }
  }
  vc.emitPage(drag.page)
}

type CommentSelection = Extract<Selection, { kind: 'annots' }>

/** The selected comments as they are once the changes under way have been made. */
async function latest(doc: Doc, { page, ids }: CommentSelection): Promise<Annot[]> {
  await doc.inTurn(async () => {})
  const annots = await doc.annots(page)
  return ids.flatMap(id => annots.find(annot => annot.id === id) ?? [])
}

/**
 * A run of arrow keys, which come faster than changes can be made. It is stored as one step when the keys
 * rest; until then an outline shows where the comments go.
 */
interface Nudge extends Way {
  doc: Doc
  sel: CommentSelection
  annots: Annot[]
  presses: number
  /** Further presses belong to it. */
  goesOn: boolean
}
let nudge: Nudge | null = null
const REST_MS = 150

async function nudgeComments(doc: Doc, sel: CommentSelection, { dx, dy }: Way): Promise<void> {
  if (nudge?.sel === sel && nudge.goesOn) {
    nudge.dx += dx
    nudge.dy += dy
    nudge.presses++
    ctl(doc)?.emitPage(sel.page)
    return
  }
  const run: Nudge = { doc, sel, annots: [], presses: 1, goesOn: true, dx, dy }
  nudge = run
  try {
    const annots = await latest(doc, sel)
    if (annots.some(isLocked)) {
      app.toast('That comment is locked.')
      return
    }
    run.annots = annots
    ctl(doc)?.emitPage(sel.page)
    await moveComments(doc, sel.page, annots, rested(run))
  } catch (error) {
    app.error(error)
  } finally {
    if (nudge === run) nudge = null
  }
}

/** Resolves with the whole way, after which the next press begins another run. */
async function rested(run: Nudge): Promise<Way> {
  for (let seen = 0; seen !== run.presses; ) {
    seen = run.presses
    await new Promise(resolve => setTimeout(resolve, REST_MS))
  }
  run.goesOn = false
  return run
}

async function deleteComments(doc: Doc, sel: CommentSelection): Promise<void> {
  const annots = await latest(doc, sel)
  if (annots.some(isLocked)) {
    app.toast('That comment is locked.')
    return
  }
  if (doc.sel === sel) doc.sel = null
  const label = annots.length > 1 ? 'Delete comments' : 'Delete comment'
  await doc.deleteAnnots(sel.page, annots, label)
}

/** Keys for the selected comments; true when one of them was pressed. */
function pressKey(e: KeyboardEvent, doc: Doc): boolean {
  const { sel } = doc
  if (!sel) return false
  if (e.key === 'Escape') {
    // Comments that are being dragged stay where they were, and selected.
    if (selectDrag && selectDrag.kind !== 'text') selectDrag = null
    else doc.sel = null
    doc.touch()
    return true
  }
  const arrow = ARROWS[e.key]
  const deletes = e.key === 'Delete' || e.key === 'Backspace'
  if (sel.kind !== 'annots' || !(arrow || deletes) || e.ctrlKey || e.altKey || e.metaKey)
    return false
  const step = e.shiftKey ? 10 : 1
  if (arrow) void nudgeComments(doc, sel, { dx: arrow[0] * step, dy: arrow[1] * step })
  else deleteComments(doc, sel).catch(error => app.error(error))
  return true
}

const SelectTool: Tool = {
  id: 'select',
  label: 'Select',
  down(event) {
    selectDrag = null
    early = null
    if (!pressComments(event)) pressText(event)
  },
  move(event) {
    const drag = selectDrag
    if (drag?.kind === 'text') dragText(drag, event)
    else if (!drag || event.i !== drag.page) return
    else if (drag.kind === 'move') dragComments(drag, event)
    else {
      const { x, y, e, vc } = event
      drag.cur =
        drag.kind === 'resize'
          ? resizeAnnot(drag.a, drag.k, { x, y }, keepsShape(drag.a, e.shiftKey))
          : movePoint(drag.a, drag.k, { x, y })
      vc.emitPage(drag.page)
    }
  },
  up: release,
  hover(event) {
    const { doc, i, x, y, ppp } = event
    const handle = handleUnder(event)?.handle
    if (handle) return handle.kind === 'pt' ? 'crosshair' : HANDLE_CURSORS[handle.k]
    const [top] = annotsAt(doc, i, x, y, ppp)
    if (top) return isLocked(top) ? 'default' : 'move'
    const text = doc.cachedText(i)
    if (!text) fetchText(doc, i)
    return text && charUnder(text, x, y) !== null ? 'text' : undefined
  },
  dbl({ doc, i, x, y, ppp }) {
    const [top] = annotsAt(doc, i, x, y, ppp)
    if (top) return openComment(doc, i, top)
  },
  context: event => openContextMenu(event),
  key: pressKey,
  overlay(doc, page, ppp) {
    const drag = selectDrag
    if (nudge?.doc === doc && nudge.sel.page === page) {
      const { annots, dx, dy } = nudge
      return annots.map(a => ghost(moved(a, dx, dy), ppp))
    }
    if (drag?.doc.id !== doc.id || drag.page !== page || drag.kind === 'text') return null
    if (drag.kind !== 'move') return ghost(drag.cur, ppp)
    return drag.moved ? drag.a.map(a => ghost(moved(a, drag.dx, drag.dy), ppp)) : null
  }
}

registerTool(SelectTool)
