// Calculated fields: the five standard operations, and formulas in simplified field notation.
import { type CalcOp, type Calculation, isAmong } from './form-types'
import { toNumber } from './formats'

interface FormulaToken {
  kind: 'op' | 'num' | 'name'
  text: string
}

/** In a name, a backslash takes the next character as it is. */
const TOKEN = /([-+*/()])|([\d.]+)|(?:\\.|[^-+*/()\s])+/gs
/** A longer formula from a file could nest deeply enough to overflow the stack. */
const MOST_TOKENS = 2000

export function tokenize(formula: string): FormulaToken[] {
  return Array.from(formula.matchAll(TOKEN), ([text, op, num]) =>
    op || num ? { kind: op ? 'op' : 'num', text } : { kind: 'name', text: unescaped(text) }
  )
}

const unescaped = (name: string) => name.replace(/\\(.)/gs, '$1')
export const escapedName = (name: string): string => name.replace(/^\d|[-+*/()\s\\.]/g, '\\$&')

/** The names that a formula refers to, in order. */
export function formulaFields(formula: string): string[] {
  return tokenize(formula).flatMap(({ kind, text }) => (kind === 'name' ? [text] : []))
}

export function renameInFormula(formula: string, rename: (name: string) => string): string {
  return formula.replace(TOKEN, (text, op, num) => {
    const name = rename(unescaped(text))
    if (op || num || name === unescaped(text)) return text
    return escapedName(name)
  })
}

/** Null when the formula is incomplete or gives no finite number. Dividing by 0 gives 0. */
export function evaluate(formula: string, numberOf: (name: string) => number): number | null {
  const tokens = tokenize(formula)
  if (tokens.length > MOST_TOKENS) return null
  let at = 0
  const take = (ops: string) =>
    tokens[at]?.kind === 'op' && ops.includes(tokens[at].text) ? tokens[at++].text : ''
  const factor = (): number => {
    const op = take('+-(')
    if (op === '(') {
      const inner = sum()
      return take(')') ? inner : Number.NaN
    }
    if (op) return op === '-' ? -factor() : factor()
    const token = tokens[at++]
    if (token?.kind === 'name') return numberOf(token.text)
    return Number.parseFloat(token?.text)
  }
  const product = (): number => {
    let result = factor()
    for (let op = take('*/'); op; op = take('*/')) {
      const next = factor()
      result = op === '*' || next === 0 ? result * next : result / next
    }
    return result
  }
  const sum = (): number => {
    let result = product()
    for (let op = take('+-'); op; op = take('+-')) result += op === '+' ? product() : -product()
    return result
  }
  const result = sum()
  return at === tokens.length ? toNumber(result) : null
}

/** The fields that a calculation reads. A listed name that is no field stands for those below it. */
export function sourcesOf(calc: Calculation, names: Set<string>): string[] {
  if ('expr' in calc) return formulaFields(calc.expr).filter(name => names.has(name))
  return calc.fields.flatMap(listed =>
    names.has(listed) ? listed : [...names].filter(name => isAmong(name, [listed]))
  )
}

const total = (numbers: number[]) => numbers.reduce((a, b) => a + b)

const OPERATIONS: Record<CalcOp, (numbers: number[]) => number> = {
  SUM: total,
  PRD: numbers => numbers.reduce((a, b) => a * b),
  AVG: numbers => total(numbers) / numbers.length,
  MIN: numbers => Math.min(...numbers),
  MAX: numbers => Math.max(...numbers)
}

/** The result for a form with fields of these names; null leaves the field as it is. */
export function calculate(
  calc: Calculation,
  names: Set<string>,
  numberOf: (name: string) => number | null
): number | null {
  if ('expr' in calc) return evaluate(calc.expr, name => (names.has(name) && numberOf(name)) || 0)
  const numbers = sourcesOf(calc, names)
    // A price times an empty quantity is nothing, not the price.
    .flatMap(name => numberOf(name) ?? (calc.op === 'PRD' ? 0 : []))
  return numbers.length ? toNumber(OPERATIONS[calc.op](numbers)) : 0
}
