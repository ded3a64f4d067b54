// What people wrote on a page, as phrases: the values of its fields and its free-text annotations.
// A page's own text has neither, since they are painted by appearance streams.
import { FIELD, FREE_TEXT, WIDGET } from '../../common/annot-subtypes'
import { autoFontSize, FIELD_LEADING, FIELD_PADDING } from '../../common/forms/field-layout'
import { FIELD_FLAGS, type FormLogic } from '../../common/forms/form-types'
import { shownValue } from '../../common/forms/formats'
import type { Look, Phrase, Word } from '../../common/layout/source-types'
import { inRect, padRect, rightOf } from '../../common/rects'
import { annots, eachAnnot } from '../annots/annotations'
import { formLogic } from '../fields/form-logic'
import type { LoadedFile } from '../file/loaded-file'
import { pageToPdf, pdfRectToPage } from '../geometry'
import type { OpenDocument } from '../open-document'
import { widthOf } from '../scans/line-fit'
import type { Annot, FieldWidget, PageGeometry, Rect } from '../types'
import { isBlankMark } from './blank-marks'
import type { Glyph } from './glyphs'
import { phraseOf } from './phrases'

interface Answer {
  text: string
  /** On the page as it shows. */
  box: Rect
  /** 0 for one that fits the box. */
  size: number
  wraps: boolean
  /** As a field's /Q: 0 left, 1 centred, 2 right. */
  align: number
}

const UNSEEN = ['invisible', 'hidden', 'noView']
const MARKS: Record<number, string> = { [FIELD.CHECKBOX]: '☐☒', [FIELD.RADIO]: '◯◉' }
/** In ems. */
const SPACE = 0.28
/** Beyond that of any word of the page itself. */
const FIRST_ORDER = 1e7

/** Reading the field tree for every page would take long; any change of it loads the file anew. */
const logics = new WeakMap<LoadedFile, FormLogic>()

function logicOf(doc: OpenDocument): FormLogic {
  const { loaded } = doc
  if (!logics.has(loaded)) logics.set(loaded, formLogic(doc))
  return logics.get(loaded)!
}

export function readAnswers(doc: OpenDocument, page: number): Answer[] {
  let hasAny = false
  eachAnnot(doc.engine, doc.forReading().docPtr, page, (_, subtype) => {
    hasAny ||= subtype === WIDGET || subtype === FREE_TEXT
  })
  if (!hasAny) return []
  return annots(doc, page).flatMap(annot => {
    if (annot.type !== WIDGET && annot.type !== FREE_TEXT) return []
    if (annot.flags?.some(flag => UNSEEN.includes(flag))) return []
    const answer =
      annot.type === WIDGET
        ? fieldAnswer(annot as FieldWidget, logicOf(doc))
        : answerOf(annot, annot.contents ?? '', true)
    return answer?.text.trim() && answer.box.w > 1 && answer.box.h > 1 ? answer : []
  })
}

function answerOf({ rect, fontSize = 0 }: Annot, text: string, wraps: boolean): Answer {
  const box = { ...rect.origin, w: rect.size.width, h: rect.size.height }
  return { text, box, size: fontSize, wraps, align: 0 }
}

function fieldAnswer(widget: FieldWidget, logic: FormLogic): Answer | null {
  const { type, flag, name, value, options = [] } = widget.field
  if (MARKS[type]) {
    const isOn = !!value && value !== 'Off' && value === widget.exportValue
    return { ...answerOf(widget, MARKS[type][+isOn], false), size: 0, align: 1 }
  }
  const isChoice = type === FIELD.COMBO || type === FIELD.LIST
  if (!isChoice && (type !== FIELD.TEXT || flag & FIELD_FLAGS.PASSWORD)) return null
  const chosen = options.filter(({ isSelected }) => isSelected).map(({ label }) => label)
  const text = chosen.join(', ') || shownValue(logic.fields.get(name)?.fmt, value)
  const wraps = type === FIELD.LIST || (!isChoice && !!(flag & FIELD_FLAGS.MULTILINE))
  return { ...answerOf(widget, text, wraps), align: logic.widgets.get(name)?.[0]?.align ?? 0 }
}

/** The answers on a page that is read as `geo` although it shows as `shown`. */
export function turnedAnswers(answers: Answer[], shown: PageGeometry, geo: PageGeometry): Answer[] {
  return answers.map(answer => {
    const { x, y, w, h } = answer.box
    const corners = [...pageToPdf(shown, x, y), ...pageToPdf(shown, x + w, y + h)] as const
    return { ...answer, box: pdfRectToPage(geo, ...corners) }
  })
}

/** Without the underscores, leader dots and printed boxes that the answers were written on. */
export function withoutBlanks(glyphs: Glyph[], answers: Answer[]): Glyph[] {
  const isCovered = ({ x, w, base, look, angle }: Glyph) =>
    !angle && answers.some(({ box }) => inRect(box, x + w / 2, base - 0.2 * look.size, 2))
  return answers.length
    ? glyphs.filter((glyph, i) => !(isBlankMark(glyphs, i) && isCovered(glyph)))
    : glyphs
}

/** `printed`: the page's own phrases, with whose lines the answers fall in. */
export function answerPhrases(answers: Answer[], printed: Phrase[]): Phrase[] {
  let order = FIRST_ORDER
  return answers.flatMap(({ text, box, size: given, wraps, align }) => {
    const size = Math.round(Math.min(given || Math.min(11, autoFontSize(box.h)), box.h) * 2) / 2
    const plain = { font: 'Arial', generic: 'sans' as const, b: false, i: false, color: '' }
    const look: Look = { ...plain, size, answer: true }
    const room = padRect(box, -Math.min(FIELD_PADDING, box.w / 4))
    const lines = brokenLines(wraps ? text : text.replace(/\s/g, ' '), wraps ? room.w / size : 1e9)
    const first = wraps ? room.y + 0.85 * size : box.y + box.h / 2 + 0.3 * size
    const top = lines.length > 1 ? first : baselineNear(first, box, size, printed)
    // Text that a field scrolls goes on its last line, or it would mingle with the lines below.
    lines.push(lines.splice(Math.max(1, Math.floor(box.h / size)) - 1).flat())
    const pitch = Math.min(FIELD_LEADING * size, box.h / lines.length)
    return lines.flatMap((line, row) => {
      // The font is the reader's own, so its advances can only be guessed.
      const guessed = widthOf([...line.join('')]) + SPACE * (line.length - 1)
      const width = Math.min(room.w, size * guessed)
      const scale = width / guessed
      let x = room.x + ((room.w - width) * align) / 2
      const words = line.map((text): Word => {
        const w = scale * widthOf([...text])
        const word = {
          text,
          x,
          w,
          advance: w,
          base: top + row * pitch,
          look,
          order: order++,
          spaced: true
        }
        x += w + scale * SPACE
        return word
      })
      return words.length ? phraseOf(words, { angle: 0 }) : []
    })
  })
}

/** The words of each line; `width` is in ems. */
function brokenLines(text: string, width: number): string[][] {
  return text
    .trim()
    .split(/\r\n?|\n/)
    .flatMap(paragraph => {
      const lines: string[][] = [[]]
      let used = 0
      for (const word of paragraph.match(/[^\s\p{Cc}]+/gu) ?? []) {
        // A box is often just as wide as its text, so a wrong guess must not break the line.
        if (used && used + widthOf([...word]) > 1.15 * width) {
          lines.push([])
          used = 0
        }
        lines.at(-1)!.push(word)
        used += widthOf([...word]) + SPACE
      }
      return lines
    })
}

/** The baseline of the nearest label on a level with the box; else the answer's own. */
function baselineNear(base: number, box: Rect, size: number, printed: Phrase[]): number {
  const distance = (label: Phrase) => Math.max(box.x - rightOf(label), label.x - rightOf(box))
  const labels = printed.filter(
    label => !label.angle && Math.abs(label.base - base) < 0.7 * size && distance(label) > -size
  )
  return labels.sort((a, b) => distance(a) - distance(b))[0]?.base ?? base
}
