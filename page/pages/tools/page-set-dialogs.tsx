// The dialogs that look through every page for blank ones or for copies.
import { useEffect, useState } from 'preact/hooks'
import { app } from '../../core/app'
import { CheckBox } from '../../core/controls'
import { FormDialog, Hint } from '../../core/controls/form'
import { allPages } from '../../core/document/page-selection'
import { plural, rangesText } from '../../core/util'
import { endings, type ToolDialogProps } from './dialog-parts'
import {
  blankOf,
  confirmDuplicates,
  duplicatesOf,
  type Progress,
  pageStats,
  removeFoundPages
} from './page-sets'
import './page-set-dialogs.css'

/** Runs the search while the dialog is open. `waiting` is the row to show until there is a result. */
function useSearch<Result>(
  label: string,
  close: () => void,
  search: (progress: Progress) => Promise<Result>
) {
  const [result, setResult] = useState<Result | null>(null)
  const [at, setAt] = useState<[page: number, total: number]>()
  useEffect(() => {
    const control = new AbortController()
    const progress: Progress = (done, total) => {
      control.signal.throwIfAborted()
      setAt([Math.min(done + 1, total), total])
    }
    search(progress).then(setResult, failure => {
      if (control.signal.aborted) return
      app.error(failure)
      close()
    })
    return () => control.abort()
  }, [])
  const waiting = <p class="page-search">{at ? `${label} (${at[0]} of ${at[1]})` : label}</p>
  return { result, waiting }
}

export function BlankPagesDialog({ doc, close }: ToolDialogProps) {
  const [specks, setSpecks] = useState(true)
  const pages = allPages(doc)
  const { result: stats, waiting } = useSearch('Looking at every page', close, progress =>
    pageStats(doc, pages, progress)
  )
  const blank = stats ? blankOf(pages, stats, specks) : []
  return (
    <FormDialog
      title="Delete blank pages"
      icon="file-x"
      ok={blank.length ? `Delete ${plural(blank.length, 'page')}` : 'Delete'}
      disabled={!blank.length || blank.length === doc.count}
      {...endings(close, () => removeFoundPages(doc, blank, 'blank pages'))}
    >
      {!stats && waiting}
      {stats && !blank.length && <p role="status">No blank pages were found.</p>}
      {blank.length > 0 && (
        <p role="status">
          {blank.length === 1 ? 'One page is' : `${blank.length} pages are`} blank:{' '}
          <b>{rangesText(blank)}</b>
        </p>
      )}
      {blank.length === doc.count && <Hint wrong>A PDF needs at least one page.</Hint>}
      <CheckBox
        label="Also count pages with only a few specks or a faint shadow (blank sheets from a scanner)"
        value={specks}
        onChange={setSpecks}
      />
      <Hint>
        A page counts as blank when it has no text and nothing visible on it. You can undo the
        deletion.
      </Hint>
    </FormDialog>
  )
}

export function DuplicatePagesDialog({ doc, close }: ToolDialogProps) {
  const { result: sets, waiting } = useSearch('Comparing the pages', close, async progress => {
    const pages = allPages(doc)
    const stats = await pageStats(doc, pages, progress)
    return confirmDuplicates(doc, duplicatesOf(pages, stats), progress)
  })
  const copies = sets?.flatMap(set => set.slice(1)) ?? []
  return (
    <FormDialog
      title="Find duplicate pages"
      icon="copy-minus"
      cancel="Close"
      ok={`Delete ${copies.length ? plural(copies.length, 'extra copy', 'extra copies') : 'copies'}`}
      disabled={!copies.length}
      {...endings(close, () => removeFoundPages(doc, copies, 'duplicate pages'))}
    >
      {!sets && waiting}
      {sets?.length === 0 && <p role="status">No page is a copy of another page.</p>}
      {copies.length > 0 && (
        <>
          <p role="status">These pages are the same as an earlier page:</p>
          <ul class="duplicate-sets">
            {sets?.map(([first, ...repeats]) => (
              <li key={first}>
                Page {first! + 1} appears again as {repeats.length > 1 ? 'pages' : 'page'}{' '}
                <b>{rangesText(repeats)}</b>
              </li>
            ))}
          </ul>
          <Hint>The first of each set is kept. You can undo the deletion.</Hint>
        </>
      )}
    </FormDialog>
  )
}
