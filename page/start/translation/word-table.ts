// A translation of the interface, and how it translates one text.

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

/** Between facts in a row: "3 pages · 2.1 MB". */
const SEPARATOR = /((?:^| )· )/
const SLOT = /\{\d*\}/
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

  const filled = new Map<string, string | undefined>()
  const fillIn = (text: string) => {
    const facts = text.split(SEPARATOR)
    const shown = facts.length > 1 ? facts.map(fact => translate(fact) ?? fact) : facts
    if (shown.some((fact, i) => fact !== facts[i])) return shown.join('')
    for (const { literals, translation } of patterns) {
      const parts = partsBetween(literals, text)
      if (parts) return withParts(translation, [text, ...parts])
    }
  }
  const translate: Translate = text => {
    const core = normalized(text)
    if (!core) return
    let translation = exact.get(core)
    if (translation === undefined) {
      if (!filled.has(core)) {
        if (filled.size >= REMEMBERED) filled.clear()
        filled.set(core, fillIn(core))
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
