// Everything that the layout analysis needs of a page, in one reading.

import { textOfWords, touches } from '../../common/layout/lines'
import type {
  Fill,
  PackedSource,
  PageSource,
  Phrase,
  SourceOptions,
  SourcePicture
} from '../../common/layout/source-types'
import {
  bottomOf,
  holdsCentre,
  intersection,
  overlaps,
  rightOf,
  turnRect,
  unionRects
} from '../../common/rects'
import { hexColor } from '../colour/hex-color'
import { meanColor } from '../colour/mean-color'
import { objectsOf } from '../content/loaded-page'
import { withPage } from '../content/page-edit'
import { pdfRectToPage } from '../geometry'
import { tagsByMcid, tagsOfObjects } from '../grouping/page-tags'
import type { OpenDocument } from '../open-document'
import type { CachedPage } from '../pages/page-cache'
import type { PdfEngine } from '../pdf-engine'
import { render } from '../reading/rendering'
import { extractText, plainCharacters, webLinks } from '../reading/text-reading'
import type { PageGeometry, PagePixels, Rect, WebLink } from '../types'
import { answerPhrases, readAnswers, turnedAnswers, withoutBlanks } from './answers'
import { addDrawnBullets, addDrawnTicks } from './drawn-bullets'
import { type Figure, findFigures } from './figures'
import { FORMULA_SCALE, findFormulas } from './formulas'
import { withFormulasInLine } from './formulas-in-line'
import { type Glyph, readGlyphs } from './glyphs'
import { noGraphics, readGraphics } from './graphics'
import { pack } from './packing'
import { markUnderlines, phrasesOf, withoutRepeats } from './phrases'
import {
  blendIn,
  evenBaselines,
  evenSizes,
  isScan,
  joinFigures,
  levelText,
  scannedRules,
  slopeOf,
  spreadWords,
  withoutRules
} from './scanned-paper'
import { unseenText } from './unseen-text'

/**
 * Caps the longer side of a figure's picture, in pixels.
 */
const LONGEST_PICTURE_PX = 1600
/**
 * PDFium's number for an action that opens a URI; links with other actions are passed over.
 */
const URI_ACTION = 3
/** Of the mean of a pattern's colours. */
const NEAR_BLACK = 40
/**
 * The darkest component of the mean must exceed this for a fill to count as white paper.
 */
const NEAR_WHITE = 225
/** Other schemes would run scripts or open local files from the exported document. */
const WEB_ADDRESS = /^(https?:\/\/|ftp:\/\/|mailto:)/i

/** What the page says and draws, and what pictures can be made of. */
function readSource(
  doc: OpenDocument,
  page: number,
  { pictures = false, answers = false, asShown = false, isQuick = false }: SourceOptions = {},
  isCopy = false
) {
  const { engine } = doc
  // The page as a viewer shows it. Answers are read in this geometry, while everything in the
  // result uses geo below, which may be turned further.
  const shown = doc.geo(page)
  const given = answers ? readAnswers(doc, page) : []
  const marked = tagsByMcid(doc, page)
  const read = (ctx: CachedPage) => {
    if (!ctx.pagePtr) throw new Error(`Page ${page + 1} is damaged and could not be read.`)
    const unseen = isQuick ? new Set<number>() : unseenText(doc, page, ctx)

    const tags = tagsOfObjects(engine, ctx, marked)
    let glyphs = readGlyphs(engine, ctx, shown, unseen, tags)
    // The first reading of the glyphs serves to find the turns. If there are any, the glyphs are
    // read again in the turned geometry, because their places from the first reading would not fit
    // the graphics. One turn makes a sheet of 595 by 842 one of 842 by 595.
    const turns = asShown ? 0 : turnsToUpright(glyphs)
    const [w, h] = turns % 2 ? [shown.h, shown.w] : [shown.w, shown.h]
    const geo = { ...shown, w, h, rot: (shown.rot + turns) % 4 }
    if (turns) glyphs = readGlyphs(engine, ctx, geo, unseen, tags, shown.rot)
    const graphics = readGraphics(engine, objectsOf(engine, ctx), geo)
    // A scan's words are straightened before anything is grouped: the slope is measured on the
    // glyphs as read, then baselines and sizes are evened. Rules found in the scanned picture join
    // the drawn ones before withoutRules and the phrases use them.
    if (glyphs.length && isScan(graphics, geo)) {
      const slope = asShown ? 0 : slopeOf(glyphs)
      spreadWords(glyphs)
      if (slope) levelText(glyphs, slope, geo)
      evenBaselines(glyphs)
      evenSizes(glyphs)
      joinFigures(glyphs)
      blendIn(glyphs)
      graphics.rules.push(...scannedRules(doc, page, { geo, turns, slope }))
      glyphs = withoutRules(glyphs, graphics.rules)
    }
    const { rules, fills } = graphics
    // webLinks gets only the document and page, not the turned geometry, so it is left out for a
    // turned page. Link annotations are read with geo and serve in both cases.
    const written = isQuick || turns || !mayHaveAddress(glyphs) ? [] : webLinks(doc, page)
    const links = [...linkAnnots(engine, ctx.docPtr, ctx.pagePtr, geo), ...written]
    const placed = turnedAnswers(given, shown, geo)
    const web = links.filter(({ url }) => WEB_ADDRESS.test(url) && URL.canParse(url))
    // Runs once for all glyphs, and a second time if formulas in the lines have changed them.
    const phrasesAmong = (some: Glyph[]) => {
      const phrases = withoutRepeats(phrasesOf(withoutBlanks(some, placed), web, rules))
      markUnderlines(phrases, rules)
      return phrases
    }
    const all = phrasesAmong(glyphs)
    const sheet = { x: 0, y: 0, w, h }
    // Only true asks for formulas; 'places' still finds figures, but no formulas.
    const formulas = pictures === true ? findFormulas(all, rules, sheet) : []
    const figures = pictures ? withFormulas(findFigures(graphics, all, sheet), formulas) : []
    const labels = new Set(figures.flatMap(figure => figure.labels))
    // Words that label a figure are taken out first, so that no formula in a line is made of them.
    const inLine = isCopy
      ? withFormulasInLine(withoutWords(glyphs, labels), rules)
      : { glyphs, formulas: [] }
    // New glyphs need new phrases. Without formulas in the lines, the phrases already found will
    // do, less the labels of figures.
    const text = inLine.formulas.length
      ? phrasesAmong(inLine.glyphs)
      : all.filter(phrase => !labels.has(phrase))
    const phrases = [...text, ...answerPhrases(placed, all)]
    if (answers) {
      addDrawnBullets(graphics, phrases, figures)
      addDrawnTicks(graphics, phrases)
    }
    // The bar of a fraction parts no rows.
    const tableRules = rules.filter(
      rule => ![...formulas, ...inLine.formulas].some(formula => holdsCentre(formula, rule))
    )
    const source = { i: page, w, h, turns, phrases, rules: tableRules, fills }
    // The source holds this same array of fills, so colours that are changed here show in the
    // result.
    if (!isQuick) nameFills(doc, page, fills, { geo, turns })
    return {
      source,
      drawn: { figures, inLine: inLine.formulas, geo, turns, placed, images: graphics.images }
    }
  }
  // Loading a page again takes as long as reading it, so whatever needs it happens in here.
  return withPage(doc, page, read)
}

/** A formula within a drawing is a part of that. */
const withFormulas = (figures: Figure[], formulas: Figure[]): Figure[] => [
  ...figures,
  ...formulas.filter(formula => !figures.some(figure => overlaps(figure, formula)))
]

/**
 * Drops the glyphs that the phrases' words cover. The chars of a word are a range of glyph indexes
 * whose end is not included: [4, 7] takes 4, 5 and 6. The words must therefore come from these
 * same glyphs, with chars set.
 */
function withoutWords(glyphs: Glyph[], phrases: ReadonlySet<Phrase>): Glyph[] {
  if (!phrases.size) return glyphs
  const taken = new Set<number>()
  for (const { words } of phrases)
    for (const { chars } of words) for (let at = chars![0]; at < chars![1]; at++) taken.add(at)
  return glyphs.filter(({ at }) => !taken.has(at))
}

/** The page for the engine's own look at its layout, with the places of the images that its text leaves room for. */
export function textSource(doc: OpenDocument, page: number, options?: SourceOptions): PageSource {
  const { source, drawn } = readSource(doc, page, options)
  if (!drawn.images.length) return { ...source, pictures: [] }
  const images = { ...noGraphics(), images: drawn.images }
  const sheet = { x: 0, y: 0, w: source.w, h: source.h }
  // With no rules, fills or artwork given, only images can become figures. Those that lie behind
  // text or have labels are left out, and the rest carry an empty png, as only their places are
  // wanted.
  const pictures = findFigures(images, source.phrases, sheet).flatMap(
    ({ x, y, w, h, behind, labels }) =>
      behind || labels.length ? [] : { x, y, w, h, behind, labels: '', png: new Uint8Array() }
  )
  return { ...source, pictures }
}

/**
 * Reads the page with formulas in its lines, then draws and encodes the pictures one after
 * another, and packs the result last. Encoding is asynchronous, so it happens after readSource has
 * returned and not within withPage.
 */
export async function pageSource(
  doc: OpenDocument,
  page: number,
  options: SourceOptions = {}
): Promise<PackedSource> {
  const { engine } = doc
  const { pictures } = options
  const { source, drawn } = readSource(doc, page, options, true)
  for (const { look, base, ...box } of pictures === true ? drawn.inLine : []) {
    const figure = { ...box, scale: FORMULA_SCALE, isBare: false }
    const pixels = drawFigure(doc, page, figure, drawn.geo, drawn.turns)
    const png = await engine.encodePicture(pixels, 'image/png', 1)
    // The drop is how far the picture reaches below the baseline: a bottom at 104 on a base of 100
    // gives 4.
    look.picture = { png, w: box.w, h: box.h, drop: bottomOf(box) - base }
  }
  const shown: SourcePicture[] = []
  for (const figure of drawn.figures) {
    const { x, y, w, h, labels } = figure
    // A picture that a form's answer overlaps has to lie behind the text, or it would compete with
    // the answer for its place.
    const behind = figure.behind || drawn.placed.some(({ box }) => overlaps(box, figure))
    const draw = () => drawFigure(doc, page, figure, drawn.geo, drawn.turns)
    const png =
      pictures === 'places' ? new Uint8Array() : await engine.encodePicture(draw(), 'image/png', 1)
    const texts = labels.map(({ words }) => textOfWords(words))
    shown.push({ x, y, w, h, png, behind, labels: texts.join(' ') })
  }
  return pack({ ...source, pictures: shown })
}

/** A page's text in the file's order, with each answer beside or below the text that it follows. */
export function textWithAnswers(doc: OpenDocument, page: number): string {
  const given = readAnswers(doc, page)
  const glyphs = withPage(doc, page, ctx => {
    const unseen = unseenText(doc, page, ctx)
    // With neither answers nor unseen text there is nothing to merge or leave out, and the plain
    // extraction below serves.
    if (!given.length && !unseen.size) return null
    return readGlyphs(doc.engine, ctx, doc.geo(page), unseen)
  })
  if (!glyphs) return extractText(doc, [page])[0]
  const plain = plainCharacters(doc, page)
  // A glyph read as a digit takes the character that the plain text has at the same index, so that
  // the two readings agree on it.
  const signs = glyphs.map(glyph =>
    /^\d$/.test(glyph.text) ? { ...glyph, text: plain[glyph.at] } : glyph
  )
  const phrases = phrasesOf(withoutBlanks(signs, given), [], [])
  // Baselines may differ by less than half the size of the first phrase: at size 10, a difference
  // of 4 is the same line and 5 is another.
  const isOnLine = (a: Phrase, b: Phrase) =>
    a.angle === b.angle && Math.abs(a.base - b.base) < a.size / 2
  const inOrder = (a: Phrase, b: Phrase) => (isOnLine(a, b) ? a.x - b.x : a.y - b.y)
  // Phrases stay in the file's order; only copies are sorted to find the place. An answer goes
  // after the last phrase at its left on the same line, or before the leftmost if none is. Without
  // such a line it follows the nearest phrase above, or comes first. Answers already placed count
  // as phrases for the next ones.
  for (const answer of answerPhrases(given, phrases)) {
    const line = phrases.filter(phrase => isOnLine(phrase, answer)).sort(inOrder)
    const before = (line.length ? line : phrases.toSorted(inOrder)).findLast(
      phrase => inOrder(phrase, answer) <= 0
    )
    phrases.splice(
      before ? phrases.indexOf(before) + 1 : Math.max(0, phrases.indexOf(line[0])),
      0,
      answer
    )
  }
  // What goes before phrase i: nothing for the first or for one that touches its neighbour, a
  // space on the same line, and otherwise a line break.
  const joint = (i: number) => {
    const [last, next] = [phrases[i - 1], phrases[i]]
    if (!last || (isOnLine(last, next) && touches(last, next))) return ''
    return isOnLine(last, next) ? ' ' : '\n'
  }
  return phrases.map((phrase, i) => joint(i) + textOfWords(phrase.words)).join('')
}

/** PDFium takes long to look for written addresses, which most pages don't have. */
const mayHaveAddress = (glyphs: Glyph[]) =>
  /:\/\/|www\.|@/i.test(glyphs.map(({ text }) => text).join(''))

/** The clockwise quarter turns after which most of the text is level. */
function turnsToUpright(glyphs: Glyph[]): number {
  // Counts glyphs by quarter turn, with vertical writing as level and slanted text left out. If
  // most stand at 90, the index is 1 and the answer 3 turns. A tie goes to the smaller angle, and
  // a page without glyphs gets 0.
  const counts = [0, 0, 0, 0]
  for (const { angle, vertical } of glyphs)
    if (angle % 90 === 0) counts[vertical ? 0 : angle / 90]++
  return (4 - counts.indexOf(Math.max(...counts))) % 4
}

function linkAnnots({ m, mem }: PdfEngine, doc: number, page: number, geo: PageGeometry) {
  const links: WebLink[] = []
  // Six slots of four bytes: the position that PDFium keeps between calls, the link's handle, and
  // the four floats of its rectangle. The position must start at 0. Since the call itself advances
  // it, a skipped link does not hold up the loop.
  mem.withI32([0, 0, 0, 0, 0, 0], ptr => {
    while (m.FPDFLink_Enumerate(page, ptr, ptr + 4)) {
      const link = mem.u32(ptr, 1)
      const action = m.FPDFLink_GetAction(link)
      if (m.FPDFAction_GetType(action) !== URI_ACTION) continue
      if (!m.FPDFLink_GetAnnotRect(link, ptr + 8)) continue
      const [left, top, right, bottom] = [2, 3, 4, 5].map(i => mem.f32(ptr, i))
      const url = mem.readUtf8((buffer, size) => m.FPDFAction_GetURIPath(doc, action, buffer, size))
      links.push({ url: url.trim(), rects: [pdfRectToPage(geo, left, bottom, right, top)] })
    }
  })
  return links
}

/**
 * Pixels per point, so one pixel stands for 2 by 2 points; enough for a mean colour.
 */
const FILL_SCALE = 0.5

/** PDFium calls every pattern black. The page itself shows what colour it comes to. */
function nameFills(
  doc: OpenDocument,
  page: number,
  fills: Fill[],
  { geo, turns }: { geo: PageGeometry; turns: number }
): void {
  const sheet = { x: 0, y: 0, w: geo.w, h: geo.h }
  // Only the part on the sheet can be sampled. It is turned back to the page as shown, which is
  // what render draws: after 1 turn, 3 more complete the circle.
  const black = fills.flatMap(fill => {
    const area = fill.color === '000000' ? intersection(sheet, fill) : null
    return area ? { fill, area: turnRect(area, geo, 4 - turns) } : []
  })
  if (!black.length) return
  // PDFium passes over whatever lies beside the part that it draws, which is one of whole pixels.
  const box = unionRects(black.map(({ area }) => area))
  // Widens the box to whole pixels: a left edge at 13 moves to 12, and a right edge at 41 then
  // gives a width of 30 instead of 29.
  const [x, y] = [box.x, box.y].map(place => Math.floor(place * FILL_SCALE) / FILL_SCALE)
  const [w, h] = [rightOf(box) - x, bottomOf(box) - y].map(
    length => Math.ceil(length * FILL_SCALE) / FILL_SCALE
  )
  const rect = { x, y, w, h }
  // Text is hidden because its colour would otherwise mix into the mean.
  const look = { rect, scale: FILL_SCALE, forms: false, hideText: true }
  const shown = render(doc, page, look)
  for (const { fill, area } of black) {
    const [left, top] = [area.x - rect.x, area.y - rect.y].map(place => place * FILL_SCALE)
    const [right, bottom] = [left + area.w * FILL_SCALE, top + area.h * FILL_SCALE]
    // Without its edges, which may be ruled.
    const [x, y] = [Math.min(Math.ceil(left), shown.w - 1), Math.min(Math.ceil(top), shown.h - 1)]
    // A left of 3.2 and a right of 8.7 give x 4 and w 3.7. Since left + 1 lies beyond the rounded
    // left, even a box narrower than a pixel keeps some width.
    const [w, h] = [Math.max(left + 1, right - 1) - x, Math.max(top + 1, bottom - 1) - y]
    const mean = meanColor(shown, { x, y, w, h }).map(Math.round)
    const isPaper = Math.min(...mean) > NEAR_WHITE
    // A fill that proves dark in the rendering, too, keeps its black.
    if (Math.max(...mean) > NEAR_BLACK) fill.color = isPaper ? 'ffffff' : hexColor(mean).slice(1)
  }
}

/** Rendering the area gives the picture as it shows: turned, clipped and masked. */
function drawFigure(
  doc: OpenDocument,
  page: number,
  figure: Rect & Pick<Figure, 'scale' | 'isBare'>,
  geo: PageGeometry,
  turns: number
): PagePixels {
  // The figure's place is in the turned geometry, but render works on the page as shown. So the
  // rectangle is turned back, and the pixels are then turned forward as often. A figure 800 points
  // long at scale 4 is held to scale 2, or 1600 pixels.
  const rect = turnRect(figure, geo, 4 - turns)
  const scale = Math.min(figure.scale, LONGEST_PICTURE_PX / Math.max(rect.w, rect.h))
  let pixels = render(doc, page, { rect, scale, forms: false, hideText: figure.isBare })
  for (let i = 0; i < turns; i++) pixels = turnedClockwise(pixels)
  return pixels
}

/**
 * Moves whole pixels of four bytes, so data must fill its buffer from the start. Row y becomes
 * column h - 1 - y: in a picture 3 wide and 2 high, the top left pixel lands at index 1, the top
 * right of the new one.
 */
function turnedClockwise({ w, h, data }: PagePixels): PagePixels {
  const from = new Uint32Array(data.buffer)
  const to = new Uint32Array(w * h)
  for (let y = 0; y < h; y++) for (let x = 0; x < w; x++) to[x * h + h - 1 - y] = from[y * w + x]
  return { w: h, h: w, data: new Uint8Array(to.buffer) }
}
