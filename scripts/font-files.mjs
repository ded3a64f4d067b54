// What the program's fonts folder takes from packages: each file's name there, and its source.

/** These families are the Liberation designs, with the widths of Helvetica, Times and Courier. */
const LIBERATION = { Sans: 'Arimo', Serif: 'Tinos', Mono: 'Cousine' }
const STYLES = {
  Regular: '400Regular',
  Bold: '700Bold',
  Italic: '400Regular_Italic',
  BoldItalic: '700Bold_Italic'
}

const liberation = Object.entries(LIBERATION).flatMap(([kind, family]) =>
  Object.entries(STYLES).map(([style, source]) => [
    `Liberation${kind}-${style}.ttf`,
    `node_modules/@expo-google-fonts/${family.toLowerCase()}/${source}/${family}_${source}.ttf`
  ])
)

const noto = (script, family, styles) =>
  styles
    .map(style => `${family}-${style}.ttf`)
    .map(name => [name, `node_modules/@embedpdf/fonts-${script}/fonts/${name}`])

/** The faces of typed signatures come in one file for each range of characters. */
const handwriting = (name, family, subsets) =>
  subsets.map(subset => [
    `${name}-${subset}.woff2`,
    `node_modules/@fontsource/${family}/files/${family}-${subset}-400-normal.woff2`
  ])

export const FONT_FILES = Object.fromEntries([
  ...liberation,
  ...noto('latin', 'NotoSans', Object.keys(STYLES)),
  ...noto('arabic', 'NotoNaskhArabic', ['Regular', 'Bold']),
  ...noto('hebrew', 'NotoSansHebrew', ['Regular', 'Bold']),
  ...handwriting('DancingScript', 'dancing-script', ['latin', 'latin-ext', 'vietnamese']),
  ...handwriting('GreatVibes', 'great-vibes', ['latin', 'latin-ext', 'vietnamese', 'cyrillic']),
  // The engine loads HarfBuzz as it loads fonts: when it first needs them.
  ['harfbuzz.wasm', 'node_modules/harfbuzzjs/dist/harfbuzz.wasm'],
  ['harfbuzz-subset.wasm', 'node_modules/harfbuzzjs/dist/harfbuzz-subset.wasm']
])
