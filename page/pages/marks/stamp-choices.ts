// The choices of the dialog for text marks, the request that they make, and the way back from a
// request that is stored with the marks of a document.
import type { Margins } from '../../../engine/types'
import { app } from '../../core/app'
import { clamp } from '../../core/util'
import type { Bates } from './fill-ins'
import { takeOver } from './mark-fields'
import {
  EVERY_PAGE,
  NO_SLOTS,
  type PageSubset,
  SLOTS,
  type Slot,
  STAMP_FONTS,
  type StampKind,
  type StampSpec
} from './mark-specs'

/** What is remembered for the next time. */
export interface StampChoices {
  slots: Record<Slot, string>
  font: string
  size: number
  color: string
  margins: Margins
  mirror: boolean
  /** The slot and the text of page numbers. */
  pos: Slot
  fmt: string
  prefix: string
  suffix: string
  bstart: number
  digits: number
}

export interface StampForm {
  choices: StampChoices
  start: number
  pages: PageSubset
}

const PAGE_OF_PAGES = 'Page {page} of {pages}'

export function firstForm(kind: StampKind): StampForm {
  const defaults: StampChoices = {
    slots: kind === 'header' ? { ...NO_SLOTS, tc: '{title}', br: PAGE_OF_PAGES } : NO_SLOTS,
    font: 'Helvetica',
    size: kind === 'bates' ? 9 : 10,
    color: '#000000',
    margins: { t: 36, b: 36, l: 54, r: 54 },
    mirror: false,
    pos: kind === 'bates' ? 'br' : 'bc',
    fmt: PAGE_OF_PAGES,
    prefix: 'ABC',
    suffix: '',
    bstart: 1,
    digits: 6
  }
  const choices = takeOver(defaults, app.settings.tools[`stamp-${kind}`])
  return { choices, start: 1, pages: EVERY_PAGE }
}

export function batesOf({ prefix, suffix, bstart, digits }: StampChoices): Bates {
  return { prefix, suffix, start: bstart, digits }
}

export function specOf(kind: StampKind, { choices, start, pages }: StampForm): StampSpec {
  const { font, size, color, margins, mirror, pos, fmt } = choices
  const slots =
    kind === 'header' ? choices.slots : { ...NO_SLOTS, [pos]: kind === 'bates' ? '{bates}' : fmt }
  const bates = kind === 'bates' && { bates: batesOf(choices), sub: 'BatesN' }
  return { slots, font, size, color, margins, start, pages, mirror, ...bates, kind }
}

/** The form with its marks in other slots. */
export function inSlots(kind: StampKind, form: StampForm, slots: StampSpec['slots']): StampForm {
  const pos = SLOTS.find(slot => slots[slot].trim()) ?? form.choices.pos
  const place = kind === 'header' ? { slots } : { pos }
  return { ...form, choices: { ...form.choices, ...place } }
}

/** The form that made the marks with this stored request; null when they are of another kind. */
export function formOfStored(kind: StampKind, json: string, form: StampForm): StampForm | null {
  const stored = JSON.parse(json) as Partial<StampSpec>
  if ((stored.kind ?? 'header') !== kind) return null
  const choices = takeOver(form.choices, {
    ...stored,
    ...stored.bates,
    bstart: stored.bates?.start
  })
  const slot = SLOTS.find(slot => choices.slots[slot].trim())
  if (slot && kind !== 'header') choices.pos = slot
  if (slot && kind === 'numbers') choices.fmt = choices.slots[slot]
  if (!STAMP_FONTS.some(([font]) => font === choices.font)) choices.font = form.choices.font
  choices.digits = clamp(choices.digits, 1, 15)
  choices.size = clamp(choices.size, 4, 72)
  const { start, pages } = takeOver({ start: form.start, pages: form.pages }, stored)
  return { choices, start: clamp(start, 0, 100_000), pages }
}
