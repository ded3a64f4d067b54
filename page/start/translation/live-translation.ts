// Translates what the window shows, at the moment it is shown, and puts the English back.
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
  const shown = translate?.(text.data)
  const { parentElement: parent } = text
  if (shown === undefined || isOwn(parent) || parent.closest(TYPED)) {
    texts.delete(text)
    return
  }
  texts.set(text, { english: text.data, shown })
  text.data = shown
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
