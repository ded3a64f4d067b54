// A copy in the making, and its report. The copy's objects belong to nobody else, so the steps change
// them in place; writing then takes whatever the catalog still leads to.
import { decodeName, type EditedFile } from '../file/edited-file'
import { reachable } from '../file/full-save'
import {
  hexString,
  mapValue,
  type PdfDict,
  type PdfValue,
  Ref,
  textIfString,
  toBytes,
  toText
} from '../file/pdf-syntax'
import { type SavedObject, writeObjects } from '../file/saved-file'

export interface CopyReport {
  changes: string[]
  /** What stops the copy. */
  problems: string[]
}

export interface CopyResult {
  /** Empty when the report has a problem. */
  bytes: Uint8Array
  report: CopyReport
}

export interface Copy {
  file: EditedFile
  pages: Ref[]
  report: CopyReport
}

/** Awaited between the steps of long work. */
export type Pace = (done: number, total: number) => Promise<void>

/** The pace of one of several stages, which share the progress bar equally. */
export function stage(pace: Pace, index: number, stages: number): Pace {
  return (done, total) => pace(Math.round((100 * (index + done / (total || 1))) / stages), 100)
}

/** The first few of some names, and "…" when there are more. */
export function listed(names: Set<string>, most: number, separator = ', '): string {
  return [...names].slice(0, most).join(separator) + (names.size > most ? '…' : '')
}

/** Notes a change unless it was made 0 times. In the template "#" is the count and "(s)" the plural. */
export function noteCount({ report }: Copy, count: number, template: string): void {
  if (!count) return
  const sentence = template.replace('#', String(count))
  report.changes.push(sentence.replace(/\((e?s)\)/g, count === 1 ? '' : '$1'))
}

/** A name's text without the slash; "" for any other value. */
export function nameOf(file: EditedFile, value: PdfValue | undefined): string {
  const name = file.resolve(value)
  if (typeof name !== 'string' || name[0] !== '/') return ''
  const bytes = decodeName(name.slice(1))
  const text = new TextDecoder().decode(toBytes(bytes))
  // Older programs wrote names in their system's code page.
  return text.includes('\ufffd') ? bytes : text
}

/** A text string's text; "" for any other value. */
export function textOf(file: EditedFile, value: PdfValue | undefined): string {
  return textIfString(file.resolve(value))
}

/** The objects that the catalog leads to, by their numbers. */
export const liveObjects = (file: EditedFile): Map<number, SavedObject> =>
  reachable(num => file.object(num), file.trailer.get('Root')!)

/** Every dictionary that the catalog leads to, those of streams and the nested ones too. */
export function allDicts(file: EditedFile): PdfDict[] {
  const dicts: PdfDict[] = []
  const gather = (value: PdfValue): void => {
    if (typeof value === 'string' || value instanceof Ref) return
    if (value instanceof Map) dicts.push(value)
    for (const item of value.values()) gather(item)
  }
  for (const { value } of liveObjects(file).values()) gather(value)
  return dicts
}

/**
 * The copy as a file, unless something stops it. Every object is spelt anew and numbered without gaps,
 * because both standards have rules for the syntax too (ISO 19005-2, 6.1).
 */
export function writeCopy({ file, report }: Copy, version: string, info: PdfDict): CopyResult {
  const problems = [...new Set(report.problems)]
  if (problems.length) return { bytes: new Uint8Array(), report: { ...report, problems } }
  const id = hexString(toText(crypto.getRandomValues(new Uint8Array(16))))
  const trailer: PdfDict = new Map([['Root', file.trailer.get('Root')!]])
  trailer.set('Info', file.add(info)).set('ID', [id, id])
  const live = reachable(num => file.object(num), trailer)
  const refs = new Map([...live.keys()].map((num, i) => [num, new Ref(i + 1)]))
  const respelt = (value: PdfValue) =>
    mapValue(value, part => (part instanceof Ref ? (refs.get(part.num) ?? 'null') : tidy(part)))
  const objects = new Map<number, SavedObject>()
  for (const { value, data } of live.values())
    objects.set(objects.size + 1, { value: respelt(value), data })
  const header = toBytes(`%PDF-${version}\n%\xe2\xe3\xcf\xd3`)
  trailer.set('Size', String(objects.size + 1))
  return { bytes: writeObjects(header, objects, respelt(trailer) as PdfDict), report }
}

/** A hexadecimal string needs an even number of digits, and nothing else. */
function tidy(token: string): string {
  if (token[0] !== '<') return token
  const digits = token.replace(/[^0-9a-f]/gi, '')
  return `<${digits}${digits.length % 2 ? '0' : ''}>`
}
