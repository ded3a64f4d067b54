// Lines under misspelt words while somebody types. Elsewhere the browser draws them with the system's
// dictionaries; on Linux it has none.
import { app } from '../core/app'
import { misspeltIn, spellReady } from '../core/spelling'
import { isSpellChecked, isTextField } from './edit-menu'
import './spelling-marks.css'

const MARKS = 'misspelt'
const LONGEST = 10_000

type Field = HTMLInputElement | HTMLTextAreaElement

window.addEventListener('focusin', ({ target }) => {
  if (app.info.platform !== 'linux' || !isTextField(target) || !isSpellChecked(target)) return
  // The single lines of the program's own dialogs hold names and numbers.
  if (target instanceof HTMLInputElement && !target.closest('.field-editor')) return
  markWhileTyping(target)
})

function markWhileTyping(field: HTMLElement): void {
  // The text inside a form control can't be marked, but that of a copy over it can.
  const copy = 'value' in field ? document.createElement('div') : null
  let waiting = 0
  const mark = (isTyping: boolean) => {
    if ((copy ? (field as Field).value : (field.textContent ?? '')).length > LONGEST) {
      CSS.highlights.delete(MARKS)
      return
    }
    if (copy) layOver(copy, field as Field)
    const { text, offsetOf, rangeOf } = textOf(copy ?? field)
    const selection = getSelection()
    const typedAt = copy
      ? (field as Field).selectionEnd
      : offsetOf(selection?.focusNode, selection?.focusOffset)
    const caret = isTyping ? typedAt : null
    const found = misspeltIn(text)
      // The end of this word may be on its way.
      .filter(({ word, at }) => at + word.length !== caret)
      .map(({ word, at }) => rangeOf(at, at + word.length))
    CSS.highlights.set(MARKS, new Highlight(...found))
  }

  const stopping = new AbortController()
  const { signal } = stopping
  const resized = new ResizeObserver(() => mark(false))
  // Letters come first.
  const markTyped = () => {
    waiting = 0
    mark(true)
  }
  const markSoon = () => (waiting ||= requestIdleCallback(markTyped, { timeout: 200 }))
  field.addEventListener('input', markSoon, { signal })
  field.addEventListener('scroll', () => copy && scrollAlong(copy, field), { signal })
  field.addEventListener(
    'focusout',
    () => {
      stopping.abort()
      cancelIdleCallback(waiting)
      resized.disconnect()
      copy?.remove()
      CSS.highlights.delete(MARKS)
    },
    { signal }
  )
  // It calls at once, too.
  spellReady().then(
    () => signal.aborted || resized.observe(field),
    () => {}
  )
}

/** What decides where a control's words stand. */
const LOOK = [
  ...['font', 'letter-spacing', 'text-align', 'text-indent', 'direction', 'overflow-wrap'],
  ...['padding', 'border-width', 'tab-size']
]

function layOver(copy: HTMLElement, field: Field): void {
  const look = getComputedStyle(field)
  for (const name of LOOK) copy.style.setProperty(name, look.getPropertyValue(name))
  const scrollbar = field.offsetWidth - field.clientWidth
  const borders = Number.parseFloat(look.borderLeftWidth) + Number.parseFloat(look.borderRightWidth)
  Object.assign(copy.style, {
    left: `${field.offsetLeft}px`,
    top: `${field.offsetTop}px`,
    width: `${field.offsetWidth - scrollbar + borders}px`,
    height: `${field.offsetHeight}px`,
    whiteSpace: field instanceof HTMLTextAreaElement ? 'pre-wrap' : 'pre'
  })
  copy.className = 'spelling-copy'
  copy.translate = false
  copy.ariaHidden = 'true'
  copy.textContent = field.value
  if (!copy.parentNode) field.parentElement?.append(copy)
  scrollAlong(copy, field)
}

function scrollAlong(copy: HTMLElement, { scrollLeft, scrollTop }: HTMLElement): void {
  Object.assign(copy, { scrollLeft, scrollTop })
}

/** An element's text, in which a word may lie in several nodes, and the way back to them. */
function textOf(element: HTMLElement) {
  const nodes: { node: Text; start: number }[] = []
  let text = ''
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT)
  while (walker.nextNode()) {
    const node = walker.currentNode
    if (node instanceof Text) {
      nodes.push({ node, start: text.length })
      text += node.data
    } else if (/^(BR|DIV|P)$/.test(node.nodeName)) text += '\n'
  }
  const offsetOf = (node: Node | null = null, offset = 0) => {
    const found = nodes.find(other => other.node === node)
    return found ? found.start + offset : null
  }
  const rangeOf = (from: number, to: number) => {
    const range = new Range()
    const first = nodes.findLast(({ start }) => start <= from)!
    const last = nodes.findLast(({ start }) => start < to)!
    range.setStart(first.node, from - first.start)
    range.setEnd(last.node, to - last.start)
    return range
  }
  return { text, offsetOf, rangeOf }
}
