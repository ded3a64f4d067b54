// The settings that are in force at a place of page content, in words that set them elsewhere.
import { decimal } from './content-scanner'
import { type Matrix, multiply } from './matrix'
import { type ContentState, FILL, type Setting, STROKE } from './page-content'

export const transform = (matrix: Matrix): string => `${matrix.map(decimal).join(' ')} cm`

/** What was set from one state to a later one, without what has been replaced since. */
export function settingsSince(state: ContentState, earlier?: ContentState): string {
  const kept: Setting[] = []
  const known = new Set<string>()
  for (let at = state.settings; at && at !== earlier?.settings; at = at.before) {
    if (at.sets.length && at.sets.every(name => known.has(name))) continue
    for (const name of at.sets) known.add(name)
    kept.push(at)
  }
  const words: string[] = []
  let matrix: Matrix | undefined
  const flush = () => {
    if (matrix) words.push(transform(matrix))
    matrix = undefined
  }
  for (const { text, sets, matrix: next } of kept.reverse()) {
    if (next) matrix = matrix ? multiply(next, matrix) : next
    else {
      // Clips and soft masks stand in the space in which they are set.
      if (!sets.length || text.endsWith('gs')) flush()
      words.push(text)
    }
  }
  flush()
  return words.join('\n')
}

const DEFAULTS: [sets: readonly string[], text: string][] = [
  [FILL, '0 g'],
  [STROKE, '0 G'],
  [['width'], '1 w']
]

/** Words that set these things as they are. */
export function settingsOf({ settings }: ContentState, names: readonly string[]): string {
  const open = new Set(names)
  const words: string[] = []
  for (let at = settings; at && open.size; at = at.before) {
    if (!at.sets.some(name => open.has(name))) continue
    for (const name of at.sets) open.delete(name)
    words.unshift(at.text)
  }
  for (const [sets, text] of DEFAULTS) if (open.has(sets[0])) words.unshift(text)
  return words.join(' ')
}
