// Copies of the selected blocks: duplicating, and copying, cutting and pasting within a document.
import type { PageObject } from '../../../engine/content/content-types'
import type { Point } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { allows, mustAllow } from '../../core/document/permissions'
import { cancelled } from '../../core/errors'
import { keepCopy } from '../../core/own-copy'
import { COPY_STEP, freePlace, unionRects } from '../../core/util'
import { velm } from '../../core/velm'
import { blocksOfOwn, type ContentBlock, pageBlocks } from '../blocks/blocks'
import { runText } from '../text/rich-runs'
import { blockRuns } from '../text/set-text'
import { changeSel, keysOf } from '../tool/selection'
import { editState, redraw } from '../tool/state'
import { centreOf } from './placement'

interface EditClip {
  docId: string
  /** The object number of the page, which follows it when pages move. */
  pageNumber: number
  /** As they were listed then. Later changes give their keys to other objects. */
  objects: PageObject[]
  isCut: boolean
}

export const NOT_COPIED = 'That kind of graphic cannot be copied.'
export const SOME_NOT_COPIED = 'Some graphics could not be copied.'

let clip: EditClip | null = null
/** Keys may come faster than the page changes, so each copy and paste waits for the one before. */
let pending: Promise<unknown> | null = null

function inOrder(work: () => Promise<void>): Promise<void> {
  const done = pending ? pending.then(work) : work()
  const last = done
    .catch(() => {})
    .then(() => {
      if (pending === last) pending = null
    })
  pending = last
  return done
}

export const canPaste = (): boolean => !!(clip ?? pending)

export async function duplicateSel(doc: Doc): Promise<void> {
  const { page } = editState
  let made: number[] = []
  const duplicate = async (_: number, blocks: ContentBlock[]) => {
    made = await copyObjects(doc, page, keysOf(blocks), page, { x: COPY_STEP, y: COPY_STEP })
  }
  await changeSel(doc, 'Duplicate', duplicate, null)
  if (made.length) await selectObjects(doc, page, made)
}

/** Answers the keys of the copies. */
async function copyObjects(doc: Doc, from: number, ks: number[], to: number, { x, y }: Point) {
  const { made, skipped } = await doc.engine.call('duplicateObjects', doc.id, from, ks, to, x, y)
  if (!made.length) throw new Error(NOT_COPIED)
  if (skipped) app.toast(SOME_NOT_COPIED)
  return made
}

async function selectObjects(doc: Doc, page: number, ks: number[]): Promise<void> {
  const { blocks, ver } = await blocksOfOwn(doc, page, ks)
  if (ver !== doc.pageVer[page] || doc !== app.doc || editState.editing) return
  editState.page = page
  editState.sels = blocks
  redraw(doc)
  if (editState.sels.length)
    doc.goTo({ page, rect: unionRects(editState.sels.map(({ box }) => box)) })
}

/** Puts a text block's words on the system's clipboard. */
export async function copyWords(doc: Doc, page: number, block: ContentBlock): Promise<void> {
  mustAllow(doc, 'copy')
  // Text that can't be set again has no runs, but its words can still be copied as they are listed.
  const text = block.fixed
    ? block.text
    : await blockRuns(doc, page, block).then(runText, () => block.text)
  // Spreadsheets take a tab for the next cell.
  await velm.writeClipboard({ text: text.replaceAll('\u00ad', '').replaceAll('\u2003', '\t') })
}

export async function copySel(doc: Doc, isCut = false): Promise<void> {
  const { page, sels } = editState
  if (!sels.length) return
  const listed = pageBlocks(doc, page)
  const numbers = doc.engine.call('pageNumbers', doc.id)
  const isOneText = sels.length === 1 && sels[0].kind === 'text'
  const hasWords = isOneText && allows(doc.info, 'copy')
  await Promise.all([
    // Outside this tool, words are pasted as what everybody can paste.
    hasWords
      ? copyWords(doc, page, sels[0]).then(() => keepCopy(() => null))
      : keepCopy(async () => doc.id),
    inOrder(async () => {
      const ks = new Set(keysOf(sels))
      const objects = (await listed).objs.filter(({ k }) => ks.has(k))
      clip = { docId: doc.id, pageNumber: (await numbers)[page], objects, isCut }
    })
  ])
  if (isCut) {
    const notice = 'Cut. Go to where it belongs and paste (Ctrl+V); it moves when you paste.'
    app.toast(notice, 'info', undefined, 3200)
  } else {
    const what = sels.length > 1 ? `Copied ${sels.length} items` : 'Copied'
    app.toast(`${what}. Paste with Ctrl+V on any page.`, 'ok', undefined, 2000)
  }
}

/** The copied objects as the page lists them now; those that have changed or gone are left out. */
function stillThere(copied: PageObject[], now: PageObject[]): PageObject[] {
  const looksOf = (object: PageObject) => {
    const { type, text, font, px, box } = object
    return JSON.stringify([type, text, font, px, Object.values(box).map(n => Math.round(n * 20))])
  }
  const byLooks = new Map<string, PageObject[]>()
  for (const object of now) {
    const looks = looksOf(object)
    byLooks.set(looks, [...(byLooks.get(looks) ?? []), object])
  }
  const found = copied.flatMap(object => {
    const alike = byLooks.get(looksOf(object)) ?? []
    // A shape's fill and its outline are often two objects with one box.
    const paintOf = ({ color, stroke, filled, stroked }: PageObject) =>
      String([color, stroke, filled, stroked])
    const same = alike.filter(other => paintOf(other) === paintOf(object))
    return same.find(({ k }) => k === object.k) ?? same[0] ?? []
  })
  return [...new Set(found)]
}

/** Pastes onto a page: where it was copied, or with its centre at the point. */
export function pasteClip(doc: Doc, page: number, at?: Point): Promise<void> {
  return pasteFrom(undefined, doc, page, at)
}

/** The same where the newest copy is from the document with this id, maybe in another window. */
export function pasteFrom(
  docId: string | undefined,
  doc: Doc,
  page: number,
  at?: Point
): Promise<void> {
  return inOrder(async () => {
    const from = docId ?? clip?.docId
    // What was cut has been pasted.
    if (!clip && from === doc.id) app.toast('There is nothing to paste.')
    else if (clip && from === doc.id) await paste(doc, clip, page, at)
    else if (from)
      app.toast(
        'Text, pictures and shapes can be pasted within the same document. To bring pages from another PDF, use Pages > Insert.'
      )
  })
}

async function paste(doc: Doc, copied: EditClip, page: number, at?: Point): Promise<void> {
  const source = (await doc.engine.call('pageNumbers', doc.id)).indexOf(copied.pageNumber)
  const listed = source < 0 ? null : await pageBlocks(doc, source)
  const objects = stillThere(copied.objects, listed?.objs ?? [])
  if (!objects.length) {
    clip = null
    app.toast('What was copied is no longer on the page.')
    return
  }
  const ks = objects.map(({ k }) => k)
  const { box: first } = objects[0]
  const from = at ? centreOf(unionRects(objects.map(({ box }) => box))) : first
  const there = source === page ? listed : await pageBlocks(doc, page)
  const to = at ?? freePlace(first, there?.objs.map(({ box }) => box) ?? [], doc.pages[page]!)
  const offset = { x: to.x - from.x, y: to.y - from.y }
  const work = async () => {
    if (doc.pageVer[source] !== listed?.ver) throw cancelled()
    if (copied.isCut && source === page) {
      // Moved, not copied, it keeps its tag.
      await doc.engine.call('transformObjects', doc.id, page, ks, [1, 0, 0, 1, offset.x, offset.y])
      return doc.engine.call('arrangeObjects', doc.id, page, ks, 'front')
    }
    const made = await copyObjects(doc, source, ks, page, offset)
    if (!copied.isCut) return made
    // What couldn't be copied must not be deleted.
    if (made.length < ks.length) throw new Error(NOT_COPIED)
    await doc.engine.call('deleteObjects', doc.id, source, ks)
    return made
  }
  const made = await doc.change('Paste', work, [...new Set([page, source])])
  if (copied.isCut) clip = null
  await selectObjects(doc, page, made)
}
