// The stamp that waits to be placed, and putting it on pages.

import { STAMP } from '../../../common/annot-subtypes'
import { bottomOf, overlaps } from '../../../common/rects'
import type { Annot, PageInfo, Point, Rect } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { type Job, runJob } from '../../core/job'
import { plural } from '../../core/util'
import { annotBase, selectComment } from '../records'

export interface PendingStamp {
  /** The stamp's id, which the file keeps with the comment. */
  name: string
  data: Uint8Array
  /** The size at which a click places it. */
  w: number
  h: number
  label: string
  /** A signature or initials. */
  kind?: 'sign'
  /** What the tool says in the place of its own words. */
  hint?: string
}

/** The engine's number for the icon "Custom". */
const CUSTOM_ICON = 36
/** From the page's top right corner, when many pages are stamped at once. */
const CORNER_MARGIN = 36

/** What the stamp tool places. It stays for the next time. */
export let stampPick: PendingStamp | null = null

export function setStamp(stamp: PendingStamp): void {
  stampPick = stamp
}

function stampRecord(box: Rect, { name, label, kind }: PendingStamp) {
  return annotBase(STAMP, box, {
    name: CUSTOM_ICON,
    subject: label,
    contents: kind === 'sign' ? '' : label,
    custom: { stamp: name }
  })
}

const pictureOf = ({ data }: PendingStamp) => ({ data: data.slice() })

export async function placeStamp(
  doc: Doc,
  page: number,
  box: Rect,
  stamp: PendingStamp
): Promise<Annot> {
  const label = stamp.kind === 'sign' ? 'Add signature' : 'Add stamp'
  const placed = await doc.addAnnot(page, stampRecord(box, stamp), pictureOf(stamp), label)
  selectComment(doc, page, placed.id)
  return placed
}

/** Puts the stamp on each of the pages, as one undo step. */
export function stampEach(
  doc: Doc,
  label: string,
  pages: number[],
  stamp: PendingStamp,
  placeOn: (page: PageInfo, index: number) => Point,
  outer?: Job
): Promise<void> {
  const stampAll = async (job: Job) => {
    for (const [done, page] of pages.entries()) {
      job.step(done, pages.length)
      const place = placeOn(doc.pages[page]!, page)
      const record = stampRecord({ ...place, w: stamp.w, h: stamp.h }, stamp)
      await doc.engine.call('createAnnot', doc.id, page, record, pictureOf(stamp))
    }
  }
  return doc.change(label, () => runJob('Stamping pages…', stampAll, outer), pages, 'annotate')
}

/** Stamps the top right corner of each page, below what is `marked` there. */
export function stampCorners(
  doc: Doc,
  pages: number[],
  stamp: PendingStamp,
  outer?: Job,
  marked?: Map<number, Rect[]>
) {
  const inCorner = ({ w }: PageInfo, page: number) => {
    const x = Math.max(0, w - stamp.w - CORNER_MARGIN)
    const corner = { x, y: CORNER_MARGIN, w: stamp.w, h: stamp.h }
    const under = (marked?.get(page) ?? []).filter(area => overlaps(area, corner))
    return { x, y: Math.max(CORNER_MARGIN, ...under.map(bottomOf)) }
  }
  return stampEach(doc, 'Stamp pages', pages, stamp, inCorner, outer)
}

export async function stampPages(doc: Doc, listed: number[], stamp: PendingStamp): Promise<void> {
  const pages = [...new Set(listed)]
  await stampCorners(doc, pages, stamp)
  const count = plural(pages.length, 'page')
  app.toast(`Stamped ${count}. Drag a stamp to move it; each page's stamp moves on its own.`, 'ok')
}
