// What damage leaves in a content stream: delimiters that close nothing, and strings that never end.
import { byName } from '../../common/by-name'
import { tokens } from '../file/pdf-syntax'
import { ContentScanner } from './content-scanner'

/** Operators without operands: they keep their effect when the tokens before them go. */
const BARE = new Set('q Q BT ET f F f* B B* b b* s S n h W W* T* EMC BX EX'.split(' '))

const CLOSERS = byName<string>({ '[': ']', '<<': '>>' })

/** The stretches of the content that have to go, from and to. */
export function strayTokens(text: string): [from: number, to: number][] {
  const strays: [number, number][] = []
  const scan = new ContentScanner(text)
  let end = 0
  while (scan.next()) {
    end = scan.end
    const operands = Array.from({ length: scan.count }, (_, i) => scan.operand(i))
    if (scan.op !== 'BI' && !operands.every(isWhole))
      strays.push([scan.start, BARE.has(scan.op) ? end - scan.op.length : end])
  }
  if (text.slice(end).trim()) strays.push([end, text.length])
  return strays
}

function isWhole(operand: string): boolean {
  if (/^[^[\](){}<>]/.test(operand)) return true
  const open: string[] = []
  for (const token of tokens(operand)) {
    const closer = CLOSERS.get(token)
    if (closer) open.push(closer)
    else if (token === ']' || token === '>>') {
      if (open.pop() !== token) return false
    } else if (/^[(]/.test(token) ? !/[)]$/.test(token) : /^[<>){}]/.test(token) && !isHex(token))
      return false
  }
  return !open.length
}

const isHex = (token: string) => /^<[\da-f\s]*>$/i.test(token)
