// The table of everything a user can start by name: ribbon, menus, Tell me and the keyboard all
// learn of a command from its row. Modules register their rows while the page loads.

import { noteFault } from '../../common/faults'
import { app } from './app'
import { COMMAND_KEYWORDS, COMMAND_TIPS, FILLERS } from './command-words'
import type { IconName } from './controls/icons'
import { type FilePagesUse, lacksFilePages, mustHaveFilePages } from './document/file-pages'
import { type Act, mustAllow } from './document/permissions'
import { hasOpenFields, tryToEndTyping } from './document/typing'

type CommandTab =
  | 'File'
  | 'Home'
  | 'Comment'
  | 'Edit'
  | 'Pages'
  | 'Forms'
  | 'Protect'
  | 'Fill & Sign'
  | 'Convert'
  | 'View'
  | 'Help'

export interface CommandArgument {
  /** The second click of a double click: a comment tool stays chosen after use. */
  lock?: boolean
}

export interface CommandDef {
  /** Lower-case words joined by hyphens: "zoom-in". */
  id: string
  label: string
  icon?: IconName
  /** The ribbon tab it belongs to; "File" stands for the File view. */
  tab: CommandTab
  /** One or two sentences, shown as the tooltip. */
  tip?: string
  /** Extra search words, separated by blanks. */
  kw?: string
  /** Shortcut names as `keyName` gives them, separated by commas: "Ctrl+W, Ctrl+F4". */
  keys?: string
  /** Runs again and again while its key is held down. */
  repeats?: boolean
  run: (argument?: CommandArgument) => unknown
  /** Asked on every redraw, so it only reads state. Absent: always. */
  enabled?: () => boolean | null | undefined
  /** Whether the command shows as on; asked on every redraw. */
  checked?: () => boolean | null | undefined
  /** False for a command that works without an open document. */
  needsDoc?: boolean
  /** What the active document must allow; it is refused before any dialog or tool comes up. */
  act?: Act
  /**
   * What it does with the pages in the file, for which some forms have only a placeholder: it is greyed out
   * ("view") or refused while it would only reach that.
   */
  filePages?: FilePagesUse
}

/** Every command by id, in the order of registration. */
export const CMDS = new Map<string, CommandDef>()

/** The shortcuts that each command was registered with, empty for none. */
export const builtInKeys = new Map<string, string>()

/** Shortcut name to command id. */
const keyMap = new Map<string, string>()

/** Registers a command. An id that is taken gets the new row and keeps its place. */
export function def(row: CommandDef): void {
  CMDS.set(row.id, { needsDoc: true, ...row })
}

export function defs(rows: CommandDef[]): void {
  for (const row of rows) def(row)
}

export function cmd(id: string): CommandDef | undefined {
  return CMDS.get(id)
}

/** Whether the command may run now. */
export function can(id: string): boolean {
  const row = CMDS.get(id)
  if (!row || (row.needsDoc && !app.doc)) return false
  if (row.filePages === 'view' && app.doc && lacksFilePages(app.doc, 'view')) return false
  return row.enabled ? holds(row.enabled) : true
}

/** Whether the command shows as on. */
export function on(id: string): boolean {
  const row = CMDS.get(id)
  if (!row?.checked || (row.needsDoc && !app.doc)) return false
  return holds(row.checked)
}

/** Asked on every redraw: a question that fails is a "no", or one bad row would empty the window. */
function holds(question: () => boolean | null | undefined): boolean {
  try {
    return Boolean(question())
  } catch (failure) {
    noteFault(failure)
    return false
  }
}

/** Runs a command if it can run now. Never fails: the user sees what went wrong. */
export async function run(id: string, argument?: CommandArgument): Promise<void> {
  const row = CMDS.get(id)
  if (!row) {
    console.warn('no command', id)
    return
  }
  if (!can(id)) return
  try {
    if (row.act && app.doc) mustAllow(app.doc, row.act)
    // Whatever is on can be switched off everywhere.
    if (row.filePages && app.doc && !on(id)) {
      mustHaveFilePages(app.doc, row.filePages)
      // A click leaves the field in which somebody is typing; a key must, too, or the field stays where its page was.
      // What is only switched on, such as a tool, changes no page yet, and the next click needs it at once.
      const changesPages = row.filePages === 'edit' && !row.checked
      if (changesPages && hasOpenFields(app.doc)) await tryToEndTyping(app.doc)
    }
    await row.run(argument)
  } catch (error) {
    app.error(error)
  }
  app.notify()
}

/** The key names that stay with a text field while the user types in it. */
const TEXT_FIELD_KEYS = new Set([
  'Ctrl+C',
  'Ctrl+V',
  'Ctrl+X',
  'Ctrl+A',
  'Ctrl+Z',
  'Ctrl+Y',
  'Ctrl+Shift+Z'
])

type KeyPress = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'>

/** The name of a key press: "Ctrl+Shift+S", "F3", "Alt+ArrowLeft". */
export function keyName(e: KeyPress): string {
  const parts: string[] = []
  if (e.ctrlKey || e.metaKey) parts.push('Ctrl')
  if (e.altKey) parts.push('Alt')
  if (e.shiftKey) parts.push('Shift')
  if (!['Control', 'Meta', 'Alt', 'Shift'].includes(e.key)) parts.push(keyPart(e.key))
  return parts.join('+')
}

function keyPart(key: string): string {
  if (key === '+') return '='
  // Shift with the minus key.
  if (key === '_') return '-'
  if (key === ' ') return 'Space'
  return key.length === 1 ? key.toUpperCase() : key
}

export function commandForKey(name: string): CommandDef | undefined {
  // A user's own list may spell zooming in as "Ctrl++", which no press is named.
  const id = keyMap.get(name) ?? keyMap.get(name.replace('Ctrl+=', 'Ctrl++'))
  return id === undefined ? undefined : CMDS.get(id)
}

/** Whether keys pressed here type into the element. */
export function isTextField(target: EventTarget | null): boolean {
  return (
    target instanceof HTMLElement &&
    (/^(INPUT|TEXTAREA|SELECT)$/.test(target.tagName) || target.isContentEditable)
  )
}

/** Runs the command of a key press; false when nothing ran. */
export function handleKey(e: KeyboardEvent): boolean {
  const name = keyName(e)
  const row = commandForKey(name)
  if (!row) return false
  if (isTextField(e.target)) {
    const reachesCommands = e.ctrlKey || e.metaKey || /^F\d+$/.test(e.key)
    if (!reachesCommands || TEXT_FIELD_KEYS.has(name)) return false
  }
  if (!can(row.id)) return false
  e.preventDefault()
  void run(row.id)
  return true
}

function keyNames(keys: string | undefined): string[] {
  return (keys ?? '')
    .split(',')
    .map(name => name.trim())
    .filter(Boolean)
}

/** Lays the user's shortcuts over the built-in ones and rebuilds the key map. */
export function bindKeys(): void {
  if (!builtInKeys.size) for (const row of CMDS.values()) builtInKeys.set(row.id, row.keys ?? '')
  keyMap.clear()
  for (const row of CMDS.values()) {
    const keys = app.settings.keys?.[row.id] ?? builtInKeys.get(row.id) ?? row.keys
    row.keys = keys || undefined
    // Of two commands that list one key, the one registered later gets it.
    for (const name of keyNames(keys)) keyMap.set(name, row.id)
  }
}

/** Gives a command shortcuts of the user's, or with null the built-in ones, and takes them from other commands. */
export async function setKeys(id: string, keys: string | null): Promise<void> {
  const own: Record<string, string> = { ...app.settings.keys }
  for (const name of keyNames(keys ?? builtInKeys.get(id))) {
    const loser = keyMap.get(name)
    if (loser === undefined || loser === id) continue
    const left = own[loser] ?? CMDS.get(loser)?.keys
    own[loser] = keyNames(left)
      .filter(other => other !== name)
      .join(', ')
  }
  if (keys === null) delete own[id]
  else own[id] = keys
  await app.saveSettings({ keys: own })
}

export const resetKeys = (): Promise<void> => app.saveSettings({ keys: {} })

app.settingsChanged.listen(({ keys }) => {
  if (keys) bindKeys()
})

const searched = ({ label, tip, kw, tab }: CommandDef) =>
  [label, tip, kw, tab].join(' ').toLowerCase()

function rowsWith(words: string[]): CommandDef[] {
  return [...CMDS.values()].filter(row => words.every(word => searched(row).includes(word)))
}

const wordsOf = (text: string) => text.split(/[^\p{L}\p{M}\p{N}]+/u)

/** Whether one of the text's words begins so. */
const hasWord = (text: string, word: string) => wordsOf(text).some(own => own.startsWith(word))

/** The commands that fit what the user typed, best first. */
export function searchCommands(text: string, most = 12): CommandDef[] {
  let wanted = text.trim().toLowerCase()
  if (!wanted) return []
  const words = wanted.split(/\s+/)
  const telling = words.filter(word => !FILLERS.has(word))
  let rows = rowsWith(words)
  if (!rows.length && telling.length) {
    rows = rowsWith(telling)
    wanted = telling.join(' ')
  }
  const found = rows.map(row => {
    const label = row.label.toLowerCase()
    const isNamed = wordsOf(wanted).some(word => hasWord(label, word))
    const place = label.startsWith(wanted) ? 0 : label.includes(wanted) ? 1 : isNamed ? 2 : 3
    // "clockwise" also stands in "counterclockwise".
    const isInside = !wordsOf(wanted).every(word => hasWord(searched(row), word))
    return { row, score: place + (isInside ? 4 : 0) + (can(row.id) ? 0 : 8) }
  })
  found.sort((a, b) => a.score - b.score || a.row.label.length - b.row.label.length)
  return found.slice(0, most).map(({ row }) => row)
}

/** Adds the shared tips and search words to the rows; once, before the first `bindKeys`. */
export function enrichCommands(): void {
  for (const row of CMDS.values()) {
    row.tip ??= COMMAND_TIPS[row.id]
    const words = COMMAND_KEYWORDS[row.id]
    if (words && !row.kw?.includes(words)) row.kw = row.kw ? `${row.kw} ${words}` : words
  }
}
