// A document's form, opened for reading or changing. Walking a large form takes longer than filling in
// an answer, so what the walk found is kept for the file that filling in leads to.
import type { FieldScripts } from '../../common/forms/form-types'
import { changeCatalog, readableFile } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import type { FileVersion } from '../file/file-version'
import { withDifferences } from '../file/object-diff'
import { openSaved } from '../file/saved-file'
import type { OpenDocument } from '../open-document'
import { pageNumbers } from '../pages/page-order'
import type { PdfEngine } from '../pdf-engine'
import { readScripts } from './field-scripts'
import { acroForm, type FieldTree, walkFields } from './field-tree'

interface FormIndex extends FieldTree {
  /** Of the fields that have any. */
  scripts: Map<string, FieldScripts & { js?: boolean }>
  /** How many updates filling in has appended, and the file before them. */
  run?: { updates: number; start: FileVersion }
  /** The last filling in: its result, and the file before it with its index. */
  last?: { result: unknown; before: FileVersion; index: FormIndex }
}

/** The form of a file, whether or not a document has it open. */
export interface FileForm extends FormIndex {
  engine: PdfEngine
  file: EditedFile
  /** What its fonts are measured for: the same ones needn't be measured for each change. */
  origin: object
  /** The object numbers of the pages. */
  pages: number[]
  /** The pages on which a widget has changed. */
  redrawn: Set<number>
  /** What no font has of the texts that were drawn. */
  unshown: Set<string>
}

export interface Form extends FileForm {
  doc: OpenDocument
}

/** Every cross-reference section makes the next reading of the file slower. */
const MOST_UPDATES = 16

const indexes = new WeakMap<FileVersion, FormIndex>()

function indexOf(file: EditedFile, pages: number[]): FormIndex {
  const tree = walkFields(file, pages)
  const scripts: FormIndex['scripts'] = new Map()
  for (const field of tree.fields.values()) {
    const found = readScripts(file, field)
    if (Object.keys(found).length) scripts.set(field.name, found)
  }
  return { ...tree, scripts }
}

/** `pages` are the object numbers of the file's pages. */
export function formIn(
  engine: PdfEngine,
  file: EditedFile,
  pages: number[],
  origin: object = file,
  index = indexOf(file, pages)
): FileForm {
  return { ...index, engine, file, pages, origin, redrawn: new Set(), unshown: new Set() }
}

export function openForm(doc: OpenDocument): Form {
  const file = readableFile(doc)
  const pages = pageNumbers(doc)
  const version = doc.version()
  const index = indexes.get(version) ?? indexOf(file, pages)
  if (!file.changed.size) indexes.set(version, index)
  return { ...formIn(doc.engine, file, pages, doc.origin, index), doc }
}

/** Changes values and appearances; fields, their names and their scripts stay as they are. */
export function fillForm<T>(doc: OpenDocument, change: (form: Form) => T): T {
  const form = openForm(doc)
  const result = change(form)
  if (!form.file.changed.size) return result
  const { fields, names, scripts, run, last } = form
  const before = doc.version()
  const { updates, start } = run ?? { updates: 0, start: before }
  const appended = form.file.update()
  const joins = updates >= MOST_UPDATES
  const version = joins ? withOneUpdate(appended, start, doc.password) : appended
  doc.reload(version, true)
  indexes.set(version, {
    fields,
    names,
    scripts,
    run: { updates: joins ? 1 : updates + 1, start },
    last: joins ? undefined : { result, before, index: { fields, names, scripts, run, last } }
  })
  return result
}

/**
 * Cuts off the update of the last filling in, if nothing has changed since and it is the wanted one. So the
 * fields look again as the program that made them drew them.
 */
export function cutLastFilling(doc: OpenDocument, isWanted: (result: unknown) => boolean): boolean {
  const last = indexes.get(doc.version())?.last
  if (!last || !isWanted(last.result)) return false
  doc.reload(last.before, true)
  indexes.set(last.before, last.index)
  return true
}

/** The file with all updates after `start` joined into one. */
function withOneUpdate(file: FileVersion, start: FileVersion, password: string): FileVersion {
  const [base, now] = [start, file].map(version => openSaved(version, password))
  return withDifferences(base, now, now.numbersFrom(start.length))
}

/** Changes anything. `change` gets an index of its own, and keeps it true as far as it needs it. */
export function designForm<T>(doc: OpenDocument, change: (form: Form) => T): T {
  const file = readableFile(doc)
  const form = { ...formIn(doc.engine, file, pageNumbers(doc), doc.origin), doc }
  const known = new Set(form.fields.keys())
  const result = change(form)
  if ([...form.fields.keys()].some(name => !known.has(name))) forgetXfa(file)
  if (file.changed.size) doc.reload(file.update(), true)
  return result
}

/** Programs that know XFA show its fields, and so not those that only the ordinary form has. */
function forgetXfa(file: EditedFile): void {
  if (acroForm(file).has('XFA')) changeCatalog(file, ['AcroForm'], form => form.delete('XFA'))
}

export function fieldNamed({ fields }: Form, name: string) {
  const field = fields.get(name)
  if (!field) throw new Error('That form field is no longer in the document.')
  return field
}
