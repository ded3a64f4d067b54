// New names for form fields, in everything a script says about the old ones.

import { isAmong } from '../../common/forms/form-types'
import { renameInFormula } from '../../common/forms/formulas'
import { FORMULA, quoted, unquoted } from './standard-scripts'

export interface Renaming {
  /** What a reference to this name becomes. */
  one(name: string): string
  /** The same in a list, where a name also stands for the fields below it. */
  listed(name: string): string[]
  /**
   * Whoever renames every field alike tells how the start of a name changes, which a script may put together.
   * `ending` then belongs after the name's first part.
   */
  start?(text: string): { start: string; ending: string }
}

/**
 * `moved` has the new names by the old ones, and `left` the fields that keep theirs. Names that are neither
 * go by `otherwise`.
 */
export function renamingOf(
  moved: Map<string, string>,
  left: string[] = [],
  otherwise = (name: string) => name
): Renaming {
  const staying = new Set(left)
  const one = (name: string): string => {
    const known = moved.get(name)
    if (known !== undefined || staying.has(name)) return known ?? name
    // "row.2" may be the third widget of "row", and "row." the start of a name.
    const [, above, rest] = /^(.+)(\.\d*)$/s.exec(name) ?? []
    return above && moved.has(above) ? moved.get(above) + rest : otherwise(name)
  }
  const listed = (name: string): string[] => {
    const own = one(name)
    const isBelow = (field: string) => field.startsWith(`${name}.`)
    // Those that part from the others below this name are listed on their own.
    const apart =
      own === name ? Array.from(moved.keys()).filter(isBelow).map(one) : left.filter(isBelow)
    return [own, ...apart.filter(field => !isAmong(field, [own]))]
  }
  return { one, listed }
}

/**
 * Comments, regular expressions, strings, words, white space, anything else. What isn't closed goes on to its end:
 * looking for it again from every character would take minutes in a long script.
 */
const TOKEN =
  /\/\*.*?(?:\*\/|$)|\/\/[^\n\r]*|(?<=(?:^|[=(,:[!&|?{};])\s*)\/(?:\\.|\[(?:\\.|[^\]\\\n]){0,200}\]|[^/\\\n[])+\/|"(?:\\.|[^"\\\n\r])*"?|'(?:\\.|[^'\\\n\r])*'?|[\p{L}\p{N}_$]+|\s+|./gsu

const isString = (token = '') => token.length > 1 && (token[0] === '"' || token[0] === "'")
const isWord = (token = '') => /^[\p{L}_$]/u.test(token)
const isSpace = (token = '') => /^(\s|\/[/*])/.test(token)

/** What the strings between two brackets are. */
type Role = 'name' | 'listed' | 'operation' | 'assigned' | ''

/** The standard calls that take names of fields. */
const NAMING = new Map<string, Role>([
  ['getField', 'name'],
  ['removeField', 'name'],
  ['AFSimple_Calculate', 'operation'],
  ['resetForm', 'listed'],
  ['submitForm', 'listed'],
  ['mailForm', 'listed'],
  ['exportAsFDF', 'listed'],
  ['exportAsXFDF', 'listed']
])

/**
 * The script with other field names wherever it looks up a field, lists fields or calculates with them. Other
 * texts stay, though they may read like a name.
 */
export function renameInScript(script: string, renaming: Renaming): string {
  const source = script.replace(
    FORMULA,
    (_, start, formula, end) => start + renameInFormula(formula, renaming.one) + end
  )
  // Most scripts only check or format their own field.
  if (![...NAMING.keys()].some(call => source.includes(call))) return source
  const tokens = source.match(TOKEN) ?? []
  const variables = new Set<string>()
  eachRole(tokens, variables, (token, role, _, before) => {
    if (role && isWord(token) && before !== '.') variables.add(token)
  })
  const result = [...tokens]
  eachRole(tokens, variables, (token, role, at, before) => {
    if (!isString(token) || !role || role === 'operation' || before === '+') return
    if (renaming.start && isContinued(tokens, at)) renameStart(tokens, result, at, renaming.start)
    else result[at] = renamedString(token, role, renaming)
  })
  return result.join('')
}

function isContinued(tokens: string[], at: number): boolean {
  let next = at + 1
  while (next < tokens.length && isSpace(tokens[next])) next++
  return tokens[next] === '+'
}

/** Tells each token's role and what stands before it. Strings assigned to `variables` name fields too. */
function eachRole(
  tokens: string[],
  variables: Set<string>,
  tell: (token: string, role: Role, at: number, before: string) => void
): void {
  const roles: Role[] = ['']
  let [before, owner] = ['', '']
  for (const [at, token] of tokens.entries()) {
    const role = roles[roles.length - 1]
    const endsAssignment = token === ';' || token === ',' || /^\s*[\n\r]/.test(token)
    if (role === 'assigned' && endsAssignment) roles.pop()
    else if ('([{'.includes(token)) {
      const isCall = token === '(' && isWord(before) && before !== 'Array'
      roles.push(isCall ? (NAMING.get(before) ?? '') : role === 'assigned' ? 'name' : role)
    } else if (')]}'.includes(token)) {
      if (role === 'assigned') roles.pop()
      if (roles.length > 1) roles.pop()
    } else if (token === ',' && role === 'operation') roles[roles.length - 1] = 'listed'
    else if (token === '=' && variables.has(before) && owner !== '.' && tokens[at + 1] !== '=')
      roles.push('assigned')
    else tell(token, role, at, before)
    if (!isSpace(token)) [owner, before] = [before, token]
  }
}

function renamedString(token: string, role: Role, renaming: Renaming): string {
  const text = unquoted(token)
  if (role !== 'listed') return requoted(token, renaming.one(text))
  const names = renaming.listed(text)
  if (names.length > 1) return names.map(name => requoted(token, name)).join(', ')
  if (names[0] !== text || !text.includes(',')) return requoted(token, names[0])
  // A simple calculation also takes its fields as one string.
  const parts = text.split(/(,\s*)/)
  const list = parts.map((part, i) => (i % 2 ? part : renaming.listed(part).join(', ')))
  return requoted(token, list.join(''))
}

function requoted(token: string, text: string): string {
  if (unquoted(token) === text) return token
  if (token[0] === '"') return quoted(text)
  return `'${quoted(text).slice(1, -1).replaceAll('\\"', '"').replaceAll("'", "\\'")}'`
}

/** For a name that is put together, as in getField("price" + i + ".net"). */
function renameStart(
  tokens: string[],
  result: string[],
  first: number,
  startOf: NonNullable<Renaming['start']>
): void {
  const { start, ending } = startOf(unquoted(tokens[first]))
  result[first] = requoted(tokens[first], start)
  if (!ending) return
  let depth = 0
  for (let at = first + 1; at < tokens.length; at++) {
    const token = tokens[at]
    const text = isString(token) && depth === 0 ? unquoted(token) : ''
    if (text.includes('.')) {
      result[at] = requoted(token, text.replace('.', `${ending}.`))
      return
    }
    if ('([{'.includes(token)) depth++
    if (depth === 0 && (')]},;'.includes(token) || /[\n\r]/.test(token))) {
      result[at] = ` + ${quoted(ending)}${token}`
      return
    }
    if (')]}'.includes(token)) depth--
  }
}
