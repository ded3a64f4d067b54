// Which of the printer's papers a sheet is printed on. Lengths are in inches.
import type { PrinterPaper, PrinterPapers } from '../../../host/contract'

export interface Size {
  w: number
  h: number
}

/** A sheet as the printer feeds it. */
export interface FedSheet extends Size {
  /** The size that it should have had, where the printer has no such paper. */
  wanted?: Size
  /** The printer takes it, but nobody keeps such paper in a tray. */
  isOddSize?: boolean
  /** What the printer leaves blank on the left and right, and at the top and bottom. */
  hardMargin?: Size
}

/** Nothing is known of the printer's papers, so it is asked for whatever a sheet needs. */
export const ANY_PAPER: PrinterPapers = { papers: [], takesOthers: true }

/** By how much a sheet's sides may differ from those of a paper that is its own. */
const TOLERANCE = 0.08
/** An A4 page on Letter paper loses no more than blank margins. */
const NEARLY_WHOLE = 0.93
/** How much larger pages must come out on another paper than the usual: a printer may have to wait for it. */
const WORTH_WAITING = 1.25

export function turned({ w, h }: Size, landscape: boolean): Size {
  const [short, long] = [Math.min(w, h), Math.max(w, h)]
  return landscape ? { w: long, h: short } : { w: short, h: long }
}

/**
 * The paper of the wanted size, or else the nearest that takes the whole sheet. `fixed` is the room that
 * the sheet's page needs, where that must not shrink.
 */
export function fedSheet(wanted: Size, printer: PrinterPapers, fixed?: Size): FedSheet {
  const { papers, takesOthers, largest } = printer
  const [usual] = papers
  if (!usual) return wanted
  const onPaper = ({ w, h, hardMargin }: PrinterPaper): FedSheet => {
    const size = turned({ w, h }, wanted.w > wanted.h)
    if (!hardMargin) return size
    const isTurned = size.w > size.h !== w > h
    return {
      ...size,
      hardMargin: isTurned ? { w: hardMargin.h, h: hardMargin.w } : hardMargin
    }
  }
  const own = papers.find(size => {
    const { w, h } = onPaper(size)
    return Math.max(Math.abs(w - wanted.w), Math.abs(h - wanted.h)) <= TOLERANCE
  })
  if (own) return onPaper(own)
  const needed = fixed ?? wanted
  const fits = (paper: PrinterPaper) => {
    const { w, h } = onPaper(paper)
    return Math.min(w / needed.w, h / needed.h)
  }
  const bySize = papers.toSorted((a, b) => a.w * a.h - b.w * b.h)
  const whole = [usual, ...bySize].find(paper => fits(paper) >= NEARLY_WHOLE)
  const isTaken = takesOthers && (!largest || fits({ name: '', ...largest }) >= 1)
  if (!whole && fixed && isTaken) return { ...fixed, isOddSize: true }
  const best = whole ?? bySize.reduce((best, one) => (fits(one) > fits(best) ? one : best))
  const mayShrink = !whole || !fixed
  const isWorthIt = Math.min(1, fits(best)) > WORTH_WAITING * fits(usual)
  return { ...onPaper(mayShrink && !isWorthIt ? usual : best), wanted }
}
