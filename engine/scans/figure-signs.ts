// The points and commas of a scan's figures. They are the smallest marks on a page, and a figure is worth nothing
// without them.
import type { Rect } from '../types'

/** One sign can't part both thousands and decimals: in small type commas and points look alike. */
export const AMBIGUOUS = /\d([.,])\d{3}\1\d{1,2}(?!\d)/

/** What parts the decimals of most figures. */
export function decimalSign(figures: string[]): string {
  const signs = figures.flatMap(text => /^\D*\d.*([.,])\d\d\D*$/.exec(text)?.[1] ?? [])
  return 2 * signs.filter(sign => sign === ',').length > signs.length ? ',' : '.'
}

/** "69.636.41" has lost a comma's tail. */
export const withDecimals = (text: string, decimal: string): string =>
  AMBIGUOUS.test(text)
    ? text
        .replace(/[.,](?=.*[.,])/g, decimal === '.' ? ',' : '.')
        .replace(/[.,](?!.*[.,])/, decimal)
    : text

/** Signs where they make sense: thousands are parted by one sign, and decimals by another. */
export const GROUPED =
  /^[(-]?(?:\d+(?:[.,]\d+)?|\d{1,3}([.,])\d{3}(?:\1\d{3})*(?:(?!\1)[.,]\d+)?)[^\d.,]*$/
/** In heights of a digit: no point is higher, though faint commas may be lower. */
const COMMA = 0.27
/** The usual width of one, in its height. */
const WIDTH = 0.7

/**
 * The digits as they were read, with the points and commas that their ink shows: recognition is good at digits, and
 * passes over small signs or takes one for the other.
 */
export function withInkSigns(guess: string, signs: Rect[], digit: number): string {
  if (!/^[(-]?\d[\d.,:]*\d(?!\d)/.test(guess)) return guess
  const foot = Math.max(...signs.filter(({ h }) => h > digit / 2).map(({ y, h }) => y + h))
  const isLow = ({ y, h }: Rect) => h < digit / 2 && y + h / 2 > foot - digit / 3
  const read = [...guess.replace(/[.,:]/g, '')]
  const isShare = guess.endsWith('%')
  // Digits may run together.
  const countOf = ({ w }: Rect) => (isShare ? 1 : Math.max(1, Math.round(w / (WIDTH * digit))))
  const rest = signs.reduce((sum, sign) => sum + (isLow(sign) ? 0 : countOf(sign)), 0)
  // They may also be broken.
  if (isShare ? rest < read.length || signs[0].w > digit : rest !== read.length) return guess
  const before = [...guess].filter(char => /[.,:]/.test(char))
  const count = signs.filter(isLow).length
  let [text, at, next] = ['', 0, 0]
  for (const sign of signs)
    if (isLow(sign)) {
      const own = before.length === count ? before[next++]! : '.'
      text += sign.h > COMMA * digit ? ',' : own
    } else {
      text += read.slice(at, at + countOf(sign)).join('')
      at += countOf(sign)
    }
  return GROUPED.test(text) ? text : guess
}
