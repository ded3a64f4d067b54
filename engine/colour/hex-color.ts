// Colours as "#rrggbb", which is how the page knows them.
import { rgbOf } from './converter'

/** "#rgb" or "#rrggbb" as three numbers from 0 to 255; black for anything that can't be read. */
export function parseHexColor(text: string | null | undefined): [number, number, number] {
  const digits = (text || '#000000').replace('#', '')
  const full = digits.length === 3 ? digits.replace(/./g, '$&$&') : digits.slice(0, 6)
  const value = Number.parseInt(full, 16) || 0
  return [(value >> 16) & 255, (value >> 8) & 255, value & 255]
}

/** Of red, green and blue, from 0 to 255. PDFium fills only the lowest byte of each. */
export function hexColor([r, g, b]: Iterable<number>): string {
  const value = ((r & 255) << 16) | ((g & 255) << 8) | (b & 255)
  return `#${value.toString(16).padStart(6, '0')}`
}

/** Of gray, RGB or CMYK components, from 0 to 1; "" for none, which means transparent. */
export function hexOfComponents(parts: number[]): string {
  const [gray] = parts
  const rgb = { 1: [gray, gray, gray], 3: parts, 4: rgbOf(parts) }[parts.length]
  return rgb ? hexColor(rgb.map(part => Math.round(255 * Math.min(1, Math.max(0, part))))) : ''
}
