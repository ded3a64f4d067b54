// Taking out what neither PDF/A nor PDF/X allows: scripts, attached files, transfer functions and the like.
import type { EditedFile } from '../file/edited-file'
import { embeddedStreams } from '../file/file-specification'
import { type PdfDict, textString } from '../file/pdf-syntax'
import { removeActions, removeDocumentScripts, removeTriggers } from '../sanitizing/actions'
import { nameIn } from '../sanitizing/dictionaries'
import { removeEmbeddedFiles } from '../sanitizing/embedded-files'
import { allDicts, type Copy, nameOf, noteCount, textOf } from './copy'
import { countFileAnnots } from './copy-annots'
import { LZW_PROBLEM, usesLzw } from './lzw'

/** ISO 19005-2, 6.5.1. */
const FORBIDDEN_ACTIONS = new Set([
  ...['JavaScript', 'Launch', 'Sound', 'Movie', 'ResetForm', 'ImportData', 'Hide'],
  ...['SetOCGState', 'Rendition', 'Trans', 'GoTo3DView', 'RichMediaExecute', 'SetState', 'NOP']
])
const NAMED_ACTIONS = new Set(['NextPage', 'PrevPage', 'FirstPage', 'LastPage'])

/** The layers are left as they are for this `use` of the document. */
export function cleanUp(copy: Copy, use: 'View' | 'Print'): void {
  const { file } = copy
  const isForPrint = use === 'Print'
  applyLayerUsage(file, use)
  const automatic = removeTriggers(file)
  const actions =
    removeDocumentScripts(file) +
    removeActions(file, (type, action) =>
      type === 'Named' ? !NAMED_ACTIONS.has(nameIn(file, action, 'N')) : FORBIDDEN_ACTIONS.has(type)
    )
  noteCount(
    copy,
    actions,
    isForPrint
      ? 'Took out # script(s) or action(s) print-shop files may not have'
      : 'Took out # script(s) or action(s) archival files may not have'
  )
  noteCount(copy, automatic, 'Took out # automatic action(s) (run when a page or field is opened)')
  const files = removeEmbeddedFiles(file) + countFileAnnots(copy)
  noteCount(
    copy,
    files,
    isForPrint
      ? 'Left out # attached file(s): print-shop files carry none'
      : 'Left out # attached file(s): archival files can only carry archival PDFs'
  )
  tidyForm(copy)
  makeSmallChanges(copy)
}

function tidyForm({ file, report }: Copy): void {
  const form = file.dict(file.catalog.get('AcroForm'))
  if (form.delete('XFA')) report.changes.push('Took out the old XFA part of the form')
  form.delete('NeedAppearances')
  // A form that is drawn from its XFA part has only a notice for other programs on its pages.
  if (file.resolve(file.catalog.get('NeedsRendering')) === 'true')
    report.problems.push(
      'The pages of this form are drawn from its XFA part, which the copy may not have.'
    )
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
  for (const dict of allDicts(file)) {
    const subtype = nameOf(file, dict.get('Subtype'))
    if (subtype === 'Image' && file.resolve(dict.get('Interpolate')) === 'true') {
      dict.set('Interpolate', 'false')
      count++
    }
    if (subtype === 'Image' || subtype === 'Form') remove(dict, 'Alternates', 'OPI', 'Ref')
    if (subtype === 'Form') remove(dict, 'Subtype2', 'PS')
    remove(dict, 'PresSteps')
    if (embeddedStreams(file, dict).length) remove(dict, 'EF', 'RF')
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

/**
 * /AS switches layers by their usage (ISO 32000-1, 8.11.4.4). No copy may have it, so what it would do
 * becomes the default: else a watermark that only prints would be lost, and screen-only notes printed.
 */
function applyLayerUsage(file: EditedFile, use: 'View' | 'Print'): void {
  const configuration = file.dict(file.dict(file.catalog.get('OCProperties')).get('D'))
  for (const application of file.list(configuration.get('AS')).map(item => file.dict(item))) {
    if (nameOf(file, application.get('Event')) !== use) continue
    for (const layer of file.list(application.get('OCGs'))) {
      const usage = file.dict(file.dict(layer).get('Usage'))
      const state = nameOf(file, file.dict(usage.get(use)).get(`${use}State`))
      if (state !== 'ON' && state !== 'OFF') continue
      for (const key of ['ON', 'OFF']) {
        const others = file
          .list(configuration.get(key))
          .filter(other => file.dict(other) !== file.dict(layer))
        configuration.set(key, key === state ? [...others, layer] : others)
      }
      // Some readers go by this even without /AS.
      if (use === 'Print') usage.delete('View')
    }
  }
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
  for (const [i, value] of [
    properties.get('D'),
    ...file.list(properties.get('Configs'))
  ].entries()) {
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
      report.problems.push(`The file holds a PostScript drawing, which ${kind} files may not use.`)
    if (usesLzw(file, dict)) report.problems.push(LZW_PROBLEM)
  }
}
