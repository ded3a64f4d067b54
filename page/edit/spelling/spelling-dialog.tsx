// Walks through the misspelt words of the comments and form fields, one at a time.
import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'preact/hooks'
import { app } from '../../core/app'
import { Button } from '../../core/controls/button'
import { Hint, Row, TextField } from '../../core/controls/form'
import { Modal } from '../../core/controls/modal'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { attempt } from '../../core/job'
import { velm } from '../../core/velm'
import { findSlips, fixSlip, type MisspeltWord, withoutFixed } from './spelling'
import './spelling-dialog.css'

/** How much of the text shows on each side of the word. */
const CONTEXT = 40

/**
 * Walks through a list of misspelt words that is loaded once, when the dialog opens, and shows the
 * one at the current position. Skip moves the position on; correcting, skipping all and adding to
 * the dictionary take findings out of the list instead, so the next one slides into place. Finding
 * shows the word and hands each answer back through callbacks, and corrections go through change,
 * one run at a time. Closing passes on the number corrected.
 */
export function SpellingDialog({ doc, close }: { doc: Doc } & DialogProps<number>) {
  const [slips, setSlips] = useState<MisspeltWord[] | null>(null)
  const [position, setPosition] = useState(0)
  const [corrected, setCorrected] = useState(0)
  // Tells a text without mistakes from a list that has been worked off: both end with no finding
  // to show.
  const [foundAny, setFoundAny] = useState(false)
  // A ref, because it must hold at once: a second click may come before the next render.
  const busy = useRef(false)
  const done = useRef<HTMLSpanElement>(null)
  // Undefined while the search runs and again once the position has passed the last finding.
  const slip = slips?.[position]

  useEffect(() => {
    const show = (found: MisspeltWord[]) => {
      setSlips(found)
      setFoundAny(found.length > 0)
    }
    findSlips(doc).then(show, failure => {
      app.error(failure)
      close(0)
    })
  }, [])
  // The button that had the focus goes with the last finding.
  useLayoutEffect(() => {
    // The dependencies are booleans, so this runs when the list arrives or runs out, not at each
    // step between words.
    if (slips && !slip) done.current?.querySelector('button')?.focus()
  }, [!slips, !slip])

  /** Corrects the findings at these places in the list. What was corrected before a failure stays. */
  const change = async (places: number[], replacement: string) => {
    if (busy.current || !slips) return
    busy.current = true
    // Working copies, updated after each fix: if one fails, they still describe exactly what was
    // done before it.
    let [rest, at] = [slips, position]
    // From the end, so that the places before it stay the same.
    await attempt(async () => {
      for (const place of places.toReversed()) {
        rest = withoutFixed(rest, rest[place], await fixSlip(doc, rest[place], replacement))
        // Keeps the position on the same finding. At position 2 with places 0 and 2, removing 2
        // leaves it, removing 0 makes it 1, and there stands what was at 3.
        if (place < at) at--
      }
    })
    // Counted by how much shorter the list has become, so a run that stops halfway adds only the
    // fixes that went through.
    setCorrected(corrected + slips.length - rest.length)
    setSlips(rest)
    setPosition(at)
    busy.current = false
  }

  // Findings skipped one by one stay in the list before the position and are not counted here.
  const left = slips ? slips.length - position : 0
  const counts = `${left} to look at${corrected ? `, ${corrected} corrected` : ''}`
  const footer = (
    <>
      <span class="form-extra" role="status">
        {slips ? counts : 'Looking…'}
      </span>
      <span ref={done}>
        <Button label="Done" kind={slip ? 'plain' : 'main'} onClick={() => close(corrected)} />
      </span>
    </>
  )

  const body = () => {
    if (!slips) return <p>Reading the comments and form fields…</p>
    if (!slip)
      return (
        <p>
          {foundAny
            ? 'All done.'
            : 'No misspelled words were found in the comments and form fields.'}
        </p>
      )
    // Places in the whole list, so Change all also corrects equal words that were skipped earlier.
    // Case must match here, unlike in skipAll.
    const same = slips.flatMap(({ word }, i) => (word === slip.word ? i : []))
    const skipAll = () => {
      const skipped = slip.word.toLowerCase()
      // Entries before the position stay, so the position remains valid and now points to the next
      // different word.
      setSlips(slips.filter(({ word }, i) => i < position || word.toLowerCase() !== skipped))
    }
    const add = async () => {
      // Typographic apostrophes become straight ones before the word is added. If adding fails,
      // the throw comes before skipAll and the finding stays.
      if (!(await velm.spellAdd(slip.word.replaceAll('’', "'"))))
        throw new Error('Vellumora could not add the word to the dictionary.')
      skipAll()
    }
    return (
      <Finding
        slip={slip}
        onChange={(replacement, all) => change(all ? same : [position], replacement)}
        onSkip={() => setPosition(position + 1)}
        onSkipAll={skipAll}
        onAdd={() => attempt(add)}
      />
    )
  }

  return (
    <Modal
      title="Check spelling"
      icon="spell-check"
      size="mid"
      footer={footer}
      onClose={() => close(corrected)}
    >
      <div class="spelling">
        {body()}
        <Hint>The dictionary is English: words of other languages count as misspelled.</Hint>
      </div>
    </Modal>
  )
}

interface FindingProps {
  slip: MisspeltWord
  onChange: (replacement: string, all: boolean) => unknown
  onSkip: () => void
  onSkipAll: () => void
  onAdd: () => unknown
}

/**
 * Shows one finding and holds the draft of its replacement. The same instance serves one finding
 * after another, so the draft has to be reset by hand.
 */
function Finding({ slip, onChange, onSkip, onSkipAll, onAdd }: FindingProps) {
  const { word, at, text, where } = slip
  const [replacement, setReplacement] = useState(word)
  // Depends on the word alone, so typing in the field does not ask for suggestions again.
  const suggestions = useMemo(() => velm.spellSuggest(word), [word])
  const form = useRef<HTMLDivElement>(null)
  const field = () => form.current?.querySelector('input')
  // Depends on the finding, not its word: two findings of "teh" in a row still reset the field.
  useLayoutEffect(() => {
    setReplacement(word)
    // Whoever skips with the keyboard stays on that button.
    if (!form.current?.querySelector('.spelling-skips:focus-within')) field()?.focus()
  }, [slip])

  // A blank field counts as unchanged too, so a word can't be replaced by nothing.
  const unchanged = !replacement.trim() || replacement === word
  const enter = (event: KeyboardEvent) => {
    // Enter on a button must keep pressing that button, and Enter during composition only confirms
    // the input method's text.
    if (event.key !== 'Enter' || event.isComposing || event.target !== field()) return
    event.preventDefault()
    if (!unchanged) onChange(replacement, false)
  }
  // Only fills the field; with the focus there, Enter then makes the change.
  const suggest = (suggestion: string) => {
    setReplacement(suggestion)
    field()?.focus()
  }
  const end = at + word.length
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it hears the keys of its field
    <div class="form" ref={form} onKeyDown={enter}>
      <Row label="Where">{where}</Row>
      <Row label="Not in the dictionary">
        <p class="spelling-context" translate={false}>
          {at > CONTEXT && '…'}
          {text.slice(Math.max(0, at - CONTEXT), at)}
          <b>{word}</b>
          {text.slice(end, end + CONTEXT)}
          {text.length > end + CONTEXT && '…'}
        </p>
      </Row>
      <Row label="Change to">
        <TextField value={replacement} onChange={setReplacement} />
      </Row>
      <Row label="Suggestions">
        {suggestions.map(suggestion => (
          <Button key={suggestion} label={suggestion} onClick={() => suggest(suggestion)} />
        ))}
        {!suggestions.length && 'No suggestions'}
      </Row>
      <div class="spelling-actions">
        <Button
          label="Change"
          kind="main"
          disabled={unchanged}
          onClick={() => onChange(replacement, false)}
        />
        <Button
          label="Change all"
          disabled={unchanged}
          onClick={() => onChange(replacement, true)}
        />
        <span class="spelling-skips">
          <Button label="Skip" onClick={onSkip} />
          <Button label="Skip all" onClick={onSkipAll} />
          <Button label="Add to dictionary" onClick={onAdd} />
        </span>
      </div>
    </div>
  )
}
