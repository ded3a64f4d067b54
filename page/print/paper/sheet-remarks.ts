// What the printer's paper makes of the pages on it, in words for the preview.
import { type PrintSheet, paperName } from './layouts'
import type { Size } from './papers'

const SLACK = 0.01

function remarksOf(sheet: PrintSheet): string {
  const { w, h, wanted, isOddSize, scale = 1, places, hardMargin = { w: 0, h: 0 } } = sheet
  const remarks: string[] = []
  if (wanted) {
    const size = scale < 0.995 ? `, at ${Math.round(100 * scale)}% of its size` : ''
    const [missing, fed] = [paperName(wanted.w, wanted.h), paperName(w, h)]
    remarks.push(`The printer has no ${missing} paper. This prints on ${fed}${size}.`)
  }
  if (isOddSize) remarks.push('The printer will ask for paper of this size.')
  const reaches = (margin: Size) =>
    places.some(
      ({ x, y, ...place }) =>
        Math.min(x, w - x - place.w) < margin.w - SLACK ||
        Math.min(y, h - y - place.h) < margin.h - SLACK
    )
  if (reaches({ w: 0, h: 0 })) remarks.push('What lies beyond the edges of the sheet is cut off.')
  else if (reaches(hardMargin)) {
    const blank = +Math.max(hardMargin.w, hardMargin.h).toFixed(2)
    remarks.push(`The printer leaves up to ${blank} in blank at the edges of the sheet.`)
  }
  return remarks.join(' ')
}

/** The remarks on the sheet that shows, or else on the first that has some. */
export function remarkOn(sheets: PrintSheet[], shown: number): string {
  const own = sheets[shown] && remarksOf(sheets[shown])
  if (own) return own
  const other = sheets.findIndex(remarksOf)
  return other < 0 ? '' : `Sheet ${other + 1}: ${remarksOf(sheets[other]!)}`
}
