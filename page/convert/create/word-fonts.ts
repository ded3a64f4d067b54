// The fonts that a Word document names, with a generic one for computers that lack them.
import { byName } from '../../../common/by-name'
import type { XmlElement } from '../../../common/xml-reader'
import type { FontOf } from './word-css'
import { all, first, valOf } from './word-xml'

/**
 * Turns the font element of a run into a CSS font-family list: the theme's typeface or else the
 * ASCII font, then a differing East Asian one, then a generic family looked up through the font
 * table. Theme and table are read once, and the returned function reuses them for each call.
 */
const GENERIC = byName<string>({ roman: 'serif', swiss: 'sans-serif', modern: 'monospace' })

export function fontReader(theme: XmlElement | null, table: XmlElement | null): FontOf {
  const themeFonts = first(first(theme, 'themeElements'), 'fontScheme')
  const families = new Map(
    all(table, 'font').map(it => [it.attributes.get('w:name'), valOf(it, 'family') ?? ''] as const)
  )
  // Characters that could end the CSS string or its rule are dropped from the name.
  const quoted = (name: string) => `"${name.replace(/["\\;{}<>]/g, '')}"`
  return fonts => {
    const part = fonts?.attributes.get('w:asciiTheme')
    const ofTheme = first(themeFonts, part?.startsWith('major') ? 'majorFont' : 'minorFont')
    // An empty typeface counts as none, so the ASCII font steps in.
    const named = part && first(ofTheme, 'latin')?.attributes.get('typeface')
    const font = named || fonts?.attributes.get('w:ascii')
    if (!font) return undefined
    const asian = fonts?.attributes.get('w:eastAsia')
    const generic = GENERIC.get(families.get(font) ?? '')
    return [quoted(font), asian && asian !== font && quoted(asian), generic]
      .filter(Boolean)
      .join(', ')
  }
}
