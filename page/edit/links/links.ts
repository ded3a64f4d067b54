// Making, changing and removing link annotations.
import { ACTION } from '../../../common/actions'
import { BORDER, LINK } from '../../../common/annot-subtypes'
import type { Annot, LinkTarget, Rect } from '../../../engine/types'
import { app } from '../../core/app'
import { countedChange } from '../../core/document/counted-change'
import type { Doc } from '../../core/document/doc'
import { selRects } from '../../core/document/text-geometry'
import { runJob } from '../../core/job'
import { fromE, inRect, plural, toE, uid, unionRects } from '../../core/util'
import { rangeOnPage, selectedText } from '../../viewer/tools/text-selection'
import { centreOf } from '../objects/placement'

/** Where a link goes: to a web or mail address, or to a page of the document. */
export interface LinkInfo {
  /**
   * Goes before page when both are set. Neither is set for a link that does something else.
   */
  url?: string
  /**
   * Counted from 0.
   */
  page?: number
  border: boolean
}

const BORDER_COLOR = '#0066cc'
const FIT_PAGE = 2

/**
 * A target may go to a page directly or by an action that holds the destination, and both read the
 * same here. Any other action gives neither url nor page. A missing stroke width counts as no
 * border.
 */
export function linkInfo({ target, strokeWidth = 0 }: Annot): LinkInfo {
  const goal = target?.type === 'action' ? target.action : target
  return {
    url: goal && 'uri' in goal ? goal.uri : undefined,
    page: goal && 'destination' in goal ? goal.destination.pageIndex : undefined,
    border: strokeWidth > 0
  }
}

function linkTarget({ url, page = 0 }: LinkInfo): LinkTarget {
  if (url === undefined) {
    const destination = { pageIndex: page, zoom: { mode: FIT_PAGE }, view: [] }
    return { type: 'destination', destination }
  }
  // ISO 32000-1, 12.6.4.7: a URI is 7-bit ASCII.
  const uri = url.replace(/^www\./i, 'https://$&').replace(/[^ -~]+/g, encodeURIComponent)
  return { type: 'action', action: { type: ACTION.web, uri } }
}

/**
 * Used for new and changed links alike. A width of 0 means no border, which is how linkInfo reads
 * it back.
 */
function lookOf({ border }: LinkInfo) {
  return { strokeWidth: border ? 1 : 0, strokeColor: BORDER_COLOR, strokeStyle: BORDER.SOLID }
}

/**
 * Only calls the engine. Callers wrap it in doc.change or countedChange, which lets
 * linkWebAddresses make many links within one change.
 */
function createLink(doc: Doc, page: number, box: Rect, info: LinkInfo): Promise<string> {
  return doc.engine.call('createAnnot', doc.id, page, {
    id: uid(),
    type: LINK,
    rect: toE(box),
    target: linkTarget(info),
    flags: ['print'],
    ...lookOf(info)
  })
}

/** Asks where the link goes unless that is given. Answers its id, or null when the user cancels. */
export async function addLink(doc: Doc, page: number, box: Rect, given?: LinkInfo) {
  const info = given ?? (await app.dialog<LinkInfo>('link', { doc }))
  // A cancelled dialog gives null, which is passed on before any change begins.
  return info && doc.change('Add link', () => createLink(doc, page, box, info), [page], 'annotate')
}

export async function changeLink(doc: Doc, page: number, link: Annot): Promise<void> {
  const old = linkInfo(link)
  const info = await app.dialog<LinkInfo>('link', { doc, link: old })
  if (!info) return
  // A link whose border alone is changed keeps the very place on its page that it goes to.
  const target = info.url === old.url && info.page === old.page ? link.target : linkTarget(info)
  // The old link is spread first, so its place and whatever else it has are kept; only the target
  // and the look are replaced.
  await doc.updateAnnot(page, link, { ...link, target, ...lookOf(info) }, 'Change link')
}

/** Links the selected text: to itself when it is a web address, else to where the user says. */
export async function linkFromSelection(doc: Doc): Promise<void> {
  const { sel } = doc
  if (sel?.kind !== 'text') return
  const text = await doc.text(sel.page)
  const range = rangeOnPage(sel, sel.page, text.n)
  // A selection without characters on this page gives no boxes, and then nothing is asked or made.
  const rects = range ? selRects(text, ...range) : []
  if (!rects.length) return
  const url = (await selectedText(doc)).trim()
  const isAddress = /^(https?:\/\/|www\.)\S+$/i.test(url)
  await addLink(doc, sel.page, unionRects(rects), isAddress ? { url, border: false } : undefined)
}

export async function linkWebAddresses(doc: Doc): Promise<void> {
  const label = 'Make web addresses into links'
  const made = await runJob(label, job => {
    // All pages are done within one countedChange, and the sum of their new links is what the
    // messages below tell.
    const linkAll = async () => {
      let made = 0
      for (const page of doc.pages.keys()) {
        job.step(page, doc.pages.length)
        made += await linkAddressesOn(doc, page)
      }
      return made
    }
    return countedChange(doc, label, linkAll, 'all', 'annotate')
  })
  if (!made) app.toast('No web addresses without links were found.')
  else if (made === 1) app.toast('Made 1 web address into a link.', 'ok')
  else app.toast(`Made ${made} web addresses into links.`, 'ok')
}

async function linkAddressesOn(doc: Doc, page: number): Promise<number> {
  const addresses = await doc.engine.call('webLinks', doc.id, page)
  if (!addresses.length) return 0
  const annots = await doc.engine.call('annots', doc.id, page)
  const links = annots.filter(({ type }) => type === LINK).map(({ rect }) => fromE(rect))
  // Other programs pad their links, and make one for each line of an address.
  const isLinked = ({ x, y }: { x: number; y: number }) => links.some(link => inRect(link, x, y))
  // An address counts as linked when the centre of any one of its boxes lies in a link, so one
  // that runs over two lines is left alone even if only one line is linked. An address without
  // boxes has no place for a link and is passed over.
  const bare = addresses.filter(({ rects }) => rects.length && !rects.map(centreOf).some(isLinked))
  for (const { url, rects } of bare)
    await createLink(doc, page, unionRects(rects), { url, border: false })
  return bare.length
}

export async function removeAllLinks(doc: Doc): Promise<void> {
  const question = 'Remove every link in this document?'
  if (!(await app.confirm('Remove links?', question, 'Remove', 'Cancel', true))) return
  const remove = () => doc.engine.call('removeLinks', doc.id)
  // The engine's answer is the number of links removed, and 0 leads to the message that there were
  // none.
  const count = await countedChange(doc, 'Remove links', remove, 'all', 'annotate')
  if (count) app.toast(`Removed ${plural(count, 'link')}.`, 'ok')
  else app.toast('This document has no links.')
}
