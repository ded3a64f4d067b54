// The operations for print shops and archives: preflight, its fixes, and PDF/X and PDF/A copies.
import { preflight } from '../preflight/check'
import { setTrimBoxes, thickenLines } from '../preflight/fixes'
import { fontsToFind } from '../preflight/font-embedding'
import { makeArchival } from '../preflight/pdfa'
import { makePdfx } from '../preflight/pdfx'
import { atOnce, inSteps } from './table'

export const enginePreflightOps = {
  ...inSteps({ preflight, thickenLines, makeArchival, makePdfx }),
  ...atOnce({ fontsToFind, setTrimBoxes })
}
