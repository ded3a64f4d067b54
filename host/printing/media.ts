// The papers of a CUPS printer: the PageSize keywords that it offers, with their sizes.
import type { PrinterPaper, PrinterPapers } from '../contract'
import type { PpdPapers } from './ppd'
import { PAPER_TOLERANCE, type SpoolSheet } from './spool-job'

const mm = (w: number, h: number) => [w / 25.4, h / 25.4]

/** Keywords of the PPD specification 4.3, appendix B; B4 and B5 are the Japanese sizes there. */
const SIZES = new Map(
  Object.entries({
    Letter: [8.5, 11],
    Legal: [8.5, 14],
    Tabloid: [11, 17],
    Ledger: [17, 11],
    Statement: [5.5, 8.5],
    Executive: [7.25, 10.5],
    A0: mm(841, 1189),
    A1: mm(594, 841),
    A2: mm(420, 594),
    A3: mm(297, 420),
    A4: mm(210, 297),
    A5: mm(148, 210),
    A6: mm(105, 148),
    A7: mm(74, 105),
    Folio: mm(210, 330),
    Postcard: mm(100, 148),
    SuperB: [13, 19],
    B4: mm(257, 364),
    B5: mm(182, 257),
    B6: mm(128, 182),
    ISOB4: mm(250, 353),
    ISOB5: mm(176, 250),
    EnvISOB5: mm(176, 250),
    AnsiA: [8.5, 11],
    AnsiB: [11, 17],
    AnsiC: [17, 22],
    AnsiD: [22, 34],
    AnsiE: [34, 44],
    ARCHA: [9, 12],
    ARCHB: [12, 18],
    ARCHC: [18, 24],
    ARCHD: [24, 36],
    ARCHE: [36, 48],
    Env10: [4.125, 9.5],
    EnvDL: mm(110, 220),
    EnvC4: mm(229, 324),
    EnvC5: mm(162, 229),
    EnvC6: mm(114, 162),
    EnvMonarch: [3.875, 7.5]
  })
)

/** Null for a keyword that doesn't tell its size. A suffix such as ".Fullbleed" doesn't change it. */
function paperNamed(name: string): PrinterPaper | null {
  const base = name.replace(/\.[A-Za-z]+$/, '')
  const [, across, down, unit] =
    /(?:^|_)([\d.]+)x([\d.]+)(mm)?(?:in)?$/.exec(base) ?? /^w([\d.]+)h([\d.]+)$/.exec(base) ?? []
  const perInch = base.startsWith('w') ? 72 : unit ? 25.4 : 1
  const [w, h] = SIZES.get(base) ?? [Number(across) / perInch, Number(down) / perInch]
  return w && h ? { name, w, h } : null
}

/** The papers whose size is described, or told by their name. */
export function papersOf(offered: string[], usual = '', described?: PpdPapers): PrinterPapers {
  const paperOf = (name: string): PrinterPaper | null => {
    const known = described?.papers.get(name)
    return known ? { name, ...known } : paperNamed(name)
  }
  const papers = [...new Set([usual, ...offered])].map(paperOf).filter(paper => paper !== null)
  const takesOthers = offered.some(name => name.startsWith('Custom'))
  return { papers, takesOthers, largest: described?.largest }
}

const sidesOf = ({ w, h }: { w: number; h: number }) => [Math.min(w, h), Math.max(w, h)]

/** The paper of the sheet's size: sheets are laid out on those that the printer has. */
export function mediaFor(sheet: SpoolSheet, { papers }: PrinterPapers): PrinterPaper {
  const sides = sidesOf(sheet)
  const own = papers.find(paper =>
    sidesOf(paper).every((side, i) => Math.abs(side - sides[i]) <= PAPER_TOLERANCE)
  )
  const [w, h] = sides
  return own ?? { name: `Custom.${Math.round(w * 72)}x${Math.round(h * 72)}`, w, h }
}
