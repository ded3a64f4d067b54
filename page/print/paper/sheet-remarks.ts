// What the printer's paper makes of the pages on it, in words for the preview.
import { type PrintSheet, paperName } from './layouts'
import type { Size } from './papers'

const SLACK = 0.01

const CUT_OFF = 'What lies beyond the edges of the sheet is cut off.'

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
  if (reaches({ w: 0, h: 0 })) remarks.push(CUT_OFF)
  else if (reaches(hardMargin)) {
    const blank = +Math.max(hardMargin.w, hardMargin.h).toFixed(2)
    remarks.push(`The printer leaves up to ${blank} in blank at the edges of the sheet.`)
  }
  return remarks.join(' ')
}

/**
 * The remarks on the sheet that shows, or else on the first that has some. A page that loses a part of
 * itself comes before all else, whichever sheet it is on.
 */
export function remarkOn(sheets: PrintSheet[], shown: number): string {
  const all = sheets.map(remarksOf)
  const about = (sheet: number) =>
    sheet === shown ? all[sheet]! : `Sheet ${sheet + 1}: ${all[sheet]}`
  const isCut = (remark = '') => remark.includes(CUT_OFF)
  const cut = isCut(all[shown]) ? shown : all.findIndex(isCut)
  const first = all[shown] ? shown : all.findIndex(Boolean)
  const told = [...new Set([cut, first])].filter(sheet => sheet >= 0)
  return told.map(about).join(' ')
}
