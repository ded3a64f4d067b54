// Small shared functions and tables: ids, rectangles, lengths and paper, page ranges as people type
// them, file names, sizes and dates for display.
import { byName } from '../../common/by-name'
import type { EngineRect, PageInfo, Point, Rect } from '../../engine/types'
import { listed } from './listed'
import { velm } from './velm'

/** Screen pixels per page point at 100% zoom. */
export const PX = 4 / 3

/** Points per length unit. */
export const UNIT_PT = { in: 72, mm: 72 / 25.4, cm: 72 / 2.54, pt: 1 }
export type LengthUnit = keyof typeof UNIT_PT

/** Paper by name: width and height in points, upright. The first match gives a page its name. */
export const PAPER = {
  Letter: [612, 792],
  Legal: [612, 1008],
  Tabloid: [792, 1224],
  'Half Letter': [396, 612],
  Executive: [522, 756],
  A3: [841.89, 1190.55],
  A4: [595.28, 841.89],
  A5: [419.53, 595.28],
  A6: [297.64, 419.53],
  B5: [498.9, 708.66],
  'Index card 4×6': [288, 432],
  'Index card 3×5': [216, 360]
} satisfies Record<string, [number, number]>
export type PaperName = keyof typeof PAPER

const MIME = byName<string>({
  pdf: 'application/pdf',
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  bmp: 'image/bmp',
  webp: 'image/webp',
  tif: 'image/tiff',
  tiff: 'image/tiff',
  txt: 'text/plain',
  csv: 'text/csv',
  html: 'text/html',
  htm: 'text/html',
  json: 'application/json',
  xml: 'application/xml',
  docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  xlsx: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  pptx: 'application/vnd.openxmlformats-officedocument.presentationml.presentation',
  zip: 'application/zip',
  mp3: 'audio/mpeg',
  mp4: 'video/mp4'
})

export function uid(): string {
  // Only secure pages have randomUUID.
  if (typeof crypto?.randomUUID === 'function') return crypto.randomUUID()
  return `id-${Math.random().toString(36).slice(2)}${Date.now().toString(36)}`
}

export function clamp(value: number, min: number, max: number): number {
  return Math.max(min, Math.min(max, value))
}

/** A rectangle as annotation records carry it. */
export function toE(rect: Rect): EngineRect {
  return { origin: { x: rect.x, y: rect.y }, size: { width: rect.w, height: rect.h } }
}

export function fromE({ origin, size }: EngineRect): Rect {
  return { x: origin.x, y: origin.y, w: size.width, h: size.height }
}

/** The rectangle between two corners, whichever they are. */
export function normRect(x1: number, y1: number, x2: number, y2: number): Rect {
  return { x: Math.min(x1, x2), y: Math.min(y1, y2), w: Math.abs(x2 - x1), h: Math.abs(y2 - y1) }
}

export { inRect, overlaps, padRect, unionRects } from '../../common/rects'

/** A copy lies this far right of and below its original. */
export const COPY_STEP = 12
const MOST_COPIES = 200

/**
 * Where a copy goes so that it lies exactly on none of the others: where it would be, or further right and
 * below, and from the page's end back to its beginning.
 */
export function freePlace(
  { x, y, w, h }: Rect,
  others: Rect[],
  page: { w: number; h: number },
  step: Point = { x: COPY_STEP, y: COPY_STEP }
): Point {
  const within = (at: number, room: number) => (at <= room ? at : room > 0 ? at % room : 0)
  const isTaken = (at: Point) =>
    others.some(other => Math.abs(other.x - at.x) < 1 && Math.abs(other.y - at.y) < 1)
  let place = { x, y }
  for (let n = 1; n <= MOST_COPIES && isTaken(place); n++)
    place = { x: within(x + n * step.x, page.w - w), y: within(y + n * step.y, page.h - h) }
  return place
}

/** How many points a length of 1 on this page is on paper (/UserUnit). */
export const unitOf = (page?: Pick<PageInfo, 'unit'>): number => page?.unit ?? 1

/** A page's size on paper, in points. */
export function sizeOf(page: Pick<PageInfo, 'w' | 'h' | 'unit'>): { w: number; h: number } {
  return { w: page.w * unitOf(page), h: page.h * unitOf(page) }
}

/** A length for people: "8.50 in", "612 pt". */
export function fmtLen(points: number, unit: LengthUnit): string {
  return `${(points / UNIT_PT[unit]).toFixed(unit === 'pt' ? 0 : 2)} ${unit}`
}

/** The size of a page or sheet: "8.50 × 11.00 in". */
export function fmtSize({ w, h }: { w: number; h: number }, unit: LengthUnit): string {
  return `${fmtLen(w, unit).replace(` ${unit}`, '')} × ${fmtLen(h, unit)}`
}

/** "A4", "Letter (landscape)", or "" for a size without a name. */
export function paperName(width: number, height: number): string {
  const short = Math.min(width, height)
  const long = Math.max(width, height)
  for (const [name, [w, h]] of Object.entries(PAPER)) {
    if (Math.abs(short - w!) < 3 && Math.abs(long - h!) < 3)
      return width > height ? `${listed([name])} (landscape)` : name
  }
  return ''
}

/**
 * Page ranges as people type them ("1-3, 7", "odd", "all") as page indices in the order typed, for
 * a document of `count` pages. Null for text that is no range of it.
 */
export function parseRanges(text: string, count: number): number[] | null {
  const typed = text.trim().toLowerCase()
  const all = Array.from({ length: count }, (_, page) => page)
  if (typed === '' || typed === 'all') return all
  if (typed === 'odd') return all.filter(page => page % 2 === 0)
  if (typed === 'even') return all.filter(page => page % 2 === 1)

  const pages: number[] = []
  for (const part of typed.split(/[,;]+/).map(piece => piece.trim())) {
    if (!part) continue
    const span = /^(\d*)\s*(?:-|–|to)\s*(\d*)$/.exec(part)
    if (!span && !/^\d+$/.test(part)) return null
    const first = Number(span ? span[1] || 1 : part)
    const last = Number(span ? span[2] || count : part)
    if (Math.min(first, last) < 1 || Math.max(first, last) > count) return null
    const step = first <= last ? 1 : -1
    for (let page = first; page !== last + step; page += step) pages.push(page - 1)
  }
  return pages
}

/** Page indices as range text: "1-3, 5". */
export function rangesText(pages: number[]): string {
  const runs: [first: number, last: number][] = []
  for (const page of [...new Set(pages)].sort((a, b) => a - b)) {
    const run = runs.at(-1)
    if (run && run[1] === page - 1) run[1] = page
    else runs.push([page, page])
  }
  return runs
    .map(([first, last]) => (first === last ? `${first + 1}` : `${first + 1}-${last + 1}`))
    .join(', ')
}

function lastSeparator(path: string): number {
  return Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\'))
}

export function basename(path: string): string {
  return path.slice(lastSeparator(path) + 1) || path
}

export function dirname(path: string): string {
  const end = lastSeparator(path)
  return end > 0 ? path.slice(0, end) : path
}

export function stripExt(name: string): string {
  return name.replace(/\.[^./\\]+$/, '')
}

export function joinPath(folder: string, name: string): string {
  const separator = folder.includes('\\') ? '\\' : '/'
  return folder.replace(/[/\\]+$/, '') + separator + name
}

export function mimeOf(name: string): string {
  const ending = name.slice(name.lastIndexOf('.') + 1).toLowerCase()
  return MIME.get(ending) ?? 'application/octet-stream'
}

/** A count with its word: "1 page", "3 pages". */
export function plural(count: number, one: string, many = `${one}s`): string {
  return `${count} ${count === 1 ? one : many}`
}

/** "a.pdf, b.pdf and 3 more". */
export function firstOf(names: string[], most: number): string {
  const rest = names.length - most
  return names.slice(0, most).join(', ') + (rest > 0 ? ` and ${rest} more` : '')
}

export function fmtBytes(n: number): string {
  if (n < 1024) return plural(n, 'byte')
  if (n < 1024 ** 2) return `${(n / 1024).toFixed(n < 10240 ? 1 : 0)} KB`
  if (n < 1024 ** 3) return `${(n / 1024 ** 2).toFixed(1)} MB`
  return `${(n / 1024 ** 3).toFixed(2)} GB`
}

/** The version of a PDF: "1.7" for 17. */
export const fmtVersion = (version: number): string => (version / 10).toFixed(1)

let timeFormat: Intl.DateTimeFormat | undefined

/** The time of a day in the system's locale: "4:05 PM". */
export function fmtTime(date: Date): string {
  timeFormat ??= new Intl.DateTimeFormat(undefined, { hour: 'numeric', minute: '2-digit' })
  return timeFormat.format(date)
}

/** Kept, because making one takes far longer than using it. */
let dateFormat: Intl.DateTimeFormat | undefined

/** A date with its time in the system's locale, or "" for none. */
export function fmtDate(value: Date | string | number | null | undefined): string {
  if (value == null) return ''
  const date = new Date(value)
  if (Number.isNaN(date.getTime())) return ''
  dateFormat ??= new Intl.DateTimeFormat(undefined, {
    year: 'numeric',
    month: 'short',
    day: 'numeric',
    hour: 'numeric',
    minute: '2-digit'
  })
  return dateFormat.format(date)
}

export { escapeXml as escapeHtml } from '../../common/xml'

/** Runs `action` with the latest arguments once no call came for `delayMs`. */
export function debounce<Args extends unknown[]>(
  action: (...args: Args) => void,
  delayMs: number
): (...args: Args) => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  return (...args) => {
    clearTimeout(timer)
    timer = setTimeout(action, delayMs, ...args)
  }
}

export function fileBytes(path: string): Promise<Uint8Array> {
  return velm.readFile(path)
}

const COPIED_AT_ONCE = 2 ** 24

/** Copies an array. Fresh memory comes slowly, so the window gets its turn between the parts of a large one. */
export async function copyBytes(bytes: Uint8Array): Promise<Uint8Array<ArrayBuffer>> {
  const copy = new Uint8Array(bytes.length)
  for (let from = 0; from < bytes.length; from += COPIED_AT_ONCE) {
    if (from) await new Promise(resume => setTimeout(resume))
    copy.set(bytes.subarray(from, from + COPIED_AT_ONCE), from)
  }
  return copy
}
