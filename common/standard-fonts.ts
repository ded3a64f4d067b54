// The shipped Liberation faces that stand in for the standard PDF fonts, with the same widths.
import { withoutSubsetTag } from './font-names'

const LIB_FONTS: Record<string, string> = {
  Helvetica: 'LiberationSans-Regular.ttf',
  'Helvetica-Bold': 'LiberationSans-Bold.ttf',
  'Helvetica-Oblique': 'LiberationSans-Italic.ttf',
  'Helvetica-BoldOblique': 'LiberationSans-BoldItalic.ttf',
  'Times-Roman': 'LiberationSerif-Regular.ttf',
  'Times-Bold': 'LiberationSerif-Bold.ttf',
  'Times-Italic': 'LiberationSerif-Italic.ttf',
  'Times-BoldItalic': 'LiberationSerif-BoldItalic.ttf',
  Courier: 'LiberationMono-Regular.ttf',
  'Courier-Bold': 'LiberationMono-Bold.ttf',
  'Courier-Oblique': 'LiberationMono-Italic.ttf',
  'Courier-BoldOblique': 'LiberationMono-BoldItalic.ttf'
}

/** The standard fonts with letters: four styles of each of three families. */
export const STD_TEXT_FONTS = Object.keys(LIB_FONTS)

/** The file in the program's fonts folder for a standard font; Symbol and ZapfDingbats have none. */
export function libFileFor(name: string): string | null {
  return Object.hasOwn(LIB_FONTS, name) ? LIB_FONTS[name] : null
}

/** The families with a standard font's widths, and its regular, bold, italic and bold italic names. */
const FAMILIES: [RegExp, string[]][] = [
  [/^(Helvetica|Arial|LiberationSans|Arimo|NimbusSans|Helv\b)/i, STD_TEXT_FONTS.slice(0, 4)],
  [/^(Times|LiberationSerif|Tinos|NimbusRom)/i, STD_TEXT_FONTS.slice(4, 8)],
  [/^(Courier|LiberationMono|Cousine|NimbusMono|Cour\b)/i, STD_TEXT_FONTS.slice(8)]
]

/** The standard font that a base name such as "Arial,BoldItalic" stands for. */
export function standardFontFor(baseName: string): string | undefined {
  const name = withoutSubsetTag(baseName)
  const style =
    (/bold|black|heavy|demi/i.test(name) ? 1 : 0) + (/italic|oblique/i.test(name) ? 2 : 0)
  return FAMILIES.find(([family]) => family.test(name))?.[1][style]
}
