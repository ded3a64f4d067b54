// The dialog that searches a folder. Its list fills while the search goes on.
import { useEffect, useRef, useState } from 'preact/hooks'
import { app } from '../../core/app'
import { Button, CheckBox } from '../../core/controls'
import { FormDialog, Row, TextField } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import { warmEngine } from '../../core/document/engine-client'
import { attempt } from '../../core/job'
import { basename, plural } from '../../core/util'
import { velm } from '../../core/velm'
import { FolderHits } from './folder-hits'
import type { FileHits, FolderHit } from './folder-texts'
import { openHit } from './open-hit'
import {
  type FolderSearchSummary,
  forgetFolderIndex,
  indexFacts,
  rememberedFolder,
  searchFolder
} from './search-folder'
import './folder-dialog.css'

/** Small files pass quicker than anybody reads their names. */
const TELL_EVERY_MS = 100

/**
 * The dialog has one search at a time, and `running` holds the controller that can stop it. While
 * it is set, the search button is disabled, and the cancel button stops the search where it would
 * otherwise close the dialog.
 */
export function FolderDialog({ close }: DialogProps) {
  const [choices, setChoices] = useState(rememberedFolder)
  const [words, setWords] = useState({ query: '', matchCase: false, whole: false })
  const [found, setFound] = useState<FileHits[]>([])
  /** What the search says of itself; null before the first one. */
  const [status, setStatus] = useState<string | null>(null)
  const [running, setRunning] = useState<AbortController | null>(null)
  // The cleanup below has no dependencies, so it is made at the first render, when `running` is
  // null. Reading the ref gives it the controller of the latest render; without that, a search
  // would go on after the dialog is gone.
  const current = useRef(running)
  current.current = running
  useEffect(() => () => current.current?.abort(), [])

  const { folder, deep, index } = choices
  // A query of blanks alone counts as empty, though the words are later passed on untrimmed.
  const canSearch = !!folder && !!words.query.trim() && !running
  const chooseFolder = async () => {
    const [chosen] = await velm.openDialog({
      title: 'Choose the folder to search',
      folder: true,
      defaultPath: folder
    })
    // With nothing chosen, the folder from before stays.
    if (chosen) setChoices({ ...choices, folder: chosen })
  }
  const search = async () => {
    if (!canSearch) return
    const control = new AbortController()
    setRunning(control)
    setFound([])
    setStatus('')
    // Only the folder and its two options are stored, as the words are not part of `choices`. The
    // search doesn't wait for this.
    void attempt(() => app.setToolProps('folderSearch', choices))
    // Progress is told at intervals. With files at 500, 540 and 610 ms, the second is skipped,
    // being 40 ms after the first, and the third is shown.
    let told = 0
    try {
      const summary = await searchFolder(
        folder,
        { ...words, deep, index },
        {
          signal: control.signal,
          // The updater is needed because `found` in this closure is still the list from before
          // the search, so adding to that would lose the files told in between.
          onHits: one => setFound(listed => [...listed, one]),
          onProgress: (at, count, name) => {
            if (performance.now() - told < TELL_EVERY_MS) return
            told = performance.now()
            setStatus(`Looking in ${name} (${at + 1} of ${count})`)
          }
        }
      )
      // Here too only the updater sees the full list. Files listed just for their notes are left
      // out of the count. The sort is stable, so files with 3, 0 and 2 hits become 3, 2, 0.
      setFound(listed => {
        setStatus(summaryText(summary, listed.filter(({ hits }) => hits.length).length))
        // Those without a match come last.
        return listed.toSorted((a, b) => Number(!a.hits.length) - Number(!b.hits.length))
      })
    } catch (failure) {
      // Null brings back the first hint if the list is empty; files found before the failure stay
      // listed.
      setStatus(null)
      app.error(failure, 'Vellumora could not search the folder.')
    } finally {
      setRunning(null)
      // For the file that is opened next.
      warmEngine()
    }
  }
  const open = (hit: FolderHit) => {
    // Closing comes first; a search still running is then aborted by the cleanup at unmounting.
    close()
    void attempt(() => openHit(hit, words), `Vellumora could not open ${basename(hit.file)}.`)
  }

  return (
    <FormDialog
      title="Search a folder"
      icon="folder-search"
      size="wide"
      ok="Search"
      disabled={!canSearch}
      cancel={running ? 'Stop' : 'Close'}
      extra={
        <span class="folder-summary" role="status">
          {status}
        </span>
      }
      onOk={search}
      onClose={() => (running ? running.abort() : close())}
    >
      <Row label="Folder">
        <Button label="Choose…" onClick={() => attempt(chooseFolder)} />
        <span class="form-file" data-tip={folder} translate={!folder}>
          {folder || 'No folder chosen'}
        </span>
      </Row>
      <Row label="Words to find">
        <TextField value={words.query} onChange={query => setWords({ ...words, query })} focus />
      </Row>
      <Row>
        <CheckBox
          label="Match case"
          value={words.matchCase}
          onChange={matchCase => setWords({ ...words, matchCase })}
        />
        <CheckBox
          label="Whole words only"
          value={words.whole}
          onChange={whole => setWords({ ...words, whole })}
        />
        <CheckBox
          label="Look in the folders inside it too"
          value={deep}
          onChange={deep => setChoices({ ...choices, deep })}
        />
      </Row>
      <Row>
        <CheckBox
          label="Keep an index of this folder, so later searches are instant"
          value={index}
          onChange={index => setChoices({ ...choices, index })}
        />
        <IndexFacts folder={folder} searching={!!running} />
      </Row>
      <FolderHits found={found} open={open}>
        {running
          ? 'Searching…'
          : status === null
            ? 'Matches will be listed here. Click one to open the PDF at that page.'
            : 'Nothing was found.'}
      </FolderHits>
    </FormDialog>
  )
}

/** What is known of the folder's index, and how to be rid of it. */
function IndexFacts({ folder, searching }: { folder: string; searching: boolean }) {
  const [facts, setFacts] = useState<Awaited<ReturnType<typeof indexFacts>>>(null)
  useEffect(() => {
    // No facts are asked for during a search. Its end changes `searching`, which runs the effect
    // again and so fetches the new count.
    if (searching) return
    const gone = new AbortController()
    indexFacts(folder, gone.signal).then(setFacts, () => {})
    return () => gone.abort()
  }, [folder, searching])
  if (!facts) return null
  const forget = async () => {
    // If forgetting fails, the facts stay on screen, since the next line isn't reached.
    await forgetFolderIndex(folder)
    setFacts(null)
  }
  // For an index never written, `built` is "" and the text ends after the number of files.
  const time = facts.built && `, ${new Date(facts.built).toLocaleString()}`
  return (
    <span class="folder-index">
      {`Index: ${plural(facts.files, 'file')}${time}`}
      <Button
        label="Forget the index"
        kind="plain"
        disabled={searching}
        onClick={() => attempt(forget)}
      />
    </span>
  )
}

/** "12 matches in 3 of 40 PDFs · 1 need a password" */
function summaryText(summary: FolderSearchSummary, withHits: number): string {
  const { found, searched, locked, bad, unread, stopped } = summary
  const parts = [
    `${plural(found, 'match', 'matches')} in ${withHits} of ${plural(searched, 'PDF')}`,
    locked && `${locked} need a password`,
    bad && `${bad} could not be read`,
    unread && `${unread} with pages that could not be searched`,
    stopped && 'stopped'
  ]
  // Zeros and false drop out, while the first part is text and stays even without a match. With 5
  // found, 2 files with hits, 3 searched and 2 bad, this gives "5 matches in 2 of 3 PDFs · 2 could
  // not be read".
  return parts.filter(Boolean).join(' · ')
}
