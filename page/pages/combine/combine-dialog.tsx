// The list of files to combine, in their order.
import { useEffect, useRef, useState } from 'preact/hooks'
import { app } from '../../core/app'
import { Button, CheckBox, Icon, recordKey } from '../../core/controls'
import { FormDialog } from '../../core/controls/form'
import { PageRangeField } from '../../core/controls/page-range'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { Engine } from '../../core/document/engine-client'
import { Refusal } from '../../core/errors'
import { CONVERTIBLE_EXTENSIONS } from '../../core/files/filters'
import { pdfsIn } from '../../core/files/folders'
import { attempt } from '../../core/job'
import { useRedraw } from '../../core/redraw'
import { basename, fileBytes, fmtBytes, parseRanges, plural } from '../../core/util'
import { velm } from '../../core/velm'
import { isPdfName } from '../organize/source-file'
import { type CombineEntry, combineAndOpen } from './combine'
import './combine-dialog.css'

const FAILED = 'Vellumora could not combine the files.'

const FILTERS = [
  {
    name: 'PDFs, pictures and documents',
    extensions: ['pdf', ...CONVERTIBLE_EXTENSIONS]
  },
  { name: 'All files', extensions: ['*'] }
]

const byName = (a: CombineEntry, b: CombineEntry) =>
  a.name.localeCompare(b.name, undefined, { numeric: true, sensitivity: 'base' })

const isReadable = ({ pages, range }: CombineEntry) =>
  pages < 2 || !!parseRanges(range, pages)?.length

export function CombineDialog({
  doc,
  files,
  close
}: DialogProps<true> & { doc?: Doc; files?: string[] }) {
  const [entries, setEntries] = useState<CombineEntry[]>([])
  const [chosen, setChosen] = useState<CombineEntry | null>(null)
  const [bookmarks, setBookmarks] = useState(true)
  const [contents, setContents] = useState(false)
  const [sameSize, setSameSize] = useState(false)
  const [running, setRunning] = useState(false)
  const count = usePageCounter()
  const redraw = useRedraw()

  const add = (paths: string[] | Promise<string[]>) =>
    attempt(async () => {
      const added = (await Promise.all((await paths).filter(Boolean).map(entriesOf))).flat()
      setEntries(present => [...present, ...added])
      for (const entry of added) if (entry.pdf) await count(entry)
    })
  useEffect(() => void add(files?.length ? files : [doc?.path ?? '']), [])

  const at = chosen ? entries.indexOf(chosen) : -1
  const move = (step: number) => {
    const other = entries[at + step]
    if (other) setEntries(entries.with(at, other).with(at + step, chosen!))
  }
  const remove = () => {
    setEntries(entries.filter(entry => entry !== chosen))
    setChosen(null)
  }
  const keyPressed = (event: KeyboardEvent) => {
    if (event.target !== event.currentTarget) return
    if (event.key === 'Delete') remove()
    else if (event.key === 'ArrowDown') setChosen(entries[at + 1] ?? chosen)
    else if (event.key === 'ArrowUp') setChosen(entries[at - 1] ?? chosen)
    else return
    event.preventDefault()
  }
  const dropped = (event: DragEvent) => {
    event.preventDefault()
    void add(
      Promise.all([...(event.dataTransfer?.files ?? [])].map(file => velm.pathForFile(file)))
    )
  }

  const combine = async () => {
    setRunning(true)
    try {
      if (await combineAndOpen(entries, { bookmarks, contents, sameSize })) close(true)
    } catch (failure) {
      if (failure instanceof Refusal) failure.message = `${FAILED} ${failure.message}`
      app.error(failure, FAILED)
    }
    setRunning(false)
  }
  return (
    <FormDialog
      title="Combine files"
      icon="combine"
      size="wide"
      ok="Combine"
      disabled={running || !entries.length || !entries.every(isReadable)}
      onOk={combine}
      onClose={close}
      extra={
        <span class="combine-options">
          <CheckBox label="A bookmark for each file" value={bookmarks} onChange={setBookmarks} />
          <CheckBox label="A contents page" value={contents} onChange={setContents} />
          <CheckBox
            label="All pages the size of the first"
            value={sameSize}
            onChange={setSameSize}
          />
        </span>
      }
    >
      <div class="combine-buttons">
        <Button
          label="Add files"
          icon="plus"
          focus
          onClick={() =>
            add(velm.openDialog({ title: 'Add files', multi: true, filters: FILTERS }))
          }
        />
        <Button
          label="Add a folder"
          icon="folder-plus"
          onClick={() => add(velm.openDialog({ title: 'Add a folder of PDFs', folder: true }))}
        />
        <span />
        <Button label="Up" icon="arrow-up" disabled={at < 0} onClick={() => move(-1)} />
        <Button label="Down" icon="arrow-down" disabled={at < 0} onClick={() => move(1)} />
        <Button label="Remove" icon="trash" disabled={at < 0} onClick={remove} />
        <Button
          label="Sort by name"
          icon="arrow-down-a-z"
          disabled={entries.length < 2}
          onClick={() => setEntries(entries.toSorted(byName))}
        />
      </div>
      <div
        class="combine-list"
        role="listbox"
        aria-label="Files"
        aria-activedescendant={chosen ? `combine-${recordKey(chosen)}` : undefined}
        tabIndex={0}
        onKeyDown={keyPressed}
        onDragEnter={event => event.preventDefault()}
        onDragOver={event => event.preventDefault()}
        onDrop={dropped}
      >
        {entries.map(entry => (
          <EntryRow
            key={recordKey(entry)}
            entry={entry}
            index={entry === chosen ? at : -1}
            choose={() => setChosen(entry)}
            changed={redraw}
          />
        ))}
        {!entries.length && (
          <p>Add files, or drop them here. They are combined from top to bottom.</p>
        )}
      </div>
    </FormDialog>
  )
}

interface EntryRowProps {
  entry: CombineEntry
  /** Its place while it is the chosen row, else -1. */
  index: number
  choose: () => void
  changed: () => void
}

function EntryRow({ entry, index, choose, changed }: EntryRowProps) {
  const row = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (index >= 0) row.current?.scrollIntoView({ block: 'nearest' })
  }, [index])
  const setRange = (range: string) => {
    entry.range = range
    changed()
  }
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the list takes the keys
    // biome-ignore lint/a11y/useFocusableInteractive: the list has the focus
    <div
      id={`combine-${recordKey(entry)}`}
      role="option"
      aria-selected={index >= 0}
      ref={row}
      onClick={event => event.target instanceof HTMLInputElement || choose()}
    >
      <Icon name={entry.pdf ? 'file-text' : 'file-image'} />
      <b title={entry.path} translate={false}>
        {entry.name}
      </b>
      <small class={entry.pages < 0 ? 'form-wrong' : ''}>{factsOf(entry)}</small>
      <span data-tip={entry.pages > 1 ? 'Pages to use, for example all, 1-3, 7' : undefined}>
        {entry.pages > 1 && (
          <PageRangeField
            label={`Pages of ${entry.name}`}
            placeholder="all"
            count={entry.pages}
            value={entry.range}
            onChange={setRange}
          />
        )}
      </span>
    </div>
  )
}

function factsOf({ pdf, pages, size, path }: CombineEntry): string {
  const counted = plural(pages, 'page')
  const kind = !pdf ? 'becomes a PDF' : pages < 0 ? 'protected or damaged' : pages ? counted : '…'
  const isChanged = app.docs.some(doc => doc.path === path && doc.dirty)
  return [kind, size && fmtBytes(size), isChanged && 'as last saved'].filter(Boolean).join(' · ')
}

/** The entry of a file, or those of the PDFs in a folder. */
async function entriesOf(path: string): Promise<CombineEntry[]> {
  const entry = (file: string, size: number): CombineEntry => {
    return { path: file, name: basename(file), pages: 0, range: 'all', size, pdf: isPdfName(file) }
  }
  const facts = await velm.stat(path)
  if (!facts?.dir) return [entry(path, facts?.size ?? 0)]
  return (await pdfsIn(path)).map(file => entry(file, 0))
}

/** Fills in the page count and the size of entries, with one engine that ends with the dialog. */
function usePageCounter() {
  const redraw = useRedraw()
  const state = useRef<{ engine?: Engine; closed?: boolean }>({}).current
  useEffect(
    () => () => {
      state.closed = true
      state.engine?.terminate()
    },
    []
  )
  return async (entry: CombineEntry) => {
    if (state.closed) return
    // A damaged file may have ended the last one.
    if (state.engine?.dead) state.engine.terminate()
    if (!state.engine || state.engine.dead) state.engine = new Engine()
    const { engine } = state
    try {
      const [bytes] = await Promise.all([fileBytes(entry.path), engine.ready])
      entry.size = bytes.length
      entry.pages = await engine.callT('sourcePageCount', [bytes.buffer as ArrayBuffer], bytes)
    } catch {
      // Combining asks for its password, or says what is wrong with it.
      entry.pages = -1
    }
    redraw()
  }
}
