// The files opened last, with the pictures of their first pages.
import type { RecentEntry } from '../../host/contract'
import { app } from '../core/app'
import { Icon } from '../core/controls'
import { fmtDate } from '../core/util'
import './recent-files.css'

const MOST = 40

export function RecentFiles() {
  const files = app.recent
    .toSorted((a, b) => Number(!!b.pinned) - Number(!!a.pinned))
    .slice(0, MOST)
  return (
    <section class="recent" aria-label="Recent files">
      <h2>Recent</h2>
      {files.length === 0 && <p>Files you open will be listed here.</p>}
      <div class="recent-list">
        {files.map(file => (
          <RecentFile key={file.path} file={file} />
        ))}
      </div>
    </section>
  )
}

function RecentFile({ file }: { file: RecentEntry }) {
  const { path, name, folder, pages, thumb, opened } = file
  const count = pages ? `${pages} page${pages === 1 ? '' : 's'} · ` : ''
  return (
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
      <span class="recent-words" translate={false}>
        <b>{name}</b>
        <span>{folder}</span>
        <span>
          {count}
          {fmtDate(opened)}
        </span>
      </span>
    </button>
  )
}

async function open(path: string) {
  app.ui.backstage = null
  app.notify()
  try {
    await app.openPath(path)
  } catch (error) {
    app.error(error)
  }
}
