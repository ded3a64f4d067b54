// The built-in page templates, and how each is drawn.
import type { IconName } from '../../core/controls/icons'
import { UNIT_PT } from '../../core/util'
import { BLACK, MARGIN, PALE_BLUE, RULE_BLUE, type Sheet } from './sheet'

/** `month` is the date whose month a calendar begins with. */
type Draw = (sheet: Sheet, month: Date) => void

export const TEMPLATES = [
  ['lined', 'Lined paper', 'notebook', ruled(20.25)],
  ['wide', 'Wide-ruled paper', 'notebook-text', ruled(24.75)],
  ['graph-in', 'Graph paper (¼ inch)', 'grid-3x3', graph(18, 4)],
  ['graph-mm', 'Graph paper (5 mm)', 'grid-3x3', graph(5 * UNIT_PT.mm, 2)],
  ['dots', 'Dot grid', 'grip', dotGrid],
  ['music', 'Music staff paper', 'music', staves],
  ['todo', 'To-do list', 'list-checks', toDoList],
  ['week', 'Week planner', 'calendar-days', weekPlanner],
  ['month', 'Month calendar', 'calendar', calendar],
  ['signin', 'Sign-in sheet', 'clipboard-list', signInSheet],
  ['meeting', 'Meeting notes', 'notebook-pen', meetingNotes],
  ['invoice', 'Invoice (fillable)', 'receipt', invoice],
  ['permission', 'Permission slip (fillable)', 'file-signature', permissionSlip]
] as const satisfies [id: string, label: string, icon: IconName, draw: Draw][]

export type TemplateId = (typeof TEMPLATES)[number][0]

/** From `first` in these steps, up or down, as far as `limit`. */
function steps(first: number, step: number, limit: number): number[] {
  const count = Math.floor((limit - first) / step) + 1
  return Array.from({ length: Math.max(0, count) }, (_, i) => first + i * step)
}

/** Added to a limit that must not be reached. */
const HAIR = 0.001

/** "Child’s name" is child_s_name. */
function fieldName(label: string): string {
  return label
    .toLowerCase()
    .replace(/[^a-z]+/g, '_')
    .replace(/_$/, '')
}

/** Labels and widths as labels, left edges and widths; the last column takes what is left. */
function columns(sheet: Sheet, widths: Record<string, number>, last: string) {
  let x = MARGIN
  const fixed = Object.entries(widths).map(([label, w]) => {
    x += w
    return { label, x: x - w, w }
  })
  return [...fixed, { label: last, x, w: sheet.right - x }]
}

function ruled(spacing: number): Draw {
  return sheet => {
    for (const y of steps(sheet.h - 72, -spacing, MARGIN + HAIR)) sheet.line(0, y, sheet.w, y)
    sheet.line(90, 0, 90, sheet.h, '0.86 0.45 0.45', 0.8)
  }
}

function graph(step: number, heavyEvery: number): Draw {
  return sheet => {
    const xs = steps(MARGIN, step, sheet.right + 0.1)
    const ys = steps(sheet.h - MARGIN, -step, MARGIN - 0.1)
    // The pale lines first, so that they don't cut the heavy ones. The grid ends at whole squares.
    for (const heavy of [false, true]) {
      const [color, width] = heavy ? [RULE_BLUE, 0.7] : [PALE_BLUE, 0.4]
      const isDue = (_: number, i: number) => (i % heavyEvery === 0) === heavy
      for (const x of xs.filter(isDue)) sheet.line(x, ys[0]!, x, ys.at(-1)!, color, width)
      for (const y of ys.filter(isDue)) sheet.line(MARGIN, y, xs.at(-1)!, y, color, width)
    }
  }
}

function dotGrid(sheet: Sheet): void {
  const ys = steps(sheet.h - MARGIN, -14.17, MARGIN)
  sheet.dots(steps(MARGIN, 14.17, sheet.right), ys, '0.55 0.6 0.68', 0.7)
}

function staves(sheet: Sheet): void {
  for (const top of steps(sheet.h - 72, -62, 28 + 43.2 + HAIR))
    for (const y of steps(top, -7, top - 28 - HAIR)) sheet.rule(y, BLACK, 0.5)
}

function toDoList(sheet: Sheet): void {
  sheet.bold('To do', MARGIN, sheet.h - 60, 22)
  steps(sheet.h - 100, -26, 60 + HAIR).forEach((y, i) => {
    sheet.checkBox(`done_${sheet.page + 1}_${i + 1}`, MARGIN, y - 2)
    sheet.field(`task_${i + 1}`, [58, y - 4, sheet.w - 94, 18])
    sheet.line(58, y - 5, sheet.right, y - 5)
  })
}

function weekPlanner(sheet: Sheet): void {
  const days = ['Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday', 'Sunday']
  sheet.bold('Week of ____________', MARGIN, sheet.h - 56, 18)
  const top = sheet.h - 80
  const height = (top - MARGIN) / days.length
  days.forEach((day, i) => {
    const y = top - i * height
    sheet.rule(y, BLACK, 0.8)
    sheet.bold(day, 40, y - 16)
    sheet.field(`notes_${day}`, [126, y - height + 6, sheet.w - 166, height - 10], true)
  })
  sheet.rule(MARGIN, BLACK, 0.8)
}

function calendar(sheet: Sheet, start: Date): void {
  const [year, month] = [start.getFullYear(), start.getMonth() + sheet.page]
  const first = new Date(year, month, 1)
  const title = first.toLocaleDateString('en-US', { month: 'long', year: 'numeric' })
  sheet.bold(title, MARGIN, sheet.h - 60, 24)
  const top = sheet.h - 110
  const [width, height] = [(sheet.w - 2 * MARGIN) / 7, (top - MARGIN) / 6]
  const leftOf = (column: number) => MARGIN + column * width
  for (const [column, day] of ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat'].entries())
    sheet.bold(day, leftOf(column) + 4, top + 6, 10)
  for (let row = 0; row <= 6; row++) sheet.rule(top - row * height, BLACK, 0.6)
  for (let column = 0; column <= 7; column++)
    sheet.line(leftOf(column), top, leftOf(column), MARGIN, BLACK)
  const days = new Date(year, month + 1, 0).getDate()
  for (let day = 1; day <= days; day++) {
    const cell = first.getDay() + day - 1
    sheet.text(String(day), leftOf(cell % 7) + 4, top - Math.floor(cell / 7) * height - 13, 10)
  }
}

function signInSheet(sheet: Sheet): void {
  sheet.bold('Sign-in sheet', MARGIN, sheet.h - 56, 22)
  sheet.text('Event: ______________________________   Date: ______________', MARGIN, sheet.h - 84)
  const top = sheet.h - 110
  const rows = steps(top - 20, -24, MARGIN + HAIR).slice(0, 25)
  rows.forEach((y, i) => {
    sheet.rule(y, BLACK, 0.5)
    if (i) sheet.text(String(i), 42, y + 7, 9)
  })
  const upright = (x: number) => sheet.line(x, top, x, rows.at(-1)!, BLACK, 0.5)
  const widths = { '#': 24, Name: 170, Organization: 140, 'Email or phone': 120 }
  for (const { label, x } of columns(sheet, widths, 'Signature')) {
    sheet.bold(label, x + 4, top - 14, 10)
    upright(x)
  }
  upright(sheet.right)
  sheet.rule(top, BLACK, 0.8)
}

/** Labels with a field of this height beside each; answers where the next row would begin. */
function labelledFields(
  sheet: Sheet,
  heights: Record<string, number>,
  top: number,
  left: number,
  gap: number
): number {
  let y = top
  for (const [label, height] of Object.entries(heights)) {
    sheet.bold(label, MARGIN, y - 14)
    sheet.field(fieldName(label), [left, y - height, sheet.right - left, height], height > 20)
    y -= height + gap
  }
  return y
}

function meetingNotes(sheet: Sheet): void {
  sheet.bold('Meeting notes', MARGIN, sheet.h - 56, 22)
  const heights = { Date: 20, Attendees: 40, Agenda: 120, Notes: 260, 'Action items': 120 }
  labelledFields(sheet, heights, sheet.h - 80, 126, 12)
}

function invoice(sheet: Sheet): void {
  const { w, h } = sheet
  sheet.bold('INVOICE', MARGIN, h - 60, 26)
  sheet.bold('Invoice #', w - 236, h - 52, 10)
  sheet.field('invoice_number', [w - 156, h - 58, 120, 16])
  sheet.bold('Date', w - 236, h - 72, 10)
  sheet.field('invoice_date', [w - 156, h - 78, 120, 16])
  sheet.bold('From', MARGIN, h - 96, 10)
  sheet.field('from', [MARGIN, h - 160, 230, 58], true)
  sheet.bold('Bill to', w / 2, h - 96, 10)
  sheet.field('bill_to', [w / 2, h - 160, 230, 58], true)

  const top = h - 190
  const table = columns(sheet, { Description: 300, Qty: 50, Price: 80 }, 'Amount')
  for (const { label, x } of table) sheet.bold(label, x + 4, top - 14, 10)
  sheet.rule(top - 18, BLACK, 0.8)
  for (let row = 0; row < 12; row++) {
    const y = top - 40 - 24 * row
    for (const { label, x, w } of table)
      sheet.field(`${fieldName(label)}_${row + 1}`, [x + 2, y, w - 4, 18])
    sheet.rule(y - 3, PALE_BLUE, 0.5)
  }
  const amount = table.at(-1)!
  const bottom = top - 348
  sheet.bold('Total', amount.x - 60, bottom + 4)
  sheet.field('total', [amount.x + 2, bottom, amount.w - 4, 18])
  sheet.text('Thank you!', MARGIN, bottom + 4)
}

function permissionSlip(sheet: Sheet): void {
  sheet.bold('Permission slip', MARGIN, sheet.h - 60, 22)
  const heights = {
    'Event or activity': 20,
    'Date and time': 20,
    Place: 20,
    'Child’s name': 20,
    'Parent or guardian': 20,
    Phone: 20,
    'Notes (medicines, allergies, other)': 60
  }
  const top = labelledFields(sheet, heights, sheet.h - 90, 236, 14)
  sheet.checkBox(`permission_given${sheet.suffix}`, MARGIN, top - 16)
  sheet.text('I give permission for my child to take part.', 56, top - 14)
  const blank = (label: string, from: number, to: number) => {
    sheet.line(from, top - 50, to, top - 50, BLACK, 0.8)
    sheet.text(label, from, top - 62, 9)
  }
  blank('Signature', MARGIN, 276)
  blank('Date', sheet.w / 2 + 20, sheet.right)
}
