// How well "Find fields" does: the fields of real forms are taken away and looked for again.
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { FIELD } from '../common/annot-subtypes'
import { intersection } from '../common/rects'
import type { OpenDocuments } from '../engine/open-documents'
import { OPS } from '../engine/ops'
import { startDocuments } from '../engine/testing'
import type { Rect } from '../engine/types'
import { type Figure, withCorpus } from './kit'

/** Half of the smaller one lies in the other. */
function isSamePlace(a: Rect, b: Rect): boolean {
  const shared = intersection(a, b)
  return !!shared && shared.w * shared.h >= Math.min(a.w * a.h, b.w * b.h) / 2
}

/** Whether a found name has a word of what the form's author wrote for screen readers. */
function isNamedLike(name: string, description: string): boolean {
  const words = (text: string): string[] => text.toLowerCase().match(/\p{L}{3,}/gu) ?? []
  return words(name).some(word => words(description).includes(word))
}

async function score(docs: OpenDocuments, id: string, path: string) {
  const { pages } = await OPS.open(docs, id, new Uint8Array(readFileSync(path)))
  const { fields, widgets } = OPS.formLogic(docs, id)
  const descriptions = new Map(
    OPS.fields(docs, id).map(({ field }) => [field.name, field.alternateName || field.name])
  )
  // Buttons and hidden fields are no places to fill in, and answers would cover the others.
  const real = OPS.fieldAnswers(docs, id)
    .filter(({ name, type }) => type !== FIELD.BUTTON && fields.get(name)?.look.hidden !== 'hidden')
    .flatMap(({ name }) =>
      (widgets.get(name) ?? []).map(widget => ({ ...widget, said: descriptions.get(name) ?? '' }))
    )
  OPS.fillFields(docs, id, new Map([...fields.keys()].map(name => [name, ''])))
  OPS.flattenFields(docs, id)
  const counts = { real: real.length, found: 0, named: 0, madeUp: 0 }
  for (const page of pages.keys()) {
    const own = real.filter(widget => widget.page === page)
    const blanks = OPS.findBlanks(docs, id, page)
    for (const { rect, said } of own) {
      const blank = blanks.find(found => isSamePlace(found.rect, rect))
      if (!blank) continue
      counts.found++
      if (isNamedLike(`${blank.name} ${blank.option ?? ''}`, said)) counts.named++
    }
    counts.madeUp += blanks.filter(
      blank => !own.some(({ rect }) => isSamePlace(blank.rect, rect))
    ).length
  }
  return counts
}

export function fieldFinding(): Promise<Figure[]> {
  return withCorpus('forms', async folder => {
    const docs = await startDocuments()
    const figures: Figure[] = []
    for (const name of readdirSync(folder)) {
      const { real, found, named, madeUp } = await score(docs, name, join(folder, name))
      figures.push({
        name,
        value: `${found} of ${real}`,
        beside: `${madeUp} made up, ${named} named alike`
      })
    }
    docs.closeAll()
    return figures
  })
}
