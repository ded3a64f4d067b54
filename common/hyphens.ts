// Hyphens at the ends of lines: some only divide a word, others belong to a compound such as "FAA-approved".

/** Of a compound's two parts, this much on each side of the hyphen is looked at. */
export const LONGEST_PART = 40

/** Adds the compounds that a text writes within its lines, each as two parts in lower case. */
export function addCompounds(text: string, compounds: Set<string>): void {
  for (const [, before, after] of text.matchAll(/(\p{L}+)-(?=(\p{L}+))/gu))
    compounds.add(`${before}-${after}`.toLowerCase())
}

/** Whether the hyphen between these texts stays when the line doesn't end there. */
export function isCompound(
  before: string,
  after: string,
  compounds?: ReadonlySet<string>
): boolean {
  const [head = ''] = /\p{L}+$/u.exec(before.slice(-LONGEST_PART)) ?? []
  const [tail = ''] = /^\p{L}+/u.exec(after.slice(0, LONGEST_PART)) ?? []
  return (
    /\p{Lu}$/u.test(head) ||
    /^\p{Lu}/u.test(tail) ||
    !!compounds?.has(`${head}-${tail}`.toLowerCase())
  )
}

/** A text in which U+FFFE stands for a hyphen and the line end behind it, with its words made whole. */
export function withWholeWords(text: string, compounds = new Set<string>()): string {
  if (!text.includes('\ufffe')) return text
  addCompounds(text, compounds)
  return text.replace(/\ufffe\s*/g, (end, at: number) =>
    isCompound(
      text.slice(Math.max(0, at - LONGEST_PART), at),
      text.slice(at + end.length, at + end.length + LONGEST_PART),
      compounds
    )
      ? '-'
      : ''
  )
}
