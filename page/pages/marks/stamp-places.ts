// What the dialog for text marks proposes when it opens, and its word on places that are taken.

import { useEffect, useRef, useState } from 'preact/hooks'
import { noteFault } from '../../../common/faults'
import type { Doc } from '../../core/document/doc'
import { allPages } from '../../core/document/page-selection'
import { rangesText } from '../../core/util'
import { findClash, freeSlots } from './free-places'
import {
  EVERY_PAGE,
  isEveryPage,
  type PageSubset,
  pagesOf,
  SLOTS,
  type Slot,
  type StampKind,
  type StampSpec
} from './mark-specs'
import { formOfStored, inSlots, type StampChoices, type StampForm, specOf } from './stamp-choices'

export const POSITIONS: [slot: Slot, label: string][] = [
  ['tl', 'Top left'],
  ['tc', 'Top center'],
  ['tr', 'Top right'],
  ['bl', 'Bottom left'],
  ['bc', 'Bottom center'],
  ['br', 'Bottom right']
]

/** While somebody is still typing, nobody looks at the warning. */
const LOOK_AFTER_MS = 200

type Slots = StampSpec['slots']

/** The slots whose text differs, with the new one. */
const changedSlots = (from: Slots, to: Slots): Partial<Slots> =>
  Object.fromEntries(SLOTS.flatMap(slot => (from[slot] === to[slot] ? [] : [[slot, to[slot]]])))

const holds = (slots: Slots, texts: Partial<Slots>): boolean =>
  SLOTS.every(slot => texts[slot] === undefined || texts[slot] === slots[slot])

interface State {
  form: StampForm
  replace: boolean | null
}

interface PlacesProps {
  doc: Doc
  kind: StampKind
  subtypes: string[]
  state: State
  latest: { current: State }
  change: (changed: Partial<State>) => void
}

export function usePlaces({ doc, kind, subtypes, state, latest, change }: PlacesProps) {
  const [remark, setRemark] = useState('')
  /** The choices with the usual places, and with the free ones that were proposed instead. */
  const moved = useRef<{ from: StampChoices; to: StampChoices } | null>(null)
  const proposed = useRef<Promise<void> | undefined>(undefined)

  const propose = async () => {
    const { form } = latest.current
    const json = await doc.engine.call('artifactSpec', doc.id, subtypes)
    // Marks whose settings can't be read are left alone; new ones can still be added.
    const stored = json && readable(() => formOfStored(kind, json, form))
    if (stored) {
      const pages = await markedPages(doc, json!, stored.pages)
      return change({ form: { ...stored, pages }, replace: true })
    }
    const spec = specOf(kind, form)
    const { slots } = await freeSlots(doc, spec, [])
    const now = latest.current.form
    const present = specOf(kind, now).slots
    // Whoever has typed into one of these slots meanwhile, or has chosen another, keeps it.
    if (isSame(slots, spec.slots) || !holds(present, changedSlots(slots, spec.slots))) return
    const free = inSlots(kind, now, { ...present, ...changedSlots(spec.slots, slots) })
    moved.current = { from: now.choices, to: free.choices }
    change({ form: free })
  }
  useEffect(() => {
    // Without an answer the usual places stay.
    proposed.current = propose().catch(noteFault)
  }, [])

  useEffect(() => {
    const outdated = new AbortController()
    const { signal } = outdated
    const look = async () => {
      await proposed.current
      const { form, replace } = state
      const clash = await findClash(doc, specOf(kind, form), replace ? subtypes : [], signal)
      if (signal.aborted) return
      const where = POSITIONS.find(([slot]) => slot === clash?.slot)?.[1].toLowerCase()
      const page = clash && clash.page + 1
      if (!clash) setRemark('')
      else if (clash.isAlone) setRemark(`Page ${page} already has something at the ${where}.`)
      else setRemark(`Page ${page} and others already have something at the ${where}.`)
    }
    const timer = setTimeout(() => look().catch(noteFault), LOOK_AFTER_MS)
    return () => {
      outdated.abort()
      clearTimeout(timer)
    }
  }, [state])

  return {
    remark,
    /** Ends when the dialog has made its proposal. */
    get proposed() {
      return proposed.current
    },
    /** The choices to remember: a place that one document had taken is free in the next. */
    usual(choices: StampChoices): StampChoices {
      if (!moved.current) return choices
      const { from, to } = moved.current
      const isAsProposed =
        choices.pos === to.pos && holds(choices.slots, changedSlots(from.slots, to.slots))
      if (!isAsProposed) return choices
      const slots = { ...choices.slots, ...changedSlots(to.slots, from.slots) }
      return { ...choices, pos: from.pos, slots }
    }
  }
}

/** Where the marks with these settings are now: pages may have come, gone or moved since they were typed. */
async function markedPages(doc: Doc, json: string, typed: PageSubset): Promise<PageSubset> {
  if (isEveryPage(typed.range)) return typed
  const specs = await doc.engine.call('storedSpecs', doc.id, allPages(doc))
  const pages = [...specs].flatMap(([page, own]) => (own.includes(json) ? page : []))
  if (pages.length) return { range: rangesText(pages), subset: 'all' }
  return pagesOf(doc, typed)?.length ? typed : EVERY_PAGE
}

const isSame = (one: object, other: object) => JSON.stringify(one) === JSON.stringify(other)

function readable<Value>(read: () => Value): Value | null {
  try {
    return read()
  } catch {
    return null
  }
}
