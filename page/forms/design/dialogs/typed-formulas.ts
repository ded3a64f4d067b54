// Formulas as people type them: field names as they stand, with the signs and decimal marks of any country.
// `common/forms/formulas.ts` has the notation that is stored, in which a name needs no list of fields to be found.
import { escapedName, formulaFields, tokenize } from '../../../../common/forms/formulas'

const SIGNS: Record<string, string> = {
  ...{ '+': '+', '-': '-', '*': '*', '/': '/', '(': '(', ')': ')' },
  ...{ '−': '-', '–': '-', '×': '*', '·': '*', '⋅': '*', '∙': '*', '÷': '/', '∕': '/' }
}

interface TypedToken {
  kind: 'space' | 'op' | 'num' | 'name'
  typed: string
  /** In the stored notation. */
  stored: string
}

interface TypedFormula {
  /** What is stored. */
  expr: string
  /** Why it is no formula, and where it breaks; "" for one that is complete. */
  problem: string
  /** Names that no field has. */
  unknown: string[]
}

const isWordy = (char = '') => /[\p{L}\p{M}\p{N}_]/u.test(char)

const inSmall = (text: string) => text.toLowerCase()

/**
 * The longest name that stands here as a whole, also in other capitals. A number isn't taken for a field that is
 * called like it.
 */
function nameAt(text: string, at: number, byLength: string[]): string | undefined {
  const typed = ({ length }: string) => text.slice(at, at + length)
  const all = byLength.filter(
    name =>
      inSmall(typed(name)) === inSmall(name) &&
      !(isWordy(name.at(-1)) && isWordy(text[at + name.length])) &&
      !/^[\d.,]+$/.test(name)
  )
  return all.find(name => name.length === all[0].length && typed(name) === name) ?? all[0]
}

/** "1,5" and "1.234,50" as "1.5" and "1234.50"; null for "1,234", which could be either. */
function numberToStore(typed: string): string | null {
  const isGrouped = /^\d{1,3}(?:([.,])\d{3})(?:\1\d{3})*(?!\1)[.,]\d+$/.test(typed)
  const last = Math.max(typed.lastIndexOf('.'), typed.lastIndexOf(','))
  if (isGrouped) return `${typed.slice(0, last).replace(/\D/g, '')}.${typed.slice(last + 1)}`
  if (/^[1-9]\d{0,2},\d{3}$/.test(typed)) return null
  if (/^[1-9]\d{0,2}(?:([.,])\d{3})(?:\1\d{3})+$/.test(typed)) return typed.replace(/\D/g, '')
  return /^\d*[.,]?\d*$/.test(typed) ? typed.replace(',', '.') : null
}

function tokensOf(text: string, names: string[]): TypedToken[] {
  const byLength = names.filter(Boolean).sort((a, b) => b.length - a.length)
  const tokens: TypedToken[] = []
  for (let at = 0; at < text.length; at += tokens.at(-1)!.typed.length) {
    const rest = text.slice(at)
    const add = (kind: TypedToken['kind'], typed: string, stored = typed) =>
      tokens.push({ kind, typed, stored })
    const space = /^\s+/.exec(rest)
    const name = !space && nameAt(text, at, byLength)
    const number = /^(?:\d[\d.,]*|[.,]\d+)(?![\p{L}\p{M}\p{N}_])/u.exec(rest)
    const escaped = /^(?:\\.|[^-+*/()\s\\])*\\.(?:\\.|[^-+*/()\s])*/s.exec(rest)
    if (space) add('space', space[0])
    else if (name) add('name', name, escapedName(name))
    else if (SIGNS[rest[0]]) add('op', rest[0], SIGNS[rest[0]])
    else if (number) add('num', number[0], numberToStore(number[0]) ?? '')
    else if (escaped) add('name', escaped[0])
    else {
      // Words that stand together are one name, though no field has it yet.
      const [words] = /^[^-+*/()−–×·⋅∙÷∕]+/.exec(rest)!
      add('name', words.trimEnd(), escapedName(words.trimEnd()))
    }
  }
  return tokens
}

function problemIn(tokens: TypedToken[]): string {
  let [needsValue, open] = [true, 0]
  let before = ''
  for (const { kind, typed, stored } of tokens) {
    if (kind === 'space') continue
    if (!stored) return `Write ${typed} without its comma, or with a point in its place.`
    const isValue = kind !== 'op' || stored === '('
    if (isValue && !needsValue)
      return `A sign such as + or × is missing between "${before}" and "${typed}".`
    if (kind === 'op' && needsValue && !'(+-'.includes(stored))
      return `A field or a number is missing before "${typed}".`
    if (stored === '(') open++
    if (stored === ')' && !open--) return 'It has a closing bracket too many.'
    needsValue = stored === '(' || (kind === 'op' && stored !== ')')
    before = typed
  }
  if (needsValue) return before && `A field or a number is missing after "${before}".`
  return open ? 'A closing bracket is missing.' : ''
}

export function readFormula(typed: string, names: string[]): TypedFormula {
  // Spreadsheets begin their formulas with "=".
  const tokens = tokensOf(typed.trim().replace(/^=\s*/, ''), names)
  const expr = tokens.map(({ stored }) => stored).join('')
  const unknown = new Set(formulaFields(expr).filter(name => !names.includes(name)))
  return { expr, problem: problemIn(tokens), unknown: [...unknown] }
}

/** A stored formula as it is typed, as far as that is read as the same. */
export function typedFormula(expr: string, names: string[]): string {
  const plain = expr.replace(/\\(.)/gs, '$1')
  const meaning = (formula: string) => JSON.stringify(tokenize(formula))
  return meaning(readFormula(plain, names).expr) === meaning(expr) ? plain : expr
}
