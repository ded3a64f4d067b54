// What a font tells of whoever made or ordered it. A firm's own font has its name; all else that is written in fonts,
// such as years, licenses and the codes of characters, is there by chance.
import { friendlyFont, withoutSubsetTag } from '../../common/font-names'
import { standardFontFor } from '../../common/standard-fonts'

const NAMES = new Set(['BaseFont', 'FontName', 'FontFamily'])
const VOCABULARY = new Set([
  ...['CharSet', 'CMapName', 'FontStretch', 'Panose', 'Style'],
  ...['ToUnicode', 'Encoding', 'CIDToGIDMap', 'CIDSet']
])

/** Stands for the entry of a font that everybody has: its notice names its maker. */
export const COMMON_FONT_FILE = 'CommonFontFile'

/** Behind the sign and the years. */
const OWNER =
  /(?:copyright|©|\(c\))[^\p{L}]*(?:(?:copyright|by|the|c)[^\p{L}]+)*(\p{L}[^\n]{0,99})/giu

/** Whether the text under an entry of a font tells redacted words. `key` is that of the entry. */
export function fontMentions(text: string, key: string, words: RegExp): boolean {
  if (VOCABULARY.has(key)) return false
  if (key === COMMON_FONT_FILE) return spellsOut(text, words)
  if (key.startsWith('FontFile'))
    return (
      spellsOut(text, words) ||
      Array.from(text.matchAll(OWNER)).some(([, owner]) => owner!.search(words) === 0)
    )
  if (!NAMES.has(key)) return text.search(words) >= 0
  const names = [withoutSubsetTag(text), friendlyFont(text)]
  return !isEverybodys(text) && names.some(name => name.search(words) >= 0)
}

export const isEverybodys = (fontName: string) => !!standardFontFor(fontName)

/** Some programs list a subset's letters in the order in which they were first used, which may spell out a name. */
const spellsOut = (text: string, words: RegExp) =>
  text.split('\n').some(run => run.search(words) >= 0 && new Set(run).size === run.length)
