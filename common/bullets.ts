// Bullets as Symbol, Wingdings and OpenSymbol have them: in the Private Use Area, where other fonts show a box.
const SYMBOL_BULLETS = /[\uf095\uf0a7\uf0b7]/g

export const withPlainBullets = (text: string): string => text.replace(SYMBOL_BULLETS, '•')
