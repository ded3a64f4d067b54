// The dialog that finds words in the page text, lists them, and replaces those that the user wants.
import { useRef, useState } from 'preact/hooks'
import { app } from '../../core/app'
import { Button, CheckBox } from '../../core/controls'
import { FormDialog, Hint, Row, Select, TextField } from '../../core/controls/form'
import { PageRangeField } from '../../core/controls/page-range'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { shownXfa } from '../../core/document/file-pages'
import { noneUnread, tellUnread } from '../../core/document/unread-pages'
import { attempt, runJob } from '../../core/job'
import { parseRanges, plural, rangesText } from '../../core/util'
import { goPage } from '../../viewer/navigate'
import { noteSubstitution } from '../text/set-text'
import { MatchList } from './match-list'
import { patternError } from './matching'
import {
  type FindMatch,
  type FindSpec,
  findMatches,
  MOST_MATCHES,
  type ReplaceResult,
  replaceMatches,
  withSearch
} from './replacing'

/**
 * Whole words are on from the start, so that "art" doesn't change "part" unless the user asks for
 * it.
 */
const SPEC: FindSpec = { find: '', whole: true, matchCase: false, regex: false }

const PATTERN_HELP =
  'A pattern is a regular expression: \\d is a digit, . is any letter, [abc] is one of a, b or c, + means one or more. In “Replace with”, $1 puts back what the first ( ) found.'

/**
 * Finding fills the list and ticks what can be replaced. Replacing searches again with the same
 * spec, either for everything or for the keys of the wanted matches, so "Replace all" needs no
 * list first.
 */
export function FindReplaceDialog({ doc, close }: DialogProps<true> & { doc: Doc }) {
  const [spec, setSpec] = useState({ ...SPEC, find: doc.search?.query ?? '' })
  const [replace, setReplace] = useState('')
  const [where, setWhere] = useState<'doc' | 'all'>('doc')
  const [range, setRange] = useState('all')
  const [busy, setBusy] = useState(false)
  // Null means that nothing has been searched with the present settings; an empty list means a
  // search that found nothing. The list and the "Replace chosen" button appear only when it isn't
  // null.
  const [matches, setMatches] = useState<FindMatch[] | null>(null)
  const [chosen, setChosen] = useState<ReadonlySet<FindMatch>>(new Set())
  const field = useRef<HTMLDivElement>(null)
  // An empty field isn't shown as an error, though canFind still keeps it from being searched.
  const error = spec.regex && spec.find ? patternError(spec) : ''
  const pages = parseRanges(range, doc.count)
  // The page range counts only for the single document, so a wrong range left in the hidden field
  // doesn't block a search in all of them.
  const canFind = !!spec.find && !error && !busy && (where === 'all' || !!pages?.length)
  // When all are searched, documents without info and those that shownXfa picks out are passed
  // over.
  const docs = where === 'all' ? app.docs.filter(one => one.info && !shownXfa(one)) : [doc]
  const pagesOf = (one: Doc) => (where === 'all' ? [...one.pages.keys()] : (pages ?? []))

  // The list belongs to the old spec, so any change to it drops the list. Typing another
  // replacement keeps it, as that has no effect on what is found.
  const change = (typed: Partial<FindSpec>) => {
    setSpec({ ...spec, ...typed })
    setMatches(null)
  }
  // While busy is set, canFind is false, which also stops the Enter key from starting a second
  // run.
  const busily = async (work: () => Promise<unknown>) => {
    setBusy(true)
    await attempt(work)
    setBusy(false)
  }
  const find = () =>
    runJob('Searching', job =>
      withSearch(job, async search => {
        const found: FindMatch[] = []
        for (const one of docs) {
          // The documents share one limit. If the first leaves room for 10, the second is searched
          // with room for 10; at 0 the rest are not searched.
          const room = MOST_MATCHES - found.length
          if (!room) break
          // A fresh record for each document, so that the notice about unread pages concerns just
          // that one. Its name is added only when there are several.
          const unread = noneUnread()
          found.push(...(await findMatches(one, spec, pagesOf(one), search, job, room, unread)))
          tellUnread(unread, docs.length > 1 ? one.name : '')
        }
        // Set only after the last document, so a search that fails midway leaves the earlier list
        // and ticks as they were.
        setMatches(found)
        setChosen(new Set(found.filter(({ fixed }) => !fixed)))
      })
    )
  // Without wanted, every match is replaced, including those beyond the limit of the list. The
  // results of all documents are gathered for one message at the end.
  const replaceThese = async (wanted?: FindMatch[]) => {
    let count = 0
    const skipped: ReplaceResult['skipped'] = []
    const substituted: string[] = []
    const overrun: string[] = []
    let isDone = false
    try {
      await runJob('Replacing', job =>
        withSearch(job, async search => {
          for (const one of docs) {
            const own = wanted?.filter(match => match.doc === one)
            // With a choice, documents that have none of the chosen matches are skipped. Without
            // one, own is undefined and no document is.
            if (own && !own.length) continue
            const only = own && new Set(own.map(({ key }) => key))
            const made = await replaceMatches(one, spec, replace, pagesOf(one), search, job, only)
            // Added up after each document, so the finally block knows what was done before a
            // failure.
            count += made.count
            tellUnread(made.unread, docs.length > 1 ? one.name : '')
            skipped.push(...made.skipped)
            substituted.push(...made.substituted)
            if (made.overrun.length)
              overrun.push(`${docs.length > 1 ? `${one.name}: ` : ''}${rangesText(made.overrun)}`)
          }
        })
      )
      // Reached only when no document failed. It lets the message appear even for a count of 0,
      // whereas a failure before anything was replaced leaves just the error, which goes on to the
      // caller.
      isDone = true
    } finally {
      // The documents before one that fails are changed all the same.
      if (isDone || count) app.toast(...outcome(spec.find, count, skipped, docs.length > 1))
      // Several documents can report the same substitution; the set names it once.
      noteSubstitution([...new Set(substituted)])
      if (overrun.length)
        app.toast(
          `The new text is longer, and runs into something else on these pages: ${overrun.join('; ')}.`,
          'info',
          undefined,
          9000
        )
    }
  }
  const replaceAll = () =>
    busily(async () => {
      // If this fails, the closing below is skipped and the dialog stays open with its settings.
      await replaceThese()
      close(true)
    })
  const replaceSome = (wanted: FindMatch[]) =>
    busily(async () => {
      await replaceThese(wanted)
      // The old matches no longer fit the changed pages, so they are looked up anew. This also
      // ticks everything replaceable again, including what the user had left out.
      await find()
    })

  return (
    <FormDialog
      title="Find & replace"
      icon="replace-all"
      size={matches ? 'mid' : undefined}
      ok="Replace all"
      cancel="Close"
      disabled={!canFind}
      onOk={replaceAll}
      onEnter={() => {
        // Enter in the "Replace with" field replaces everything, and anywhere else it only finds.
        // The ref is on the wrapper, so the focused input counts as inside it.
        const isReplacing = field.current?.contains(document.activeElement)
        if (canFind) isReplacing ? replaceAll() : busily(find)
      }}
      onClose={() => close()}
      extra={
        <>
          <Button label="Find all" disabled={!canFind} onClick={() => busily(find)} />
          {matches && (
            <Button
              label={`Replace chosen (${chosen.size})`}
              disabled={busy || !chosen.size}
              onClick={() => replaceSome([...chosen])}
            />
          )}
        </>
      }
    >
      <Row label="Find">
        <TextField
          value={spec.find}
          wrong={!!error}
          focus
          onChange={text => change({ find: text })}
        />
      </Row>
      <Row label="Replace with">
        <div ref={field} class="replace-with">
          <TextField value={replace} onChange={setReplace} />
        </div>
      </Row>
      <Row>
        <CheckBox label="Whole words" value={spec.whole} onChange={whole => change({ whole })} />
        <CheckBox
          label="Match case"
          value={spec.matchCase}
          onChange={matchCase => change({ matchCase })}
        />
        <CheckBox label="Pattern" value={spec.regex} onChange={regex => change({ regex })} />
      </Row>
      {spec.regex && (
        <Hint wrong={!!error}>{error ? `That pattern is not valid: ${error}` : PATTERN_HELP}</Hint>
      )}
      <Row label="Look in">
        <Select
          value={where}
          options={[
            ['doc', 'This document'],
            ['all', `All open documents (${app.docs.length})`]
          ]}
          disabled={app.docs.length < 2}
          onChange={chosen => {
            // Another choice of documents makes the list outdated, as does another page range
            // below.
            setWhere(chosen)
            setMatches(null)
          }}
        />
      </Row>
      {where === 'doc' && (
        <Row label="Pages">
          <PageRangeField
            count={doc.count}
            value={range}
            onChange={text => {
              setRange(text)
              setMatches(null)
            }}
          />
        </Row>
      )}
      <Hint>
        Changed lines are retyped in a font close to the original. Redact instead if you need to
        hide something for good.
      </Hint>
      {matches && (
        <MatchList
          matches={matches}
          chosen={chosen}
          busy={busy}
          showsName={docs.length > 1}
          onChoose={setChosen}
          onGo={match => {
            // The match may lie in a document that isn't in front, so that one is made active
            // before its page is shown.
            const index = app.docs.indexOf(match.doc)
            if (app.doc !== match.doc) app.setActive(index)
            goPage(match.doc, match.page)
          }}
          onReplace={match => replaceSome([match])}
        />
      )}
    </FormDialog>
  )
}

/**
 * Builds the closing message and its kind. With 3 replaced and 2 skipped it says what was done,
 * then how many places were left alone, where and why; the kind is "ok" as soon as one was
 * replaced.
 */
function outcome(
  find: string,
  count: number,
  skipped: ReplaceResult['skipped'],
  hasMany: boolean
): [text: string, kind: 'ok' | 'info'] {
  // With a count of 0, skipped places mean that the words are there but couldn't be changed, so it
  // says "not replaced" rather than "not found".
  const done = count
    ? `Replaced ${plural(count, 'time')}${hasMany ? ' in the open documents' : ''}.`
    : `“${find}” was not ${skipped.length ? 'replaced' : 'found'}.`
  if (!skipped.length) return [done, count ? 'ok' : 'info']
  const pages = rangesText(skipped.map(({ page }) => page))
  // Anything but digits in the list means more than one page: "4" gives "page", "4, 7" gives
  // "pages". Across several documents page numbers would be ambiguous, so they are left out.
  const where = hasMany ? '' : ` on page${/\D/.test(pages) ? 's' : ''} ${pages}`
  const reasons = new Set(skipped.map(({ reason }) => reason))
  // A reason is given only when all skipped places share it; different ones are summed up in a
  // general sentence.
  const why = reasons.size === 1 ? [...reasons][0] : 'The text there cannot be changed.'
  const left = plural(skipped.length, 'place was', 'places were')
  return [`${done} ${left} left alone${where}. ${why}`, count ? 'ok' : 'info']
}
