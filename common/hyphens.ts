// Hyphens at the ends of lines: some only divide a word, others belong to a compound such as "FAA-approved".

/** Of what stands on each side of the hyphen, this much is looked at. Addresses may be long. */
export const LONGEST_PART = 200

/** Adds the compounds that a text writes within its lines, each as two parts in lower case. */
export function addCompounds(text: string, compounds: Set<string>): void {
  for (const [, before, after] of text.matchAll(/(?<!\p{L})(\p{L}+)-(?=(\p{L}+))/gu))
    compounds.add(`${before}-${after}`.toLowerCase())
}

/** An address may have begun some lines above: it is broken at its hyphens and slashes. */
const LAST_PIECE = /(?:\S|(?<=[-/?&=\ufffe])\s*[\r\n]\s*)*$/
/** With names of files. At a sentence's end a blank, a capital or a footnote's number follows the full stop. */
const ADDRESS = /@|:\/\/|^[/~]|\p{L}_\p{L}|[\p{L}\d]{2}\.\p{Ll}[\p{Ll}\d]/u
/** As in "Vor- und Nachteile"; no word has such a syllable at its end. */
export const LEFT_OPEN = /^(?:and|und|oder|bzw|och|og|eller)(?![-\p{L}])/u

/**
 * What stands between these texts for a hyphen and the line's end behind it: nothing where they only divide a word.
 * No word is divided at a figure, nor, in Latin script, behind its first letter.
 */
export function hyphenBetween(
  before: string,
  after: string,
  compounds?: ReadonlySet<string>
): '' | '-' | '- ' {
  const [start] = LAST_PIECE.exec(before.slice(-LONGEST_PART))!
  const [end] = /^\S*/.exec(after.slice(0, LONGEST_PART))!
  const [head = ''] = /[\p{L}\p{M}\d'’]+$/u.exec(start) ?? []
  const [tail = ''] = /^[\p{L}\p{M}\d]+/u.exec(end) ?? []
  if (LEFT_OPEN.test(end)) return '- '
  const isKept =
    /\p{Lu}$|\d|^[a-z]?$/u.test(head) ||
    /^\p{Lu}|^\p{L}*\d+\p{L}|^\d/u.test(tail) ||
    ADDRESS.test(`${start}-${end}`) ||
    compounds?.has(`${/\p{L}*$/u.exec(head)![0]}-${/^\p{L}*/u.exec(tail)![0]}`.toLowerCase())
  return isKept ? '-' : ''
}

/** Accounts have the minus behind an amount. What a range goes on with looks like its start: "9.30-10.45". */
const isMinusBetween = (before: string, after: string): boolean =>
  /\d[.,]\d\d$/.test(before.slice(-4)) && !/^\d+[.,]\d\d(?![.,]?\d)/.test(after)

/** Whether a line ends within a number, behind its hyphen. */
export const isNumberBetween = (before: string, after: string): boolean =>
  /\d-$/.test(before.slice(-2)) && /^\d/.test(after) && !isMinusBetween(before.slice(-5, -1), after)

/** What stands in a plain text for a hyphen and the line's end behind it. */
export const lineEndBetween = (before: string, after: string, compounds?: ReadonlySet<string>) =>
  isMinusBetween(before, after) ? '-\n' : hyphenBetween(before, after, compounds)

/** A text in which U+FFFE stands for a hyphen and the line end behind it, with its words made whole. */
export function withWholeWords(given: string, compounds = new Set<string>()): string {
  const text = given.replace(/(?<=\d-)\r?\n(?=\d)/g, (end, at: number) =>
    isNumberBetween(given.slice(0, at), given.slice(at + end.length)) ? '' : end
  )
  if (!text.includes('\ufffe')) return text
  addCompounds(text, compounds)
  return text.replace(/\ufffe\s*/g, (end, at: number) =>
    lineEndBetween(
      text.slice(Math.max(0, at - LONGEST_PART), at),
      text.slice(at + end.length, at + end.length + LONGEST_PART),
      compounds
    )
  )
}
