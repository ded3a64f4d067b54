// Between the content of the editable element and runs, and between its selection and text offsets.
import { SCRIPT_SIZE } from '../../../common/text-metrics'
import {
  cssColorToHex,
  mergeRuns,
  type RichRun,
  runText,
  sameLook,
  type TextLook
} from './rich-runs'

const LOOKS_BY_TAG: Record<string, Partial<TextLook>> = {
  B: { bold: true },
  STRONG: { bold: true },
  I: { italic: true },
  EM: { italic: true },
  U: { underline: true },
  INS: { underline: true },
  S: { strike: true },
  STRIKE: { strike: true },
  DEL: { strike: true },
  SUP: { script: 1 },
  SUB: { script: -1 }
}
/**
 * The zero for baseline matters: it takes back the script of an outer SUP or SUB.
 */
const SCRIPTS: Record<string, number> = { super: 1, sub: -1, baseline: 0 }

const isBlock = ({ nodeName }: Node) => nodeName === 'DIV' || nodeName === 'P'

/**
 * Later sources win: the outer look, then the tag, then inline styles, then the data attributes
 * that styleRunSpan writes.
 */
function lookInside(element: HTMLElement, outer: TextLook): TextLook {
  const look = { ...outer, ...LOOKS_BY_TAG[element.nodeName] }
  const { fontWeight, fontStyle, textDecorationLine, verticalAlign, color } = element.style
  const ownColor = color || (element.nodeName === 'FONT' && element.getAttribute('color'))
  if (ownColor) look.color = cssColorToHex(ownColor)
  // Covers "bold", "bolder" and numbers from 600. "normal" becomes NaN, which fails the comparison
  // and so gives false.
  if (fontWeight) look.bold = fontWeight.startsWith('bold') || Number(fontWeight) >= 600
  if (fontStyle) look.italic = fontStyle === 'italic' || fontStyle === 'oblique'
  // Has to come before the next two lines, which can only switch a line on.
  if (textDecorationLine === 'none') look.underline = look.strike = false
  look.underline ||= textDecorationLine.includes('underline')
  look.strike ||= textDecorationLine.includes('line-through')
  const { size, script } = element.dataset
  if (size) look.size = Number(size)
  look.script = script ? Number(script) : (SCRIPTS[verticalAlign] ?? look.script)
  return look
}

/** Hears of each text node and line break, with the run that it gives. */
type Visit = (run: RichRun, node: Node) => void

/**
 * Reading, measuring and placing the caret all go through this walk, so their text offsets agree.
 * A change to what counts as text here shifts all of them alike.
 */
function walk(root: Node, base: TextLook, visit: Visit): void {
  let isLineOpen = false
  const add = (text: string, look: TextLook, node: Node) => {
    if (!text) return
    visit({ ...look, text }, node)
    isLineOpen = !text.endsWith('\n')
  }
  const enter = (parent: Node, look: TextLook) => {
    for (const node of parent.childNodes) {
      if (node instanceof Text) add(plain(node.data), look, node)
      else if (node.nodeName === 'BR') {
        // The only child of a block just holds its empty line open.
        const holdsOpen = parent !== root && isBlock(parent) && parent.childNodes.length === 1
        // Adds no text, but makes the next block start with a break: "a", an empty line and a
        // block "b" read as "a\n\nb".
        if (holdsOpen) isLineOpen = true
        else add('\n', look, node)
      } else if (node instanceof HTMLElement) {
        // The break belongs before the block, and only when text stands on the current line, so a
        // first block adds none. Passing the block as the node lets readRichRuns tell this break
        // from a BR.
        if (isBlock(node) && isLineOpen) add('\n', look, node)
        enter(node, lookInside(node, look))
      }
    }
  }
  enter(root, base)
}

/**
 * Dropping zero-width spaces makes the text shorter than the node's data, so offsets in a node and
 * in the text must be converted, not mixed.
 */
const plain = (text: string) => text.replaceAll('\u00a0', ' ').replaceAll('\u200b', '')

function collectRuns(runs: RichRun[], content: Node, look: TextLook): void {
  walk(content, look, run => runs.push(run))
}

export function readRichRuns(editor: HTMLElement, base: TextLook): RichRun[] {
  let last: { run: RichRun; node: Node } | undefined
  const runs: RichRun[] = []
  walk(editor, base, (run, node) => {
    runs.push(run)
    // Keeps the same object that is in the list, so shortening its text below also changes the
    // list. That must happen before mergeRuns, which copies runs.
    last = { run, node }
  })
  // A final line break shows nothing: the browser adds it to give an empty last line a height.
  if (last && !isBlock(last.node)) last.run.text = last.run.text.replace(/\n$/, '')
  return mergeRuns(runs)
}

/** The offsets at which lines start on the screen that flow on from the line before. */
export function shownBreaks(editor: HTMLElement, base: TextLook): number[] {
  const breaks: number[] = []
  const range = new Range()
  let at = 0
  // No top is greater than infinity, so the first word after the start or after a real line break
  // never counts as a flowed line.
  let line = Number.POSITIVE_INFINITY
  walk(editor, base, ({ text }, node) => {
    // A line may also end at a hyphen.
    if (node instanceof Text)
      for (const { index } of node.data.matchAll(/[^\s\u00ad-]+/g)) {
        // Measures just the first character, since a whole word could itself be split over two
        // lines.
        range.setStart(node, index)
        range.setEnd(node, index + 1)
        const { top, bottom, height } = range.getBoundingClientRect()
        // The 0.3 allows lines to overlap a little. With a bottom of 20 and a height of 10, a top
        // of 18 starts a new line and one of 16 doesn't.
        if (top > line - 0.3 * height) breaks.push(at + plain(node.data.slice(0, index)).length)
        line = bottom
      }
    else line = Number.POSITIVE_INFINITY
    at += text.length
  })
  return breaks
}

/** Styles the span in the ways in which the run differs from the base look. */
function styleRunSpan(span: HTMLElement, run: TextLook, base: TextLook, ppp: number): void {
  const { style, dataset } = span
  if (run.bold !== base.bold) style.fontWeight = run.bold ? 'bold' : 'normal'
  if (run.italic !== base.italic) style.fontStyle = run.italic ? 'italic' : 'normal'
  const lines = [run.underline && 'underline', run.strike && 'line-through']
  style.textDecorationLine = lines.filter(Boolean).join(' ')
  if (run.color.toLowerCase() !== base.color.toLowerCase()) style.color = run.color
  // The unscaled size stays in the data attribute, where lookInside reads it back. The font size
  // in pixels changes with the scale and is not read.
  if (Math.abs(run.size - base.size) > 0.01) dataset.size = String(run.size)
  if (run.script) {
    dataset.script = String(run.script)
    style.verticalAlign = run.script > 0 ? 'super' : 'sub'
  }
  if (dataset.size || dataset.script) rescale(span, ppp, base.size)
}

/**
 * Size 10 at a scale of 2 gives 20px, times SCRIPT_SIZE if raised or lowered. A missing script
 * becomes NaN and counts as none.
 */
function rescale({ style, dataset }: HTMLElement, ppp: number, baseSize: number): void {
  const size = Number(dataset.size ?? baseSize) * (Number(dataset.script) ? SCRIPT_SIZE : 1)
  style.fontSize = `${size * ppp}px`
}

export function rescaleRichSizes(editor: HTMLElement, ppp: number, baseSize: number): void {
  for (const span of editor.querySelectorAll<HTMLElement>('[data-size], [data-script]'))
    rescale(span, ppp, baseSize)
}

export function renderRichRuns(
  editor: HTMLElement,
  runs: RichRun[],
  base: TextLook,
  ppp: number
): void {
  editor.replaceChildren()
  const spanOf = (text: string, run: RichRun) => {
    const span = document.createElement('span')
    span.append(text)
    styleRunSpan(span, run, base, ppp)
    return span
  }
  const breakLine = () => editor.append(document.createElement('br'))
  for (const run of runs)
    run.text.split('\n').forEach((piece, i) => {
      if (i) breakLine()
      if (piece) editor.append(sameLook(run, base) ? piece : spanOf(piece, run))
    })
  // readRichRuns drops one final break, so "a\n" needs two BR elements to come back unchanged.
  if (runText(runs).endsWith('\n')) breakLine()
}

function textLengthOf(content: Node, base: TextLook): number {
  const runs: RichRun[] = []
  collectRuns(runs, content, base)
  return runText(runs).length
}

/** The text offset of a place in the editor. */
export function offsetOf(editor: HTMLElement, node: Node, at: number, base: TextLook): number {
  // The clone keeps the elements around the place, cut off there, so walk counts the breaks before
  // blocks as it does in the whole editor.
  const before = new Range()
  before.setStart(editor, 0)
  before.setEnd(node, at)
  return textLengthOf(before.cloneContents(), base)
}

/** The selection as text offsets; null when it isn't inside the editor. */
export function editorSelection(editor: HTMLElement, base: TextLook): [number, number] | null {
  const selection = getSelection()
  const range = selection?.rangeCount ? selection.getRangeAt(0) : null
  // The common ancestor is inside only if both ends are, so a selection that reaches out of the
  // editor gives null.
  if (!range || !editor.contains(range.commonAncestorContainer)) return null
  const start = offsetOf(editor, range.startContainer, range.startOffset, base)
  if (range.collapsed) return [start, start]
  return [start, offsetOf(editor, range.endContainer, range.endOffset, base)]
}

/**
 * At the border of two text nodes the end of the earlier one wins, as the first find is kept. A
 * break is used only when no text stands right before the offset.
 */
function positionAt(editor: HTMLElement, offset: number, base: TextLook): [Node, number] {
  let left = offset
  let found: [Node, number] | undefined
  walk(editor, base, ({ text }, node) => {
    if (node instanceof Text && left <= text.length) {
      // The walk goes on after a find, so the rest can be negative. The loop steps over zero-width
      // spaces: with one before "ab", text offset 1 is node offset 2.
      let at = Math.max(0, left)
      while (plain(node.data.slice(0, at)).length < left) at++
      found ??= [node, at]
    } else if (!left)
      found ??= [node.parentNode!, [...node.parentNode!.childNodes].indexOf(node as ChildNode)]
    left -= text.length
  })
  // Reached when the editor is empty or the offset lies past its text.
  return found ?? [editor, editor.childNodes.length]
}

export function selectOffsets(
  editor: HTMLElement,
  base: TextLook,
  start: number,
  end = start
): void {
  getSelection()?.setBaseAndExtent(
    ...positionAt(editor, start, base),
    ...positionAt(editor, end, base)
  )
}
