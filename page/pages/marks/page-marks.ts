// Adding and removing page marks: page content that is tagged as pagination artifacts, by which it can
// be found again.
import type { MarkItem, PageMarks } from '../../../engine/marks/mark-types'
import type { PageInfo } from '../../../engine/types'
import { app } from '../../core/app'
import { countedChange } from '../../core/document/counted-change'
import type { Doc } from '../../core/document/doc'
import { engineJob } from '../../core/document/engine-job'
import { allPages } from '../../core/document/page-selection'
import { type Job, runJob } from '../../core/job'
import { listed } from '../../core/listed'
import { textFonts } from '../../edit/fonts/prepare'
import { batesNumber, fillTokens } from './fill-ins'
import { linesOf, pictureRect, slotLines, watermarkLines } from './mark-layout'
import {
  type MarkSpec,
  type PageSubset,
  pagesOf,
  SLOTS,
  type Slot,
  type StampSpec
} from './mark-specs'

const MIRRORED: Record<Slot, Slot> = { tl: 'tr', tc: 'tc', tr: 'tl', bl: 'br', bc: 'bc', br: 'bl' }

function chosenPages(doc: Doc, choice: PageSubset): number[] {
  const pages = pagesOf(doc, choice)
  if (!pages?.length) throw new Error('Choose at least one page.')
  return pages
}

/** Writes text marks, in place of those with the subtypes `replaces`; answers the number of pages. */
export async function applyTextStamp(
  doc: Doc,
  spec: StampSpec,
  label: string,
  replaces: string[] = [],
  outer?: Job
): Promise<number> {
  const pages = chosenPages(doc, spec.pages)
  const work = async (job: Job) => {
    await doc.readUnits()
    if (replaces.length)
      await engineJob(doc, job, 'removeArtifacts', doc.id, allPages(doc), replaces)
    const { font, color } = spec
    await write(doc, job, { pages: stampItems(doc, pages, spec), font, color })
  }
  const mark = () => runJob('Marking the pages', work, outer)
  await doc.change(label, mark, replaces.length ? 'all' : pages)
  return pages.length
}

export function stampItems(doc: Doc, pages: number[], spec: StampSpec): Map<number, MarkItem[]> {
  const now = new Date()
  const json = JSON.stringify(spec)
  // The lowest, so that a range such as "5, 1" numbers no page below the start.
  const first = pages.reduce((a, b) => Math.min(a, b), doc.count)
  const numberOf = (page: number) => spec.start + page - first
  const itemsOf = (page: number, counter: number) => {
    const bates = spec.bates && batesNumber(spec.bates, counter)
    const values = { page: numberOf(page), pages: numberOf(doc.count - 1), doc, bates, now }
    const items: MarkItem[] = []
    for (const slot of SLOTS) {
      const text = fillTokens(spec.slots[spec.mirror && page % 2 ? MIRRORED[slot] : slot], values)
      const { lines, size } = slotLines(doc.pages[page]!, slot, text, spec)
      if (!lines.length) continue
      const sub = spec.sub ?? (slot[0] === 't' ? 'Header' : 'Footer')
      items.push({ lines, size, mark: items.length ? { sub } : { sub, spec: json } })
    }
    return items
  }
  return new Map(pages.map((page, counter) => [page, itemsOf(page, counter)]))
}

/** Writes a watermark or a background; answers the number of pages. */
export async function applyMark(doc: Doc, spec: MarkSpec, outer?: Job): Promise<number> {
  const pages = chosenPages(doc, spec.pages)
  const work = async (job: Job) => {
    await doc.readUnits()
    const itemsFor = await markItems(doc, spec)
    const bySize = new Map<string, MarkItem[]>()
    const itemsOn = (page: PageInfo) => {
      const size = `${page.w} ${page.h} ${page.unit}`
      if (!bySize.has(size)) bySize.set(size, itemsFor(page))
      return bySize.get(size)!
    }
    const { source, font, color, opacity, angle } = spec
    await write(doc, job, {
      pages: new Map(pages.map(page => [page, itemsOn(doc.pages[page]!)])),
      picture: source === 'image' || source === 'pdf' ? spec.file : undefined,
      behind: spec.behind || source === 'color',
      font,
      color,
      opacity,
      angle
    })
  }
  await doc.change(`Add ${spec.kind}`, () => runJob('Marking the pages', work, outer), pages)
  return pages.length
}

/** Gives the function that lays the mark out on a page. */
async function markItems(doc: Doc, spec: MarkSpec): Promise<(page: PageInfo) => MarkItem[]> {
  const mark = { sub: spec.kind === 'background' ? 'Background' : 'Watermark' }
  if (spec.source === 'color') return ({ w, h }) => [{ mark, rect: { x: 0, y: 0, w, h } }]
  if (spec.source !== 'text') {
    const { file } = spec
    if (!file) throw new Error('Choose a picture or PDF first.')
    return page => [{ mark, rect: pictureRect(page, file, spec) }]
  }
  const texts = linesOf(spec.text).filter(line => line.trim())
  if (!texts.length) return () => []
  const widths = await Promise.all(
    texts.map(text => doc.engine.call('measureText', doc.id, spec.font, 1, text))
  )
  return page => [{ mark, ...watermarkLines(page, texts, Math.max(...widths), spec) }]
}

async function write(doc: Doc, job: Job, marks: PageMarks): Promise<void> {
  const lines = [...new Set(marks.pages.values())]
    .flat()
    .flatMap(item => ('lines' in item ? item.lines.map(({ text }) => text) : []))
  const text = [...new Set(lines)].join(' ')
  const fonts = await textFonts(doc.engine, [{ text, font: marks.font }])
  await engineJob(doc, job, 'addPageMarks', doc.id, { ...fonts, ...marks })
}

/** Removes the marks with these subtypes from every page; `kind` names them to the user. */
export async function removeMarks(doc: Doc, subtypes: string[], kind: string): Promise<void> {
  const words = listed([kind])
  const work = (job: Job) => engineJob(doc, job, 'removeArtifacts', doc.id, allPages(doc), subtypes)
  const removed = await countedChange(
    doc,
    `Remove ${words}`,
    () => runJob(`Removing the ${words}`, work),
    'all'
  )
  if (removed) app.toast(`Removed the ${words}.`, 'ok')
  else app.toast(`No ${words} added by Vellumora or Acrobat was found.`)
}
