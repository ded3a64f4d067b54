// Text as a flat list of runs, each with one look, and the markers of lists in it.
import type { ListMarker } from '../../../common/list-markers'
import type { RichRun, TextLook } from '../../../engine/editing/editing-types'

export type { RichRun, TextLook }

export function sameLook(a: TextLook, b: TextLook): boolean {
  return (
    (['bold', 'italic', 'underline', 'strike', 'script'] as const).every(
      key => a[key] === b[key]
    ) &&
    a.color.toLowerCase() === b.color.toLowerCase() &&
    Math.abs(a.size - b.size) < 0.01
  )
}

export const runText = (runs: RichRun[]): string => runs.map(run => run.text).join('')

/** Without empty runs, and with neighbours of the same look joined. */
export function mergeRuns(runs: RichRun[]): RichRun[] {
  const merged: RichRun[] = []
  for (const run of runs) {
    const last = merged.at(-1)
    if (last && sameLook(last, run)) last.text += run.text
    else if (run.text) merged.push({ ...run })
  }
  return merged
}

export function allBaseLook(runs: RichRun[], base: TextLook): boolean {
  return runs.every(run => sameLook(run, base) || /^\n*$/.test(run.text))
}

/** Changes the look of the text from `start` up to `end`. */
export function restyleRange(
  runs: RichRun[],
  start: number,
  end: number,
  change: (run: RichRun) => Partial<TextLook>
): RichRun[] {
  let at = 0
  const cut = runs.flatMap(run => {
    const [from, to] = [start, end].map(offset => Math.max(0, offset - at))
    at += run.text.length
    const inside = run.text.slice(from, to)
    return [
      { ...run, text: run.text.slice(0, from) },
      { ...run, ...(inside && change(run)), text: inside },
      { ...run, text: run.text.slice(to) }
    ]
  })
  return mergeRuns(cut)
}

/** "#rrggbb" for the hexadecimal and rgb() forms; any other text stays. */
export function cssColorToHex(color: string | null | undefined): string {
  const text = color?.trim() ?? ''
  if (/^#[\da-f]{3}$/i.test(text)) return text.replace(/\w/g, '$&$&').toLowerCase()
  if (/^#[\da-f]{6}$/i.test(text)) return text.toLowerCase()
  const parts = /^rgba?\(\s*(\d+)[\s,]+(\d+)[\s,]+(\d+)/i.exec(text)?.slice(1)
  const hex = (part: string) => Math.min(255, Number(part)).toString(16).padStart(2, '0')
  return parts ? `#${parts.map(hex).join('')}` : text
}

export const BULLET = '• '

export const nextMarker = ({ text, gap }: ListMarker): string =>
  text.replace(/^\d+/, number => String(Number(number) + 1)) + gap

/** The starts of the lines that a range touches. A range that ends at a line's start leaves that line out. */
export function lineStartsIn(text: string, start: number, end: number): number[] {
  const starts = [text.slice(0, start).lastIndexOf('\n') + 1]
  for (let at = text.indexOf('\n', start); at >= 0 && at + 1 < end; at = text.indexOf('\n', at + 1))
    starts.push(at + 1)
  return starts
}
