// Dialogs that ask what to insert, extract or replace. They only answer; page-transfer.ts does the work.
import { useEffect, useState } from 'preact/hooks'
import type { FileDialogOptions } from '../../../host/contract'
import { Button, CheckBox, NumberField } from '../../core/controls'
import { FormDialog, Hint, Row, Select } from '../../core/controls/form'
import { PageRangeField } from '../../core/controls/page-range'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { withEngine } from '../../core/document/engine-client'
import { looksLikePdf } from '../../core/files/files'
import { CONVERTIBLE_EXTENSIONS } from '../../core/files/filters'
import { attempt } from '../../core/job'
import { basename, clamp, fileBytes, parseRanges, plural, rangesText } from '../../core/util'
import { velm } from '../../core/velm'
import { OrientationRow, PAPERS, paperSize } from '../geometry/paper'
import type { BlankPages } from './page-ops'
import type { ExtractChoice, InsertChoice, ReplaceChoice } from './page-transfer'
import { isPdfName, openSourceFile } from './source-file'

interface ChosenFile {
  path: string
  pageCount: number
  password: string
}

/** The file that pages come from, and what lets the user choose it. */
function useSourceFile(options: FileDialogOptions) {
  const [file, setFile] = useState<ChosenFile | null>(null)
  const browse = () =>
    attempt(async () => {
      const [path] = await velm.openDialog(options)
      if (!path) return
      const isPdf = isPdfName(path) || looksLikePdf(await fileBytes(path))
      // Other kinds of files are turned into a PDF once, when they are inserted.
      if (!isPdf) return setFile({ path, pageCount: 1, password: '' })
      const pdf = await withEngine(engine => openSourceFile(engine, path))
      if (pdf) setFile({ path, pageCount: pdf.pageCount, password: pdf.password })
    })
  return { file, browse }
}

function FileRow(props: { label: string; file: ChosenFile | null; browse: () => unknown }) {
  const { label, file, browse } = props
  return (
    <Row label={label}>
      <span class="form-file" title={file?.path} translate={!file}>
        {file ? basename(file.path) : 'None chosen'}
        {file && file.pageCount > 1 && <span translate>{` (${file.pageCount} pages)`}</span>}
      </span>
      <Button label="Browse…" onClick={browse} />
    </Row>
  )
}

const INSERTED_FILES = {
  title: 'Insert pages from',
  filters: [
    {
      name: 'PDFs and other files',
      extensions: ['pdf', ...CONVERTIBLE_EXTENSIONS]
    },
    { name: 'All files', extensions: ['*'] }
  ]
}

const PLACES = [
  ['after', 'After page'],
  ['before', 'Before page'],
  ['start', 'At the start'],
  ['end', 'At the end']
] as const

export function InsertPagesDialog(props: DialogProps<InsertChoice> & { doc: Doc; at?: number }) {
  const { doc, at, close } = props
  const { file, browse } = useSourceFile(INSERTED_FILES)
  const [text, setText] = useState('all')
  const [where, setWhere] = useState<(typeof PLACES)[number][0]>(at === 0 ? 'start' : 'after')
  const [number, setNumber] = useState(clamp(at ?? doc.view.page + 1, 1, doc.count))
  useEffect(() => void browse(), [])
  const hasChoice = !!file && file.pageCount > 1
  const pages = hasChoice ? parseRanges(text, file.pageCount) : null
  const index = { after: number, before: number - 1, start: 0, end: doc.count }[where]
  return (
    <FormDialog
      title="Insert pages"
      icon="file-symlink"
      ok="Insert"
      disabled={!file || (hasChoice && !pages?.length)}
      onOk={() => close({ path: file!.path, password: file!.password, at: index, pages })}
      onClose={close}
    >
      <FileRow label="File" file={file} browse={browse} />
      {hasChoice && (
        <Row label="Pages to insert">
          <PageRangeField count={file.pageCount} value={text} onChange={setText} />
        </Row>
      )}
      <Row label="Where">
        <Select value={where} options={PLACES} onChange={setWhere} />
        {(where === 'after' || where === 'before') && (
          <NumberField
            label="Page"
            whole
            min={1}
            max={doc.count}
            value={number}
            onChange={setNumber}
          />
        )}
      </Row>
    </FormDialog>
  )
}

export function InsertBlankDialog({ doc, close }: DialogProps<BlankPages> & { doc: Doc }) {
  const current = doc.pages[doc.view.page]!
  const [paper, setPaper] = useState<(typeof PAPERS)[number][0] | ''>('')
  const [landscape, setLandscape] = useState(current.w > current.h)
  const [count, setCount] = useState(1)
  const [at, setAt] = useState(doc.view.page + 1)
  const [w, h] = paper ? paperSize(paper, landscape) : [current.w, current.h]
  return (
    <FormDialog
      title="Insert blank pages"
      icon="file-plus"
      ok="Insert"
      onOk={() => close({ at, w, h, count, unit: paper ? undefined : current.unit })}
      onClose={close}
    >
      <Row label="Page size">
        <Select
          value={paper}
          options={[['', 'Same as the current page'], ...PAPERS]}
          onChange={setPaper}
        />
      </Row>
      {paper && <OrientationRow landscape={landscape} onChange={setLandscape} />}
      <Row label="How many">
        <NumberField whole min={1} max={500} value={count} onChange={setCount} />
      </Row>
      <Row label="After page">
        <NumberField whole min={0} max={doc.count} value={at} onChange={setAt} />
        <Hint>0 puts them before the first page.</Hint>
      </Row>
    </FormDialog>
  )
}

interface PagesProps<Result> extends DialogProps<Result> {
  doc: Doc
  pages: number[]
}

export function ExtractPagesDialog({ doc, pages: given, close }: PagesProps<ExtractChoice>) {
  const [text, setText] = useState(rangesText(given))
  const [separate, setSeparate] = useState(false)
  const [remove, setRemove] = useState(false)
  const pages = parseRanges(text, doc.count) ?? []
  const leavesNone = remove && new Set(pages).size >= doc.count
  return (
    <FormDialog
      title="Extract pages"
      icon="file-output"
      ok="Extract"
      disabled={!pages.length || leavesNone}
      onOk={() => close({ pages, separate, remove })}
      onClose={close}
    >
      <p>Copy pages into a new PDF. {plural(doc.count, 'page')} in this document.</p>
      <Row label="Pages">
        <PageRangeField count={doc.count} value={text} onChange={setText} />
      </Row>
      <CheckBox label="Save each page as its own file" value={separate} onChange={setSeparate} />
      <CheckBox
        label="Delete the pages from this document afterwards"
        value={remove}
        onChange={setRemove}
      />
      {leavesNone && <Hint wrong>A PDF needs at least one page.</Hint>}
    </FormDialog>
  )
}

const REPLACING_FILES = {
  title: 'Replace with pages from',
  filters: [{ name: 'PDF', extensions: ['pdf'] }]
}

export function ReplacePagesDialog({ doc, pages: given, close }: PagesProps<ReplaceChoice>) {
  const { file, browse } = useSourceFile(REPLACING_FILES)
  const [text, setText] = useState(rangesText(given))
  const [start, setStart] = useState(1)
  const pages = [...new Set(parseRanges(text, doc.count))]
  const source = pages.map((_, i) => start - 1 + i)
  const last = start - 1 + pages.length
  const hasAll = !!file && last <= file.pageCount
  const name = file && basename(file.path)
  return (
    <FormDialog
      title="Replace pages"
      icon="replace"
      ok="Replace"
      disabled={!hasAll || !pages.length}
      onOk={() => close({ path: file!.path, password: file!.password, pages, source })}
      onClose={close}
    >
      <Row label="Replace pages">
        <PageRangeField count={doc.count} value={text} onChange={setText} />
      </Row>
      <FileRow label="With pages from" file={file} browse={browse} />
      <Row label="Starting at page">
        <NumberField whole min={1} max={file?.pageCount} value={start} onChange={setStart} />
      </Row>
      {file && pages.length > 0 && (
        <Hint wrong={!hasAll}>
          {hasAll
            ? `Pages ${start}-${last} of ${name} will take their place.`
            : `${name} does not have ${pages.length} pages from page ${start}.`}
        </Hint>
      )}
    </FormDialog>
  )
}
