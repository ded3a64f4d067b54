// The working copy of the settings dialog, and the changes that come of it.
import { FIELD } from '../../../../common/annot-subtypes'
import { circleThrough } from '../../../../common/forms/dependence'
import {
  type ButtonAction,
  type Calculation,
  type ChoiceOption,
  FIELD_FLAGS,
  type FieldChanges,
  type FieldLook,
  type FieldScripts
} from '../../../../common/forms/form-types'
import { editedValue, readInput } from '../../../../common/forms/formats'
import type { FieldWidget } from '../../../../engine/types'
import type { Doc } from '../../../core/document/doc'
import { styleOf } from '../../fill/widgets'
import { readLogic } from '../../logic/form-logic'
import { readFormula, typedFormula } from './typed-formulas'

export interface Draft extends FieldScripts {
  name: string
  tooltip: string
  flags: number
  /** A text field's starting text, as people type it. So is the value when cleared, in `look`. */
  value: string
  maxLen: number
  /** One choice per line. */
  choices: string
  look: FieldLook
  action: ButtonAction
}

/** What each tab of the dialog is given. */
export interface TabProps {
  doc: Doc
  widget: FieldWidget
  draft: Draft
  edit: (patch: Partial<Draft>) => void
  /** The names of all other fields. */
  others: string[]
  /** What data files say when this check box or radio button is on. */
  exported: string
  /** Why its calculation can't be used; "" when it can. */
  problem: string
}

export const sortedNames = (names: Iterable<string>): string[] =>
  [...new Set(names)].sort((a, b) => a.localeCompare(b, undefined, { numeric: true }))

export async function readDraft(doc: Doc, widget: FieldWidget) {
  const { field } = widget
  const [logic, answers] = await Promise.all([
    readLogic(doc),
    doc.engine.call('fieldAnswers', doc.id)
  ])
  const own = logic.fields.get(field.name)
  const answer = answers.find(({ name }) => name === field.name)
  if (!own || !answer) throw new Error('That form field is no longer in the document.')
  const { fmt, range, calc, action = { kind: 'none' } } = own
  const look = { ...own.look, dv: editedValue(fmt, own.look.dv) }
  const { name, tooltip, flags } = answer
  const others = sortedNames([...logic.fields.keys()].filter(other => other !== name))
  const typed = calc && 'expr' in calc ? { expr: typedFormula(calc.expr, others) } : calc
  const value = editedValue(fmt, String(answer.value))
  const text = { value, maxLen: field.maxLen ?? 0, fmt, range, calc: typed }
  const choices = (look.opts ?? []).map(choiceLine).join('\n')
  const draft: Draft = { name, tooltip, flags, ...text, choices, look, action }
  const calculations = new Map(Array.from(logic.fields, ([one, { calc }]) => [one, calc]))
  const exported = styleOf(logic, widget)?.answer ?? ''
  return { draft, others, exported, calculations }
}

type ReadDraft = Awaited<ReturnType<typeof readDraft>>

/** A formula in the draft is as people type it. */
const storedCalculation = ({ calc }: Draft, others: string[]): Calculation | undefined => {
  if (!calc || 'op' in calc) return calc
  return calc.expr.trim() ? { expr: readFormula(calc.expr, others).expr } : undefined
}

/** What keeps a calculation from being used. One that the file came with may stay as it is. */
export function calculationProblem(read: ReadDraft, draft: Draft): string {
  const { others, calculations } = read
  const calc = storedCalculation(draft, others)
  if (!calc || !Object.keys(differences({ calc: read.draft.calc }, { calc: draft.calc })).length)
    return ''
  const broken = draft.calc && 'expr' in draft.calc && readFormula(draft.calc.expr, others).problem
  if (broken) return `This formula is not complete yet. ${broken}`
  const { name } = read.draft
  const calcOf = (one: string) => (one === name ? calc : calculations.get(one))
  const circle = circleThrough(name, calcOf, new Set([name, ...others]))
  if (!circle.length) return ''
  const steps = circle.map((one, i) => `${one} uses ${circle[i + 1] ?? name}`)
  return `These fields would wait for each other: ${steps.join(', ')}.`
}

const choiceLine = ({ label, value }: ChoiceOption) =>
  value === label ? label : `${label} | ${value}`

/** A line can't say everything, such as an empty export value, so untouched ones stay what they were. */
function parseChoices(text: string, before: ChoiceOption[] = []): ChoiceOption[] {
  const known = new Map(before.map(option => [choiceLine(option), option]))
  const lines = text.split('\n').filter(line => line.trim())
  return lines.map(line => {
    const [label, value] = line.split(/\s\|\s/).map(part => part.trim())
    return known.get(line) ?? { label, value: value || label }
  })
}

export function sortChoices(text: string): string {
  const lines = text.split('\n').filter(line => line.trim())
  return lines.sort((a, b) => a.localeCompare(b)).join('\n')
}

const { COMB, MULTILINE, PASSWORD } = FIELD_FLAGS

/** A comb field is one line of letters that show (ISO 32000-1, table 228). */
export function withFlag(flags: number, flag: number, isOn: boolean): number {
  if (!isOn) return flags & ~flag
  if (flag === COMB) return (flags | COMB) & ~(MULTILINE | PASSWORD)
  return (flag & (MULTILINE | PASSWORD) ? flags & ~COMB : flags) | flag
}

function differences<Values extends object>(before: Values, now: Values): Partial<Values> {
  const changed = Object.entries(now).filter(
    ([key, value]) => JSON.stringify(value) !== JSON.stringify(before[key as keyof Values])
  )
  return Object.fromEntries(changed) as Partial<Values>
}

/** What a field of this format stores for a text, which stays as it is where the format refuses it. */
function storedText({ fmt }: Draft, typed: string): string {
  const input = readInput({ fmt }, typed)
  return 'raw' in input ? input.raw : typed
}

/** Only what the user has changed; empty when that is nothing. */
export function changesOf(
  { draft: before, others }: ReadDraft,
  now: Draft,
  type: number
): FieldChanges {
  const { name, choices, look: _, fmt, range, calc, ...plain } = differences(before, now)
  const changes: FieldChanges = plain
  if (name !== undefined) changes.name = name.trim()
  const look = differences(before.look, now.look)
  if (changes.value !== undefined) changes.value = storedText(now, now.value)
  if (look.dv !== undefined) look.dv = storedText(now, look.dv)
  if (choices !== undefined) look.opts = parseChoices(choices, before.look.opts)
  if (Object.keys(look).length) changes.look = look
  const [old, scripts] = [before, now].map(draft => {
    return { fmt: draft.fmt, range: draft.range, calc: storedCalculation(draft, others) }
  })
  if (type === FIELD.TEXT && Object.keys(differences(old, scripts)).length)
    changes.scripts = scripts
  return changes
}
