// The standard fonts with letters, and the shipped Liberation faces that stand in for them, with the same widths.
import { withoutSubsetTag } from './font-names'

/** The regular, bold, italic and bold italic font of each family. */
export const STANDARD_FAMILIES = {
  Helvetica: ['Helvetica', 'Helvetica-Bold', 'Helvetica-Oblique', 'Helvetica-BoldOblique'],
  Times: ['Times-Roman', 'Times-Bold', 'Times-Italic', 'Times-BoldItalic'],
  Courier: ['Courier', 'Courier-Bold', 'Courier-Oblique', 'Courier-BoldOblique']
}
type StandardFamily = keyof typeof STANDARD_FAMILIES

export const STD_TEXT_FONTS = Object.values(STANDARD_FAMILIES).flat()

export const standardFont = (family: StandardFamily, bold = false, italic = false): string =>
  STANDARD_FAMILIES[family][Number(bold) + 2 * Number(italic)]!

const NUMBERED = ['Courier', 'Helvetica', 'Times'] as const

/** What the font number of a text box stands for, from 0 to 11: each family's regular, bold, bold italic and italic. */
export function numberedFont(number = -1) {
  const family = NUMBERED[Math.floor(number / 4)]
  const style = number % 4
  return family && { family, bold: style === 1 || style === 2, italic: style > 1 }
}

const LIB_FAMILIES = ['Sans', 'Serif', 'Mono']
const LIB_STYLES = ['Regular', 'Bold', 'Italic', 'BoldItalic']
const LIB_FONTS = new Map(
  STD_TEXT_FONTS.map((name, i) => [
    name,
    `Liberation${LIB_FAMILIES[i >> 2]}-${LIB_STYLES[i % 4]}.ttf`
  ])
)

/** The file in the program's fonts folder for a standard font; Symbol and ZapfDingbats have none. */
export const libFileFor = (name: string): string | null => LIB_FONTS.get(name) ?? null

/** The families with a standard font's widths, and its regular, bold, italic and bold italic names. */
const FAMILIES: [RegExp, string[]][] = [
  [/^(Helvetica|Arial|LiberationSans|Arimo|NimbusSans|Helv\b)/i, STANDARD_FAMILIES.Helvetica],
  [/^(Times|LiberationSerif|Tinos|NimbusRom)/i, STANDARD_FAMILIES.Times],
  [/^(Courier|LiberationMono|Cousine|NimbusMono|Cour\b)/i, STANDARD_FAMILIES.Courier]
]

/** The standard font that a base name such as "Arial,BoldItalic" stands for. */
export function standardFontFor(baseName: string): string | undefined {
  const name = withoutSubsetTag(baseName)
  const style =
    (/bold|black|heavy|demi/i.test(name) ? 1 : 0) + (/italic|oblique/i.test(name) ? 2 : 0)
  return FAMILIES.find(([family]) => family.test(name))?.[1][style]
}
