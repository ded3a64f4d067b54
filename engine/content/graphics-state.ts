// Serialises a graphics state as operators, to restore it at another point of a content stream.

import { type Matrix, multiply } from '../../common/matrix'
import { decimal } from '../file/pdf-syntax'
import { FILL, type GraphicsState, STROKE, type StateOperation } from './page-content'

export const transform = (matrix: Matrix): string => `${matrix.map(decimal).join(' ')} cm`

/**
 * The operators that lead from the `earlier` state to this one, without those overridden since.
 * `clipBy` gives the operators for a text clip.
 */
export function stateOperatorsSince(
  state: GraphicsState,
  earlier?: GraphicsState,
  clipBy: (clip: NonNullable<StateOperation['clip']>) => string = () => '',
  unclipped = false
): string {
  const kept: StateOperation[] = []
  const known = new Set<string>()
  for (let at = state.settings; at && at !== earlier?.settings; at = at.before) {
    if (at.sets.length && at.sets.every(name => known.has(name))) continue
    if (unclipped && at.pathCtm) continue
    for (const name of at.sets) known.add(name)
    kept.push(at)
  }
  const operators: string[] = []
  let matrix: Matrix | undefined
  const flush = () => {
    if (matrix) operators.push(transform(matrix))
    matrix = undefined
  }
  for (const { text, sets, matrix: next, clip } of kept.reverse()) {
    if (next) matrix = matrix ? multiply(next, matrix) : next
    else {
      // Clips and soft masks depend on the CTM at the time they are set.
      if (!sets.length || text.endsWith('gs')) flush()
      operators.push(clip ? clipBy(clip) : text)
    }
  }
  flush()
  return operators.join('\n')
}

const DEFAULTS: [sets: readonly string[], text: string][] = [
  [FILL, '0 g'],
  [STROKE, '0 G'],
  [['width'], '1 w'],
  [['cap'], '0 J'],
  [['join'], '0 j'],
  [['miter'], '10 M'],
  [['dash'], '[] 0 d'],
  [['character spacing'], '0 Tc'],
  [['word spacing'], '0 Tw'],
  [['horizontal scaling'], '100 Tz'],
  [['rendering mode'], '0 Tr'],
  [['rise'], '0 Ts']
]

/** Operators that reset the graphics state parameters to their initial values. */
export const ALL_DEFAULTS = DEFAULTS.map(([, text]) => text).join(' ')

/** The text state parameters that decide how glyphs are shown. */
export const TEXT = [
  'font',
  'character spacing',
  'word spacing',
  'horizontal scaling',
  'rendering mode',
  'rise'
]

/** Operators that set the named parameters to their values in this state. */
export function stateOperatorsOf({ settings }: GraphicsState, names: readonly string[]): string {
  const open = new Set(names)
  const operators: string[] = []
  for (let at = settings; at && open.size; at = at.before) {
    if (!at.sets.some(name => open.has(name))) continue
    for (const name of at.sets) open.delete(name)
    operators.unshift(at.text)
  }
  for (const [sets, text] of DEFAULTS) if (open.has(sets[0])) operators.unshift(text)
  return operators.join(' ')
}
