// The interface's language: the English template for translators, and the tables that they made.
import { decodeText } from '../../../common/text-decoding'
import { appUrl } from '../../core/addresses'
import { app } from '../../core/app'
import { CMDS, type CommandDef } from '../../core/commands'
import { basename, joinPath, stripExt } from '../../core/util'
import { velm } from '../../core/velm'
import { translateWindow } from './live-translation'
import { translator, type WordTable } from './word-table'

export interface WordTableFile {
  code: string
  name: string
  path: string
}

type CommandWords = Pick<CommandDef, 'label' | 'tip' | 'kw'>

let english: Map<string, CommandWords> | undefined

/** The commands' own words, read before a table first replaces them. */
function englishCommands(): Map<string, CommandWords> {
  english ??= new Map([...CMDS].map(([id, { label, tip, kw }]) => [id, { label, tip, kw }]))
  return english
}

/** What a translator starts from: every text stands for itself. */
export async function template(): Promise<WordTable> {
  const response = await fetch(appUrl('bundle', 'words.json'))
  const words = (await response.json()) as string[]
  return {
    language: 'en',
    name: 'English',
    commands: Object.fromEntries(
      [...englishCommands()].map(([id, { label, tip }]) => [id, tip ? { label, tip } : { label }])
    ),
    words: Object.fromEntries(words.map(text => [text, text]))
  }
}

/** Shows the interface in the table's words; in English without one. */
function applyStrings(table: WordTable | null): void {
  for (const [id, own] of englishCommands()) {
    const row = CMDS.get(id)
    if (!row) continue
    const { label, tip, kw } = table?.commands[id] ?? {}
    row.label = textOf(label) || own.label
    row.tip = textOf(tip) || own.tip
    // A command is found by its English words, too.
    row.kw = [textOf(kw), own.kw, textOf(label) && own.label].filter(Boolean).join(' ') || undefined
  }
  document.documentElement.lang = table?.language || 'en'
  translateWindow(translator(table?.words ?? {}))
  app.notify()
}

const textOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '')

/** False when no table has this code; the interface is English then. */
export async function loadStrings(code: string): Promise<boolean> {
  const isEnglish = !code || code === 'en'
  const file = isEnglish ? undefined : (await langFiles()).find(file => file.code === code)
  applyStrings(file ? await readTable(file.path) : null)
  return isEnglish || !!file
}

/** The tables that were added. One that nobody can read is left out. */
export async function langFiles(): Promise<WordTableFile[]> {
  const paths = await velm.listDir(await velm.userPath('lang'), ['.json']).catch(() => [])
  const found = await Promise.all(
    paths.map(async path => {
      const table = await readTable(path).catch(() => null)
      if (!table) return []
      const { language, name } = table
      const code = language || stripExt(basename(path))
      return [{ code, name: name || language || 'Translation', path }]
    })
  )
  return found.flat()
}

/** Keeps a translator's file. The answer is the code under which it is stored. */
export async function addTranslation(path: string): Promise<string> {
  const table = await readTable(path)
  const code =
    String(table.language ?? '')
      .replace(/[^\w-]/g, '')
      .slice(0, 20) || 'xx'
  const folder = await velm.userPath('lang')
  await velm.mkdir(folder)
  const text = JSON.stringify({ ...table, language: code }, null, 1)
  await velm.writeFile(joinPath(folder, `${code}.json`), new TextEncoder().encode(text))
  return code
}

async function readTable(path: string): Promise<WordTable> {
  // The decoder drops the byte order mark that some editors write.
  const table = JSON.parse(decodeText(await velm.readFile(path)))
  const isRecord = (value: unknown) =>
    typeof value === 'object' && value !== null && !Array.isArray(value)
  if (!isRecord(table) || !isRecord(table.commands))
    throw new Error('That file is not a Vellumora word table.')
  return { ...table, words: isRecord(table.words) ? table.words : {} }
}
