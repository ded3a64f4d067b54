// What the printer's paper makes of the pages on it, in words for the preview.
import { type PrintSheet, paperName } from './layouts'

const SLACK = 0.01

function remarksOf(sheet: PrintSheet): string {
  const { w, h, wanted, isOddSize, scale = 1, places } = sheet
  const remarks: string[] = []
  if (wanted) {
    const size = scale < 0.995 ? `, at ${Math.round(100 * scale)}% of its size` : ''
    const [missing, fed] = [paperName(wanted.w, wanted.h), paperName(w, h)]
    remarks.push(`The printer has no ${missing} paper. This prints on ${fed}${size}.`)
  }
  if (isOddSize) remarks.push('The printer will ask for paper of this size.')
  const isCut = places.some(
    ({ x, y, ...place }) => Math.min(x, y, w - x - place.w, h - y - place.h) < -SLACK
  )
  if (isCut) remarks.push('What lies beyond the edges of the sheet is cut off.')
  return remarks.join(' ')
}

/** The remarks on the sheet that shows, or else on the first that has some. */
export function remarkOn(sheets: PrintSheet[], shown: number): string {
  const own = sheets[shown] && remarksOf(sheets[shown])
  if (own) return own
  const other = sheets.findIndex(remarksOf)
  return other < 0 ? '' : `Sheet ${other + 1}: ${remarksOf(sheets[other]!)}`
}
