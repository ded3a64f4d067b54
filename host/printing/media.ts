// The paper that CUPS is asked for, chosen from the PageSize keywords that a printer offers.
import { PAPER_TOLERANCE, type SpoolSheet } from './spool-job'

export interface Media {
  /** The value of the option "media". */
  name: string
  /** Inches, as the paper is fed. */
  w: number
  h: number
}

/** The inches of a tile's width and height that are always blank. */
const TILE_MARGINS = 0.5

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
    B4: mm(257, 364),
    B5: mm(182, 257),
    ISOB4: mm(250, 353),
    ISOB5: mm(176, 250),
    AnsiC: [17, 22],
    AnsiD: [22, 34],
    AnsiE: [34, 44],
    ARCHC: [18, 24],
    ARCHD: [24, 36],
    ARCHE: [36, 48],
    Env10: [4.125, 9.5],
    EnvDL: mm(110, 220),
    EnvC5: mm(162, 229)
  })
)

/** Null for a keyword that doesn't tell its size. A suffix such as ".Fullbleed" doesn't change it. */
function mediaNamed(name: string): Media | null {
  const base = name.replace(/\.[A-Za-z]+$/, '')
  const [, across, down, unit] =
    /^([\d.]+)x([\d.]+)(mm)?$/.exec(base) ?? /^w([\d.]+)h([\d.]+)$/.exec(base) ?? []
  const perInch = base.startsWith('w') ? 72 : unit ? 25.4 : 1
  const [w, h] = SIZES.get(base) ?? [Number(across) / perInch, Number(down) / perInch]
  return w && h ? { name, w, h } : null
}

const sidesOf = ({ w, h }: { w: number; h: number }) => [Math.min(w, h), Math.max(w, h)]

export function isSizeOf(media: Media, sheet: SpoolSheet): boolean {
  const sides = sidesOf(sheet)
  return sidesOf(media).every((side, i) => Math.abs(side - sides[i]) <= PAPER_TOLERANCE)
}

/**
 * The paper of the sheet's size. Without one it is the printer's usual paper, since asking for an odd
 * size makes a printer wait for it; only a sheet that must keep its size and wouldn't fit does that.
 */
export function mediaFor(sheet: SpoolSheet, offered: string[], usual = ''): Media {
  const own = [usual, ...offered].map(mediaNamed).find(media => media && isSizeOf(media, sheet))
  if (own) return own
  const [w, h] = sidesOf(sheet)
  const custom = { name: `Custom.${Math.round(w * 72)}x${Math.round(h * 72)}`, w, h }
  const loaded = mediaNamed(usual)
  if (!loaded) return custom
  const [short, long] = sidesOf(loaded)
  const overflows = w > short || h > long
  const takesCustom = offered.some(name => name.startsWith('Custom'))
  if (sheet.exact && overflows && takesCustom) return custom
  if (sheet.isTile && Math.max(w - short, h - long) > TILE_MARGINS)
    throw new Error(
      "The printer has no paper as large as the poster's sheets. Choose a smaller paper."
    )
  return loaded
}
