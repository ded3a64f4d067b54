// Figures as a scan's own print shows them. Recognition reads lines of words, and loses what a table's figures
// live by: a comma, a minus, the gap between two columns, a lone digit. So each figure is compared with how
// the page's digits look.
import { median } from '../../common/median'
import { holdsCentre, overlaps, padRect } from '../../common/rects'
import type { OcrWord } from '../content/content-types'
import type { OpenDocument } from '../open-document'
import type { Point, Rect } from '../types'
import { pageSlope } from './baselines'
import { AMBIGUOUS, decimalSign, GROUPED, withDecimals, withInkSigns } from './figure-signs'
import { type Footing, type Reading, readGlyphs, type Sample, typefaceOf } from './glyph-shapes'
import { DARK, hasInk, type InkMap, type InkWord, signsOf, united } from './ink-words'
import { inkOfPage } from './page-ink'
import { type LumaPicture, pictureOf } from './picture-to-read'

interface ReadWord extends OcrWord {
  angle: number
  /** From 0 to 100. */
  conf: number
}

interface ReadLine {
  words: ReadWord[]
  /** Its two ends, from left to right for someone who reads the line. */
  baseline: [Point, Point]
  /** From the descenders to the ascenders. */
  size: number
}

interface CheckedFigures {
  /** The words of each line. */
  lines: ReadWord[][]
  /** Figures where nothing was read. */
  missed: ReadWord[]
}

/** Text that is nothing but a figure, with its signs. */
const FIGURE = /^(?!.*([.,:]{2}|--))[\d.,:;%€$£+\-()/’]*\d[\d.,:;%€$£+\-()/’]*$/
const CURRENCY = /^[$€£]$/
/** A figure that may have been divided: a number with a point or a comma. */
const AMOUNT = /^[-(]?[$€£]?\d+[.,]\d[\d.,]*[)%]?$/
/** Figures that may have been joined, the last one with its unit. */
const JOINED = /^[^\p{L}]*\d[^\p{L}]*\p{L}{0,3}$/u
const FEWEST = 3
/** What has more isn't looked at as a misread figure. */
const MOST_SIGNS = 8
/** Words that were read less surely show no character's look, unless no others have it. */
const SURE = 70
/** Text that was read less surely may be a figure. */
const GARBLED = 75
/** By which share and how many pixels digits may differ in height. */
const [SAME_HEIGHT, PIXELS] = [0.15, 1.5]
/** In heights of a digit: between wider gaps stand figures of two columns. */
const COLUMN_GAP = 0.6
/** Between a figure and its unit. */
const UNIT_GAP = 0.2
/** What a reading by the page's print must reach. */
const LIMITS = { doubt: 0.8, alone: 0.6, clear: 0.4, odd: 2.5, oddest: 6 }
/** The share of the figures that the print must confirm. */
const MOST = 0.5
/** On rough scans all figures have odd ink: more than so many times the usual is too much. */
const UNUSUAL = 1.5
/** Confidences of a figure that both readings agree on, that only the print tells, and that is doubtful. */
const [AGREED, PRINTED, DOUBTFUL] = [96, 90, 50]

/** Hyphens and minuses look alike. */
const plain = (text: string) =>
  text
    .normalize('NFKC')
    .replace(/[−–—‐‑]/g, '-')
    // Recognition doubles faint strokes, and rounds small ones.
    .replace(/^[=~](?=\d)/, '-')
    .replace(/(?<=\d)[‘'`´°](?=\d{3})|[‘'`´]/g, '’')

/** Figures have round brackets. The quotation marks beside them are dirt, and other strokes are a cell's rules. */
const asFigure = (text: string) =>
  plain(text)
    .replace(/[[{]/g, '(')
    .replace(/[\]}]/g, ')')
    .replace(/^["“”„|!’]+|["“”|!’]+$/g, '')
    // Dirt behind a unit.
    .replace(/(\d\p{L}{1,3})[.,]$/u, '$1')

/** Ink that stands together. */
interface Part {
  signs: Rect[]
  /** The words that were read there, and what of them. */
  words: ReadWord[]
  guess: string
  conf: number
  reading?: Reading
  /** Its column has figures next to it. */
  isAmongFigures?: boolean
}

/** All places are in page points. */
export function checkFigures(doc: OpenDocument, page: number, lines: ReadLine[]): CheckedFigures {
  const picture = pictureOf(doc, page)
  const { area } = picture
  const [across, down] = [picture.w / area.w, picture.h / area.h]
  const inPicture = (word: ReadWord): ReadWord => ({
    ...word,
    ...{ x: across * (word.x - area.x), y: down * (word.y - area.y) },
    ...{ w: across * word.w, h: down * word.h }
  })
  const level = lines.map(line => ({ ...line, words: line.words.map(inPicture) }))
  const words = level.flatMap(line => line.words).filter(({ angle }) => !angle)
  const slope = -Math.tan((pageSlope(lines) * Math.PI) / 180)
  const { changed, missed } = compareFigures(picture, words, slope)
  const back = (word: ReadWord): ReadWord => ({
    ...word,
    ...{ x: word.x / across + area.x, y: word.y / down + area.y },
    ...{ w: word.w / across, h: word.h / down }
  })
  return {
    lines: level.map((line, i) =>
      line.words.flatMap((word, n) => changed.get(word)?.map(back) ?? lines[i].words[n])
    ),
    missed: missed.map(back)
  }
}

interface Comparison {
  /** What stands in the place of words that were read otherwise. */
  changed: Map<ReadWord, ReadWord[]>
  missed: ReadWord[]
}

/** All places are in pixels. `slope` tells how much lower a line gets for each of them. */
function compareFigures(picture: LumaPicture, words: ReadWord[], slope: number): Comparison {
  const nothing: Comparison = { changed: new Map(), missed: [] }
  const once = words.filter(word => !isWithinAnother(word, words))
  const figures = once.filter(({ text }) => FIGURE.test(asFigure(text)))
  if (figures.length < FEWEST) return nothing
  const ink = inkOfPage(picture, words)
  if (!ink) return nothing
  const { map } = ink
  const parts = partsOf(ink.inks, once, ink.digit)
  for (const part of parts)
    if (part.words.length === 1) part.guess = withInkSigns(part.guess, part.signs, ink.digit)
  const decimal = decimalSign(parts.map(({ guess }) => guess))
  for (const part of parts) part.guess = withDecimals(part.guess, decimal)
  const known = parts.flatMap(part => charsOf(part).map(it => ({ ...it, part })))
  const heights = known.flatMap(({ char, ink }) => (/\d/.test(char) ? ink.h : []))
  const usual = median(heights)
  if (!usual) return nothing
  const same = heights.filter(height => Math.abs(height - usual) <= Math.max(1, 0.08 * usual))
  const digit = same.reduce((sum, height) => sum + height) / same.length
  const isDigit = ({ h }: Rect) => Math.abs(h - digit) <= Math.max(PIXELS, SAME_HEIGHT * digit)
  const footingOf = ({ signs }: Part): Footing => {
    const { x } = signs[0]
    const feet = signs.filter(isDigit).map(it => it.y + it.h - (it.x + it.w / 2 - x) * slope)
    return { x, slope, base: feet.reduce((sum, foot) => sum + foot, 0) / feet.length }
  }
  const isSet = ({ signs }: Part) => signs.some(isDigit) && united(signs).h < 1.8 * digit
  const inType = known.filter(({ part }) => isSet(part))
  const sure = new Set(inType.flatMap(({ char, part }) => (part.conf >= SURE ? char : [])))
  const samples = inType
    .filter(({ part, char }) => part.conf >= SURE || !sure.has(char))
    .map(({ char, ink, part }): Sample => ({ char, ink, footing: footingOf(part) }))
  if (!samples.length) return nothing
  const face = typefaceOf(map, samples, digit)
  const reading = (part: Part): Reading => {
    const own = readGlyphs(map, face, part.signs, footingOf(part), part.guess)
    // A rare sign may be missing among the page's glyphs.
    return { ...own, text: withDecimals(withInkSigns(own.text, part.signs, digit), decimal) }
  }
  markAmongFigures(parts, slope)
  for (const part of parts)
    if (isSet(part) && (FIGURE.test(part.guess) || part.conf < GARBLED || part.isAmongFigures))
      part.reading = reading(part)
  const compared = comparison(parts, new Set(face.glyphs.map(({ char }) => char)))
  // A rule that was read as a sign has no ink of its own.
  const isRule = (word: ReadWord) => !/[\p{L}\p{N}]/u.test(word.text) && !hasInk(map, word)
  const { changed } = compared
  const textOf = (word: ReadWord) => changed.get(word)?.[0]?.text ?? word.text
  // Of 11,382.25, "11/382" and "25" were read.
  const isTwice = (word: ReadWord) =>
    /^\d+$/.test(word.text) &&
    words.some(it => {
      const text = textOf(it)
      return text.length > word.text.length && text.endsWith(word.text) && isEndOf(word, it)
    })
  // Of 3,257.89, "32571" and "BY" were read: the figure has all the ink.
  const owners = new Set(parts.flatMap(part => part.words))
  const printed = parts.flatMap(({ words: [word], signs }) =>
    word && changed.get(word)?.[0]?.conf === PRINTED ? united(signs) : []
  )
  printed.push(...compared.missed)
  const isCovered = (word: ReadWord) =>
    !owners.has(word) && printed.some(figure => holdsCentre(figure, word))
  const others = words.filter(
    word => !once.includes(word) || isRule(word) || isTwice(word) || isCovered(word)
  )
  for (const word of others) changed.set(word, [])
  // A stamp swallows the digits that it touches.
  const doubted = (word: ReadWord) => ({ ...word, conf: Math.min(word.conf, DOUBTFUL) })
  const isNear = (a: Rect, b: Rect) => a !== b && overlaps(padRect(a, BESIDE * digit), b)
  const cut = ink.inks
    .filter(it => isCutOff(map, it, digit))
    .filter(it => !ink.inks.some(other => isNear(it, other)))
  const isCut = (box: Rect) => cut.some(it => holdsCentre(it, box))
  for (const { signs, words } of parts)
    if (signs.some(isCut))
      for (const word of words)
        if (/\d/.test(textOf(word))) changed.set(word, (changed.get(word) ?? [word]).map(doubted))
  const missed = compared.missed.map(word => (isCut(word) ? doubted(word) : word))
  return { changed, missed }
}

/** In heights of a digit: so close beside a figure stands none but its own ink. */
const BESIDE = 0.3
/** The share of that place which is ink where a digit has been swallowed. */
const CUT = 0.1

/** Whether there is more ink right beside a figure than dirt. */
function isCutOff({ luma, w, inkOf }: InkMap, box: Rect, digit: number): boolean {
  const reach = Math.round(BESIDE * digit)
  return [box.x - reach, box.x + box.w].some(from => {
    let ink = 0
    for (let y = box.y; y < box.y + box.h; y++)
      for (let x = Math.max(0, from); x < Math.min(w, from + reach); x++)
        if (inkOf[luma[y * w + x]] > DARK) ink++
    return ink > CUT * reach * box.h
  })
}

/** In a column of row numbers, "17" may have been read as "i If". */
function markAmongFigures(parts: Part[], slope: number): void {
  const cells = parts
    .map(part => {
      const { x, y, w } = united(part.signs)
      const left = x + slope * y
      return { part, left, right: left + w, y: y - slope * x, isFigure: FIGURE.test(part.guess) }
    })
    .sort((a, b) => a.y - b.y)
  for (const [i, { part, left, right, isFigure }] of cells.entries()) {
    if (isFigure || part.signs.length > MOST_SIGNS) continue
    /** How many of the next two in the column are figures, up to the first other text. */
    const figures = (step: number) => {
      let count = 0
      for (let k = i + step; count < 2 && cells[k]; k += step) {
        if (cells[k].left >= right || cells[k].right <= left) continue
        if (!cells[k].isFigure) break
        count++
      }
      return count
    }
    part.isAmongFigures = figures(-1) + figures(1) > 1
  }
}

/** Whether a word stands where another one ends. */
function isEndOf({ x, y, w, h }: Rect, word: Rect): boolean {
  const middle = y + h / 2
  return (
    x > word.x &&
    Math.abs(x + w - word.x - word.w) < word.h / 3 &&
    middle > word.y &&
    middle < word.y + word.h
  )
}

/** A point is sometimes read once more, as a word of its own. */
function isWithinAnother({ x, y, w, h, text }: ReadWord, words: ReadWord[]): boolean {
  if (text.length > 1 || /\p{L}/u.test(text)) return false
  return words.some(
    it =>
      it.text.length > 2 &&
      FIGURE.test(asFigure(it.text)) &&
      x > it.x &&
      x + w < it.x + it.w &&
      y + h / 2 > it.y &&
      y + h / 2 < it.y + it.h + 1
  )
}

/** What was read, beside what the print shows. `chars` are those whose look is known. */
function comparison(parts: Part[], chars: Set<string>): Comparison {
  const changed: Comparison['changed'] = new Map()
  const missed: ReadWord[] = []
  const byWord = new Map<ReadWord, Part[]>()
  for (const part of parts)
    for (const word of part.words) byWord.set(word, [...(byWord.get(word) ?? []), part])
  const read = parts.flatMap(({ reading, guess }) =>
    reading && guess ? { ...reading, guess } : []
  )
  const agreed = read.filter(({ text, guess }) => text === guess)
  // Most figures are read right. Where the print tells otherwise, it shows something else.
  if (agreed.length < MOST * read.length) return { changed, missed }
  const usual = median(agreed.map(({ odd }) => odd)) ?? 0
  const mostOdd = Math.min(LIMITS.oddest, Math.max(LIMITS.odd, UNUSUAL * usual))
  const isSure = ({ signs, guess }: Part, { doubt, odd, text }: Reading) =>
    doubt < LIMITS.doubt &&
    odd < mostOdd &&
    FIGURE.test(text) &&
    !/^[.,:]/.test(text) &&
    (GROUPED.test(text) || !GROUPED.test(guess)) &&
    !AMBIGUOUS.test(text) &&
    marksOf(text) >= signs.length
  /** Whether the ink goes as far as the word that was read there: some may have been taken for a rule. */
  const isWhole = ({ signs, words, guess }: Part) => {
    const isOne = words.length === 1 && byWord.get(words[0])!.length === 1
    if (!isOne || guess.length <= signs.length) return true
    const { x, w, h } = united(signs)
    const [word] = words
    return x - word.x < h / 2 && word.x + word.w - x - w < h / 2
  }
  /** Whether a text has a character for each mark. */
  const fits = ({ signs }: Part, text: string) => marksOf(text) === signs.length
  /** What a part says after all. */
  const settled = (part: Part) => {
    const { reading, guess, conf } = part
    if (!reading || (guess && !isWhole(part))) return { text: guess, conf }
    if (AMBIGUOUS.test(guess) && !isSure(part, reading))
      return { text: guess, conf: Math.min(conf, DOUBTFUL) }
    if (reading.text === guess) {
      // A digit that the page shows nowhere else is taken for the most similar one.
      const isStrange = reading.odd > mostOdd && reading.doubt > LIMITS.alone
      return { text: guess, conf: isStrange ? DOUBTFUL : Math.max(conf, AGREED) }
    }
    const isFigure =
      isMostlyDigits(guess) ||
      conf < DOUBTFUL ||
      reading.doubt < LIMITS.alone ||
      !!part.isAmongFigures
    if (isSure(part, reading) && isFigure) return { text: reading.text, conf: PRINTED }
    // What makes no sense as it was read is still better as its ink says, and offered for review.
    const isBetter =
      (conf < DOUBTFUL || reading.doubt < LIMITS.clear || !fits(part, guess)) &&
      fits(part, reading.text)
        ? reading.odd < LIMITS.oddest
        : !FIGURE.test(guess) && reading.odd < mostOdd
    if (isFigure && isBetter && reading.doubt < LIMITS.doubt && GROUPED.test(reading.text))
      return { text: reading.text, conf: DOUBTFUL }
    const isKnown = (guess && [...guess].every(char => chars.has(char))) || /\d[¢¥§®©]/.test(guess)
    return { text: guess, conf: isKnown ? Math.min(conf, DOUBTFUL) : conf }
  }
  // Of "5" and "53.10", "553" and "10" were read.
  for (const { own, ink } of entangled(parts, byWord)) {
    if (!ink.every(part => part.reading && isSure(part, part.reading))) continue
    const [first, ...others] = own
    const figures = ink.map(({ signs, reading }) => ({ ...united(signs), text: reading!.text }))
    changed.set(
      first,
      figures.map(figure => ({ ...first, ...figure, conf: PRINTED }))
    )
    for (const other of others) changed.set(other, [])
  }
  for (const part of parts) {
    const { words, signs, reading } = part
    if (words.length === 1 || !reading) continue
    const areSure = isSure(part, reading)
    const found = areSure ? { text: reading.text, conf: PRINTED } : settled(part)
    const box = united(signs)
    const [word, ...others] = words
    if (!word) {
      if (areSure && reading.doubt < LIMITS.alone) missed.push({ ...box, ...found, angle: 0 })
    } else if (
      (AMOUNT.test(found.text) || (areSure && part.isAmongFigures)) &&
      words.every(it => byWord.get(it)!.length === 1)
    ) {
      // Recognition has divided a figure.
      changed.set(word, [{ ...word, ...box, ...found }])
      for (const other of others) changed.set(other, [])
    }
  }
  for (const [word, own] of byWord) {
    if (own.some(part => part.words.length > 1)) continue
    const found = own.map(settled)
    if (own.length > 1) {
      const areSure = own.every(part => part.reading && isSure(part, part.reading))
      // Of "8,353 m", only the figure was read, though its word reaches over both.
      const whole = found.findIndex(({ text }) => areAlike(text, word.text))
      const kept = areSure || whole < 0 ? [...own.keys()] : [whole]
      const areRead = JOINED.test(asFigure(word.text)) && kept.every(i => found[i].text)
      if (areSure || areRead)
        changed.set(
          word,
          kept.map(i => ({ ...word, ...united(own[i].signs), ...found[i] }))
        )
    } else if (own[0].reading && FIGURE.test(found[0].text))
      changed.set(word, [{ ...word, ...found[0] }])
  }
  return { changed, missed }
}

/** Several words and several pieces of ink that share each other. */
function entangled(
  parts: Part[],
  byWord: Map<ReadWord, Part[]>
): { own: ReadWord[]; ink: Part[] }[] {
  const found: { own: ReadWord[]; ink: Part[] }[] = []
  const seen = new Set<Part>()
  for (const start of parts) {
    if (start.words.length < 2 || seen.has(start)) continue
    const ink = new Set([start])
    const own = new Set<ReadWord>()
    for (const part of ink)
      for (const word of part.words) {
        own.add(word)
        for (const other of byWord.get(word)!) ink.add(other)
      }
    for (const part of ink) seen.add(part)
    if (ink.size > 1)
      found.push({ own: [...own], ink: [...ink].sort((a, b) => a.signs[0].x - b.signs[0].x) })
  }
  return found
}

/** Whether two figures have the same digits. */
const areAlike = (a: string, b: string) =>
  FIGURE.test(a) && FIGURE.test(b) && a.replace(/\D/g, '') === b.replace(/\D/g, '')

const isMostlyDigits = (text: string) =>
  FIGURE.test(text) || 2 * (text.match(/\d/g)?.length ?? 0) > text.length

/** A per cent sign is three marks. */
const marksOf = (text: string) => text.length + 2 * (text.match(/%/g)?.length ?? 0)

/** The characters of a figure with their ink, if it has as many signs as characters. */
function charsOf({ signs, words, guess }: Part): { char: string; ink: Rect }[] {
  if (words.length !== 1 || !(FIGURE.test(guess) || CURRENCY.test(guess))) return []
  const chars = [...guess]
  const inks = [...signs]
  if (chars.at(-1) === '%' && inks.length > chars.length)
    inks.push(united(inks.splice(chars.length - 1)))
  return inks.length === chars.length ? chars.map((char, i) => ({ char, ink: inks[i] })) : []
}

const mayBeFigure = ({ text, conf }: ReadWord) => FIGURE.test(asFigure(text)) || conf < GARBLED

/** The ink, divided where another word begins that is no figure. */
function partsOf(inks: InkWord[], words: ReadWord[], digit: number): Part[] {
  const rows = new Map<number, ReadWord[]>()
  const rowOf = (y: number) => Math.floor(y / (2 * digit))
  for (const word of words)
    for (let row = rowOf(word.y); row <= rowOf(word.y + word.h); row++)
      rows.set(row, [...(rows.get(row) ?? []), word])
  const ownerOf = ({ x, y, w, h }: Rect) => {
    const [column, middle] = [x + w / 2, y + h / 2]
    return (rows.get(rowOf(middle)) ?? []).find(
      word =>
        column > word.x - 1 &&
        column < word.x + word.w + 1 &&
        middle > word.y - digit / 4 &&
        middle < word.y + word.h + digit / 4
    )
  }
  const parts: Part[] = []
  const byWord = new Map<ReadWord, Part[]>()
  for (const ink of inks.toSorted((a, b) => a.x - b.x)) {
    let part: Part | undefined
    for (const sign of signsOf(ink)) {
      const owner = ownerOf(sign)
      const isOther =
        part?.words.length &&
        owner &&
        !part.words.includes(owner) &&
        !(mayBeFigure(owner) && part.words.every(mayBeFigure))
      if (!part || isOther) {
        // A word's ink may have a gap, as after a faint comma.
        const before = owner && byWord.get(owner)?.at(-1)
        const end = before?.signs.at(-1)
        if (before && end && sign.x - end.x - end.w < COLUMN_GAP * digit) part = before
        else {
          part = { signs: [], words: [], guess: '', conf: 0 }
          parts.push(part)
        }
      }
      part.signs.push(sign)
      if (!owner || part.words.includes(owner)) continue
      part.words.push(owner)
      byWord.set(owner, [...(byWord.get(owner) ?? []), part])
    }
  }
  for (const part of [...parts]) {
    const [word, ...more] = part.words
    const count = word && !more.length && byWord.get(word)!.length === 1 ? unitOf(word.text) : 0
    const from = part.signs.length - count
    if (!count || from < 1) continue
    const [end, start] = [part.signs[from - 1], part.signs[from]]
    if (start.x - end.x - end.w < UNIT_GAP * digit) continue
    const unit = { ...part, signs: part.signs.splice(from) }
    parts.push(unit)
    byWord.set(word, [part, unit])
  }
  for (const part of parts) {
    const texts = part.words.map(word => {
      const own = byWord.get(word)!
      return own.length === 1
        ? asFigure(word.text)
        : (shared(asFigure(word.text), own)?.[own.indexOf(part)] ?? '')
    })
    part.guess = texts.every(Boolean) ? texts.join('') : ''
    part.conf = Math.min(...part.words.map(({ conf }) => conf), part.guess ? 100 : 0)
  }
  return parts
}

/** How many letters stand directly behind a figure, as "EUR" and "cm" seem to do where spaces are narrow. */
const unitOf = (text: string) => /^[\d.,()\-−]+(\p{L}{1,3})$/u.exec(text)?.[1].length ?? 0

/** What each part shows of a text that was read as one word; null where that can't be told. */
function shared(text: string, parts: Part[]): string[] | null {
  const runs = text.match(/\p{L}+|[^\p{L}]+/gu) ?? []
  if (runs.length === parts.length) return runs
  const chars = [...text]
  const count = parts.reduce((sum, { signs }) => sum + signs.length, 0)
  // A rule between two columns may have been read as a character.
  const between = (chars.length - count) / (parts.length - 1)
  if (between !== 0 && between !== 1) return null
  let from = 0
  return parts.map(({ signs }) => {
    const own = chars.slice(from, from + signs.length).join('')
    from += signs.length + between
    return own
  })
}
