// The captions of boxes and circles to tick, and the questions that they answer.
import {
  type Caption,
  type Captions,
  captionBeside,
  captionsOver,
  isSpotBetween,
  wholeCaption
} from './captions'
import { cleanCaption, cleanLabel } from './labels'
import type { Names, Spot } from './spots'
import { around, BEFORE_TABLE, type Cell, headersOf } from './table-headers'
import { inRows } from './tick-marks'

/** Farther behind a mark stands other text. */
const BEHIND_MARK = 30
/** What a missing caption costs a row of marks, in points of distance. */
const MISSING = 40

/** The captions of a row of marks stand all behind them, or all before them. */
export function nameMarks(marks: Spot[], captions: Captions, cells: Cell[]): Names {
  const choices: Names = new Map()
  for (const row of rowsOf(marks)) {
    const ways = (['right', 'left'] as const).map(side => {
      const found = row.map(({ rect }) => {
        const next = captionBeside(
          captions,
          rect,
          side,
          side === 'right' ? { reach: BEHIND_MARK } : {}
        )
        return next && isSpotBetween(captions, rect, next.caption) ? null : next
      })
      const cost = found.reduce(
        (sum, next) => sum + (next ? Math.min(next.gap, BEHIND_MARK) : MISSING),
        0
      )
      return { found, cost: cost + (side === 'left' ? 4 * row.length : 0) }
    })
    const { found } = ways[0].cost <= ways[1].cost ? ways[0] : ways[1]
    // A few of many have their words from elsewhere: the others are cells under headers.
    if (2 * found.filter(Boolean).length <= row.length) continue
    for (const [i, next] of found.entries()) if (next) next.caption.spot ??= row[i]
  }
  for (const caption of captions.all) {
    const { spot } = caption
    if (spot && spot.kind !== 'text' && !choices.has(spot))
      choices.set(spot, cleanCaption(wholeCaption(captions, caption)))
  }
  for (const mark of inRows(marks, ({ rect }) => rect)) {
    if (choices.has(mark)) continue
    const frame = around(mark, cells)[0] ?? mark.frame
    const header = frame && headersOf(frame, captions, cells).join(' ').trim()
    // Over a column of round buttons stands their question, over a row of them the answers.
    const isAnswer = mark.kind === 'check' || marks.some(other => isBesideMark(other, mark))
    const over = header || !isAnswer ? undefined : captionsOver(captions, mark.rect)[0]?.caption
    if (over) over.spot ??= mark
    // In a column, the words over the first mark are for all.
    const above = [...choices.keys()].findLast(({ rect }) => {
      const down = mark.rect.y - rect.y
      return down > 4 && down <= 30 && Math.abs(mark.rect.x - rect.x) <= 3
    })
    const name = header || over?.text || (above && choices.get(above)) || ''
    choices.set(mark, cleanCaption(name))
  }
  return choices
}

const isBesideMark = (a: Spot, b: Spot) => a !== b && Math.abs(a.rect.y - b.rect.y) <= 4

function rowsOf(marks: Spot[]): Spot[][] {
  const rows: Spot[][] = []
  for (const mark of inRows(marks, ({ rect }) => rect)) {
    const last = rows.at(-1)?.at(-1)?.rect
    if (last && Math.abs(last.y - mark.rect.y) <= 4 && last.x < mark.rect.x) rows.at(-1)!.push(mark)
    else rows.push([mark])
  }
  return rows
}

/** A group of round buttons is named after its question. */
export function nameGroups(marks: Spot[], captions: Captions, names: Names): void {
  const questions = new Map<number, string>()
  for (const mark of marks) {
    if (!mark.group) continue
    if (!questions.has(mark.group)) questions.set(mark.group, questionOf(mark, captions))
    names.set(mark, questions.get(mark.group)!)
  }
}

/** The words before its row, or over it. */
export function questionOf({ rect }: Spot, captions: Captions): string {
  const isFree = ({ spot, telling }: Caption) => !spot && telling
  const { reach } = BEFORE_TABLE
  const before = captionBeside(captions, rect, 'left', { reach, overRules: reach, fits: isFree })
  const over = captionsOver(captions, { ...rect, w: 0 })
    .filter(({ caption }) => isFree(caption))
    .sort((a, b) => a.cost - b.cost)
  const question = before?.caption ?? over[0]?.caption
  return question ? cleanLabel(wholeCaption(captions, question)) : ''
}
