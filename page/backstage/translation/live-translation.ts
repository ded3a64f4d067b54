// Translates what the window shows, at the moment it is shown, and puts the English back.
import { options } from 'preact'
import type { Translate } from './word-table'

/** Attributes that hold text for people. */
const TRANSLATED_ATTRS = [
  ...['title', 'placeholder', 'aria-label', 'alt', 'label'],
  // The tooltip's text and its heading.
  ...['data-tip', 'data-tipt']
]

/**
 * Names and the document's own text. Components mark theirs with `translate={false}`, and with
 * `translate` the program's words inside it, as HTML has it.
 */
const MARKED = '[translate], bdi, .viewer, script, style'
/** What the user types. */
const TYPED = 'textarea, [contenteditable]:not([contenteditable="false"])'

/** Bold words, names and code stand inside a sentence, which is translated around them. */
const INLINE = 'b, bdi, code'
const SLOT = /\{\d*\}/

interface Shown {
  english: string
  shown: string
}

const texts = new WeakMap<Text, Shown>()
const attributes = new WeakMap<Element, Map<string, Shown>>()
let translate: Translate | null = null
let watcher: MutationObserver | undefined

/** Null shows English. */
export function translateWindow(next: Translate | null): void {
  watcher?.disconnect()
  const root = document.documentElement
  if (translate) eachNode(root, restoreText, restoreAttributes)
  translate = next
  if (!translate) return
  eachNode(root, translateText, translateAttributes)
  watcher ??= new MutationObserver(follow)
  watcher.observe(root, {
    subtree: true,
    childList: true,
    characterData: true,
    attributes: true,
    attributeFilter: TRANSLATED_ATTRS
  })
}

/**
 * A component's layout effects may measure what was drawn, which the browser tells of only later. So the
 * translation comes before them: Preact runs them in this step.
 */
const steps = options as { __c?: (...drawn: unknown[]) => void }
const runLayoutEffects = steps.__c
steps.__c = (...drawn) => {
  if (translate && watcher) follow(watcher.takeRecords())
  runLayoutEffects?.(...drawn)
}

function follow(changes: MutationRecord[]): void {
  for (const { type, target, addedNodes } of changes) {
    if (type === 'characterData') translateText(target as Text)
    else if (type === 'attributes') translateAttributes(target as Element)
    else
      for (const node of addedNodes)
        if (node.isConnected) eachNode(node, translateText, translateAttributes)
  }
}

function eachNode(root: Node, onText: (text: Text) => void, onElement: (element: Element) => void) {
  const nodes = document.createTreeWalker(root, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT)
  let node: Node | null = root
  while (node) {
    if (node.nodeType === Node.TEXT_NODE) onText(node as Text)
    else if (node.nodeType === Node.ELEMENT_NODE) onElement(node as Element)
    node = nodes.nextNode()
  }
}

function translateText(text: Text): void {
  // What was written here comes back as a change of its own.
  if (texts.get(text)?.shown === text.data || !text.parentElement) return
  const { parentElement: parent } = text
  const isLeftAlone = isOwn(parent) || !!parent.closest(TYPED)
  if (!isLeftAlone && translateSentence(text)) return
  const shown = isLeftAlone ? undefined : translate?.(text.data)
  if (shown === undefined) texts.delete(text)
  else show(text, shown)
}

const englishOf = (text: Text) => {
  const known = texts.get(text)
  return known?.shown === text.data ? known.english : text.data
}

function show(text: Text, shown: string): void {
  texts.set(text, { english: englishOf(text), shown })
  text.data = shown
}

/** Translates a sentence with elements in it, which keep their order; false when it isn't in the table. */
function translateSentence(text: Text): boolean {
  const isPart = (node: Node | null) =>
    node instanceof Text || (node instanceof Element && node.matches(INLINE))
  let first: Node = text
  while (isPart(first.previousSibling)) first = first.previousSibling!
  /** The texts before, between and behind the elements. */
  const gaps: Text[][] = [[]]
  const elements: Node[] = []
  for (let node: Node | null = first; node && isPart(node); node = node.nextSibling)
    if (node instanceof Text) gaps.at(-1)!.push(node)
    else {
      elements.push(node)
      gaps.push([])
    }
  if (!elements.length) return false
  const shown = translate?.(gaps.map(gap => gap.map(englishOf).join('')).join('{}'))?.split(SLOT)
  if (shown?.length !== gaps.length) return false
  for (const [i, gap] of gaps.entries()) {
    if (!gap.length && shown[i]) {
      // Stays, empty, when English comes back.
      const added = new Text()
      text.parentNode!.insertBefore(added, elements[i] ?? elements.at(-1)!.nextSibling)
      gap.push(added)
    }
    for (const [at, part] of gap.entries()) show(part, at ? '' : shown[i]!)
  }
  return true
}

function translateAttributes(element: Element): void {
  for (const name of TRANSLATED_ATTRS) {
    const value = element.getAttribute(name)
    if (!value || attributes.get(element)?.get(name)?.shown === value) continue
    const shown = translate?.(value)
    if (shown === undefined || isOwn(element, isButton(element))) {
      attributes.get(element)?.delete(name)
      continue
    }
    const known = attributes.get(element) ?? new Map<string, Shown>()
    attributes.set(element, known.set(name, { english: value, shown }))
    element.setAttribute(name, shown)
  }
}

/** Buttons keep their tips in any language beside names, unless they are marked themselves. */
function isOwn(element: Element, isButton = false): boolean {
  const marked = isButton ? element.closest('[translate]') : element.closest(MARKED)
  if (isButton && marked !== element) return false
  return !!marked && marked.getAttribute('translate') !== 'yes'
}

const isButton = (element: Element) => element.matches('button, [role="button"]')

function restoreText(text: Text): void {
  const known = texts.get(text)
  if (known?.shown === text.data) text.data = known.english
  texts.delete(text)
}

function restoreAttributes(element: Element): void {
  for (const [name, { english, shown }] of attributes.get(element) ?? [])
    if (element.getAttribute(name) === shown) element.setAttribute(name, english)
  attributes.delete(element)
}
