// Turns a block's new text into pieces that can be laid out. A piece keeps the glyphs of the old text where
// it can, takes new ones from the page's fonts, or is noted as missing.

import { bidiLevels, hasRightToLeft, mirrored } from '../../common/bidi'
import { fontKey, withoutSubsetTag } from '../../common/font-names'
import { groupBy } from '../../common/group-by'
import { BULLET_SIGNS } from '../../common/list-markers'
import { OBJECT } from '../../common/page-objects'
import { hasOneForm, needsShaping, scriptOf } from '../../common/scripts'
import { SCRIPT_RISE, SCRIPT_SIZE } from '../../common/text-metrics'
import { readFont } from '../content/objects/objects'
import { graphemesOf } from '../text/itemize'
import { type BlockChange, type MissingText, type TextLook, UNKNOWN_CHAR } from './editing-types'
import { type Cluster, type OldText, objectOf, readsFromRight, TAB, typedText } from './old-text'
import { plainText } from './page-font'
import {
  type Glyph,
  isSilent,
  type PageGlyphs,
  SOFT_HYPHEN,
  type Span,
  sizeOf,
  widthOf
} from './page-glyphs'
import { matchText } from './text-matching'

export interface Piece {
  text: string
  /** Its offset in the new text. */
  at: number
  /** Positioned from the piece's origin on the baseline. A soft hyphen has those that show it where a line ends. */
  glyphs: Glyph[]
  /** For a new space 0: the layout knows how wide the block's spaces are. */
  w: number
  look: TextLook
  /** The old cluster that it is, or whose font it takes. */
  owner: Cluster
  /** Whether it is that cluster. */
  kept: boolean
  /** Whether it also has that cluster's shape and size. */
  intact: boolean
  /** For a bracket that right-to-left text mirrors: it still reads as it was typed. */
  span?: Span
  /** Its glyphs come from text that is typeset for it, at this size and height. */
  missing?: MissingText & { size: number; rise: number }
}

/** Spaces, bullets, and glyphs that no other font could be asked for. */
const SAME_IN_EVERY_FONT = new RegExp(`^[ ${BULLET_SIGNS}]$|[\\p{Co}\ufffd]`, 'u')

const BULLET = new RegExp(`^[${BULLET_SIGNS}]$`, 'u')

const sameFace = (a: Partial<TextLook>, b: TextLook) =>
  (a.bold ?? b.bold) === b.bold && (a.italic ?? b.italic) === b.italic

/** The word of the new text in which a glyph would have to be set anew that nobody can read. */
export function unreadWord(pieces: Piece[]): string | undefined {
  const at = pieces.findIndex(({ text, kept }) => !kept && text.includes(UNKNOWN_CHAR))
  if (at < 0) return undefined
  const isBreak = ({ text }: Piece) => !text.trim()
  const end = pieces.findIndex((piece, i) => i > at && isBreak(piece))
  const word = pieces.slice(
    pieces.findLastIndex((piece, i) => i < at && isBreak(piece)) + 1,
    end < 0 ? undefined : end
  )
  return word.map(({ text }) => text).join('')
}

/** Only the fonts of the first `ownObjects` objects are the page's; the others show supplied text. */
export function piecesOf(
  page: PageGlyphs,
  old: OldText,
  change: BlockChange,
  ownObjects = page.handles.length
): Piece[] {
  const typed = change.runs.map(run => run.text).join('')
  const text = typed.replaceAll(TAB, ' ')
  const wanted = change.runs.flatMap(run => new Array<typeof run>(run.text.length).fill(run))
  const clusterAt = old.clusters.flatMap(one => new Array<Cluster>(one.text.length).fill(one))
  const typedAs = typed.includes(TAB) ? typedText : ({ text }: Cluster) => text
  const before = old.clusters.map(typedAs).join('')
  const { from, owner, words } = matchText(before, typed)
  const maker = new PieceMaker(page, old, change, ownObjects)
  const levels = bidiLevels(text, readsFromRight(old, text))
  const pieces: Piece[] = []
  const lookAt = (at: number, like: Cluster): TextLook => {
    const { text: _, ...own } = wanted[at]
    return { ...like.look, ...own }
  }

  /** A list's next bullet looks like the one before, not like the text with which it was typed. */
  const signLookAt = (at: number, sign: Cluster): TextLook => {
    const look = lookAt(at, sign)
    const toEntry = 1 + text.slice(at + 1).search(/\S|$/)
    const isOld = from[at]! >= 0 && from[at + toEntry] === from[at]! + toEntry
    const letter = sign.line.clusters.find(({ text }) => /[\p{L}\p{N}]/u.test(text))
    return !isOld && letter && sameLook(look, letter.look) ? sign.look : look
  }

  /** The old cluster that starts at this offset, if all of it is still there and can keep its font. */
  const keptAt = (at: number): Cluster | undefined => {
    const cluster = clusterAt[from[at]]
    if (!cluster || clusterAt[from[at] - 1] === cluster) return undefined
    const end = at + cluster.text.length
    for (let i = at; i < end; i++) if (from[i] !== from[at] + i - at) return undefined
    const keepsFont = !change.replacesFont && sameFace(wanted[at], cluster.look)
    const isSign = SAME_IN_EVERY_FONT.test(cluster.text)
    const getsMark = /^\p{M}/u.test(text.slice(end, end + 2)) && from[end] !== from[end - 1] + 1
    return isSign || (keepsFont && !getsMark) ? cluster : undefined
  }

  for (const token of words) {
    const end = token.at + token.text.length
    const first = pieces.length
    const last = pieces.at(-1)
    for (let at = Math.max(token.at, last ? last.at + last.text.length : 0); at < end; ) {
      let cluster = keptAt(at)
      if (cluster) {
        const look = BULLET.test(cluster.text) ? signLookAt(at, cluster) : lookAt(at, cluster)
        pieces.push(maker.kept(cluster, at, look))
      } else {
        cluster = clusterAt[owner[at]]
        // What is typed next to a bold word, but not bold, is like its other neighbour.
        if (from[at] < 0 && !sameFace(wanted[at], cluster.look))
          cluster =
            [clusterAt[owner[token.at - 1]], clusterAt[owner[end]], clusterAt[owner[end + 1]]].find(
              other => other && sameFace(wanted[at], other.look)
            ) ?? cluster
        cluster = withWordFont(cluster, token.text)
        const rest = text.slice(at, end)
        const own = hasOneForm(rest) ? graphemesOf(rest)[0] : rest
        const sign = own.trim() && SAME_IN_EVERY_FONT.test(own)
        const same = sign && old.clusters.find(({ text, glyphs }) => text === own && glyphs.length)
        // A list's next bullet is like the one before, which often is the only text in its font.
        if (same) {
          const y = same.like.y + cluster.line.baseline - same.line.baseline
          const { color } = cluster.look
          cluster = {
            ...inPlace(cluster),
            like: { ...same.like, y },
            look: { ...same.look, color }
          }
        }
        const isMirrored = levels[at] % 2 === 1 && mirrored(own) !== own
        const look = same ? signLookAt(at, same) : lookAt(at, cluster)
        pieces.push(maker.made(own, token.text, cluster, at, look, isMirrored))
      }
      const made = pieces[pieces.length - 1]
      at = made.at + made.text.length
    }
    const word = pieces.splice(first)
    pieces.push(
      ...(word.some(({ missing }) => missing) ? inOneFont(maker, token.text, word) : word)
    )
  }
  dropStaleKerning(pieces, old)
  return pieces
}

/**
 * The cluster with the font of the word that it stands in or behind. Its own may be a second font that only has the
 * signs or letters which the first one lacks.
 */
function withWordFont(cluster: Cluster, word: string): Cluster {
  const [letter] = /\p{L}/u.exec(word) ?? []
  if (!letter) return cluster
  const { clusters } = cluster.line
  const isAlike = ({ text, look }: Cluster) =>
    /\p{L}/u.test(text) && scriptOf(text[0]) === scriptOf(letter) && sameLook(look, cluster.look)
  const at = clusters.indexOf(cluster)
  let end = clusters.findLastIndex((one, i) => i <= at && isAlike(one))
  if (end < 0) end = clusters.findIndex(isAlike)
  if (end < 0) return cluster
  let start = end
  while (start > 0 && isAlike(clusters[start - 1])) start--
  while (end + 1 < clusters.length && isAlike(clusters[end + 1])) end++
  const fonts = groupBy(clusters.slice(start, end + 1), ({ like }) => like.style.font)
  const [[{ like }]] = [...fonts.values()].sort((a, b) => b.length - a.length)
  if (like.style.font === cluster.like.style.font) return cluster
  return { ...inPlace(cluster), like }
}

/** The cluster, which keeps its place in the content stream when it gets the font of another one. */
const inPlace = (cluster: Cluster): Cluster =>
  cluster.glyphs.length ? cluster : { ...cluster, glyphs: [cluster.like] }

const isLetters = ({ text }: Piece) => /^[\p{L}\p{M}\p{N}'’\u00ad]+$/u.test(text)

/** A word of which some letters are missing, with all its letters missing: two fonts in it would show. */
function inOneFont(maker: PieceMaker, word: string, pieces: Piece[]): Piece[] {
  const made: Piece[] = []
  for (let from = 0; from < pieces.length; ) {
    let end = from
    while (end < pieces.length && (isLetters(pieces[end]) || pieces[end].missing)) end++
    const letters = pieces.slice(from, Math.max(end, from + 1))
    from += letters.length
    const isMissing = letters.some(({ missing }) => missing)
    for (const piece of isMissing ? letters.map(one => maker.missing(one, word)) : letters) {
      const before = made.at(-1)
      // Typeset together, they are kerned. A soft hyphen only shows at the end of a line.
      const isDivided = piece.text === SOFT_HYPHEN || before?.text === SOFT_HYPHEN
      if (piece.missing && before?.missing && !isDivided && sameLook(piece.look, before.look)) {
        before.text += piece.text
        before.missing.text += piece.missing.text
      } else made.push(piece)
    }
  }
  return made
}

const sameLook = (a: TextLook, b: TextLook) =>
  (Object.keys(a) as (keyof TextLook)[]).every(key => a[key] === b[key])

/** Kerning belongs to a pair: a letter with a new neighbour has the line's usual gap after it. */
function dropStaleKerning(pieces: Piece[], old: OldText): void {
  const following = new Map(old.clusters.map((cluster, i) => [cluster, old.clusters[i + 1]]))
  pieces.forEach((piece, i) => {
    const { owner, intact, text } = piece
    const next = pieces[i + 1]
    const isPair = next ? next.kept && next.owner === following.get(owner) : !following.get(owner)
    if (intact && !isPair && !old.rtl && text.trim()) piece.w += owner.line.tracking - owner.kern
  })
}

/** What is printed more often has an outline of prints, which new letters do without. */
const MOST_LAYERS = 5

/** What is printed twice to look bold, or for a shadow, stays so, unless it gets another face. */
export function inLayers(made: Glyph[], { owner, look }: Piece, scale: number): Glyph[] {
  const layers = owner.glyphs.filter(({ text }) => text === owner.text)
  if (layers.length < 2 || layers.length > MOST_LAYERS || !sameFace(look, owner.look)) return made
  return layers.flatMap(layer =>
    made.map(glyph => ({
      ...glyph,
      k: layer.k,
      x: glyph.x + (layer.x - owner.x) * scale,
      y: glyph.y + (layer.y - owner.like.y) * scale
    }))
  )
}

class PieceMaker {
  /** The block's clusters of letters that have one form, by their text and font. */
  private letters?: Map<string, Cluster>
  private families?: { name: string; baseName: string; bold: boolean; italic: boolean }[]

  constructor(
    private readonly page: PageGlyphs,
    private readonly old: OldText,
    private readonly change: BlockChange,
    private readonly ownObjects: number
  ) {}

  /** How the glyphs of a cluster are scaled and raised to get this look. */
  private geometry({ like, look: had, line }: Cluster, look: TextLook) {
    if (look.script === had.script) {
      const scale = Math.abs(look.size - had.size) < 0.01 ? 1 : look.size / had.size
      return { scale, rise: (like.y - line.baseline) * scale }
    }
    const size = look.size * (look.script ? SCRIPT_SIZE : 1)
    return { scale: size / sizeOf(like.style), rise: SCRIPT_RISE[look.script] * look.size }
  }

  kept(owner: Cluster, at: number, look: TextLook): Piece {
    const { scale, rise } = this.geometry(owner, look)
    const { tracking } = this.change
    const color = look.color === owner.look.color ? undefined : look.color
    const k = owner.like.k
    // Other programs would read such marks apart from their letter. They turn what they are told of a word that
    // runs from right to left.
    const isScattered =
      /\p{L}/u.test(owner.text) &&
      owner.glyphs.some(glyph => glyph.k !== k && glyph.text !== owner.text)
    const joint = isScattered && !hasRightToLeft(owner.text) ? { text: owner.text, k } : undefined
    const glyphs = owner.glyphs.map(glyph => ({
      ...glyph,
      span: joint ?? glyph.span,
      style: { ...glyph.style, fontSize: glyph.style.fontSize * scale },
      x: (glyph.x - owner.x) * scale,
      y: (glyph.y - owner.like.y) * scale + rise,
      color
    }))
    const spacing = tracking === undefined || !owner.w ? 0 : tracking - owner.line.tracking * scale
    const intact = scale === 1 && look.script === owner.look.script && !spacing
    const w = owner.w * scale + spacing
    const piece = { text: owner.text, at, glyphs, w, look, owner, kept: true, intact }
    if (owner.text !== SOFT_HYPHEN || !glyphs.every(isSilent)) return piece
    const hyphen = this.made(SOFT_HYPHEN, '', owner, at, look, false)
    return { ...piece, glyphs: [...glyphs, ...hyphen.glyphs], w: hyphen.w }
  }

  made(
    text: string,
    word: string,
    owner: Cluster,
    at: number,
    look: TextLook,
    isMirrored: boolean
  ): Piece {
    const piece: Piece = { text, at, glyphs: [], w: 0, look, owner, kept: false, intact: false }
    if (text === '\n' || text === UNKNOWN_CHAR) return piece
    const { like } = owner
    const { scale, rise } = this.geometry(owner, look)
    const plain = plainText(text).normalize('NFC')
    if (isMirrored) piece.span = { text, k: objectOf(owner) }
    const copy = needsShaping(text) && this.copied(piece)
    if (copy) return copy
    for (const name of hasOneForm(text) ? this.fontsFor(owner, look) : []) {
      const font = this.page.font(name)!
      const char = isMirrored && !this.old.turnedFonts.has(name) ? mirrored(plain) : plain
      const code = font.codeFor(char)
      if (code === undefined) continue
      if (text === char && font.readsOtherwise(code, char))
        piece.span = { text, k: objectOf(owner) }
      const glyph: Glyph = {
        code,
        text: char,
        style: { ...like.style, font: name, fontSize: like.style.fontSize * scale },
        x: 0,
        y: rise,
        advance: font.info(code).advance,
        k: objectOf(owner),
        span: piece.span,
        color: look.color === owner.look.color ? undefined : look.color
      }
      const w = char === ' ' ? 0 : widthOf(glyph) + this.trackingFor(owner, scale)
      return { ...piece, glyphs: inLayers([glyph], piece, scale), w }
    }
    return plain === ' ' || /^\p{Cf}*$/u.test(plain) ? piece : this.missing(piece, word)
  }

  /** The piece with the glyphs of the same letter and marks elsewhere in the block. */
  private copied(piece: Piece): Piece | undefined {
    const { text, owner, look, at } = piece
    if (this.change.replacesFont || hasRightToLeft(text)) return undefined
    this.letters ??= new Map(
      this.old.clusters
        .filter(({ text }) => needsShaping(text) && hasOneForm(text))
        .map(cluster => [cluster.text + cluster.like.style.font, cluster])
    )
    const like = this.letters.get(text + owner.like.style.font)
    if (!like || !sameFace(like.look, look)) return undefined
    const { glyphs, w } = this.kept(like, at, look)
    const k = objectOf(owner)
    const span = glyphs.length > 1 ? { text, k } : undefined
    const color = look.color === owner.look.color ? undefined : look.color
    const { scale } = this.geometry(like, look)
    return {
      ...piece,
      glyphs: glyphs.map(glyph => ({ ...glyph, k, span, color })),
      w: w - like.kern * scale + this.trackingFor(owner, scale)
    }
  }

  /** The piece without glyphs, to be typeset. */
  missing(piece: Piece, word: string): Piece {
    if (piece.missing) return piece
    const { text, owner, look, at, span } = piece
    const { like } = owner
    const { scale, rise } = this.geometry(owner, look)
    const plain = plainText(text).normalize('NFC')
    const { bold, italic } = look
    const size = sizeOf(like.style) * scale
    const missing = {
      text: span ? mirrored(plain) : plain,
      word,
      k: like.k,
      bold,
      italic,
      size,
      rise
    }
    return { text, at, glyphs: [], w: 0, look, owner, kept: false, intact: false, span, missing }
  }

  private trackingFor(owner: Cluster, scale: number): number {
    return this.change.tracking ?? owner.line.tracking * scale
  }

  /** The page's fonts that can stand for a cluster's: its own, its other subsets, or its family's styles. */
  private fontsFor({ like, look: had }: Cluster, look: TextLook): string[] {
    if (this.change.replacesFont) return []
    const own = like.style.font
    const { baseName } = this.pageFonts().find(({ name }) => name === own)!
    const keepsFace = sameFace(look, had)
    const others = this.pageFonts().filter(font =>
      keepsFace
        ? font.baseName === baseName
        : fontKey(font.baseName) === fontKey(baseName) && sameFace(font, look)
    )
    return [...(keepsFace ? [own] : []), ...(baseName ? others.map(({ name }) => name) : [])]
  }

  private pageFonts() {
    if (this.families) return this.families
    const { engine, handles, stream } = this.page
    const users = new Map<string, number>()
    stream.content.objects.slice(0, this.ownObjects).forEach(({ type }, k) => {
      if (type === OBJECT.text) users.set(this.page.fontNameOf(k), handles[k])
    })
    this.families = [...users]
      .filter(([name]) => this.page.font(name)?.vertical === false)
      .map(([name, object]) => {
        const {
          font = '',
          bold = false,
          italic = false
        } = readFont(engine, engine.m.FPDFTextObj_GetFont(object))
        return { name, baseName: withoutSubsetTag(font), bold, italic }
      })
    return this.families
  }
}
