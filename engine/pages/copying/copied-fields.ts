// The form fields of copied pages, merged into the AcroForm of the target document.
import { endTotals, sourceFields } from '../../fields/ended-totals'
import { withKids } from '../../fields/field-removal'
import { inWorkingOrder, isCalculated } from '../../fields/field-scripts'
import {
  acroForm,
  ancestors,
  dictAt,
  formRoots,
  isParentless,
  setEntries,
  textOf,
  walkFields
} from '../../fields/field-tree'
import { renameReferences } from '../../fields/renamed-references'
import { changeCatalog } from '../../file/document-edit'
import type { EditedFile } from '../../file/edited-file'
import { type PdfDict, type PdfValue, Ref, textString } from '../../file/pdf-syntax'
import { copyRenaming, rootOf } from './copied-names'
import type { ObjectCopier } from './object-copier'

/** Entries that a field inherits from the AcroForm: default appearance and quadding. */
const INHERITED = ['DA', 'Q']

export class CopiedFields {
  /** The root fields copied so far. */
  private readonly fields: Ref[] = []
  /** The root fields of the current run of pages, and all fields that aren't widgets themselves. */
  private run: Ref[] = []
  private ancestors: Ref[] = []
  private calculated: Ref[] = []
  private readonly form: PdfDict

  constructor(
    private readonly copier: ObjectCopier,
    /** The names of the target's root fields. */
    private readonly taken: Set<string>
  ) {
    this.form = acroForm(copier.from)
  }

  /** Copies the ancestor fields of these widgets. The widgets' copies must be reserved already. */
  add(annots: PdfValue[]): void {
    const { copier, form } = this
    const { from } = copier
    const listed = formRoots(from)
    const widgets = annots.filter(annot => from.dict(annot).get('Subtype') === '/Widget')
    // Reading the whole form gives such widgets their /Parent.
    if (widgets.some(annot => isParentless(from, annot) && !listed.has(annot.num)))
      sourceFields(from)
    const ancestors: Ref[] = []
    const roots: Ref[] = []
    for (const annot of widgets) {
      if (!(annot instanceof Ref)) continue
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
    this.ancestors = ancestors.map(field => copier.reserve(field))
    this.run = roots.map(field => copier.reserve(field))
    this.calculated.push(...from.list(form.get('CO')).flatMap(field => copier.copyOf(field) ?? []))
  }

  private copyField(field: PdfDict): PdfDict {
    const { from } = this.copier
    const own = withKids(from, field, kid => !!this.copier.copyOf(kid))
    return this.copier.copy(own) as PdfDict
  }

  /**
   * Renames fields whose name is taken: fields with one name would share one value. What the copies of these
   * pages and annotations say about them follows. `isPart` says that other pages stay in another document.
   */
  finishRun(holders: Ref[], isPart: boolean): void {
    const { run, taken, form, copier } = this
    const { to } = copier
    const defaults = [...form].filter(([key]) => INHERITED.includes(key))
    for (const field of run) to.set(field.num, new Map([...defaults, ...to.dict(field)]))
    const roots = new Set(run.map(field => rootName(to, field)))
    const clashing = new Set([...roots].filter(root => taken.has(root)))
    const copies = () => walkFields(to, [], run).fields
    const nodes = new Set([...this.ancestors, ...holders].map(({ num }) => num))
    if (isPart && [...nodes].some(num => isCalculated(to, num))) {
      const ended = endTotals(copier.from, to, copies())
      this.calculated = this.calculated.filter(({ num }) => !ended.has(num))
    }
    if (clashing.size) {
      const renaming = copyRenaming(copier, roots, clashing, taken, () => copies().keys())
      renameReferences(to, nodes, renaming)
      for (const { num } of run) {
        const name = textOf(to, dictAt(to, num).get('T'))
        if (clashing.has(rootOf(name)))
          setEntries(to, num, { T: textString(renaming.renamed(name)) })
      }
    }
    for (const field of run) taken.add(rootName(to, field))
    this.fields.push(...run)
  }

  /** Appends the fields to the target's AcroForm. */
  join(): void {
    const { fields } = this
    const { to } = this.copier
    if (!fields.length) return
    const calculated = inWorkingOrder(to, this.calculated, fields)
    changeCatalog(to, ['AcroForm'], present => {
      present.set('Fields', [...to.list(present.get('Fields')), ...fields])
      // An XFA form that comes with the ordinary one has no such fields, and would hide them.
      present.delete('XFA')
      if (calculated.length) present.set('CO', [...to.list(present.get('CO')), ...calculated])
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

/** What the names of the document's fields begin with, also of those that only these pages lead to. */
export function fieldNames(file: EditedFile, pages: Ref[]): Set<string> {
  const form = acroForm(file)
  const annots = form.size ? pages.flatMap(page => file.list(file.dict(page).get('Annots'))) : []
  const widgets = annots.filter(annot => file.dict(annot).get('Subtype') === '/Widget')
  const tops = widgets.map(widget => ancestors(file, widget).at(-1) ?? widget)
  const roots = new Set([...file.list(form.get('Fields')), ...tops])
  return new Set(Array.from(roots, field => rootName(file, field)))
}

const rootName = (file: EditedFile, field: PdfValue) =>
  rootOf(textOf(file, file.dict(field).get('T')))
