// How wide the characters of the generic fonts are, for the build: exports set text in fonts that have the
// same advances as those that the program brings.
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import * as hb from 'harfbuzzjs'
import { FONT_FILES } from './font-files.mjs'
import { ROOT } from './root.mjs'

const KINDS = { sans: 'Sans', serif: 'Serif', mono: 'Mono' }
const STYLES = ['Regular', 'Bold', 'Italic', 'BoldItalic']
const CHARACTERS = Array.from({ length: 95 }, (_, i) => String.fromCharCode(32 + i)).join('')

/** The advances from the space to "~", in thousandths of an em. */
function advancesOf(name) {
  const face = new hb.Face(new hb.Blob(readFileSync(join(ROOT, FONT_FILES[name]))))
  const buffer = new hb.Buffer()
  buffer.addText(CHARACTERS)
  buffer.guessSegmentProperties()
  const plain = ['kern', 'liga', 'clig', 'calt'].map(tag => new hb.Feature(tag, 0))
  hb.shape(new hb.Font(face), buffer, plain)
  return buffer.getGlyphPositions().map(({ xAdvance }) => Math.round((1000 * xAdvance) / face.upem))
}

export const genericAdvances = () =>
  Object.fromEntries(
    Object.entries(KINDS).map(([generic, kind]) => [
      generic,
      STYLES.map(style => advancesOf(`Liberation${kind}-${style}.ttf`))
    ])
  )
