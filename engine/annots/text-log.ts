// When the text of a comment was written, wording by wording. By that, two copies of a document can tell
// which of them goes on from the other's text, and whether both have changed it.

/** The entry that keeps it. */
export const TEXT_LOG = 'TCTexts'
const MOST_DATES = 50

export interface DatedText {
  text?: string
  modified?: Date
  log?: string
}

/** In seconds, the present text's last. A program that knows nothing of the log may have written that one. */
export function textDates({ text = '', modified, log = '' }: DatedText): number[] {
  const [sum, ...dates] = log.split(' ').map(Number)
  if (!text || sum === checksum(text)) return dates
  return [...dates, modified ? modified.getTime() / 1000 : 0]
}

/** The log with a text that is written now. */
export function textLog(text: string, dates: number[]): string {
  return [checksum(text), ...dates.slice(-MOST_DATES)].join(' ')
}

/** Of 16 bits, which don't give away a text that is no longer there. */
function checksum(text: string): number {
  let sum = 0
  for (const char of text.replace(/\s+/g, ' ').trim())
    sum = (sum * 31 + char.codePointAt(0)!) % 65521
  return sum
}
