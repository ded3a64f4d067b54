// A document's form, opened for reading or changing. Walking a large form takes longer than filling in
// an answer, so what the walk found is kept for the file that filling in leads to.
import type { FieldScripts } from '../../common/forms/form-types'
import { readableFile } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { withDifferences } from '../file/object-diff'
import { openSaved } from '../file/saved-file'
import type { EngineHost } from '../host'
import { pageNumbers } from '../pages/page-order'
import { readScripts } from './field-scripts'
import { type FieldTree, walkFields } from './field-tree'

interface FormIndex extends FieldTree {
  /** Of the fields that have any. */
  scripts: Map<string, FieldScripts & { js?: boolean }>
  /** How many updates filling in has appended, and the length of the file before them. */
  run?: { updates: number; start: number }
  /** The last filling in: its result, and the length and index of the file before it. */
  last?: { result: unknown; length: number; index: FormIndex }
}

export interface Form extends FormIndex {
  host: EngineHost
  id: string
  file: EditedFile
  /** The object numbers of the pages. */
  pages: number[]
  /** The pages on which a widget has changed. */
  redrawn: Set<number>
}

/** Every cross-reference section makes the next reading of the file slower. */
const MOST_UPDATES = 16

/** By the bytes of the file. */
const indexes = new WeakMap<Uint8Array, FormIndex>()

function indexOf(file: EditedFile, pages: number[]): FormIndex {
  const tree = walkFields(file, pages)
  const scripts: FormIndex['scripts'] = new Map()
  for (const field of tree.fields.values()) {
    const found = readScripts(file, field)
    if (Object.keys(found).length) scripts.set(field.name, found)
  }
  return { ...tree, scripts }
}

export function openForm(host: EngineHost, id: string): Form {
  const file = readableFile(host, id)
  const pages = pageNumbers(host, id)
  const index = indexes.get(host.written(id)) ?? indexOf(file, pages)
  if (!file.changed.size) indexes.set(host.written(id), index)
  return { ...index, host, id, file, pages, redrawn: new Set() }
}

/** Changes values and appearances; fields, their names and their scripts stay as they are. */
export function fillForm<T>(host: EngineHost, id: string, change: (form: Form) => T): T {
  const form = openForm(host, id)
  const result = change(form)
  if (!form.file.changed.size) return result
  const { fields, names, scripts, run, last } = form
  const { length } = host.written(id)
  const { updates, start } = run ?? { updates: 0, start: length }
  const appended = form.file.finish()
  const joins = updates >= MOST_UPDATES
  const bytes = joins ? withOneUpdate(appended, start, host.peek(id).pw) : appended
  host.reload(id, bytes, true)
  indexes.set(bytes, {
    fields,
    names,
    scripts,
    run: { updates: joins ? 1 : updates + 1, start },
    last: joins ? undefined : { result, length, index: { fields, names, scripts, run, last } }
  })
  return result
}

/**
 * Cuts off the update of the last filling in, if nothing has changed since and it is the wanted one. So the
 * fields look again as the program that made them drew them.
 */
export function cutLastFilling(
  host: EngineHost,
  id: string,
  isWanted: (result: unknown) => boolean
): boolean {
  const filled = host.written(id)
  const last = indexes.get(filled)?.last
  if (!last || !isWanted(last.result)) return false
  const bytes = filled.slice(0, last.length)
  host.reload(id, bytes, true)
  indexes.set(bytes, last.index)
  return true
}

/** The file with all updates from this offset on joined into one. */
function withOneUpdate(bytes: Uint8Array, start: number, password: string) {
  const [base, now] = [bytes.subarray(0, start), bytes].map(part => openSaved(part, password))
  return withDifferences(base, now, now.numbersFrom(start)).slice()
}

/** Changes anything. `change` gets an index of its own, and keeps it true as far as it needs it. */
export function designForm<T>(host: EngineHost, id: string, change: (form: Form) => T): T {
  const file = readableFile(host, id)
  const pages = pageNumbers(host, id)
  const form = { ...indexOf(file, pages), host, id, file, pages, redrawn: new Set<number>() }
  const result = change(form)
  if (file.changed.size) host.reload(id, file.finish(), true)
  return result
}

export function fieldNamed({ fields }: Form, name: string) {
  const field = fields.get(name)
  if (!field) throw new Error('That form field is no longer in the document.')
  return field
}
