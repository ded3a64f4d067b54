// Asks how to split a document, and stays open until the files are written.
import type { ComponentChildren } from 'preact'
import { useState } from 'preact/hooks'
import { NumberField } from '../../core/controls'
import { FormDialog, Hint, TextField } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { attempt } from '../../core/job'
import { plural } from '../../core/util'
import { partsOfRanges, type SplitRule, splitDocument } from './splitting'
import './split-dialog.css'

/** Ranges that a document of so many pages has. */
const exampleFor = (count: number) =>
  count < 3
    ? [1, 2].slice(0, count).join(', ')
    : `1-2, 3${count > 3 ? `-${Math.min(5, count)}` : ''}`

export function SplitDialog({ doc, close }: DialogProps<true> & { doc: Doc }) {
  const [by, setBy] = useState<SplitRule['by']>('count')
  const [pages, setPages] = useState(1)
  const [text, setText] = useState(exampleFor(doc.count))
  const [megabytes, setMegabytes] = useState(5)
  const [running, setRunning] = useState(false)
  const wrong = by === 'ranges' && !partsOfRanges(text, doc.count)

  const split = async () => {
    setRunning(true)
    await attempt(async () => {
      if (await splitDocument(doc, { by, pages, text, megabytes } as SplitRule)) close(true)
    })
    setRunning(false)
  }
  const choice = (value: SplitRule['by'], label: string, fields: ComponentChildren) => (
    // Using a row chooses it. Tab alone doesn't: it passes all of them on its way to the buttons.
    <div
      class="form-row split-choice"
      onPointerDown={() => setBy(value)}
      onInput={() => setBy(value)}
    >
      <label class="check-box">
        <input type="radio" name="split-by" checked={by === value} />
        {label}
      </label>
      <div>{fields}</div>
    </div>
  )
  return (
    <FormDialog
      title="Split document"
      icon="scissors"
      ok={running ? 'Splitting…' : 'Split'}
      disabled={running || wrong}
      onOk={split}
      onClose={close}
    >
      <p class="split-intro">
        {`Break ${doc.name} (${plural(doc.count, 'page')}) into several PDF files.`}
      </p>
      {choice(
        'count',
        'Every',
        <NumberField
          label="Pages per file"
          whole
          min={1}
          max={doc.count}
          suffix="pages"
          value={pages}
          onChange={setPages}
        />
      )}
      {choice(
        'ranges',
        'Page ranges',
        <>
          <TextField
            label="Page ranges"
            wrong={wrong && `Type ranges from 1 to ${doc.count}, such as ${exampleFor(doc.count)}.`}
            value={text}
            onChange={setText}
          />
          <Hint>Each range separated by commas becomes one file.</Hint>
        </>
      )}
      {choice(
        'bookmarks',
        'Top bookmarks',
        <Hint>One file per top-level bookmark (chapter).</Hint>
      )}
      {choice(
        'size',
        'File size',
        <>
          At most
          <NumberField
            label="Megabytes per file"
            min={0.2}
            max={2000}
            step={0.5}
            suffix="MB per file"
            value={megabytes}
            onChange={setMegabytes}
          />
        </>
      )}
    </FormDialog>
  )
}
