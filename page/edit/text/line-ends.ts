// Breaks the lines in the open editor where the page breaks them, without a trace in the edited text: floats
// beside it leave each line as much room as its words need.
import { noteFault } from '../../../common/faults'
import { SCRIPT_SIZE } from '../../../common/text-metrics'
import { clamp } from '../../core/util'
import { ALIGN } from '../blocks/paragraphs'
import { type ScreenFont, screenMetrics } from '../blocks/standard-fonts'
import { editState } from '../tool/state'
import type { RichRun } from './rich-runs'
import { changeFromEdit, sourceOf } from './set-text'
import { layoutKey, OWN_FONTS, roomsFor, runsFromRight, runsOf, type TextEdit } from './text-edit'

/** Keeps the breaks with their words until the engine has laid the changed text out. */
export function shiftBreaks(edit: TextEdit, before: string): void {
  const { lines, text } = edit
  if (!lines || before === text) return
  const shorter = Math.min(before.length, text.length)
  const head = longest(shorter, length => before.startsWith(text.slice(0, length)))
  const tail = longest(shorter - head, length => before.endsWith(text.slice(text.length - length)))
  const breaks = lines.breaks
    .filter(at => at <= head || at >= before.length - tail)
    .map(at => (at <= head ? at : at + text.length - before.length))
  edit.lines = { ...lines, breaks: breaks.filter(at => at > 0 && text[at - 1] !== '\n') }
}

/** The greatest length up to `most` that is alike, as all shorter ones are. Halving keeps typing quick. */
function longest(most: number, isAlike: (length: number) => boolean): number {
  let [least, end] = [0, most]
  while (least < end) {
    const length = Math.ceil((least + end) / 2)
    if (isAlike(length)) least = length
    else end = length - 1
  }
  return least
}

const busy = new WeakSet<TextEdit>()
/** Whoever types fast sees the lines move when there is a pause. */
const REST_MS = 60

/** Has the engine lay the text out as it would be written, and calls `show` when the lines have changed. */
export async function followPage(edit: TextEdit, show: () => void): Promise<void> {
  if (busy.has(edit)) return
  busy.add(edit)
  try {
    for (let key = ''; isBehind(edit); ) {
      const isResting = key === layoutKey(edit)
      key = layoutKey(edit)
      if (isResting) {
        const breaks = await breaksOnPage(edit)
        if (key === layoutKey(edit)) {
          edit.lines = { key, breaks }
          show()
        }
      } else await new Promise(resolve => setTimeout(resolve, REST_MS))
    }
  } catch (failure) {
    noteFault(failure)
    // An undo may have changed the page. The commit will say what is wrong.
    edit.lines = undefined
  } finally {
    busy.delete(edit)
  }
}

const isBehind = (edit: TextEdit) =>
  !!edit.lines &&
  edit.family === OWN_FONTS &&
  editState.editing === edit &&
  !edit.isEnding &&
  edit.lines.key !== layoutKey(edit)

async function breaksOnPage(edit: TextEdit): Promise<number[]> {
  const { doc, page } = edit
  const block = edit.block!
  const source = await sourceOf(doc, page, block)
  const change = { ...changeFromEdit(edit), ...(await roomsFor(doc, page, block)) }
  return doc.engine.call('lineBreaks', doc.id, page, source, change)
}

/** The room of one line of the editor, in points. */
export interface LineRoom {
  /** What is closed off beside it. */
  closed: number
  height: number
}

/** In ems, for what rounding adds to a line's words. */
const SLACK = 0.02

/** The rooms of the lines in an editor that is `width` wide, and by how much it must be wider for them. */
export function lineRooms(
  edit: TextEdit,
  width: number,
  font: ScreenFont,
  spacing: number
): { rooms: LineRoom[]; wider: number } {
  const { lines, text, size, lead, indent = 0, block, family } = edit
  if (!lines || !block || family !== OWN_FONTS) return { rooms: [], wider: 0 }
  const runs = runsOf(edit)
  const widthOf = (from: number, to: number) => measureRuns(runs, from, to, { font, size, spacing })
  const starts = [0, ...lines.breaks]
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) starts.push(at + 1)
  starts.sort((a, b) => a - b)
  const inner = width - Math.max(0, -indent)
  const needed = starts.map((start, i) => {
    const end = starts[i + 1] ?? text.length
    const isFirst = !start || text[start - 1] === '\n'
    const line = text.slice(start, end).trimEnd()
    const own = widthOf(start, start + line.length)
    const free = inner - (isFirst ? indent : 0)
    const { height } = own
    if (end === text.length || text[end - 1] === '\n')
      return { free, room: Math.max(free, own.width + SLACK * size), height }
    const [next] = /^[^\s\u00ad-]*-?/.exec(text.slice(end))!
    // A word that is broken at the edge goes on with its next letter.
    const isBroken = /[^\s\u00ad\-–—\u2e80-\ud7af]$/.test(text.slice(start, end))
    const longer = widthOf(start, end + (isBroken ? 1 : next.length))
    const most = longer.width - Math.min(0.2 * size, (longer.width - own.width) / 2)
    const room = clamp(free, Math.min(own.width + SLACK * size, most), most)
    return { free, room, height }
  })
  const excess = Math.max(0, ...needed.map(({ free, room }) => room - free)) / size
  // In steps, so that a line which is being typed doesn't move its neighbours with every letter.
  const wider = size * (excess > 0.5 ? 2 * Math.ceil(excess / 2) : Math.ceil(2 * excess) / 2)
  const rooms = needed.map(({ free, room, height }) => ({
    closed: free + wider - room,
    height: Math.max(height, size * lead)
  }))
  // Most paragraphs break by themselves as they should, and are laid out faster without floats.
  return { rooms: rooms.slice(0, rooms.findLastIndex(({ closed }) => closed > 0.01) + 1), wider }
}

/** Most lines stay as they are while somebody types in one of them. */
const widths = new Map<string, number>()
const KEPT_WIDTHS = 1000

function screenWidth(text: string, font: ScreenFont, size: number): number {
  const key = `${font.bold} ${font.italic} ${size} ${font.faces} ${text}`
  let width = widths.get(key)
  if (width === undefined) {
    if (widths.size >= KEPT_WIDTHS) widths.clear()
    width = screenMetrics(text, font, size).width
    widths.set(key, width)
  }
  return width
}

function measureRuns(
  runs: RichRun[],
  from: number,
  to: number,
  base: { font: ScreenFont; size: number; spacing: number }
): { width: number; height: number } {
  let [width, height, at] = [0, 0, 0]
  for (const run of runs) {
    const shown = run.text.slice(Math.max(0, from - at), Math.max(0, to - at))
    at += run.text.length
    if (!shown) continue
    const text = shown.replace(/\u00ad(?!$)/g, '').replace(/\u00ad$/, at >= to ? '-' : '')
    const size = run.size * (run.script ? SCRIPT_SIZE : 1)
    const font = { ...base.font, bold: run.bold, italic: run.italic }
    width += screenWidth(text, font, size) + base.spacing * text.length
    if (run.size !== base.size && !run.script) height = Math.max(height, 1.2 * run.size)
  }
  return { width, height }
}

/** Where the closed parts lie: at the right of text that is flush left, and on both sides of centred text. */
export function closedSides(edit: TextEdit): ('left' | 'right')[] {
  if (edit.align === ALIGN.center) return ['left', 'right']
  return edit.align === ALIGN.right || runsFromRight(edit) ? ['left'] : ['right']
}
