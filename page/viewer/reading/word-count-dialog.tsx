// The dialog that counts the pages, words and characters of a document and of what is selected.
import { useEffect, useState } from 'preact/hooks'
import { app } from '../../core/app'
import { Button, Modal } from '../../core/controls'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { selectedPages } from '../../core/document/page-selection'
import { noneUnread, pagesText } from '../../core/document/unread-pages'
import { cancelled } from '../../core/errors'
import { rangesText } from '../../core/util'
import { selectedText } from '../tools/text-selection'
import { countText, countWords, type TextCounts } from './word-count'
import './word-count-dialog.css'

interface Counted {
  title: string
  /** Pages and the time to read say nothing about a few selected words. */
  isText?: boolean
  counts: TextCounts
}

/**
 * Counts what is selected first, then the whole document, and shows each table as soon as its
 * counts are there. Until the whole is counted, a progress line stands in its place.
 */
export function WordCountDialog({ doc, close }: DialogProps & { doc: Doc }) {
  const [whole, setWhole] = useState<TextCounts | null>(null)
  const [selected, setSelected] = useState<Counted | null>(null)
  // One list for the life of the dialog: `countWords` adds the pages it can't read to it. Changing
  // it draws nothing anew, but `setWhole` does so once the list is complete.
  const [unread] = useState(noneUnread)
  const [progress, setProgress] = useState('Counting…')
  useEffect(() => {
    let isClosed = false
    const count = async () => {
      setSelected(await countSelected(doc))
      const pages = [...doc.pages.keys()]
      setWhole(
        await countWords(doc, pages, unread, (done, total) => {
          // `countWords` calls this before each batch, and throwing is the way to end it. After
          // closing, the batch under way is still read, but no further one.
          if (isClosed) throw cancelled()
          // `done` is the number of pages already counted. For 45 pages it is 0, 20 and 40, shown
          // as page 1, 21 and 41.
          setProgress(`Counting (page ${Math.min(done + 1, total)} of ${total})…`)
        })
      )
    }
    // The cancellation thrown above ends up here, too. The dialog is gone by then, so `close` is
    // called only for a failure while it is open.
    count().catch(failure => {
      app.error(failure)
      if (!isClosed) close()
    })
    return () => {
      isClosed = true
    }
  }, [])
  return (
    <Modal
      title="Word count"
      onClose={close}
      footer={<Button label="Close" kind="main" focus onClick={close} />}
    >
      <div class="word-count">
        {whole ? <Counts title="Whole document" counts={whole} /> : <p role="status">{progress}</p>}
        {selected && <Counts {...selected} />}
        {whole && unread.failed.length > 0 && (
          <p class="form-hint">
            {`The text of ${pagesText(unread.failed)} could not be read and is not counted.`}
          </p>
        )}
        {whole?.words === 0 && !unread.failed.length && (
          <p class="form-hint">
            No words were found. If this is a scan, use Convert &gt; Recognize text first.
          </p>
        )}
      </div>
    </Modal>
  )
}

/**
 * Selected pages go before selected text. They get a list of unread pages of their own, since in
 * the dialog's list a page that fails in both counts would be noted twice. Null, for no selection
 * or only blanks, leaves the second table out.
 */
async function countSelected(doc: Doc): Promise<Counted | null> {
  const pages = selectedPages(doc)
  if (pages.length)
    return {
      title: `Selected pages (${rangesText(pages)})`,
      counts: await countWords(doc, pages, noneUnread())
    }
  const text = await selectedText(doc)
  return text.trim() ? { title: 'Selected text', isText: true, counts: countText([text]) } : null
}

function Counts({ title, isText, counts }: Counted) {
  const rows: [label: string, value: string][] = [
    ['Words', counts.words.toLocaleString()],
    ['Characters (no spaces)', counts.charsNoSpaces.toLocaleString()],
    ['Characters (with spaces)', counts.chars.toLocaleString()],
    ['Lines of text', counts.lines.toLocaleString()]
  ]
  if (!isText) {
    rows.unshift(['Pages', counts.pages.toLocaleString()])
    rows.push(['Time to read', timeText(counts.minutes)])
  }
  return (
    <table>
      <caption>{title}</caption>
      {rows.map(([label, value]) => (
        <tr key={label}>
          <th scope="row">{label}</th>
          <td>{value}</td>
        </tr>
      ))}
    </table>
  )
}

/**
 * Expects whole minutes, as `countText` gives them. From 60 on it splits them: 125 becomes 2 h 5
 * min, and 60 becomes 1 h 0 min.
 */
export function timeText(minutes: number): string {
  if (minutes < 60) return `about ${minutes} ${minutes === 1 ? 'minute' : 'minutes'}`
  return `about ${Math.floor(minutes / 60)} h ${minutes % 60} min`
}
