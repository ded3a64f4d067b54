// Changing the document's layers, each change as one undo step.
import type { Layer, LayerChange } from '../../../engine/document/layers'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { engineJob } from '../../core/document/engine-job'
import { allPages } from '../../core/document/page-selection'
import { PDF_FILTER } from '../../core/files/filters'
import { runJob } from '../../core/job'
import { basename, fileBytes, plural, stripExt } from '../../core/util'
import { velm } from '../../core/velm'
import { showPane } from '../../viewer/panes/pane-header'
import { openPages } from '../organize/source-file'

/** In the file's order. */
export function listLayers(doc: Doc): Promise<Layer[]> {
  return doc.engine.call('layers', doc.id)
}

/** Shows or hides the layers with these ids. */
export function setLayers(doc: Doc, states: Map<string, boolean>): Promise<void> {
  const set = () => doc.engine.call('setLayers', doc.id, states)
  // Content of a layer can be on any page, so the change is declared for all of them, unlike the
  // empty list in changeLayer.
  return doc.change('Show or hide layers', set, 'all')
}

export function changeLayer(doc: Doc, layer: string, change: LayerChange): Promise<void> {
  // Names, locks and printing change nothing on the screen.
  return doc.change('Change layer', () => doc.engine.call('changeLayer', doc.id, layer, change), [])
}

/** Asks, and makes all layers ordinary page content. False when nothing was merged. */
export async function mergeLayers(doc: Doc): Promise<boolean> {
  // Read afresh, so that the question counts the layers as they are now, whether the command or
  // the pane asked.
  const layers = await listLayers(doc)
  if (!layers.length) {
    app.toast('This PDF has no layers.')
    return false
  }
  const hidden = layers.filter(({ visible }) => !visible).length
  // For three layers of which two are hidden, the question ends with "The 2 hidden layers will be
  // visible again." With none hidden this value goes unused, as the note is then empty.
  const which = hidden > 1 ? `The ${hidden} hidden layers` : 'The hidden layer'
  const become = layers.length === 1 ? 'becomes' : 'become'
  const text = `The ${plural(layers.length, 'layer')} ${become} ordinary page content that is always shown.`
  const note = hidden ? ` ${which} will be visible again.` : ''
  // Nothing has changed up to here, so declining leaves the document and its undo stack alone.
  if (!(await app.confirm('Merge layers?', text + note, 'Merge'))) return false
  const merge = () => doc.engine.call('mergeLayers', doc.id)
  // Awaited before the toast, so a merge that fails is not announced as done.
  await app.working('Merging the layers', () => doc.change('Merge layers', merge, 'all'))
  app.toast('The layers are merged.', 'ok')
  return true
}

/** Lays the pages of another PDF over these, page for page, as a new layer. */
async function addPdfAsLayer(doc: Doc, path: string, layer: string): Promise<void> {
  const name = basename(path)
  // The engine is given the file's contents and not its path, so the password has to travel with
  // the bytes to the overlay call.
  const { bytes, password } = await openPages(doc.engine, await fileBytes(path), name)
  const pages = allPages(doc)
  await runJob(`Adding ${name}`, job => {
    // Wrapped in a function so that the engine's work starts inside the change, which makes it a
    // single undo step.
    const place = () =>
      engineJob(doc, job, 'overlayPdf', doc.id, pages, { data: bytes, password, layer })
    return doc.change('Add a layer', place, 'all')
  })
}

export async function askForLayer(doc: Doc): Promise<void> {
  const title = 'Choose the PDF to add as a layer'
  // Only the first path is used. Destructuring needs an array even when nothing was chosen; the
  // path is then undefined and the function ends.
  const [path] = await velm.openDialog({ title, filters: PDF_FILTER })
  if (!path) return
  // Falls back to "Layer" when nothing is left of the file name without its extension.
  const suggested = stripExt(basename(path)) || 'Layer'
  const name = await app.prompt('Add a layer', 'Name for the new layer', suggested)
  if (!name?.trim()) return
  // The pane and the toast wait for this, so neither appears when adding fails.
  await addPdfAsLayer(doc, path, name.trim())
  showPane('layers')
  app.toast(`Added the layer ${name.trim()}. Show or hide it in the Layers pane.`, 'ok')
}
