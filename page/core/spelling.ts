// The spelling of English words, checked in the page. The word list loads when somebody first asks, and
// until then no word counts as wrong: whoever needs a true answer waits for `spellReady`.
import type { Checker } from 'nspell'
import { appUrl } from './addresses'

/** The user's own words; the windows share the page's storage. */
const OWN_WORDS = 'dictionary'

let checker: Checker | undefined
let loading: Promise<void> | undefined

async function load(): Promise<void> {
  const part = async (ending: string) =>
    (await fetch(appUrl('bundle', `spelling/index.${ending}`))).text()
  const [{ default: nspell }, aff, dic] = await Promise.all([
    import('nspell'),
    part('aff'),
    part('dic')
  ])
  const words = nspell(aff)
  const { compoundRules } = words
  const lines = dic.split('\n').slice(1)
  // In one go, the word list would stop the window for a third of a second.
  while (lines.length) {
    await new Promise(resolve => requestIdleCallback(resolve, { timeout: 50 }))
    // Each addition turns the rules into expressions, and takes them as they came.
    words.compoundRules = [...compoundRules]
    // The first line of such a list is its length, which nobody needs.
    words.dictionary(['', ...lines.splice(0, 2000)].join('\n'))
  }
  for (const word of ownWords()) words.add(word)
  addEventListener('storage', ({ key }) => {
    if (key !== OWN_WORDS) return
    for (const word of ownWords()) words.add(word)
    answers.clear()
  })
  checker = words
}

/** Waits for the word list. A list that failed to load is asked for again. */
export async function spellReady(): Promise<void> {
  try {
    await (loading ??= load())
  } catch (cause) {
    loading = undefined
    throw new Error('Vellumora could not load its dictionary.', { cause })
  }
}

function ready(): Checker | undefined {
  // A menu does without suggestions; only a check that was asked for reports the failure.
  if (!loading) spellReady().catch(() => {})
  return checker
}

/** Letters of a script that the word list knows nothing of. */
const OTHER_SCRIPT = /(?!\p{Script=Latin})\p{L}/u

const ownWords = (): string[] => JSON.parse(localStorage.getItem(OWN_WORDS) ?? '[]')

export function spellWrong(word: string): boolean {
  try {
    return !OTHER_SCRIPT.test(word) && ready()?.correct(word) === false
  } catch {
    return false
  }
}

/** Which words were wrong: texts are checked again with each letter that is typed. */
const answers = new Map<string, boolean>()

const WORD_PATTERN = /\p{L}(?:[\p{L}\p{M}'’]*[\p{L}\p{M}])?/gu
/** Short words in capitals are abbreviations. */
const ABBREVIATION = /^\p{Lu}{1,5}$/u

/** The misspelt words of a text, with their offsets. */
export function misspeltIn(text: string): { word: string; at: number }[] {
  if (!ready()) return []
  return Array.from(text.matchAll(WORD_PATTERN), ({ 0: word, index: at }) => ({ word, at })).filter(
    ({ word }) => {
      if (word.length < 2 || ABBREVIATION.test(word)) return false
      if (!answers.has(word)) answers.set(word, spellWrong(word.replaceAll('’', "'")))
      return answers.get(word)
    }
  )
}

const ALPHABET = 'abcdefghijklmnopqrstuvwxyz'

export function spellSuggest(word: string): string[] {
  try {
    const words = ready()
    if (!words) return []
    // Swapped neighbours are the commonest slip, but the library ranks them last ("teh").
    const swapped = Array.from(
      word.slice(1),
      (next, i) => word.slice(0, i) + next + word[i] + word.slice(i + 2)
    )
    // So it does a letter that was left out ("ths").
    const filled = Array.from(word, (_, i) =>
      Array.from(ALPHABET, letter => word.slice(0, i + 1) + letter + word.slice(i + 1))
    ).flat()
    const likely = [...new Set([...swapped, ...filled])]
      .filter(other => other !== word && words.correct(other))
      .slice(0, 3)
    return [...new Set([...likely, ...words.suggest(word)])].slice(0, 6)
  } catch {
    return []
  }
}

export async function spellAdd(word: string): Promise<boolean> {
  try {
    localStorage.setItem(OWN_WORDS, JSON.stringify([...new Set([...ownWords(), word])]))
    ready()?.add(word)
    answers.clear()
    return true
  } catch {
    return false
  }
}
