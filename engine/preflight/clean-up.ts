// Taking out what neither PDF/A nor PDF/X allows: scripts, attached files, transfer functions and the like.
import type { EditedFile } from '../file/edited-file'
import { nameTreeEntries } from '../file/name-tree'
import { type PdfDict, type PdfValue, textString } from '../file/pdf-syntax'
import { allDicts, type Copy, nameOf, noteCount, textOf } from './copy'
import { countFileAnnots } from './copy-annots'

/** ISO 19005-2, 6.5.1. */
const FORBIDDEN_ACTIONS = new Set([
  ...['JavaScript', 'Launch', 'Sound', 'Movie', 'ResetForm', 'ImportData', 'Hide'],
  ...['SetOCGState', 'Rendition', 'Trans', 'GoTo3DView', 'RichMediaExecute', 'SetState', 'NOP']
])
const NAMED_ACTIONS = new Set(['NextPage', 'PrevPage', 'FirstPage', 'LastPage'])

/** Dictionaries whose keys are names of the file's own choosing, where "AA" may be a font or a state. */
const NAME_TABLES = [
  ...['Font', 'XObject', 'ExtGState', 'ColorSpace', 'Pattern', 'Shading', 'Properties'],
  ...['CharProcs', 'Dests', 'N', 'D', 'RoleMap', 'ClassMap', 'Colorants']
]

/** The dictionaries whose keys mean what the PDF standard says. */
function standardDicts(file: EditedFile): PdfDict[] {
  const dicts = allDicts(file)
  const tables = new Set<PdfValue | undefined>()
  for (const dict of dicts)
    for (const key of NAME_TABLES) {
      const table = dict.has(key) && file.dict(dict.get(key))
      // /N and /D also lead to streams, layer configurations and the next bead of an article.
      if (table && !file.stream(dict.get(key)) && !table.has('Type')) tables.add(table)
    }
  return dicts.filter(dict => !tables.has(dict))
}

export function cleanUp(copy: Copy): void {
  removeActions(copy)
  removeAttachments(copy)
  tidyForm(copy)
  makeSmallChanges(copy)
}

function removeActions(copy: Copy): void {
  const { file } = copy
  let [actions, automatic] = [0, 0]
  for (const dict of standardDicts(file)) {
    if (dict.delete('AA')) automatic++
    for (const key of ['A', 'OpenAction', 'PA']) {
      const action = file.dict(dict.get(key))
      const type = nameOf(file, action.get('S'))
      const isForbidden =
        type === 'Named'
          ? !NAMED_ACTIONS.has(nameOf(file, action.get('N')))
          : FORBIDDEN_ACTIONS.has(type)
      if (isForbidden) {
        dict.delete(key)
        actions++
      } else if (type) action.delete('Next')
    }
  }
  if (file.dict(file.catalog.get('Names')).delete('JavaScript')) actions++
  noteCount(copy, actions, 'Took out # script(s) or action(s) archival files may not have')
  noteCount(copy, automatic, 'Took out # automatic action(s) (run when a page or field is opened)')
}

function removeAttachments(copy: Copy): void {
  const { file } = copy
  const names = file.dict(file.catalog.get('Names'))
  const count = nameTreeEntries(file, names.get('EmbeddedFiles')).length + countFileAnnots(copy)
  names.delete('EmbeddedFiles')
  file.catalog.delete('Collection')
  if (nameOf(file, file.catalog.get('PageMode')) === 'UseAttachments') file.catalog.delete('PageMode')
  // Associated files and file specifications would keep the data in the copy.
  for (const dict of standardDicts(file)) for (const key of ['AF', 'EF', 'RF']) dict.delete(key)
  noteCount(copy, count, 'Left out # attached file(s): archival files can only carry archival PDFs')
}

function tidyForm({ file, report }: Copy): void {
  const form = file.dict(file.catalog.get('AcroForm'))
  if (form.delete('XFA')) report.changes.push('Took out the old XFA part of the form')
  form.delete('NeedAppearances')
  // A form that is drawn from its XFA part has only a notice for other programs on its pages.
  if (file.resolve(file.catalog.get('NeedsRendering')) === 'true')
    report.problems.push('The pages of this form are drawn from its XFA part, which the copy may not have.')
  file.catalog.delete('NeedsRendering')
}

/** A signature has to cover the whole file (ISO 19005-2, 6.4.3), which no rewritten one does. */
export function removeSignatures(copy: Copy): void {
  const { file } = copy
  const signed = allDicts(file).filter(dict => file.dict(dict.get('V')).has('ByteRange'))
  for (const field of signed) field.delete('V')
  file.dict(file.catalog.get('AcroForm')).delete('SigFlags')
  noteCount(
    copy,
    signed.length,
    'Took out # certificate signature(s) that would not be valid in the copy (what shows on the page stays)'
  )
}

function makeSmallChanges(copy: Copy): void {
  const { file } = copy
  let count = nameLayers(file)
  const remove = (dict: PdfDict, ...keys: string[]) => {
    for (const key of keys) if (dict.delete(key)) count++
  }
  for (const dict of standardDicts(file)) {
    const subtype = nameOf(file, dict.get('Subtype'))
    if (subtype === 'Image' && file.resolve(dict.get('Interpolate')) === 'true') {
      dict.set('Interpolate', 'false')
      count++
    }
    if (subtype === 'Image' || subtype === 'Form') remove(dict, 'Alternates', 'OPI', 'Ref')
    remove(dict, 'PresSteps')
    // /Type is optional in a graphics state, so they are found through the resources.
    const states = file.dict(dict.get('ExtGState'))
    for (const value of dict.has('PatternType') ? [states] : states.values()) {
      const state = file.dict(value)
      remove(state, 'TR', 'HTP')
      if (nameOf(file, state.get('TR2')) !== 'Default') remove(state, 'TR2')
    }
    // The XMP packets of pictures and fonts use schemas that the copy would have to declare.
    if (dict !== file.catalog && file.stream(dict.get('Metadata'))) remove(dict, 'Metadata')
  }
  remove(file.catalog, 'Requirements')
  remove(file.dict(file.catalog.get('Names')), 'AlternatePresentations', 'Renditions')
  // These belong to signatures, which no copy keeps.
  for (const key of ['Perms', 'DSS', 'Legal']) file.catalog.delete(key)
  // These would overrule the version in the header.
  for (const key of ['Version', 'Extensions']) file.catalog.delete(key)
  noteCount(copy, count, 'Made # small change(s) to pictures, layers and drawing settings')
}

/** ISO 19005-2, 6.9. Answers how many changes it took. */
function nameLayers(file: EditedFile): number {
  const properties = file.dict(file.catalog.get('OCProperties'))
  let count = 0
  const name = (dict: PdfDict, fallback: string) => {
    if (!dict.size || textOf(file, dict.get('Name'))) return
    dict.set('Name', textString(fallback))
    count++
  }
  for (const [i, layer] of file.list(properties.get('OCGs')).entries())
    name(file.dict(layer), `Layer ${i + 1}`)
  for (const [i, value] of [properties.get('D'), ...file.list(properties.get('Configs'))].entries()) {
    const configuration = file.dict(value)
    name(configuration, i ? `Layers ${i + 1}` : 'Layers')
    if (configuration.delete('AS')) count++
  }
  return count
}

/** What is still there at the end and can't be taken out. */
export function findObstacles({ file, report }: Copy, kind: 'archival' | 'print-shop'): void {
  for (const dict of allDicts(file)) {
    if (nameOf(file, dict.get('Subtype')) === 'PS')
      report.problems.push(
        `The file holds a PostScript drawing, which ${kind} files may not use.`
      )
    if (file.items(dict.get('Filter')).some(filter => nameOf(file, filter) === 'LZWDecode'))
      report.problems.push(
        'Part of the file is compressed the old LZW way, which archival files may not use.'
      )
  }
}
