// How well "Find fields" does: the fields of real forms are taken away and looked for again.
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { FIELD } from '../common/annot-subtypes'
import { intersection } from '../common/rects'
import type { EngineHost } from '../engine/host'
import { OPS } from '../engine/ops'
import { openHost } from '../engine/testing'
import type { Rect } from '../engine/types'
import { type Figure, withCorpus } from './kit'

/** Half of the smaller one lies in the other. */
function isSamePlace(a: Rect, b: Rect): boolean {
  const shared = intersection(a, b)
  return !!shared && shared.w * shared.h >= Math.min(a.w * a.h, b.w * b.h) / 2
}

async function score(host: EngineHost, id: string, path: string) {
  const { pages } = await OPS.open(host, id, new Uint8Array(readFileSync(path)))
  const { fields, widgets } = OPS.formLogic(host, id)
  // Buttons and hidden fields are no places to fill in, and answers would cover the others.
  const real = OPS.fieldAnswers(host, id)
    .filter(({ name, type }) => type !== FIELD.BUTTON && fields.get(name)?.look.hidden !== 'hidden')
    .flatMap(({ name }) => widgets.get(name) ?? [])
  OPS.fillFields(host, id, new Map([...fields.keys()].map(name => [name, ''])))
  OPS.flattenFields(host, id)
  const counts = { real: real.length, found: 0, madeUp: 0 }
  for (const page of pages.keys()) {
    const own = real.filter(widget => widget.page === page).map(({ rect }) => rect)
    const blanks = OPS.findBlanks(host, id, page).map(({ rect }) => rect)
    counts.found += own.filter(rect => blanks.some(blank => isSamePlace(blank, rect))).length
    counts.madeUp += blanks.filter(blank => !own.some(rect => isSamePlace(blank, rect))).length
  }
  return counts
}

export function fieldFinding(): Promise<Figure[]> {
  return withCorpus('forms', async folder => {
    const host = await openHost()
    const figures: Figure[] = []
    for (const name of readdirSync(folder)) {
      const { real, found, madeUp } = await score(host, name, join(folder, name))
      figures.push({ name, value: `${found} of ${real}`, beside: `${madeUp} made up` })
    }
    host.closeAll()
    return figures
  })
}
