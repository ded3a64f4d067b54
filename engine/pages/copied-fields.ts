// The form fields on copied pages, which become fields of the document that the pages come to.
import { withKids } from '../fields/field-removal'
import { changeCatalog } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { hexString, type PdfDict, type PdfValue, Ref, stringBytes } from '../file/pdf-syntax'
import type { FileCopier } from './file-copier'

/** What fields take from their form when they don't state it: font, colour and alignment. */
const DEFAULTS = ['DA', 'Q']

export class CopiedFields {
  /** The outermost fields. */
  private readonly fields: Ref[] = []
  /** Those of the present run of pages. */
  private run: Ref[] = []
  private readonly calculated: Ref[] = []
  private readonly form: PdfDict

  constructor(
    private readonly copier: FileCopier,
    /** The names of fields that are there already. */
    private readonly taken: Set<string>
  ) {
    this.form = formOf(copier.from)
  }

  /** Copies the fields above these annotations, for whose copies there is room already. */
  add(annots: PdfValue[]): void {
    const { copier, form } = this
    const { from } = copier
    const above: Ref[] = []
    const tops: Ref[] = []
    for (const annot of annots) {
      if (!(annot instanceof Ref) || from.dict(annot).get('Subtype') !== '/Widget') continue
      let top = annot
      let parent = from.dict(top).get('Parent')
      while (parent instanceof Ref && !copier.copyOf(parent)) {
        copier.reserve(parent)
        above.push(parent)
        top = parent
        parent = from.dict(top).get('Parent')
      }
      if (!(parent instanceof Ref)) tops.push(top)
    }
    for (const field of above) copier.write(field, this.copyField(from.dict(field)))
    this.run = tops.map(field => copier.reserve(field))
    this.calculated.push(...from.list(form.get('CO')).flatMap(field => copier.copyOf(field) ?? []))
  }

  private copyField(field: PdfDict): PdfDict {
    const { from } = this.copier
    const own = withKids(from, field, kid => !!this.copier.copyOf(kid))
    return this.copier.copy(own) as PdfDict
  }

  /** Gives another name to fields whose name is taken, so that each keeps its own value. */
  finishRun(): void {
    const { run, taken, form } = this
    const { to } = this.copier
    const names = run.map(field => nameOf(to, field))
    const suffix = freeSuffix(names, taken)
    const defaults = [...form].filter(([key]) => DEFAULTS.includes(key))
    run.forEach((field, i) => {
      const dict: PdfDict = new Map([...defaults, ...to.dict(field)])
      if (taken.has(names[i])) dict.set('T', renamed(String(to.resolve(dict.get('T'))), suffix))
      to.set(field.num, dict)
    })
    for (const field of run) taken.add(nameOf(to, field))
    this.fields.push(...run)
  }

  /** Puts the fields into the form. */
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

  /** Fields name fonts of the form when their text is drawn anew. */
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

/** The names of the document's outermost fields. */
export function fieldNames(file: EditedFile): Set<string> {
  return new Set(file.list(formOf(file).get('Fields')).map(field => nameOf(file, field)))
}

function nameOf(file: EditedFile, field: PdfValue): string {
  const bytes = stringBytes(String(file.resolve(file.dict(field).get('T')) ?? '()'))
  return isWide(bytes) ? bytes.slice(2).replace(/\0([\s\S])/g, '$1') : bytes
}

/** Whether a text has two bytes for each character. */
const isWide = (bytes: string) => bytes.startsWith('\xfe\xff')

function renamed(name: string, suffix: string): string {
  const bytes = stringBytes(name)
  return hexString(bytes + (isWide(bytes) ? suffix.replace(/./g, '\0$&') : suffix))
}

/** What makes new names of all these that are taken; the same for all, as they belong together. */
function freeSuffix(names: string[], taken: Set<string>): string {
  for (let number = 2; ; number++)
    if (!names.some(name => taken.has(`${name}_${number}`))) return `_${number}`
}
