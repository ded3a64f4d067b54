// The words that a document writes with a hyphen within its lines: at a line's end they keep it.
import { addCompounds } from '../../../common/hyphens'
import type { PageSource } from '../../../common/layout/source-types'

/** Lets every word that ends with a hyphen know them. Answers them, for the pages that follow. */
export function noteCompounds(sources: PageSource[], compounds = new Set<string>()): Set<string> {
  for (const { phrases } of sources)
    for (const { words } of phrases)
      for (const word of words) {
        if (!word.text.includes('-')) continue
        addCompounds(word.text, compounds)
        if (word.text.endsWith('-')) word.compounds = compounds
      }
  return compounds
}

/** The words that the page's lines divide, written as compounds. */
export function brokenWords({ phrases }: PageSource): string[] {
  return phrases.flatMap(({ words }, i) => {
    const [, head] = /(\p{L}+)-$/u.exec(words.at(-1)?.text ?? '') ?? []
    const [tail] = /^\p{Ll}\p{L}*/u.exec(phrases[i + 1]?.words[0]?.text ?? '') ?? []
    return head && tail ? `${head}-${tail}`.toLowerCase() : []
  })
}
