// The Layers pane: shows and hides the document's layers, and says how each prints.
import { useEffect, useState } from 'preact/hooks'
import type { Layer, LayerChange } from '../../../engine/document/layers'
import { app } from '../../core/app'
import { run } from '../../core/commands'
import { Icon, IconButton, type MenuItem } from '../../core/controls'
import { goThroughRows } from '../../core/controls/focus'
import type { Doc } from '../../core/document/doc'
import { attempt } from '../../core/job'
import { PaneHeader } from '../../viewer/panes/pane-header'
import { changeLayer, listLayers, mergeLayers, setLayers } from './layers'
import './layers-pane.css'

/**
 * Draws a row for each layer and turns clicks and menu choices into changes of the document. Rows
 * are never altered in place: a change goes through `change` to the functions of ./layers, and the
 * effect reads the list anew when the document, its info or the top of its undo stack is a
 * different one. That way an undo made elsewhere reaches the pane too. A list of null means that
 * the first answer is still awaited, which is drawn differently from an empty list.
 */
const PRINTING: readonly (readonly [print: Layer['print'], label: string])[] = [
  [null, 'Prints as shown'],
  [true, 'Always prints'],
  [false, 'Never prints']
]

export function LayersPane({ doc }: { doc: Doc }) {
  const [layers, setList] = useState<Layer[] | null>(null)
  const [isBusy, setBusy] = useState(false)
  useEffect(() => {
    // The cleanup clears this when a dependency changes or the pane goes away, so a slow answer to
    // an earlier request can't replace a newer list.
    let isCurrent = true
    // A failed call counts as an empty list; otherwise the list would stay null and the pane would
    // go on saying that it is looking.
    listLayers(doc)
      .catch(() => [])
      .then(list => isCurrent && setList(list))
    return () => {
      isCurrent = false
    }
  }, [doc, doc.info, doc.undoStack.at(-1)])

  // Lets one change run at a time. A call that comes while isBusy is set is dropped, not queued.
  const change = async (work: () => Promise<unknown>) => {
    if (isBusy) return
    setBusy(true)
    await attempt(work)
    setBusy(false)
  }
  // Takes pairs so that several layers can change in one call, and so in one undo step: "Show
  // every layer" passes a pair for each unlocked layer.
  const show = (states: [id: string, visible: boolean][]) =>
    change(() => setLayers(doc, new Map(states)))
  // Rows of locked layers are only marked aria-disabled, so their clicks still arrive; this test
  // is what stops them.
  const toggle = ({ id, visible, locked }: Layer) => !locked && show([[id, !visible]])
  const edit = ({ id }: Layer, changes: LayerChange) => change(() => changeLayer(doc, id, changes))
  const rename = async (layer: Layer) => {
    const name = await app.prompt('Rename layer', 'Layer name', layer.name)
    // No answer or a blank one leaves the layer as it is.
    if (name?.trim()) await edit(layer, { name })
  }

  // The print rows are compared strictly, because null (as shown) and false (never) are different
  // choices and just one may be ticked.
  const menuOf = (layer: Layer): MenuItem[] => [
    {
      label: layer.visible ? 'Hide' : 'Show',
      icon: layer.visible ? 'eye-off' : 'eye',
      disabled: layer.locked,
      run: () => toggle(layer)
    },
    { label: 'Rename…', icon: 'pencil', run: () => attempt(() => rename(layer)) },
    {
      label: layer.locked
        ? 'Unlock (let readers show and hide it)'
        : 'Lock (readers cannot show or hide it)',
      icon: layer.locked ? 'lock-open' : 'lock',
      // Uses `edit`, which doesn't look at `locked` as `toggle` does; a locked layer could not be
      // unlocked here otherwise.
      run: () => edit(layer, { locked: !layer.locked })
    },
    { sep: true },
    ...PRINTING.map(([print, label]) => ({
      label,
      checked: layer.print === print,
      run: () => edit(layer, { print })
    }))
  ]

  const free = layers?.filter(({ locked }) => !locked) ?? []
  // Hidden alternatives don't count. With one layer shown and another hidden that is an
  // alternative, this is false and the button stays disabled; a hidden, unlocked layer that is no
  // alternative makes it true.
  const canShowMore = free.some(({ visible, isAlternative }) => !visible && !isAlternative)
  return (
    <>
      <PaneHeader title={layers?.length ? `Layers (${layers.length})` : 'Layers'}>
        <IconButton
          icon="eye"
          label="Show every layer"
          disabled={isBusy || !canShowMore}
          onClick={() => show(free.map(({ id }) => [id, true]))}
        />
        <IconButton
          icon="plus"
          label="Add a PDF as a layer"
          disabled={isBusy}
          onClick={() => run('layers-add-pdf')}
        />
        <IconButton
          icon="layers-2"
          label="Merge the layers into the page"
          disabled={isBusy || !layers?.length}
          onClick={() => change(() => mergeLayers(doc))}
        />
      </PaneHeader>
      {!layers && <p class="pane-empty">Looking for layers…</p>}
      {layers?.length === 0 && (
        <div class="pane-empty">
          <p>This PDF has no layers.</p>
          <br />
          <p>
            Layers come from drawing, mapping and page-design programs. They let parts of a page be
            shown or hidden.
          </p>
        </div>
      )}
      {!!layers?.length && (
        <div class="layers">
          {layers.map(layer => (
            <button
              key={layer.id}
              type="button"
              class={layer.visible ? 'layer' : 'layer layer-hidden'}
              aria-pressed={layer.visible}
              aria-disabled={layer.locked}
              data-tip={tipOf(layer)}
              onClick={() => toggle(layer)}
              onKeyDown={goThroughRows}
              onContextMenu={event => {
                // Keeps the browser's own context menu from opening along with the app's.
                event.preventDefault()
                app.openMenu(event.clientX, event.clientY, menuOf(layer))
              }}
            >
              <Icon name={layer.visible ? 'eye' : 'eye-off'} />
              <span translate={false}>{layer.name}</span>
              <small>{stateOf(layer)}</small>
            </button>
          ))}
          <p class="layers-hint">
            What you show or hide here is saved in the PDF, so it opens the same way for everyone.
          </p>
        </div>
      )}
    </>
  )
}

/**
 * A visible, locked layer with print false gives "Shown · locked · never prints". A print of null
 * adds no part, since it is the ordinary case.
 */
function stateOf({ visible, locked, print }: Layer): string {
  const parts = [visible ? 'Shown' : 'Hidden']
  if (locked) parts.push('locked')
  if (print !== null) parts.push(print ? 'always prints' : 'never prints')
  return parts.join(' · ')
}

/**
 * The lock is tested first, because a click does nothing on a locked row while its menu still
 * works.
 */
function tipOf({ visible, locked }: Layer): string {
  if (locked) return 'This layer is locked. Right-click to change it.'
  return `Click to ${visible ? 'hide' : 'show'} this layer. Right-click for more.`
}
