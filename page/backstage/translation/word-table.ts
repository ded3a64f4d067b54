// A translation of the interface, and how it translates one text.
import { translateList } from '../../core/listed'

export interface WordTable {
  /** A language code such as "de" or "pt-BR"; "en" for the English template. */
  language: string
  name: string
  commands: Record<string, { label?: string; tip?: string; kw?: string }>
  /**
   * English text to its translation. "{}" stands for each part that the program inserts; the translation
   * places them in their order with "{}", or the second one with "{2}".
   */
  words: Record<string, string>
}

/** Translates one text; undefined for a text that the table lacks. */
export type Translate = (text: string) => string | undefined

const LINES = /(\s*\n\s*)/
/** Between facts in a row: "3 pages · 2.1 MB". */
const FACTS = /((?:^| )· )/
/** Between sentences. The program adds some only when they are true. */
const SENTENCES = /((?<=[.?!…]) (?=[\p{Lu}\p{N}“"])|(?<=:) (?=[\p{Lu}“"]))/u
/** An inserted part that is a sentence of the program, or tells pages, and no name. */
const IS_SAID = /^(\p{Lu}.* .*[.?!]|pages? \d[\d, -]*( and \d+ more)?)$/u
const SLOT = /\{\d*\}/
/** No entry has more lines, facts or sentences. Trying longer runs of a long text would take seconds. */
const MOST_JOINED = 10
/** Texts that no entry names, such as file sizes, come again and again. */
const REMEMBERED = 2000

const normalized = (text: string) => text.replace(/\s+/g, ' ').trim()

/** Null when the table translates nothing. */
export function translator(words: Record<string, unknown>): Translate | null {
  const exact = new Map<string, string>()
  const patterns: { literals: string[]; translation: string }[] = []
  for (const [english, translation] of Object.entries(words)) {
    if (typeof translation !== 'string' || !translation.trim() || translation === english) continue
    const text = normalized(english)
    exact.set(text, translation)
    const literals = text.split(SLOT)
    if (literals.length > 1) patterns.push({ literals, translation })
  }
  if (!exact.size) return null

  // The one that says most fits best: "Page {} of {}" goes before "Page {}".
  const weight = ({ literals }: { literals: string[] }) => literals.join('').length
  patterns.sort((one, other) => weight(other) - weight(one))

  /** Translates what the text consists of; undefined unless one of its pieces, or all, are known. */
  const inPieces = (text: string, separator: RegExp, needsAll = false) => {
    const pieces = text.split(separator)
    if (pieces.length < 2) return
    let shown = ''
    let known = 0
    let unknown = 0
    for (let from = 0, to = 0; from < pieces.length; from = to + 1) {
      // Several sentences may have one entry.
      const run = () => pieces.slice(from, to).join('')
      // Separators stand between the pieces.
      to = Math.min(pieces.length, from + 2 * MOST_JOINED - 1)
      while (to > from + 1 && !exact.has(run())) to -= 2
      const piece = translate(run())
      if (piece === undefined) unknown++
      else known++
      shown += (piece ?? run()) + (pieces[to] ?? '')
    }
    return (needsAll ? !unknown : known) ? shown : undefined
  }
  const fillIn = (text: string) => {
    const facts = inPieces(text, FACTS)
    if (facts !== undefined) return facts
    let loose: string | undefined
    for (const { literals, translation } of patterns) {
      const parts = partsBetween(literals, text)
      if (!parts) continue
      const inTable = (part: string) => translate(part) ?? part
      const said = parts.map((part, i) => {
        if (/[“"]$/.test(literals[i]!)) return part
        return IS_SAID.test(part) ? inTable(part) : (translateList(part, inTable) ?? part)
      })
      const filled = withParts(translation, [text, ...said])
      if (!parts.some(part => SENTENCES.test(part))) return filled
      // The inserted part has swallowed other sentences. They may have entries of their own.
      loose ??= filled
    }
    return inPieces(text, SENTENCES, loose !== undefined) ?? loose
  }
  /** Some lists of sentences have no full stops, but get them in a notice. */
  const withoutStop = (text: string) => {
    const sentence = /^\S+ .*[^.](?=\.$)/.exec(text)?.[0]
    const shown = sentence && translate(sentence)
    return shown && `${shown}.`
  }
  const filled = new Map<string, string | undefined>()
  const translate: Translate = text => {
    const core = normalized(text)
    if (!core) return
    let translation = exact.get(core)
    const lines = translation === undefined ? inPieces(text, LINES) : undefined
    if (lines !== undefined) return lines
    if (translation === undefined) {
      if (!filled.has(core)) {
        if (filled.size >= REMEMBERED) filled.clear()
        filled.set(core, fillIn(core) ?? withoutStop(core))
      }
      translation = filled.get(core)
    }
    if (!translation || translation === core) return
    const [before = ''] = /^\s*/.exec(text) ?? []
    const [after = ''] = /\s*$/.exec(text) ?? []
    return before + translation + after
  }
  return translate
}

/** What stands between the literals, each part as short as possible; null when they aren't all there. */
function partsBetween(literals: string[], text: string): string[] | null {
  const first = literals[0]!
  const last = literals.at(-1)!
  const end = text.length - last.length
  if (!text.startsWith(first) || !text.endsWith(last) || end < first.length) return null
  const parts: string[] = []
  let from = first.length
  for (const literal of literals.slice(1, -1)) {
    const at = text.indexOf(literal, from)
    if (at < 0 || at + literal.length > end) return null
    parts.push(text.slice(from, at))
    from = at + literal.length
  }
  return [...parts, text.slice(from, end)]
}

/** `parts[0]` is the whole English text. */
function withParts(translation: string, parts: string[]): string {
  let next = 1
  return translation.replace(/\{(\d*)\}/g, (_, number) => parts[number || next++] ?? '')
}
