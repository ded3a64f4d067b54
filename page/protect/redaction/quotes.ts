// Marked text as the lists of the redaction dialogs show it.

/** In quotes and on one line. More than `longest` characters are cut to `kept`. */
export function quoted(text: string, longest: number, kept = longest): string {
  const chars = [...text.replace(/\s+/g, ' ').trim()]
  return `“${chars.length > longest ? `${chars.slice(0, kept).join('')}…` : chars.join('')}”`
}
