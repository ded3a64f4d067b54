// Lists of the program's own words inside a sentence: "Removed 2 comments, 1 link." A translation turns
// their words, too, and knows them from names, which stay as they are.
interface List {
  words: string[]
  separator: string
}

const lists = new Map<string, List>()
/** Texts with counts in them come again and again. */
const REMEMBERED = 500

export function listed(words: string[], separator = ', '): string {
  const text = words.join(separator)
  if (lists.size >= REMEMBERED) lists.clear()
  lists.set(text, { words, separator })
  return text
}

/** Null for a text that is no such list. */
export function translateList(text: string, translate: (word: string) => string): string | null {
  const list = lists.get(text)
  return list ? list.words.map(translate).join(list.separator) : null
}
