// What stands before the decimals where a text says it: "1.200" is one thing in Berlin and another in Boston.
import { CURRENCY } from '../../../common/currencies'
import { type Spoken, signOfLanguage } from './language-sign'
import {
  type DecimalSign,
  DIGITS,
  type Figure,
  type PrintedAmount,
  plain,
  readFigure
} from './printed-amounts'

const MONEY = new RegExp(
  `${CURRENCY} ?-?(${DIGITS})|(${DIGITS}) ?(?:${CURRENCY}(?!\\p{L})|%)`,
  'gu'
)
const ALONE =
  /(?<![\p{L}\d.,/:#]|\d-)(?:\d{1,3}(?: \d{3}){0,4} (?=\d{3}[.,]))?\d[\d.,']{0,30}\d(?![\p{L}\d:/]|[.,-]\S|\.)/gu
/** A day and a month, a month and a year, or an hour and its minutes. */
export const MAY_BE_TIME =
  /^(?:[0-2]?\d|3[01])\.(?:0\d|1[0-2])$|^(?:0?[1-9]|1[0-2])\.(?:19|20)\d\d$|^(?:[01]?\d|2[0-4])\.[0-5]\d$/
/** What is measured behind a figure. */
const UNIT =
  /^ (?:[kmµ]?g|[kcmµn]?m[²³]?|[mcdh]?l|ha|lbs?|oz|°[CF]|[kMG]?Wh?|[kMG]Hz|[kMGT]B|k?Pa|h?Pa|bar)(?![\p{L}\d'’])/u

/** Whether a figure has decimals, and is no section, version or time. "1.200" never gets here. */
function hasDecimals({ whole, decimals }: Figure, text: string, line: string, end: number) {
  if (MAY_BE_TIME.test(text)) return false
  if (whole === '0' || decimals.length > 1) return true
  if (UNIT.test(line.slice(end, end + 8))) return true
  // 2.5 may be a section, and so may 20.5 be in the middle of a text.
  return line === text && (text.includes(',') || whole.length > 1)
}

/**
 * Whether an amount can be read in one way alone, and is no time. A scan's "2.862,554" or "57,8109" is no reason to take
 * all others for decimals.
 */
export const tellsSign = ({ sign, isGrouped, unit, digits, decimals }: PrintedAmount) =>
  !!sign &&
  (isGrouped ? decimals.length !== 3 : decimals.length < 4 && (!!unit || !MAY_BE_TIME.test(digits)))

export type SignCount = Record<DecimalSign, number>

/** How often each sign stands before decimals, and how often it seems to. */
function countSigns(texts: Iterable<string>): { sure: SignCount; likely: SignCount } {
  const sure = { '.': 0, ',': 0 }
  const likely = { '.': 0, ',': 0 }
  for (const text of texts) {
    if (!/[.,]\d/.test(text)) continue
    const line = plain(text)
    for (const [, behind, before] of line.matchAll(MONEY)) {
      const sign = readFigure((behind ?? before!).replace(/\D+$/, ''))?.sign
      if (sign) sure[sign]++
    }
    for (const { 0: printed, index } of line.matchAll(ALONE)) {
      const figure = readFigure(printed)
      if (!figure?.sign) continue
      if (figure.isGrouped) sure[figure.sign]++
      else if (hasDecimals(figure, printed, line, index + printed.length)) likely[figure.sign]++
    }
  }
  return { sure, likely }
}

/** The one that stands there at least so many times as often as the other. */
export function mostOf(count: SignCount, times = 1): DecimalSign | undefined {
  if (count['.'] === count[',']) return undefined
  const [sign, other] = count['.'] > count[','] ? (['.', ','] as const) : ([',', '.'] as const)
  return count[sign] >= times * count[other] ? sign : undefined
}

/** What stands before the decimals in a document; undefined when none of its amounts tells. */
export function decimalSignOf(texts: Iterable<string>): DecimalSign | undefined {
  const { sure, likely } = countSigns(texts)
  return mostOf(sure) ?? mostOf(likely)
}

/** What a document tells of its decimals outside the columns in question. */
export interface Notation extends Spoken {
  /** By amounts that can be read only one way. */
  sure?: DecimalSign
  /** The same of each page, for papers of several countries may have been combined. */
  ofPages?: (DecimalSign | undefined)[]
}

/** So many times as often must one sign stand there as the other. */
const MAJORITY = 2

export function notationOf(pages: string[][], lang?: string): Notation {
  const counts = pages.map(texts => countSigns(texts).sure)
  const sum = (sign: DecimalSign) => counts.reduce((sum, count) => sum + count[sign], 0)
  return {
    sure: mostOf({ '.': sum('.'), ',': sum(',') }, MAJORITY),
    ofPages: counts.map(count => mostOf(count, MAJORITY)),
    ...signOfLanguage(pages.flat(), lang)
  }
}
