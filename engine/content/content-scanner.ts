// The content stream tokenizer (ISO 32000-1, 7.8.2): reads one operator with its operands at a
// time. The stream is given as a string with one character per byte.

const code = (char: string) => char.charCodeAt(0)
const BACKSLASH = code('\\')
const [OPEN, CLOSE, LESS, MORE, PERCENT, SLASH] = ['(', ')', '<', '>', '%', '/'].map(code)
const [ARRAY, ARRAY_END] = ['[', ']'].map(code)

const SPACE = 1
const DELIMITER = 2
const KINDS = new Uint8Array(256)
for (const char of '\0\t\n\f\r ') KINDS[code(char)] = SPACE
for (const char of '()<>[]{}/%') KINDS[code(char)] = DELIMITER

/** How many bytes after an EI must look like operators for it to end an inline image. */
const LOOK_AHEAD = 12

export class ContentScanner {
  /** The operator last read. A whole inline image is one operation, "BI". */
  op = ''
  /** Where the operation begins, with its operands, and ends. */
  start = 0
  end = 0
  /** Of an inline image: its dictionary entries and its encoded data. */
  inlineImage = { entries: '', data: '' }
  /** At the end of content that breaks off in a string, array, dictionary or inline image: what closes these. */
  missing = ''
  /** Begin and end of each operand. */
  private readonly spans: number[] = []

  constructor(readonly text: string) {}

  /** How many operands there are. */
  get count(): number {
    return this.spans.length / 2
  }

  /** An operand as it is written, counted from the last. */
  operand(fromLast = 0): string {
    const at = this.spans.length - 2 - fromLast * 2
    return at < 0 ? '' : this.text.slice(this.spans[at], this.spans[at + 1])
  }

  /** The last operands as numbers; 0 for those that are missing or none. */
  numbers(count: number): number[] {
    return Array.from({ length: count }, (_, i) => Number(this.operand(count - 1 - i)) || 0)
  }

  /** Reads the next operation; false at the end of the content. */
  next(): boolean {
    const { text, spans } = this
    spans.length = 0
    let at = this.end
    for (;;) {
      while (at < text.length && KINDS[text.charCodeAt(at)] === SPACE) at++
      if (at >= text.length) return false
      if (!spans.length) this.start = at
      const char = text.charCodeAt(at)
      if (char === PERCENT) {
        at = this.lineEnd(at)
        continue
      }
      const from = at
      at = this.tokenEnd(at)
      if (KINDS[char] === DELIMITER || !isOperator(text, from, at)) {
        spans.push(from, at)
        continue
      }
      this.op = text.slice(from, at)
      this.end = this.op === 'BI' ? this.inlineImageEnd(at) : at
      return true
    }
  }

  private lineEnd(at: number): number {
    while (at < this.text.length && this.text[at] !== '\n' && this.text[at] !== '\r') at++
    return at
  }

  private tokenEnd(at: number): number {
    const { text } = this
    const char = text.charCodeAt(at)
    if (char === OPEN) return this.stringEnd(at)
    if (char === ARRAY) return this.groupEnd(at + 1, ARRAY_END)
    if (char === LESS) {
      if (text.charCodeAt(at + 1) === LESS) return this.groupEnd(at + 2, MORE)
      const end = text.indexOf('>', at)
      return end < 0 ? this.breakOff('>') : end + 1
    }
    if (KINDS[char] === DELIMITER && char !== SLASH) return at + 1
    do at++
    while (at < text.length && !KINDS[text.charCodeAt(at)])
    return at
  }

  private stringEnd(at: number): number {
    const { text } = this
    let depth = 0
    for (; at < text.length; at++) {
      const char = text.charCodeAt(at)
      if (char === BACKSLASH) at++
      else if (char === OPEN) depth++
      else if (char === CLOSE && !--depth) return at + 1
    }
    return this.breakOff(')'.repeat(depth))
  }

  private groupEnd(at: number, last: number): number {
    const { text } = this
    while (at < text.length) {
      const char = text.charCodeAt(at)
      if (char === last) return at + (last === MORE ? 2 : 1)
      if (char === PERCENT) at = this.lineEnd(at)
      else at = KINDS[char] === SPACE ? at + 1 : this.tokenEnd(at)
    }
    return this.breakOff(last === MORE ? '>>' : ']')
  }

  private breakOff(missing: string): number {
    this.missing += missing
    return this.text.length
  }

  /** Reads an inline image from after its BI to after its EI (ISO 32000-1, 8.9.7). */
  private inlineImageEnd(at: number): number {
    const { text } = this
    const from = at
    while (at < text.length) {
      while (KINDS[text.charCodeAt(at)] === SPACE) at++
      const token = at
      at = this.tokenEnd(at)
      if (text.slice(token, at) !== 'ID') continue
      const entries = text.slice(from, token)
      const end = this.dataEnd(at + 1)
      this.inlineImage = { entries, data: text.slice(at + 1, end) }
      const close = text.indexOf('EI', end)
      return close < 0 ? this.breakOff('\nEI') : close + 2
    }
    return this.breakOff('\nID EI')
  }

  /** Where the image data ends. "EI" may occur inside the data, so operators must follow it. */
  private dataEnd(from: number): number {
    const { text } = this
    for (let at = text.indexOf('EI', from); at >= 0; at = text.indexOf('EI', at + 1)) {
      const behind = text.slice(at + 2, at + 2 + LOOK_AHEAD)
      if (!/^[\s\0]?[\t\n\r -~]*$/.test(behind) || /^[^\s\0]/.test(behind)) continue
      const before = text.charCodeAt(at - 1)
      if (KINDS[before] === SPACE) return at - 1
      if (before === MORE) return at
    }
    return text.length
  }
}

/** Whether a token is an operator, and not a number, a boolean or null. */
function isOperator(text: string, from: number, to: number): boolean {
  const first = text.charCodeAt(from)
  // Digits, signs and points begin numbers.
  if ((first >= 48 && first <= 57) || first === 43 || first === 45 || first === 46) return false
  const length = to - from
  if (length < 4) return true
  const name = text.slice(from, to)
  return name !== 'true' && name !== 'false' && name !== 'null'
}
