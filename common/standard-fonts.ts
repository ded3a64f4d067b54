// The shipped Liberation faces that stand in for the standard PDF fonts, with the same widths.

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

/** The file in the program's fonts folder for a standard font; Symbol and ZapfDingbats have none. */
export function libFileFor(name: string): string | null {
  return Object.hasOwn(LIB_FONTS, name) ? LIB_FONTS[name] : null
}
