// The characters that mark a place for an answer: underscores, boxes and circles to tick, and the dots of leaders.

export const SQUARE_CHAR = /[☐□❏❑◻]/
export const CIRCLE_CHAR = /[○◯⚪❍]/

/** Whether the character at this place is one of them. */
export function isBlankMark(characters: { text: string }[], i: number): boolean {
  const { text } = characters[i]!
  return (
    text === '_' || SQUARE_CHAR.test(text) || CIRCLE_CHAR.test(text) || isLeaderDot(characters, i)
  )
}

/** Three or more dots in a row are a leader. */
function isLeaderDot(characters: { text: string }[], i: number): boolean {
  const isDot = (at: number) => characters[at]?.text === '.' || characters[at]?.text === '…'
  return isDot(i) && (isDot(i - 1) ? isDot(i - 2) || isDot(i + 1) : isDot(i + 1) && isDot(i + 2))
}
