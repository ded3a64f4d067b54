// The places that were found, each of which can be shown, left out or replaced alone.
import { Button } from '../../core/controls'
import { pagesText } from '../../core/document/unread-pages'
import { type FindMatch, MOST_MATCHES } from './replacing'
import './match-list.css'

/**
 * Limits only the rows that are drawn. The count, "Choose all" and the note on fixed text still
 * cover every match, so more can be chosen than is visible.
 */
const SHOWN_ROWS = 500

interface MatchListProps {
  matches: FindMatch[]
  /**
   * Holds the match objects themselves, so it only fits the list it was made from; after a new
   * search both have to be replaced together.
   */
  chosen: ReadonlySet<FindMatch>
  busy: boolean
  /** Several documents were searched. */
  showsName: boolean
  onChoose: (chosen: Set<FindMatch>) => void
  onGo: (match: FindMatch) => void
  onReplace: (match: FindMatch) => void
}

export function MatchList(props: MatchListProps) {
  const { matches, chosen, busy, showsName, onChoose, onGo, onReplace } = props
  // The search stops at MOST_MATCHES, so a list of just that length is announced as "The first",
  // since there may be more.
  const { length } = matches
  // A match is fixed when it carries a reason why it can't be replaced. Such a match can be shown
  // on its page but not ticked.
  const fixed = matches.filter(match => match.fixed)
  const tick = (match: FindMatch, on: boolean) => {
    // A copy, because the set belongs to the parent and is read-only here, and only a new set
    // makes the parent draw again.
    const changed = new Set(chosen)
    if (on) changed.add(match)
    else changed.delete(match)
    onChoose(changed)
  }
  return (
    <div class="match-list">
      <p role="status">
        <b>
          {length ? `${length === MOST_MATCHES ? 'The first ' : ''}${length} found` : 'Not found'}
        </b>
        {length > 1 && (
          <>
            <Button
              label="Choose all"
              onClick={() => onChoose(new Set(matches.filter(({ fixed }) => !fixed)))}
            />
            <Button label="Choose none" onClick={() => onChoose(new Set())} />
          </>
        )}
      </p>
      {fixed.length > 0 && (
        <p>
          {fixed.length === length ? 'The text' : 'Some of it'} cannot be replaced
          {showsName ? '' : ` on ${pagesText(fixed.map(({ page }) => page))}`}.
        </p>
      )}
      {length > 0 && (
        <ul aria-label="Found">
          {matches.slice(0, SHOWN_ROWS).map(match => {
            const { doc, page, before, text, after, fixed } = match
            // Pages count from 0, so page 0 reads "p. 1", with the document's name in front when
            // several were searched.
            const place = `${showsName ? `${doc.name}, ` : ''}p. ${page + 1}`
            // The document's id keeps equal match keys of two documents apart. For a match that
            // can be replaced, undefined leaves the data-fixed attribute out altogether instead of
            // setting it to false.
            return (
              <li key={`${doc.id}|${match.key}`} data-fixed={!!fixed || undefined}>
                <input
                  type="checkbox"
                  checked={chosen.has(match)}
                  disabled={!!fixed}
                  aria-label={`Replace on page ${page + 1}`}
                  onChange={event => tick(match, event.currentTarget.checked)}
                />
                <button
                  type="button"
                  class="match-place"
                  title="Show on the page"
                  onClick={() => onGo(match)}
                >
                  {place}
                </button>
                <span title={fixed} dir="auto">
                  <bdi>
                    {before}
                    <b>{text}</b>
                    {after}
                  </bdi>
                </span>
                <Button
                  label="Replace"
                  disabled={busy || !!fixed}
                  onClick={() => onReplace(match)}
                />
              </li>
            )
          })}
        </ul>
      )}
    </div>
  )
}
