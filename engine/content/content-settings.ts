// The settings that are in force at a place of page content, in words that set them elsewhere.

import { decimal } from '../file/pdf-syntax'
import { type Matrix, multiply } from '../matrix'
import { type ContentState, FILL, type Setting, STROKE } from './page-content'

export const transform = (matrix: Matrix): string => `${matrix.map(decimal).join(' ')} cm`

/**
 * What was set from one state to a later one, without what has been replaced since. `clipBy` gives words
 * that clip by text.
 */
export function settingsSince(
  state: ContentState,
  earlier?: ContentState,
  clipBy: (clip: NonNullable<Setting['clip']>) => string = () => ''
): string {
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
  for (const { text, sets, matrix: next, clip } of kept.reverse()) {
    if (next) matrix = matrix ? multiply(next, matrix) : next
    else {
      // Clips and soft masks stand in the space in which they are set.
      if (!sets.length || text.endsWith('gs')) flush()
      words.push(clip ? clipBy(clip) : text)
    }
  }
  flush()
  return words.join('\n')
}

const DEFAULTS: [sets: readonly string[], text: string][] = [
  [FILL, '0 g'],
  [STROKE, '0 G'],
  [['width'], '1 w'],
  [['cap'], '0 J'],
  [['join'], '0 j'],
  [['miter'], '10 M'],
  [['dash'], '[] 0 d'],
  [['letter space'], '0 Tc'],
  [['word space'], '0 Tw'],
  [['text scale'], '100 Tz'],
  [['text mode'], '0 Tr'],
  [['rise'], '0 Ts']
]

/** Words that set everything as it is where content begins. */
export const ALL_DEFAULTS = DEFAULTS.map(([, text]) => text).join(' ')

/** What decides how a text is shown. */
export const TEXT = ['font', 'letter space', 'word space', 'text scale', 'text mode', 'rise']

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
