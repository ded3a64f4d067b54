// Which options of a drop-down list or list box a text stands for.
import type { ChoiceOption } from './form-types'

const JOIN = ', '

interface ChoiceReading {
  isMultiple: boolean
  /** A text that is one option's label and another's export value means the label. */
  byLabel?: boolean
}

/** The export values of the options that are named, each by label or value; null when one is unknown. */
export function choicesIn(
  options: ChoiceOption[],
  given: string | string[],
  { isMultiple, byLabel }: ChoiceReading
): string[] | null {
  const known = new Map<string, string>()
  for (const key of byLabel ? (['label', 'value'] as const) : (['value', 'label'] as const))
    for (const option of options) if (!known.has(option[key])) known.set(option[key], option.value)
  const whole = [given].flat().join(JOIN)
  if (!isMultiple) return known.has(whole) ? [known.get(whole)!] : null
  const names = Array.isArray(given) ? given : namesIn(given, known)
  return names.every(name => known.has(name)) ? names.map(name => known.get(name)!) : null
}

/** Splits joined names. A name may have commas of its own, so the longest known one counts. */
function namesIn(text: string, known: Map<string, string>): string[] {
  const parts = text.split(JOIN)
  const longest = [...known.keys()].reduce((most, one) => Math.max(most, one.split(JOIN).length), 1)
  const names: string[] = []
  for (let at = 0; at < parts.length; ) {
    let count = Math.min(longest, parts.length - at)
    const name = () => parts.slice(at, at + count).join(JOIN)
    while (count > 1 && !known.has(name())) count--
    names.push(name())
    at += count
  }
  return names
}
