// Typed names in faces that look handwritten.
import { appUrl } from '../../core/addresses'
import { blankCanvas } from './ink'

const LATIN = ['latin', 'latin-ext', 'vietnamese']

/** Family, file name, and the ranges of characters, each of which has a file. */
const BUILT_IN: [string, string, string[]][] = [
  ['TC Dancing Script', 'DancingScript', LATIN],
  ['TC Great Vibes', 'GreatVibes', [...LATIN, 'cyrillic']]
]

export const SIGN_FONTS = [
  { font: '"TC Dancing Script", cursive' },
  { font: '"TC Great Vibes", cursive' },
  { font: '"Segoe Script", "TC Dancing Script", cursive', needsWindows: true },
  { font: '"Ink Free", "Segoe Print", "TC Dancing Script", cursive', needsWindows: true }
]

const NAME_FONT =
  '"Segoe Script", "Lucida Handwriting", "Brush Script MT", "URW Chancery L", "TC Dancing Script", cursive'

let loading: Promise<unknown> | undefined

/** A canvas draws with a fallback instead of waiting for a face. */
export function loadHandwriting(): Promise<unknown> {
  loading ??= Promise.all(
    BUILT_IN.flatMap(([family, file, subsets]) =>
      subsets.map(async subset => {
        const source = `url(${appUrl('bundle', `fonts/${file}-${subset}.woff2`)})`
        document.fonts.add(await new FontFace(family, source).load())
      })
    )
  )
  return loading
}

/** Sets the largest of the font sizes, in pixels, at which the text fits. */
function fitFont(
  context: CanvasRenderingContext2D,
  text: string,
  font: (sizePx: number) => string,
  { from, to, step, widthPx }: Record<'from' | 'to' | 'step' | 'widthPx', number>
): void {
  context.textBaseline = 'middle'
  for (let size = from; ; size -= step) {
    context.font = font(size)
    if (size <= to || context.measureText(text).width <= widthPx) return
  }
}

export async function typedSignature(text: string, font: string, ink: string) {
  await loadHandwriting()
  // With room for flourishes, which reach beyond the text's width and its line.
  const context = blankCanvas(1520, 440)
  const sizes = { from: 220, to: 40, step: 10, widthPx: 1320 }
  fitFont(context, text, size => `${size}px ${font}`, sizes)
  context.fillStyle = ink
  context.fillText(text, 100, 220, sizes.widthPx)
  return context.canvas
}

/** A PNG data URL, for the box of a certificate signature. */
export async function nameAsPicture(name: string): Promise<string> {
  await loadHandwriting()
  const context = blankCanvas(660, 180)
  const sizes = { from: 110, to: 30, step: 6, widthPx: 570 }
  fitFont(context, name, size => `italic ${size}px ${NAME_FONT}`, sizes)
  // Slanted letters and flourishes reach beyond the text's width.
  const { actualBoundingBoxLeft: left, actualBoundingBoxRight: right } = context.measureText(name)
  context.fillStyle = '#1b2a6b'
  context.fillText(name, 15 + left, 92, sizes.widthPx)
  const cut = blankCanvas(Math.min(left + right, 630) + 30, 180)
  cut.drawImage(context.canvas, 0, 0)
  return cut.canvas.toDataURL()
}
