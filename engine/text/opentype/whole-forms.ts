// A GSUB table that shows several characters as one glyph, and none of them by itself (OpenType, "GSUB").
import { words } from './sfnt'

/** The glyphs of the characters, and the one that stands for them all. */
interface WholeForm {
  parts: number[]
  glyph: number
}

const tag = (name: string) => [0, 2].map(at => name.charCodeAt(at) * 256 + name.charCodeAt(at + 1))
const [SINGLE, LIGATURE] = [1, 4]

/** Tables one after the other, behind `head` and their offsets from its start. */
function listed(head: number[], tables: number[][]): number[] {
  let at = 2 * (head.length + tables.length)
  const offsets = tables.map(table => {
    const offset = at
    at += 2 * table.length
    return offset
  })
  return [...head, ...offsets, ...tables.flat()]
}

const coverage = (glyphs: number[]) => [1, glyphs.length, ...glyphs]
const lookup = (type: number, table: number[]) => listed([type, 0, 1], [table])

/**
 * For the script "DFLT" alone, so that browsers leave the characters in the order in which they are typed. Those of no
 * form become .notdef, and the browser takes them from another font.
 */
export function wholeForms(forms: WholeForm[]): Uint8Array {
  const all = [...new Set(forms.flatMap(({ parts }) => parts))].sort((a, b) => a - b)
  const firsts = all.filter(first => forms.some(({ parts }) => parts[0] === first))
  const sets = firsts.map(first => {
    const own = forms.filter(({ parts }) => parts[0] === first)
    own.sort((a, b) => b.parts.length - a.parts.length)
    const ligatures = own.map(({ parts, glyph }) => [glyph, parts.length, ...parts.slice(1)])
    return listed([own.length], ligatures)
  })
  // The offset of the first table, which says what the others are for, comes before their number.
  const [, , covered, ...rest] = listed([0, 0], [coverage(firsts), ...sets])
  const ligatures = [1, covered!, sets.length, ...rest]
  const others = [2, 2 * (3 + all.length), all.length, ...all.map(() => 0), ...coverage(all)]
  const scripts = [1, ...tag('DFLT'), 8, 4, 0, 0, 0xffff, 1, 0]
  const features = [1, ...tag('ccmp'), 8, 0, 2, 0, 1]
  const lookups = listed([2], [lookup(LIGATURE, ligatures), lookup(SINGLE, others)])
  return words(listed([1, 0], [scripts, features, lookups]))
}
