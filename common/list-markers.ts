// The bullets and numbers with which the entries of a list begin.

/** Bullets of Symbol, Wingdings and OpenSymbol: in the Private Use Area, where other fonts show a box. */
const SYMBOL_BULLETS = '\uf095\uf0a7\uf0b7'
/** Other signs of theirs that word processors offer as bullets. At another place they may mean something else. */
const SYMBOL_SIGNS = '\uf06e\uf071\uf076\uf0a8\uf0d8\uf0fc'

/** The sources of patterns. */
export const BULLETS = `[•·∙▪▫◦‣⁃●○■□➢✓–—*${SYMBOL_BULLETS}${SYMBOL_SIGNS}-]`
export const COUNTERS = '\\d{1,3}[.)]'
/** Any of them, and those that count with letters or Roman numerals. */
export const LIST_MARKERS = `(?:${BULLETS}|\\(?(?:\\d{1,3}|\\p{L}|[ivxIVX]{1,4})[.)])`

const PLAIN = new RegExp(`[${SYMBOL_BULLETS}]`, 'g')

export const withPlainBullets = (text: string): string => text.replace(PLAIN, '•')
