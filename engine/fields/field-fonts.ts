// The font in which a field's text is set: the one that it names, as long as that has the glyphs.
import type { FieldFont } from '../../common/forms/form-types'
import { needsShaping } from '../../common/scripts'
import { PageFont } from '../editing/page-font'
import { dictionary } from '../file/edited-file'
import { hexString, type PdfValue, writeValue } from '../file/pdf-syntax'
import { RunFonts, type TextFonts } from '../text/appearance-fonts'
import { STD_FONTS } from '../text/fonts'
import { textOf } from './field-tree'
import type { FileForm } from './open-form'
import type { WidgetLook } from './widget-look'

/** The standard fonts with letters: regular, bold, italic and bold italic of three families. */
const TEXT_FONTS = STD_FONTS.slice(0, 12)
const FAMILIES: FieldFont[] = ['Helvetica', 'Times', 'Courier']

/** In ems, for a font whose space can't be found. */
const SPACE = 0.278

/** Measuring a font takes longer than drawing a field. By the file that a document was opened from. */
const measured = new WeakMap<object, Map<string, TextFonts>>()

export function fontsFor(
  { engine, file, origin, unshown }: FileForm,
  look: WidgetLook,
  text: string
): TextFonts {
  const known = measured.get(origin) ?? new Map<string, TextFonts>()
  measured.set(origin, known)
  const once = <Fonts extends TextFonts>(key: string, make: () => Fonts) => {
    if (!known.has(key)) known.set(key, make())
    return known.get(key) as Fonts
  }
  const { ownFont, bold, italic } = look
  const dict = file.dict(ownFont)
  const isEmbedded = [...file.dict(dict.get('FontDescriptor')).keys()].some(key =>
    key.startsWith('FontFile')
  )
  const isStandard = !isEmbedded && TEXT_FONTS.includes(textOf(file, dict.get('BaseFont')))
  if (ownFont && !isStandard && !needsShaping(text)) {
    const make = () => new OwnFont(new PageFont(engine, file, ownFont), ownFont)
    const font = once(writeValue([ownFont, dict]), make)
    if (font.has(text)) return font
  }
  const name = TEXT_FONTS[4 * FAMILIES.indexOf(look.font) + Number(bold) + 2 * Number(italic)]
  const fonts = new RunFonts(engine, text, name)
  for (const character of fonts.missing) unshown.add(character)
  return fonts
}

/** A font of the form's default resources. */
class OwnFont implements TextFonts {
  constructor(
    private readonly font: PageFont,
    private readonly value: PdfValue
  ) {}

  private codeFor(char: string): string | undefined {
    if (char !== ' ') return this.font.codeFor(char)
    const isSimple = this.font.split('  ').length === 2
    return isSimple && this.font.info(' ').text === ' ' ? ' ' : undefined
  }

  has(text: string): boolean {
    return Array.from(text.replace(/\s/g, '')).every(char => this.codeFor(char))
  }

  width(line: string): number {
    return Array.from(line, char => this.codeFor(char)).reduce(
      (sum, code) => sum + (code ? this.font.info(code).advance : SPACE),
      0
    )
  }

  write(line: string, size: string): string {
    const codes = Array.from(line, char => this.codeFor(char))
    const shown = codes.map(code => (code ? hexString(code) : ` ${-1000 * SPACE} `))
    return `/VelmF ${size} Tf [${shown.join('').replaceAll('><', '')}] TJ`
  }

  resources() {
    return dictionary({ VelmF: this.value })
  }
}
