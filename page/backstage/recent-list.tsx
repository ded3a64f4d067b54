// The files that were opened last: to find, open, pin and forget.
import { useState } from 'preact/hooks'
import type { RecentEntry } from '../../host/contract'
import { app } from '../core/app'
import { Button, Icon, IconButton } from '../core/controls'
import { attempt } from '../core/job'
import { basename, fmtDate, plural } from '../core/util'
import { velm } from '../core/velm'
import './recent-list.css'

/**
 * Used when the caller of RecentList gives no limit.
 */
const MOST_SHOWN = 40

/** The entries whose name or folder holds the text, the pinned ones first. */
export function findRecent(entries: RecentEntry[], text: string, limit: number): RecentEntry[] {
  // Both sides are lowered, so case doesn't matter. An empty search is part of every name and lets
  // all entries through.
  const wanted = text.toLowerCase()
  // Name and folder are searched one by one, so a text that spans both, such as the end of the
  // folder and the start of the name, finds nothing.
  const found = entries.filter(({ name, folder }) =>
    [name, folder].some(words => words.toLowerCase().includes(wanted))
  )
  const [pinned, others] = [found.filter(it => it.pinned), found.filter(it => !it.pinned)]
  // Cut after the pinned ones were moved up, so they are the last to be lost: with a limit of 3,
  // two pinned and five others give both pinned and one other. Within each group the order of the
  // entries stays.
  return [...pinned, ...others].slice(0, limit)
}

/**
 * The search goes through all of app.recent, not just the rows shown, so it can find entries
 * beyond the limit. The field depends on app.recent and not on the matches; otherwise a search
 * without a match would take away the field needed to change it.
 */
export function RecentList({ limit = MOST_SHOWN }: { limit?: number }) {
  const [text, setText] = useState('')
  const shown = findRecent(app.recent, text, limit)
  return (
    <section class="recent" aria-label="Recent files">
      <header>
        <h2>Recent</h2>
        {app.recent.length > 0 && (
          <>
            <input
              type="search"
              class="text-field"
              placeholder="Search recent files"
              aria-label="Search recent files"
              value={text}
              onInput={event => setText(event.currentTarget.value)}
            />
            <Button label="Clear unpinned" onClick={() => change(() => velm.clearRecent())} />
          </>
        )}
      </header>
      {!shown.length && (
        <p>{text ? 'No recent files match.' : 'Files you open will be listed here.'}</p>
      )}
      <ul class="recent-rows">
        {shown.map(file => (
          <RecentRow key={file.path} file={file} />
        ))}
      </ul>
    </section>
  )
}

function RecentRow({ file }: { file: RecentEntry }) {
  const { path, name, folder, pages, thumb, opened, pinned } = file
  const pinTip = pinned ? 'Unpin' : 'Pin to the top'
  // Asks the host for the opposite of the state shown; an entry without a pinned value becomes
  // pinned. The row itself changes when the list is read again.
  const pin = () => change(() => velm.updateRecent(path, { pinned: !pinned }))
  const openMenu = (event: MouseEvent) => {
    // Keeps the browser's own context menu from opening as well.
    event.preventDefault()
    app.openMenu(event.clientX, event.clientY, [
      { label: 'Open', icon: 'folder-open', run: () => open(path) },
      {
        label: 'Show in folder',
        icon: 'folder',
        // Uses attempt and not change, since showing the folder alters nothing in the list.
        run: () => attempt(() => velm.showInFolder(path))
      },
      { label: pinTip, icon: 'pin', run: pin },
      {
        label: 'Remove from list',
        icon: 'x',
        run: () => change(() => velm.removeRecent(path))
      }
    ])
  }
  // Names and folders are marked as not to be translated, as they belong to the user; the page
  // count and date inside turn translation on again.
  return (
    <li class="recent-row" onContextMenu={openMenu}>
      <button
        type="button"
        class="recent-file"
        translate={false}
        title={path}
        onClick={() => open(path)}
      >
        <span class="recent-picture">
          {thumb ? <img src={thumb} alt="" /> : <Icon name="file-text" size={20} />}
        </span>
        <span class="recent-words">
          <b>{name}</b>
          <span>{folder}</span>
          <span translate>
            {pages && `${plural(pages, 'page')} · `}
            {fmtDate(opened)}
          </span>
        </span>
      </button>
      <IconButton class="recent-pin" icon="pin" label={pinTip} on={!!pinned} onClick={pin} />
    </li>
  )
}

const open = (path: string) => {
  // The backstage closes before the file is opened, so the window does not wait for the loading.
  // If opening fails, the message names the file and the backstage stays closed.
  app.ui.backstage = null
  app.notify()
  return change(() => app.openPath(path), `Vellumora could not open ${basename(path)}.`)
}

/** The host keeps the list, without files that are gone; the window reads it again after each request. */
const change = (request: () => Promise<unknown>, failed?: string) =>
  attempt(async () => {
    // There is no catch: the error of a failed request still reaches attempt, but only after the
    // list was read again.
    try {
      await request()
    } finally {
      // In the finally because a failed request can change the list too, for example when the file
      // to open is gone. The new list must be in place before notify, or the old rows would be
      // drawn.
      app.recent = await velm.recent()
      app.notify()
    }
  }, failed)
