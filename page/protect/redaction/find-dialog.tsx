// The dialog "Find & redact".
import { useState } from 'preact/hooks'
import { customExpression, type WordOptions } from '../../../common/words-pattern'
import { app } from '../../core/app'
import { Button, CheckBox } from '../../core/controls'
import { FormDialog, Hint, Row, TextField } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { unreadNotes } from '../../core/document/unread-pages'
import { attempt, runJob } from '../../core/job'
import { plural } from '../../core/util'
import { type Mentions, placesOfMentions, sealedText } from '../sanitizing/sanitize'
import { SavedChoices, type SavedChoicesWords } from '../saved-choices'
import { countOf, type Findings, findForRedaction } from './finding'
import { markedWords } from './marked-words'
import { markFound, toastMarked } from './marking'
import { REDACT_PATTERNS, type RedactList, searchOf } from './patterns'
import { quoted } from './quotes'

const LISTS: SavedChoicesWords = {
  label: 'Saved lists',
  use: 'Use a saved list…',
  none: 'No saved lists yet',
  save: 'Save this list…',
  question: ['Save list', 'Name for these words and kinds:', 'My list']
}

/**
 * Works in two steps: `find` searches and keeps the findings, then `mark` marks exactly those. The
 * main button and the Enter key follow the count, so Enter searches first and marks once there is
 * something to mark.
 */
export function FindRedactDialog({ doc, close }: DialogProps & { doc: Doc }) {
  const [list, setList] = useState<RedactList>({ words: '', pats: [], custom: '' })
  const [options, setOptions] = useState<WordOptions>({ wholeWords: true, matchCase: false })
  // Null until a search has finished, and again after each change to the list or the options.
  const [findings, setFindings] = useState<(Findings & { elsewhere?: Mentions }) | null>(null)
  // The sum over all pages; 0 before a search as well as after one without a match, and both
  // disable the marking.
  const count = findings?.found.reduce((sum, result) => sum + countOf(result), 0) ?? 0
  // Every change of the form comes through here, a saved list included. The findings are dropped
  // because they belong to the old words, and marking them would mark something else than the form
  // shows.
  const change = (typed: Partial<RedactList>, ticked: Partial<WordOptions> = {}) => {
    setList({ ...list, ...typed })
    setOptions({ ...options, ...ticked })
    setFindings(null)
  }
  const tick = (id: string, on: boolean) =>
    change({ pats: on ? [...list.pats, id] : list.pats.filter(other => other !== id) })

  const find = async () => {
    // Gives nothing when there is nothing to search for, and then no job is started.
    const search = searchOf(list, options)
    if (!search) return app.toast('Type words to find or tick a kind of information.', 'error')
    setFindings(
      await runJob('Searching', async job => {
        const found = await findForRedaction(doc, search, job)
        // What the pages show as well is named once it is redacted.
        const typed = found.found.length ? [] : list.words.split('\n')
        // Given the shape of marks, because `markedWords` reads the words from the contents of
        // annotations. The unseen findings are added even when the pages have matches.
        const marks = [...typed, ...found.unseen].map(contents => ({ annot: { contents } }))
        const words = markedWords(marks)
        // The rest of the file is looked through only if there are words to look for. It belongs
        // to the same job, so the search counts as finished when both parts are.
        return { ...found, elsewhere: words && (await placesOfMentions(doc, words, job, false)) }
      })
    )
  }
  const mark = async () => {
    // There are findings whenever this runs, since the button is disabled and Enter searches while
    // the count is 0.
    const marked = await runJob('Marking', job => markFound(doc, findings!.found, job))
    // Closed only after the marking has succeeded. If it fails, the dialog stays open with its
    // findings.
    close()
    toastMarked(doc, `Marked ${plural(marked, 'place')} for redaction. Look them over, then apply.`)
  }

  return (
    <FormDialog
      title="Find & redact"
      icon="search"
      size="mid"
      ok={count ? `Mark ${count} for redaction` : 'Mark for redaction'}
      cancel="Close"
      disabled={!count}
      extra={<Button label="Find" kind={count ? 'plain' : 'main'} onClick={() => attempt(find)} />}
      onOk={() => attempt(mark)}
      onEnter={() => attempt(count ? mark : find)}
      onClose={close}
    >
      <Row label="Words or phrases">
        <TextField
          placeholder="One on each line"
          rows={3}
          value={list.words}
          onChange={words => change({ words })}
        />
      </Row>
      <Row>
        <div class="redact-ticks">
          <CheckBox
            label="Whole words only"
            value={options.wholeWords}
            onChange={wholeWords => change({}, { wholeWords })}
          />
          <CheckBox
            label="Match case"
            value={options.matchCase}
            onChange={matchCase => change({}, { matchCase })}
          />
        </div>
      </Row>
      <Row label="Also find">
        <div class="redact-ticks">
          {REDACT_PATTERNS.map(({ id, label }) => (
            <CheckBox
              key={id}
              label={label}
              value={list.pats.includes(id)}
              onChange={on => tick(id, on)}
            />
          ))}
        </div>
      </Row>
      <Row label="Pattern">
        <TextField
          placeholder="A regular expression (optional), such as INV-\d{6}"
          value={list.custom}
          wrong={!customExpression(list.custom) && 'This is no valid regular expression.'}
          onChange={custom => change({ custom })}
        />
      </Row>
      <SavedChoices
        setting="redactLists"
        words={LISTS}
        current={list}
        canSave={!!(list.words.trim() || list.pats.length || list.custom.trim())}
        onUse={change}
      />
      <div role="status">{findings && <Results {...findings} pageCount={doc.count} />}</div>
    </FormDialog>
  )
}

interface ResultsProps extends Findings {
  /** Where else in the file the words are, when no page has them. */
  elsewhere?: Mentions
  /**
   * Pages in the whole document, needed to tell whether any of them could be searched.
   */
  pageCount: number
}

function Results({ found, unread, elsewhere, pageCount }: ResultsProps) {
  // A page that is in both lists counts once: with page 2 in the first and pages 2 and 5 in the
  // second, this is 2.
  const unsearched = new Set([...unread.failed, ...unread.withoutText]).size
  const notes = unreadNotes(unread)
  const places = elsewhere?.places ?? []
  // Undefined when the rest of the file was not looked through, and the hint below is left out.
  const unsearchedFiles = elsewhere && sealedText(elsewhere)
  // Claims no more than the search has shown. With notes about unread pages it speaks only of
  // readable text, with words or unsearched files elsewhere only of the pages, and the plain
  // sentence is left for when neither applies.
  const nothing = notes.length
    ? 'Nothing found in the text that can be read.'
    : places.length || unsearchedFiles
      ? 'Nothing found on the pages.'
      : 'Nothing found.'
  // The sentence that nothing was found needs at least one page that was searched. If 4 of 4 pages
  // could not be, 4 < 4 is false and the notes speak for themselves.
  return (
    <div class="redact-results">
      {found.length > 0 && (
        <ul class="redact-list">
          {found.map(result => (
            <li key={result.page}>
              <b>Page {result.page + 1}</b> · {countOf(result)} found{' '}
              <span>{result.samples.map(sample => quoted(sample, 40, 38)).join(', ')}</span>
            </li>
          ))}
        </ul>
      )}
      {!found.length && unsearched < pageCount && <p>{nothing}</p>}
      {places.length > 0 && (
        <Hint wrong>
          {`The words are elsewhere in the file: ${places.join('; ')}. Protect > Sanitize removes what no page shows.`}
        </Hint>
      )}
      {unsearchedFiles && <Hint wrong>{unsearchedFiles}</Hint>}
      {notes.map(note => (
        <Hint key={note} wrong>
          {note}
        </Hint>
      ))}
    </div>
  )
}
