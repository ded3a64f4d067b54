// The bullets, numbers and letters with which the entries of a list begin. Markdown has marks of its own, and
// so have the questions of a form ("12a.").
import { fromRoman, ROMAN_NUMERAL } from './roman'

/** They look alike in every font. */
export const BULLET_SIGNS = '•·∙▪▫◦‣⃁●○■□◆❖▶►▸➢➤✓✔'
/** Bullets of Symbol, Wingdings and OpenSymbol: in the Private Use Area, where other fonts show a box. */
const SYMBOL_BULLETS = '\uf095\uf0a7\uf0b7'
/** Other signs of theirs that word processors offer as bullets. At another place they may mean something else. */
const SYMBOL_SIGNS = '\uf06e\uf071\uf076\uf0a8\uf0d8\uf0fc'

const BULLET = `[${BULLET_SIGNS}–—*${SYMBOL_BULLETS}${SYMBOL_SIGNS}-]`
const NUMBER = '\\d{1,3}[.)]'
const CLAUSE = `\\(?(?:\\d{1,3}|\\p{L}|${ROMAN_NUMERAL})[.)]`
/** "2.1" is often a figure, so it only counts a section where it stands alone. */
const SECTION = '\\d{1,3}(?:\\.\\d{1,2})+\\.?'

const MARKER = new RegExp(`^(?:(${BULLET})|(${NUMBER})|${CLAUSE})(?=(\\s*))(?!\\S)`, 'u')
const LONE_MARKER = new RegExp(`^(?:[^\\p{L}\\d]|${SECTION}|${CLAUSE})$`, 'u')

export interface ListMarker {
  text: string
  /** The white space between it and the entry. */
  gap: string
  /** "1." and "2)" are numbers; "(1)", "a)" and "iv." count clauses. */
  kind: 'bullet' | 'number' | 'clause'
}

/** The marker with which a text begins. The text of its entry hangs on it, if there is any. */
export function markerOf(text: string): ListMarker | undefined {
  const [marker, bullet, number, gap = ''] = MARKER.exec(text) ?? []
  if (!marker) return undefined
  return { text: marker, gap, kind: bullet ? 'bullet' : number ? 'number' : 'clause' }
}

/** As in "12. März 2026". */
const DATE = /^\d{1,2}\. \p{L}{3,}\.? (?:19|20)\d\d(?!\d)/u

/** The marker of a list as word processors make them. A letter may be an initial: "A. Smith". */
export function listMarkerOf(text: string): ListMarker | undefined {
  const marker = DATE.test(text) ? undefined : markerOf(text)
  return marker?.gap && marker.kind !== 'clause' ? marker : undefined
}

/** Whether the letter or Roman numeral of a text is the next one: "b)" after "a)", "iv." after "iii.". */
export function countsOn(before: string, text: string): boolean {
  const markers = [before, text].map(markerOf)
  if (!markers.every(marker => marker?.kind === 'clause')) return false
  const [last, next] = markers.map(marker => marker!.text.replace(/[().]/g, ''))
  const isNextLetter =
    last.length + next.length === 2 && next.charCodeAt(0) === last.charCodeAt(0) + 1
  return isNextLetter || fromRoman(next) === (fromRoman(last) ?? Number.NaN) + 1
}

/** Whether a text that stands apart is nothing but a marker. Any sign is a bullet there. */
export const isMarker = (text: string): boolean => LONE_MARKER.test(text)

const PLAIN = new RegExp(`[${SYMBOL_BULLETS}]`, 'g')

export const withPlainBullets = (text: string): string => text.replace(PLAIN, '•')
