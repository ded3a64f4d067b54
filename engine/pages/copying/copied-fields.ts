// The form fields of copied pages, merged into the AcroForm of the target document.
import { withKids } from '../../fields/field-removal'
import { changeCatalog } from '../../file/document-edit'
import type { EditedFile } from '../../file/edited-file'
import { hexString, type PdfDict, type PdfValue, Ref, stringBytes } from '../../file/pdf-syntax'
import { renameInScripts } from '../renamed-fields'
import type { ObjectCopier } from './object-copier'

/** Entries that a field inherits from the AcroForm: default appearance and quadding. */
const INHERITED = ['DA', 'Q']

export class CopiedFields {
  /** The root fields copied so far. */
  private readonly fields: Ref[] = []
  /** The root fields of the current run of pages. */
  private run: Ref[] = []
  private readonly calculated: Ref[] = []
  private readonly form: PdfDict

  constructor(
    private readonly copier: ObjectCopier,
    /** The names of the target's root fields. */
    private readonly taken: Set<string>
  ) {
    this.form = formOf(copier.from)
  }

  /** Copies the ancestor fields of these widgets. The widgets' copies must be reserved already. */
  add(annots: PdfValue[]): void {
    const { copier, form } = this
    const { from } = copier
    const ancestors: Ref[] = []
    const roots: Ref[] = []
    for (const annot of annots) {
      if (!(annot instanceof Ref) || from.dict(annot).get('Subtype') !== '/Widget') continue
      let top = annot
      let parent = from.dict(top).get('Parent')
      while (parent instanceof Ref && !copier.copyOf(parent)) {
        copier.reserve(parent)
        ancestors.push(parent)
        top = parent
        parent = from.dict(top).get('Parent')
      }
      if (!(parent instanceof Ref)) roots.push(top)
    }
    for (const field of ancestors) copier.write(field, this.copyField(from.dict(field)))
    this.run = roots.map(field => copier.reserve(field))
    this.calculated.push(...from.list(form.get('CO')).flatMap(field => copier.copyOf(field) ?? []))
  }

  private copyField(field: PdfDict): PdfDict {
    const { from } = this.copier
    const own = withKids(from, field, kid => !!this.copier.copyOf(kid))
    return this.copier.copy(own) as PdfDict
  }

  /** Renames fields whose name is taken: fields with one name would share one value. */
  finishRun(): void {
    const { run, taken, form } = this
    const { to } = this.copier
    const names = run.map(field => nameOf(to, field))
    const suffix = freeSuffix(names, taken)
    const clashing = new Set(names.filter(name => taken.has(name)))
    if (clashing.size) renameInScripts(to, run, clashing, suffix)
    const defaults = [...form].filter(([key]) => INHERITED.includes(key))
    run.forEach((field, i) => {
      const dict: PdfDict = new Map([...defaults, ...to.dict(field)])
      if (clashing.has(names[i])) dict.set('T', renamed(String(to.resolve(dict.get('T'))), suffix))
      to.set(field.num, dict)
    })
    for (const field of run) taken.add(nameOf(to, field))
    this.fields.push(...run)
  }

  /** Appends the fields to the target's AcroForm. */
  join(): void {
    const { fields, calculated, form } = this
    const { to } = this.copier
    if (!fields.length) return
    changeCatalog(to, ['AcroForm'], present => {
      present.set('Fields', [...to.list(present.get('Fields')), ...fields])
      if (calculated.length) present.set('CO', [...to.list(present.get('CO')), ...calculated])
      if (form.has('NeedAppearances') && !present.has('NeedAppearances'))
        present.set('NeedAppearances', form.get('NeedAppearances')!)
    })
    this.joinFonts()
  }

  /** Appearance streams are regenerated with fonts from the form's default resources (DR). */
  private joinFonts(): void {
    const { from, to } = this.copier
    const resources = from.dict(this.form.get('DR'))
    for (const kind of ['Font', 'Encoding']) {
      const entries = from.dict(resources.get(kind))
      if (!entries.size) continue
      changeCatalog(to, ['AcroForm', 'DR', kind], present => {
        for (const [name, value] of entries)
          if (!present.has(name)) present.set(name, this.copier.copy(value, true))
      })
    }
  }
}

function formOf(file: EditedFile): PdfDict {
  return file.dict(file.catalog.get('AcroForm'))
}

/** The names of the document's root fields. */
export function fieldNames(file: EditedFile): Set<string> {
  return new Set(file.list(formOf(file).get('Fields')).map(field => nameOf(file, field)))
}

function nameOf(file: EditedFile, field: PdfValue): string {
  const bytes = stringBytes(String(file.resolve(file.dict(field).get('T')) ?? '()'))
  return isUtf16(bytes) ? bytes.slice(2).replace(/\0([\s\S])/g, '$1') : bytes
}

/** Whether a text string is UTF-16BE, which its byte order mark tells. */
const isUtf16 = (bytes: string) => bytes.startsWith('\xfe\xff')

function renamed(name: string, suffix: string): string {
  const bytes = stringBytes(name)
  return hexString(bytes + (isUtf16(bytes) ? suffix.replace(/./g, '\0$&') : suffix))
}

/** A suffix that makes all these names unique. They get the same one, as they belong together. */
function freeSuffix(names: string[], taken: Set<string>): string {
  for (let number = 2; ; number++)
    if (!names.some(name => taken.has(`${name}_${number}`))) return `_${number}`
}
