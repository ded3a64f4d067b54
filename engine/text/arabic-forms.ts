// Arabic letters change with the letters beside them. Fonts have every form as a character of its own.

/** By letter or pair of letters: how it looks alone, at the end of a word, at its beginning, within it. */
const FORMS = new Map([...formsIn(0xfb50, 0xfbff), ...formsIn(0xfe80, 0xfefc)])

function formsIn(first: number, last: number): Map<string, string[]> {
  const forms = new Map<string, string[]>()
  for (let code = first; code <= last; code++) {
    const form = String.fromCharCode(code)
    const letter = form.normalize('NFKC')
    if (letter !== form) forms.set(letter, [...(forms.get(letter) ?? []), form])
  }
  return forms
}

const MARK = /\p{Mn}/u
const LAM = 'ل'

/** The same text with the forms that its letters have in it, still in the order in which it is read. */
export function withArabicForms(text: string): string {
  const letters: string[] = []
  for (const letter of Array.from(text)) {
    // Lam and alef are one letter when they meet.
    const pair = letters.at(-1) === LAM && FORMS.has(LAM + letter)
    if (pair) letters[letters.length - 1] += letter
    else letters.push(letter)
  }
  const joinsNext = (letter?: string) => !!letter && (FORMS.get(letter)?.length ?? 0) > 2
  const joinsBefore = (letter?: string) => !!letter && (FORMS.get(letter)?.length ?? 0) > 1
  const beside = (i: number, step: number) => {
    let at = i + step
    while (letters[at] && MARK.test(letters[at])) at += step
    return letters[at]
  }
  return letters
    .map((letter, i) => {
      const forms = FORMS.get(letter)
      if (!forms) return letter
      const before = joinsBefore(letter) && joinsNext(beside(i, -1))
      const after = joinsNext(letter) && joinsBefore(beside(i, 1))
      return forms[before ? (after ? 3 : 1) : after ? 2 : 0] ?? forms[0]
    })
    .join('')
}
