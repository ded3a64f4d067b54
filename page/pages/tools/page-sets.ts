// Finding the pages that are blank or repeat an earlier page, and deleting them.
import { FILE_ATTACHMENT, LINK, MEDIA_TYPES, SOUND } from '../../../common/annot-subtypes'
import type { PageStats } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { plural } from '../../core/util'
import { removePages } from '../organize/page-ops'

/** Hears of each page before its turn; it cancels the work by throwing. */
export type Progress = (done: number, total: number) => void

interface MeasuredPage extends PageStats {
  /** The page has hardly any ink, but a closer look finds writing, comments or form fields on it. */
  hasContent?: boolean
}

/** The most ink on a blank page, and on a blank sheet from a scanner. */
const BLANK_INK = 0.0002
const SPECKS_INK = 0.004

export async function pageStats(
  doc: Doc,
  pages: number[],
  progress?: Progress
): Promise<MeasuredPage[]> {
  const measured: MeasuredPage[] = []
  for (const [i, page] of pages.entries()) {
    progress?.(i, pages.length)
    const stats: MeasuredPage = await doc.engine.call('pageStats', doc.id, page)
    if (isBlank(stats, true)) stats.hasContent = await hasContent(doc, page)
    measured.push(stats)
  }
  return measured
}

async function hasContent(doc: Doc, page: number): Promise<boolean> {
  const annots = await doc.annots(page)
  return annots.some(({ type }) => type !== LINK) || doc.engine.call('hasWriting', doc.id, page)
}

function isBlank({ chars, ink, hasContent }: MeasuredPage, specks: boolean): boolean {
  return chars === 0 && ink <= (specks ? SPECKS_INK : BLANK_INK) && !hasContent
}

/** `stats` are those of `pages`, in the same order. */
export function blankOf(pages: number[], stats: MeasuredPage[], specks: boolean): number[] {
  return pages.filter((_, i) => isBlank(stats[i]!, specks))
}

/**
 * Sets of pages that look alike from afar; the first of each is the one that the others repeat. Nothing
 * may be deleted on this word alone: see `confirmDuplicates`.
 */
export function duplicatesOf(pages: number[], stats: PageStats[]): number[][] {
  const sets: { first: PageStats; pages: number[] }[] = []
  pages.forEach((page, i) => {
    const set = sets.find(({ first }) => areAlike(first, stats[i]!))
    if (set) set.pages.push(page)
    else sets.push({ first: stats[i]!, pages: [page] })
  })
  return sets.map(set => set.pages).filter(set => set.length > 1)
}

function areAlike(first: PageStats, other: PageStats): boolean {
  if (Math.abs(first.w - other.w) > 2 || Math.abs(first.h - other.h) > 2) return false
  if (first.chars !== other.chars) return false
  if (first.chars) return first.textHash === other.textHash && tonesWithin(first, other, 3)
  const hasSameInk = Math.abs(first.ink - other.ink) <= Math.max(0.0005, 0.03 * first.ink)
  return hasSameInk && tonesWithin(first, other, 0.8)
}

/** Whether the mean difference of the tones is below the limit. */
function tonesWithin({ tones: a }: PageStats, { tones: b }: PageStats, limit: number): boolean {
  let left = limit * a.length
  for (let i = 0; i < a.length && left > 0; i++) left -= Math.abs(a[i]! - b[i]!)
  return left > 0
}

/** The most that the tone of a small area may differ on a copy: recompression, but no other digit. */
const AREA_TOLERANCE = 12

/** Divides sets of pages that look alike into those that are the same in every area and comment. */
export async function confirmDuplicates(
  doc: Doc,
  candidates: number[][],
  progress?: Progress
): Promise<number[][]> {
  const total = candidates.flat().length
  const confirmed: number[][] = []
  let done = 0
  for (const pages of candidates) {
    const sets: { tones: Uint8Array; unseen: string; pages: number[] }[] = []
    for (const page of pages) {
      progress?.(done++, total)
      const tones = await doc.engine.call('fineTones', doc.id, page)
      const unseen = await unseenOf(doc, page)
      const set = sets.find(first => first.unseen === unseen && areSame(first.tones, tones))
      if (set) set.pages.push(page)
      else sets.push({ tones, unseen, pages: [page] })
    }
    confirmed.push(...sets.map(set => set.pages).filter(set => set.length > 1))
  }
  return confirmed.sort((a, b) => a[0]! - b[0]!)
}

/** These carry data that nothing here compares. */
const CARRIERS = new Set([FILE_ATTACHMENT, SOUND, ...MEDIA_TYPES])

/** What a picture of the page doesn't show: what notes say, where links lead, all that fields hold. */
async function unseenOf(doc: Doc, page: number): Promise<string> {
  const annots = await doc.annots(page)
  if (annots.some(({ type }) => CARRIERS.has(type))) return `only page ${page}`
  const fields = await doc.engine.call('pageFields', doc.id, page)
  return JSON.stringify([
    annots.map(({ type, contents = '', target }) => [type, contents, target]),
    fields.map(({ field }) => field.value)
  ])
}

function areSame(a: Uint8Array, b: Uint8Array): boolean {
  if (a.length !== b.length) return false
  for (let i = 0; i < a.length; i++) if (Math.abs(a[i]! - b[i]!) > AREA_TOLERANCE) return false
  return true
}

/** `words` say in the undo step what they were: "blank pages". */
export async function removeFoundPages(doc: Doc, pages: number[], words: string): Promise<void> {
  if (!pages.length) return
  if (pages.length >= doc.count) return app.toast('A PDF needs at least one page.', 'error')
  await removePages(doc, pages, `Delete ${words}`)
  app.toast(`Deleted ${plural(pages.length, 'page')}.`, 'ok')
}
