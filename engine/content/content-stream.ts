// The graphics states that a page's content opens and closes: "q" keeps the state, "Q" brings it back.

export interface StateBalance {
  /** States that are closed without having been opened. */
  missing: number
  /** States that are still open at the end. */
  open: number
}

const code = (char: string) => char.charCodeAt(0)
const [BACKSLASH, OPEN, CLOSE, PERCENT] = ['\\', '(', ')', '%'].map(code)
const [KEEP, BRING_BACK, I, D, E] = ['q', 'Q', 'I', 'D', 'E'].map(code)
const LINE_ENDS = [10, 13]

/** White space or a bracket, slash or the like, which end a word. */
const ENDS_WORD = new Uint8Array(256)
for (const char of '\0\t\n\f\r ()<>[]{}/%') ENDS_WORD[code(char)] = 1

/** Whether content breaks off in a path. What comes after it would belong to that path. */
export function endsInPath(content: string): boolean {
  return /(^|[\s\d])([mlcvyh]|re|W\*?)[\s\d.+-]*$/.test(content.slice(-200))
}

export function stateBalance(content: Uint8Array): StateBalance {
  const balance = { missing: 0, open: 0 }
  const endsAt = (at: number) => at >= content.length || ENDS_WORD[content[at]] === 1
  let i = 0
  const skipString = () => {
    for (let depth = 0; i < content.length; i++) {
      if (content[i] === BACKSLASH) i++
      else if (content[i] === OPEN) depth++
      else if (content[i] === CLOSE && !--depth) return
    }
  }
  const skipPictureData = () => {
    while (
      i < content.length &&
      !(content[i] === E && content[i + 1] === I && endsAt(i - 1) && endsAt(i + 2))
    )
      i++
  }
  for (; i < content.length; i++) {
    const byte = content[i]
    if (byte === OPEN) skipString()
    else if (byte === PERCENT) while (i < content.length && !LINE_ENDS.includes(content[i])) i++
    else if (!ENDS_WORD[byte]) {
      const start = i
      while (!endsAt(i + 1)) i++
      if (content[start - 1] === code('/')) continue
      if (start === i && byte === KEEP) balance.open++
      else if (start === i && byte === BRING_BACK) {
        if (balance.open) balance.open--
        else balance.missing++
      } else if (start + 1 === i && byte === I && content[i] === D) skipPictureData()
    }
  }
  return balance
}
