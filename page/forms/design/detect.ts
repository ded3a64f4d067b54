// "Find fields": the blanks of a printed form become fields, named after their labels.
import { printedPattern } from '../../../common/forms/dates'
import { FIELD_FLAGS, type NewField } from '../../../common/forms/form-types'
import type { Blank } from '../../../engine/fields/detection/labels'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { type Job, runJob } from '../../core/job'
import { listed } from '../../core/listed'
import { plural } from '../../core/util'
import {
  addFields,
  claimName,
  fieldSpec,
  takenNames,
  uniqueName,
  usualDatePattern
} from '../fields/new-fields'

interface Place extends Blank {
  page: number
}

/** In the order of the notice. `base` names a field that has no label. */
const SORTS = {
  text: { base: 'Text', told: (count: number) => plural(count, 'text field') },
  date: { base: 'Date', told: (count: number) => plural(count, 'date field') },
  comb: { base: 'Text', told: (count: number) => plural(count, 'box-per-letter field') },
  check: { base: 'Check Box', told: (count: number) => plural(count, 'check box', 'check boxes') },
  radio: {
    base: 'Choice',
    told: (count: number) => plural(count, 'group of round buttons', 'groups of round buttons')
  },
  sig: { base: 'Signature', told: (count: number) => plural(count, 'signature field') }
}

const sortOf = ({ kind, maxLen }: Blank) => (maxLen ? 'comb' : kind)

async function findPlaces(doc: Doc, job?: Job): Promise<Place[]> {
  const places: Place[] = []
  for (let page = 0; page < doc.count; page++) {
    job?.step(page, doc.count)
    for (const blank of await doc.engine.call('findBlanks', doc.id, page))
      places.push({ ...blank, page })
  }
  job?.step(doc.count, doc.count)
  return places
}

/** The places of each field: one, or the buttons of a radio group. */
function byField(places: Place[]): Place[][] {
  const fields = new Map<unknown, Place[]>()
  for (const place of places) {
    const key = place.group ? `${place.page} ${place.group}` : place
    fields.set(key, [...(fields.get(key) ?? []), place])
  }
  return [...fields.values()]
}

function freeName(taken: Set<string>, place: Place): string {
  // A dot would make the field the kid of another.
  const label = place.name.replaceAll('.', '').replace(/\s+/g, ' ').trim().slice(0, 60)
  const telling = place.kind === 'sig' ? /sign/i : /[\p{L}\p{N}]/u
  return telling.test(label)
    ? claimName(taken, label)
    : uniqueName(taken, SORTS[sortOf(place)].base)
}

function tooltipOf(places: Place[]): string {
  const [{ kind, name }] = places
  if (kind === 'date' && !printedPattern(name)) return `${name || 'Date'} (${usualDatePattern()})`
  if (kind !== 'radio') return name
  const captions = places.map(({ option }) => option).join(', ')
  return name ? `${name}: ${captions}` : captions
}

/** One undo step. */
async function makeFields(doc: Doc, places: Place[]): Promise<void> {
  const taken = await takenNames(doc)
  const specs = byField(places).flatMap(own => {
    const pattern = printedPattern(own[0].name)
    const options = { name: freeName(taken, own[0]), tooltip: tooltipOf(own), pattern }
    const states = new Set(['Off'])
    return own.map(({ kind, page, rect, maxLen, option }): NewField => {
      const spec = fieldSpec(kind, page, rect, options)
      if (maxLen) return { ...spec, maxLen, flags: FIELD_FLAGS.COMB }
      // "Yes" tells more in exported answers than "Choice1".
      if (!option || states.has(option)) return spec
      states.add(option)
      return { ...spec, state: option }
    })
  })
  await addFields(doc, 'Find form fields', specs)
}

/** Tells the user what came of it, and answers whether there are new fields. */
export async function detectFields(doc: Doc): Promise<boolean> {
  const places = await runJob('Looking for places to fill in', job => findPlaces(doc, job))
  if (!places.length) {
    app.toast(
      'Vellumora did not find blanks to turn into fields. Add fields with the buttons in Forms.'
    )
    return false
  }
  // A question about a certified or archival file comes before the busy box.
  await doc.mustEdit('modify')
  await app.working('Making the fields', () => makeFields(doc, places))
  const made = byField(places).map(([first]) => sortOf(first))
  const counts = Object.entries(SORTS).flatMap(([sort, { told }]) => {
    const count = made.filter(other => other === sort).length
    return count ? told(count) : []
  })
  app.toast(`Made ${listed(counts)}. Check them, then rename or delete as needed.`, 'ok')
  return true
}
