// Translates what the window shows, at the moment it is shown, and puts the English back.
import type { Translate } from './word-table'

/** Attributes that hold text for people. */
const TRANSLATED_ATTRS = ['title', 'placeholder', 'aria-label', 'data-tip', 'alt']

/** Names, the document's own text and what the user types. Components mark theirs with `translate="no"`. */
const NO_TRANSLATE =
  '[translate="no"], .viewer, textarea, [contenteditable]:not([contenteditable="false"]), script, style'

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
  if (shown === undefined || text.parentElement.closest(NO_TRANSLATE)) {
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
    if (shown === undefined || (!isButton(element) && element.closest(NO_TRANSLATE))) {
      attributes.get(element)?.delete(name)
      continue
    }
    const known = attributes.get(element) ?? new Map<string, Shown>()
    attributes.set(element, known.set(name, { english: value, shown }))
    element.setAttribute(name, shown)
  }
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
