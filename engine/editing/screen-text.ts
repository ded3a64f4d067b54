// A block's fonts and spacing for a browser, so that its text looks the same while it is edited.
import { mirrored } from '../../common/bidi'
import { groupBy } from '../../common/group-by'
import { hasOneForm } from '../../common/scripts'
import type { PathPoint } from '../content/objects/path-points'
import { type OutlineGlyph, outlineFont } from '../text/opentype/outline-font'
import type { ScreenText, TextLook } from './editing-types'
import type { Cluster, OldText } from './old-text'
import { type PageGlyphs, sizeOf } from './page-glyphs'

export function screenTextOf(
  glyphs: PageGlyphs,
  { clusters, turnedFonts }: OldText
): Omit<ScreenText, 'runs' | 'breaks' | 'align'> {
  const tracking = trackingIn(clusters)
  const space = spaceIn(clusters) - tracking
  const uses = new Map<string, { cluster: Cluster; count: number }>()
  for (const cluster of clusters) {
    const { look, like, text } = cluster
    if (!text.trim()) continue
    const key = [look.bold, look.italic, like.style.font].join()
    const use = uses.get(key) ?? { cluster, count: 0 }
    use.count++
    uses.set(key, use)
  }
  // A font for each style. Its glyphs come from the font that sets most, and then from the others.
  const styles = new Map<string, { look: TextLook; glyphs: Map<string, OutlineGlyph> }>()
  const forms = formsOf(glyphs, clusters)
  for (const { cluster } of [...uses.values()].sort((a, b) => b.count - a.count)) {
    const { look, like } = cluster
    const style = [look.bold, look.italic].join()
    const { glyphs: chosen } = styles.get(style) ?? { glyphs: new Map<string, OutlineGlyph>() }
    styles.set(style, { look, glyphs: chosen })
    const isTurned = turnedFonts.has(like.style.font)
    // The browser needs a font of its own for letters that join or stack: the PDF has only some of their forms.
    for (const outline of glyphs.font(like.style.font)!.outlines()) {
      const glyph = isTurned ? { ...outline, char: mirrored(outline.char) } : outline
      if (!chosen.has(glyph.char) && hasOneForm(glyph.char)) chosen.set(glyph.char, glyph)
    }
  }
  const fonts = [...styles.values()]
    .map(({ look: { bold, italic }, glyphs: chosen }) => {
      const own = forms.filter(({ look }) => look.bold === bold && look.italic === italic)
      return { bold, italic, chosen: [...chosen.values()], own }
    })
    .filter(({ chosen, own }) => chosen.length || own.length)
    .map(({ bold, italic, chosen, own }) => {
      const all = [...chosen, { char: ' ', advance: space, points: [] }]
      return { bold, italic, data: outlineFont(all, own) }
    })
  return { fonts, tracking }
}

/** Scripts whose letters change places and shapes within a syllable, but not from one to the next. */
const SYLLABIC = /^[\u0900-\u0dff\u1000-\u109f\u1780-\u17ff]+$/

/** The syllables of such a text as they look on the page. Many a computer has no font for them. */
function formsOf(glyphs: PageGlyphs, clusters: Cluster[]): (OutlineGlyph & { look: TextLook })[] {
  const syllables = new Map<string, Cluster>()
  for (const cluster of clusters) {
    const { text, look } = cluster
    if (SYLLABIC.test(text) && cluster.glyphs.length)
      syllables.set([text, look.bold, look.italic].join(), cluster)
  }
  const outlines = new Map<string, PathPoint[]>()
  const used = [...syllables.values()].flatMap(cluster => cluster.glyphs)
  for (const [font, own] of groupBy(used, ({ style }) => style.font)) {
    const codes = [...new Set(own.map(({ code }) => code))]
    const found = glyphs.font(font)!.outlinesOf(codes)
    for (const [i, code] of codes.entries()) outlines.set(`${font} ${code}`, found[i]!)
  }
  return Array.from(syllables.values(), cluster => {
    const { text, like, look, x, w, kern } = cluster
    const points = cluster.glyphs.flatMap(({ style, code, ...glyph }) =>
      outlines.get(`${style.font} ${code}`)!.map(point => ({
        ...point,
        x: point.x + emsOf(glyph.x - x, cluster),
        y: point.y + emsOf(glyph.y - like.y, cluster)
      }))
    )
    return { char: text, look, advance: emsOf(w - kern, cluster), points }
  })
}

const emsOf = (length: number, { like }: Cluster) => length / sizeOf(like.style)

function trackingIn(clusters: Cluster[]): number {
  const isLetter = (cluster?: Cluster) => !!cluster?.text.trim() && cluster.glyphs.length > 0
  const kerns = clusters
    .filter((cluster, i) => isLetter(cluster) && isLetter(clusters[i + 1]))
    .map(cluster => emsOf(cluster.kern, cluster))
    .filter(kern => Math.abs(kern) < MAX_TRACKING)
  return kerns.length ? kerns.reduce((sum, kern) => sum + kern, 0) / kerns.length : 0
}

/** Wider gaps are tab stops, or lie between the dots of a leader. */
const MAX_TRACKING = 0.22

/** The narrowest usual space: a browser can widen those of a justified line, but not narrow them. */
function spaceIn(clusters: Cluster[]): number {
  const spaces = clusters
    .filter(({ text, w, isTab }) => text === ' ' && w > 0 && !isTab)
    .map(cluster => emsOf(cluster.w, cluster))
    .sort((a, b) => a - b)
  return spaces[Math.floor(spaces.length / 20)] ?? 0.25
}
