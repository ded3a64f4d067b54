// The three standard Latin families: their PDF names, and the screen faces that show and measure them.
import { STANDARD_FAMILIES, standardFont } from '../../../common/standard-fonts'
import type { PageObject } from '../../../engine/content/content-types'

export const STD_FAMS: string[] = Object.keys(STANDARD_FAMILIES)

/** `family` may also be the name of one of its fonts. */
export function stdName(family: string, bold = false, italic = false): string {
  const known = (['Times', 'Courier'] as const).find(name => family.startsWith(name))
  return standardFont(known ?? 'Helvetica', bold, italic)
}

/** The standard font that is most like the font of a text object. */
export function stdFont({
  mono,
  serif,
  bold,
  italic
}: Pick<PageObject, 'mono' | 'serif' | 'bold' | 'italic'>): string {
  return stdName(mono ? 'Courier' : serif ? 'Times' : 'Helvetica', bold, italic)
}

const SCREEN_FACES: [prefix: string, faces: string][] = [
  ['Times', '"Times New Roman", Times, "Liberation Serif", serif'],
  ['Courier', '"Courier New", Courier, "Liberation Mono", monospace'],
  ['Noto', '"Noto Sans", "Segoe UI", Arial, sans-serif'],
  ['', 'Arial, Helvetica, "Liberation Sans", sans-serif']
]

export function cssFamily(font: string): string {
  return SCREEN_FACES.find(([prefix]) => font.startsWith(prefix))![1]
}

export interface ScreenFont {
  /** A CSS font-family list. */
  faces: string
  bold: boolean
  italic: boolean
}

let context: OffscreenCanvasRenderingContext2D | undefined
let contextFont = ''

export function screenMetrics(text: string, font: ScreenFont, size: number): TextMetrics {
  if (!context) {
    context = new OffscreenCanvas(1, 1).getContext('2d')!
    // Otherwise each letter is as wide as whole pixels.
    context.textRendering = 'geometricPrecision'
  }
  const wanted = `${font.italic ? 'italic' : ''} ${font.bold ? 'bold' : ''} ${size}px ${font.faces}`
  // Choosing a font takes longer than measuring a line.
  if (wanted !== contextFont) context.font = contextFont = wanted
  return context.measureText(text)
}

/** The width of a text in a standard font, in points. */
export function measure(text: string, font: string, size: number): number {
  const style = { bold: font.includes('Bold'), italic: /Italic|Oblique/.test(font) }
  return screenMetrics(text, { faces: cssFamily(font), ...style }, size).width
}
