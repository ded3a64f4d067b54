// WinAnsiEncoding (ISO 32000-1, annex D.2), in which text is written with the standard fonts. From 32 on it is
// Latin-1, but for the codes from 128 to 159.

const FIRST = 128
/** "\0" where there is none. */
const OWN = '€\0‚ƒ„…†‡ˆ‰Š‹Œ\0Ž\0\0‘’“”•–—˜™š›œ\0žŸ'
/** What it has beyond Latin-1. */
export const WIN_ANSI_SIGNS = OWN.replaceAll('\0', '')

const FITS = new RegExp(`^[\\r\\n\\x20-\\x7e\\xa0-\\xff${WIN_ANSI_SIGNS}]*$`, 'u')

/** Whether a standard font can write the text. */
export const fitsWinAnsi = (text: string): boolean => FITS.test(text)

/** The code of a character that fits. */
export function winAnsiCode(char: string): number {
  const index = OWN.indexOf(char)
  return index < 0 ? char.charCodeAt(0) : FIRST + index
}

/** The characters that fonts show for the codes from 127 to 255. Unused codes show the bullet. */
export const WIN_ANSI_SHOWN = Array.from({ length: 129 }, (_, i) => {
  const char = OWN[i - 1]
  if (i > OWN.length) return String.fromCharCode(127 + i)
  return char && char !== '\0' ? char : '•'
})
  .join('')
  // The space and the hyphen have a second code.
  .replace('\xa0', ' ')
  .replace('\xad', '-')
