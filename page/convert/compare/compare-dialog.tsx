// The dialog that asks for two versions, and how to compare them.
import { useEffect, useRef, useState } from 'preact/hooks'
import { app } from '../../core/app'
import { Button, CheckBox, Segmented } from '../../core/controls'
import { FormDialog, Hint, Row, Select } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { lacksFilePages } from '../../core/document/file-pages'
import { cancelled, Refusal } from '../../core/errors'
import { looksLikePdf } from '../../core/files/files'
import { attempt } from '../../core/job'
import { basename, fileBytes } from '../../core/util'
import { velm } from '../../core/velm'
import { COMPARE_FAILED, type CompareChoice, openBuilt, openVersion } from './compare'
import './compare.css'

const WAYS = [
  ['words', 'The words'],
  ['look', 'How the pages look']
] as const

const HINTS = {
  words:
    'Vellumora compares the words and opens a marked copy of each, side by side and scrolling together: what was taken out is struck through in red in the older one; what was added is highlighted in the newer one.',
  look: 'Vellumora lays each page of the newer version over the older one and makes a report: red is what is gone, blue is what is new. Good for drawings, scans and layout changes.'
}

async function openFile(path: string): Promise<Doc> {
  const name = basename(path)
  const bytes = await fileBytes(path)
  // Judged by the bytes and before opening, so a wrong file is refused by its name.
  if (!looksLikePdf(bytes)) throw new Refusal(`${name} is not a PDF.`)
  return openVersion(bytes, name)
}

/**
 * Each version is kept as one string until OK is pressed; only then does compare turn the two
 * strings into documents and hand them to close. Closing by any other way passes no choice.
 */
export function CompareDialog({ doc, close }: DialogProps<CompareChoice> & { doc?: Doc | null }) {
  // A version is the id of an open document, the path of a file, or "".
  const [older, setOlder] = useState(doc?.id ?? '')
  const [newer, setNewer] = useState(app.docs.find(other => other !== doc)?.id ?? '')
  const [paths, setPaths] = useState<string[]>([])
  const [way, setWay] = useState<keyof typeof HINTS>('words')
  const [noHeaders, setNoHeaders] = useState(false)
  const [working, setWorking] = useState(false)
  // A ref and not state, because keep reads it after an await: state would still have the value of
  // the render in which compare began.
  const isClosed = useRef(false)
  useEffect(
    () => () => {
      isClosed.current = true
    },
    []
  )

  const compare = async () => {
    const temp: Doc[] = []
    // The document goes into temp before the check, so one that finishes opening after the dialog
    // has closed is still disposed of in the catch below.
    const keep = (opened: Doc) => {
      temp.push(opened)
      if (isClosed.current) throw cancelled()
      return opened
    }
    const take = async (version: string) => {
      // Ids are tried first; what matches no open document is taken as a path.
      const open = app.docs.find(({ id }) => id === version)
      const doc = open ?? keep(await openFile(version))
      // A file that also needs building puts two documents into temp, the opened one and the built
      // one. Documents the user has open never get there themselves.
      return lacksFilePages(doc, 'export') ? keep(await openBuilt(doc)) : doc
    }
    setWorking(true)
    try {
      // One after the other: if the older version fails, the newer one is not opened at all.
      const versions = { older: await take(older), newer: await take(newer) }
      // From here on temp belongs to whoever receives the choice, so nothing is disposed of on
      // success.
      close({ ...versions, temp, look: way === 'look', noHeaders })
    } catch (failure) {
      // Without this, a failure at the second version would leave the first one open with no
      // owner. The dialog stays, with its button working again, for another choice.
      for (const opened of temp) opened.dispose()
      setWorking(false)
      app.error(failure, COMPARE_FAILED)
    }
  }

  const options = [
    ['', 'Choose…'] as const,
    ...app.docs.map(({ id, name }) => [id, name] as const),
    ...paths.map(path => [path, basename(path)] as const)
  ]
  const versionRow = (label: string, value: string, choose: (version: string) => void) => {
    const browse = async () => {
      const filters = [{ name: 'PDF', extensions: ['pdf'] }]
      const [path] = await velm.openDialog({ title: 'Choose a PDF', filters })
      if (!path) return
      // The set keeps a path that is chosen twice from being listed twice.
      setPaths(known => [...new Set([...known, path])])
      choose(path)
    }
    return (
      <Row label={label}>
        <span class="compare-version">
          <Select value={value} options={options} isName={Boolean} onChange={choose} />
          <Button label="Browse…" onClick={() => attempt(browse)} />
        </span>
      </Row>
    )
  }
  return (
    <FormDialog
      title="Compare files"
      icon="git-compare"
      ok="Compare"
      disabled={!older || !newer || older === newer || working}
      onOk={compare}
      onClose={() => close()}
    >
      {versionRow('Older version', older, setOlder)}
      {versionRow('Newer version', newer, setNewer)}
      <Row label="Compare">
        <Segmented value={way} options={WAYS} onChange={setWay} />
      </Row>
      {way === 'words' && (
        <Row>
          <CheckBox
            label="Leave out headers and footers (page numbers, dates)"
            value={noHeaders}
            onChange={setNoHeaders}
          />
        </Row>
      )}
      <Hint>{HINTS[way]}</Hint>
    </FormDialog>
  )
}
