// Naming characters that the screen may have no font for either.

const NAMED = 5

/** “한” (U+D55C), “글” (U+AE00). A long list is cut. */
export function charactersNamed(characters: Iterable<string>): string {
  const all = [...characters]
  const named = all.slice(0, NAMED).map(character => {
    const code = character.codePointAt(0)!.toString(16).toUpperCase().padStart(4, '0')
    return `“${character}” (U+${code})`
  })
  return `${named.join(', ')}${all.length > NAMED ? '…' : ''}`
}
