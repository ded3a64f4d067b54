// The named places of a document: going to one, adding, renaming and deleting them.
import { useEffect, useRef, useState } from 'preact/hooks'
import type { NamedDest } from '../../../engine/types'
import { app } from '../../core/app'
import { Icon, IconButton, type MenuItem } from '../../core/controls'
import { rowPlace, rowsHeight, useRowWindow } from '../../core/controls/row-window'
import type { Doc } from '../../core/document/doc'
import { sentenceOf } from '../../core/errors'
import { attempt } from '../../core/job'
import { velm } from '../../core/velm'
import { followLink } from '../overlay/links'
import { addDest, deleteDest, destTarget, listDests, renameDest, spotInView } from './named-places'
import { PaneHeader } from './pane-header'
import './dests-pane.css'

/** With more places than this, the pane has a search field. */
const FEW = 8

/**
 * `dests` is null both while reading and after a failure; `failure` tells the two apart. An empty
 * array means that the document has no named places. Adding is possible only once a list is there.
 */
export function DestsPane({ doc }: { doc: Doc }) {
  const [dests, setDests] = useState<NamedDest[] | null>(null)
  const [failure, setFailure] = useState('')
  const [filter, setFilter] = useState('')
  // Adding, renaming and deleting each go through doc.change, which leaves an undo step. The last
  // step is a dependency here, so the list is read again after each of them and after an undo.
  useEffect(() => {
    // Cleared when the effect runs again or the pane goes, so a slow answer for an earlier state
    // can't replace a newer list.
    let shown = true
    // An undo that is under way has left its step, but not yet changed the document.
    doc
      .inTurn(() => listDests(doc))
      .then(
        found => {
          if (!shown) return
          setDests(found)
          setFailure('')
        },
        reason => {
          if (!shown) return
          // The old list goes as well, which also disables the add button.
          setDests(null)
          setFailure(sentenceOf(reason))
        }
      )
    return () => {
      shown = false
    }
  }, [doc, doc.undoStack.at(-1)])

  // A blank search gives '', which every name contains, so all rows stay. " Ch " becomes "ch" and
  // finds "Chapter2".
  const wanted = filter.trim().toLowerCase()
  const rows = (dests ?? []).filter(({ name }) => name.toLowerCase().includes(wanted))
  return (
    <>
      <PaneHeader title="Named places">
        <IconButton
          icon="plus"
          label="Add a named place here"
          disabled={!dests}
          onClick={() => attempt(() => askToAdd(doc))}
        />
      </PaneHeader>
      {failure && (
        <p class="pane-empty" role="alert">{`The named places could not be read. ${failure}`}</p>
      )}
      {!dests && !failure && <p class="pane-empty">Reading…</p>}
      {dests?.length === 0 && (
        <p class="pane-empty">
          This PDF has no named places. A named place lets a link, or a web address ending in
          #nameddest=Name, go to one spot even if pages are moved. Click + to add one where you are.
        </p>
      )}
      {dests && dests.length > FEW && (
        <input
          type="search"
          class="dests-search"
          value={filter}
          placeholder="Find a name"
          aria-label="Find a name"
          onInput={event => setFilter(event.currentTarget.value)}
        />
      )}
      {rows.length > 0 && <Places key={wanted} doc={doc} dests={rows} />}
      {!!wanted && !rows.length && <p class="pane-empty">No name contains that.</p>}
    </>
  )
}

/**
 * Its key is the search text, so another search mounts a new list, scrolled to the top again.
 */
function Places({ doc, dests }: { doc: Doc; dests: NamedDest[] }) {
  const list = useRef<HTMLDivElement>(null)
  // The hook gives the numbers of the rows to draw. Each number picks the place and sets where its
  // row stands in the list, whose height is reckoned from all the places.
  const { rows } = useRowWindow(list, dests.length)
  return (
    <div class="dests" ref={list}>
      <ul aria-label="Named places" style={rowsHeight(dests.length)}>
        {rows.map(row => {
          const dest = dests[row]!
          return (
            <li key={dest.name} style={rowPlace(row)}>
              <Place doc={doc} dest={dest} />
            </li>
          )
        })}
      </ul>
    </div>
  )
}

function Place({ doc, dest }: { doc: Doc; dest: NamedDest }) {
  // Pages count from 0 here and from 1 in the row: page 0 shows as "p. 1".
  const { name, page } = dest
  const go = () => attempt(() => followLink(doc, destTarget(doc, dest)))
  const menu: MenuItem[] = [
    { label: 'Go there', icon: 'map-pin', run: go },
    { label: 'Rename…', icon: 'pencil', run: () => attempt(() => askToRename(doc, name)) },
    {
      label: 'Copy the name',
      icon: 'copy',
      run: () => attempt(() => velm.writeClipboard({ text: name }))
    },
    { sep: true },
    { label: 'Delete', icon: 'trash', run: () => attempt(() => deleteDest(doc, name)) }
  ]
  return (
    <button
      type="button"
      class="dest"
      onClick={go}
      onContextMenu={event => {
        // Keeps the browser's own menu away; the next line keeps the event from handlers further
        // up.
        event.preventDefault()
        event.stopPropagation()
        app.openMenu(event.clientX, event.clientY, menu)
      }}
    >
      <Icon name="map-pin" size={14} />
      <span title={name} translate={false}>
        {name}
      </span>
      <small>{`p. ${page + 1}`}</small>
    </button>
  )
}

async function askToAdd(doc: Doc): Promise<void> {
  // Taken before the prompt opens, so the place is where the view was when the user asked for it.
  const { page, top } = spotInView(doc)
  const label = 'Name for this place (for example Chapter2)'
  const answer = await app.prompt('Add named place', label, `Page${doc.view.page + 1}`)
  const name = answer?.trim()
  if (!name) return
  await addDest(doc, name, page, top)
  // Reached only if the name was added: one already taken makes addDest reject. The name is
  // encoded for the address, "Part 2" as "Part%202".
  app.toast(
    `Added ${name}. Links and web addresses (#nameddest=${encodeURIComponent(name)}) can go to it.`,
    'ok'
  )
}

async function askToRename(doc: Doc, name: string): Promise<void> {
  const newName = (await app.prompt('Rename named place', 'New name', name))?.trim()
  // An unchanged name ends here without an undo step. Case counts: "intro" to "Intro" is a change.
  if (newName && newName !== name) await renameDest(doc, name, newName)
}
