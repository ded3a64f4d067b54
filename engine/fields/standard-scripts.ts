// The scripts of form fields are never run. Calls of the standard form library are recognised by their
// text, and written the same way, so that readers which do run scripts behave alike.
import type {
  ButtonAction,
  CalcOp,
  Calculation,
  FieldFormat,
  FieldScripts
} from '../../common/forms/form-types'
import { tokenize } from '../../common/forms/formulas'

/** By the number that AFDate_Format takes. */
const DATE_FORMATS = [
  ...['m/d', 'm/d/yy', 'mm/dd/yy', 'mm/yy', 'd-mmm', 'd-mmm-yy', 'dd-mmm-yy', 'yy-mm-dd'],
  ...['mmm-yy', 'mmmm-yy', 'mmm d, yyyy', 'mmmm d, yyyy', 'm/d/yy h:MM tt', 'm/d/yy HH:MM']
]
const TIME_FORMATS = ['HH:MM', 'h:MM tt', 'HH:MM:ss', 'h:MM:ss tt']

const WHOLE = '(\\d+)'
const REAL = '([-\\d.eE+]+)'
const FLAG = '(true|false)'
const TEXT = `("(?:\\\\.|[^"\\\\])*"|'(?:\\\\.|[^'\\\\])*')`

/** The arguments of the first call of this function that starts with such arguments. */
function call(script: string, name: string, ...args: string[]): string[] | undefined {
  return new RegExp(`${name}\\s*\\(\\s*${args.join('\\s*,\\s*')}\\s*[,)]`).exec(script)?.slice(1)
}

/** The escapes that don't just stand for their letter. */
const CONTROLS = new Map(Object.entries({ n: '\n', r: '\r', t: '\t', b: '\b', f: '\f', v: '\v' }))

/** What a string literal says. A backslash at the end of a line joins it with the next. */
export const unquoted = (literal: string): string =>
  literal
    .slice(1, -1)
    .replace(/\\(?:u([\da-f]{4})|x([\da-f]{2})|\r?\n|(.))/gis, (_, unit, byte, char) => {
      if (char !== undefined) return CONTROLS.get(char) ?? char
      return unit || byte ? String.fromCharCode(Number.parseInt(unit ?? byte, 16)) : ''
    })

const FORMAT_CALLS: [name: string, args: string[], read: (args: string[]) => FieldFormat][] = [
  [
    'AFNumber_Format',
    [WHOLE, WHOLE, WHOLE, WHOLE, TEXT, FLAG],
    args => {
      const [dec, sep, neg] = args.map(Number)
      return { kind: 'number', dec, sep, neg, cur: unquoted(args[4]), pre: args[5] === 'true' }
    }
  ],
  ['AFPercent_Format', [WHOLE, WHOLE], ([dec, sep]) => ({ kind: 'percent', dec: +dec, sep: +sep })],
  ['AFDate_FormatEx', [TEXT], ([fmt]) => ({ kind: 'date', fmt: unquoted(fmt) })],
  ['AFDate_Format', [WHOLE], ([n]) => ({ kind: 'date', fmt: DATE_FORMATS[+n] ?? 'mm/dd/yyyy' })],
  ['AFTime_FormatEx', [TEXT], ([fmt]) => ({ kind: 'time', fmt: unquoted(fmt) })],
  ['AFTime_Format', [WHOLE], ([n]) => ({ kind: 'time', fmt: TIME_FORMATS[+n] ?? 'HH:MM' })],
  ['AFSpecial_Format', ['(\\d)'], ([n]) => ({ kind: 'special', n: +n })]
]

function parseFormat(script: string): FieldFormat | undefined {
  for (const [name, shape, read] of FORMAT_CALLS) {
    const args = script.includes(name) && call(script, name, ...shape)
    if (args) return read(args)
  }
  return undefined
}

function parseRange(script: string): FieldScripts['range'] {
  const args = script && call(script, 'AFRange_Validate', FLAG, REAL, FLAG, REAL)
  if (!args) return undefined
  const [min, max] = [Number(args[1]), Number(args[3])]
  return {
    ...(args[0] === 'true' && Number.isFinite(min) && { min }),
    ...(args[2] === 'true' && Number.isFinite(max) && { max })
  }
}

const OPERATION = new RegExp(
  `AFSimple_Calculate\\s*\\(\\s*["'](SUM|PRD|AVG|MIN|MAX)["']\\s*,\\s*(new\\s+Array\\s*\\(|\\[)?((?:[\\s,]*${TEXT})*)`
)
/** The program's own formulas, in a comment before the script that says the same. */
export const FORMULA = /(BVCALC\s)(.*?)(\sEVCALC)/s
/** One that isn't closed goes on to the end: looking from each of its characters would take minutes. */
const QUOTED = /"(?:\\.|[^"\\])*"?|'(?:\\.|[^'\\])*'?/gs

const textsIn = (script: string) =>
  Array.from(script.matchAll(QUOTED), ([text]) => text)
    .filter(text => text.length > 1 && text.endsWith(text[0]))
    .map(unquoted)

function parseCalculation(script: string): Calculation | undefined {
  const [, op, array, list] = OPERATION.exec(script) ?? []
  if (op) {
    const fields = textsIn(list)
    return {
      op: op as CalcOp,
      fields: array ? fields : fields.flatMap(names => names.split(/, ?/))
    }
  }
  const expr = FORMULA.exec(script)?.[2].trim()
  return expr === undefined ? undefined : { expr }
}

/** The keystroke, format, validation and calculation scripts; "" for one that is missing. */
export type ScriptTexts = [k: string, f: string, v: string, c: string]

export function parseScripts(...scripts: ScriptTexts): FieldScripts & { js?: true } {
  const [, f, v, c] = scripts
  const [fmt, range, calc] = [parseFormat(f), parseRange(v), parseCalculation(c)]
  if (!fmt && !range && !calc) return scripts.join('').trim() ? { js: true } : {}
  return { ...(fmt && { fmt }), ...(range && { range }), ...(calc && { calc }) }
}

export const quoted = (value: unknown) => JSON.stringify(value)
const written = (name: string, args: unknown[]) => `${name}(${args.map(quoted).join(', ')});`

export function scriptsFor({ fmt, range: { min, max } = {}, calc }: FieldScripts): ScriptTexts {
  const [hasMin, hasMax] = [min !== undefined, max !== undefined]
  return [
    fmt ? formatCall(fmt, 'Keystroke') : '',
    fmt ? formatCall(fmt, 'Format') : '',
    hasMin || hasMax ? written('AFRange_Validate', [hasMin, min ?? 0, hasMax, max ?? 0]) : '',
    calc ? calculationScript(calc) : ''
  ]
}

function formatCall(fmt: FieldFormat, event: string): string {
  switch (fmt.kind) {
    case 'number':
      return written(`AFNumber_${event}`, [fmt.dec, fmt.sep, fmt.neg, 0, fmt.cur, fmt.pre])
    case 'percent':
      return written(`AFPercent_${event}`, [fmt.dec, fmt.sep])
    case 'date':
      return written(`AFDate_${event}Ex`, [fmt.fmt])
    case 'time':
      return written(`AFTime_${event}Ex`, [fmt.fmt])
    case 'special':
      return written(`AFSpecial_${event}`, [fmt.n])
  }
}

function calculationScript(calc: Calculation): string {
  if ('op' in calc)
    return `AFSimple_Calculate("${calc.op}", new Array (${calc.fields.map(quoted).join(', ')}));`
  const expression = tokenize(calc.expr).map(({ kind, text }) =>
    kind === 'name' ? `AFMakeNumber(getField(${quoted(text)}).value)` : text
  )
  // Typed as it is, "*/" would end the comment and make script of the rest.
  const formula = calc.expr.replaceAll('*/', '* /')
  return `/*** BVCALC ${formula} EVCALC ***/\nevent.value = ${expression.join(' ')};`
}

/** What a button's script does, when it is one of the usual few. */
export function parseButtonScript(script: string): ButtonAction | undefined {
  if (script.includes('buttonImportIcon')) return { kind: 'image' }
  if (/\bprint\s*\(/.test(script)) return { kind: 'print' }
  const reset = /resetForm\s*\(\s*(.?)([^)]*)/s.exec(script)
  if (reset?.[1] === ')') return { kind: 'reset' }
  if (reset) {
    // With a list that only the script knows, clearing everything would lose answers.
    const fields = textsIn(reset[1] + reset[2])
    return fields.length ? { kind: 'reset', fields } : undefined
  }
  if (!/mailDoc|mailForm|submitForm\s*\(\s*["']mailto:/i.test(script)) return undefined
  const address = /mailto:([^"'?]*)/i.exec(script) ?? /cTo\s*:\s*["']([^"']*)/.exec(script)
  return { kind: 'email', to: address?.[1] ?? '' }
}
