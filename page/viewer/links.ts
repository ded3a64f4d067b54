// Following links, bookmarks and named places.
import type { Destination, LinkTarget, Rect } from '../../engine/types'
import { hostOf, linkMismatch, shownHost } from '../comments/link-check'
import { app } from '../core/app'
import type { Doc } from '../core/doc'
import { box, hasBox } from '../core/text-geometry'
import { inRect } from '../core/util'
import { velm } from '../core/velm'
import type { ViewerCtl } from './controller'
import { rememberView } from './history'

/** A link on a page also says where it stands, so that its words can be compared with its address. */
export type FollowedLink = LinkTarget & { page?: number; __rect?: Rect }

/** A destination that names a point, as PDF's "XYZ" does. */
const POINT = 1
const GO_TO = 1
const WEB_ADDRESS = 3
const LAUNCH = 4

/** The tooltip of a link, or nothing. */
export function linkTitle(target: LinkTarget): string | undefined {
  if (target.type === 'action' && target.action.type === WEB_ADDRESS) return target.action.uri
  const destination = destinationOf(target)
  return destination && `Go to page ${destination.pageIndex + 1}`
}

function destinationOf(target: LinkTarget): Destination | undefined {
  if (target.type === 'destination') return target.destination
  return target.action.type === GO_TO ? target.action.destination : undefined
}

export async function followLink(
  doc: Doc,
  vc: ViewerCtl | null | undefined,
  target: FollowedLink | null | undefined
): Promise<void> {
  if (!target) return
  const destination = destinationOf(target)
  if (destination) goTo(doc, vc, destination)
  else if (target.type === 'action' && target.action.type === WEB_ADDRESS)
    await openAddress(doc, target, target.action.uri)
  else if (target.type === 'action' && target.action.type === LAUNCH)
    app.toast(`Vellumora does not open this kind of link: ${target.action.path}`)
}

function goTo(doc: Doc, vc: ViewerCtl | null | undefined, destination: Destination): void {
  const { pageIndex: page, zoom, view } = destination
  // A damaged file may name a page that it doesn't have.
  if (!doc.pages[page]) return
  const top = zoom?.mode === POINT ? view?.[1] : undefined
  const y = typeof top === 'number' ? Math.max(0, doc.pages[page].h - top) : 0
  rememberView(doc)
  if (vc) vc.scrollToPage(page, y, true)
  else {
    doc.scrollTo = { page, y, smooth: true }
    doc.touch()
  }
}

async function openAddress(doc: Doc, target: FollowedLink, address: string): Promise<void> {
  if (!/^(https?|mailto):/i.test(address)) {
    app.toast(`Vellumora does not open this kind of link: ${address}`)
    return
  }
  const words = await coveredWords(doc, target)
  const suspicious = linkMismatch(words, address)
  const host = hostOf(address)
  const open = suspicious
    ? await app.confirm(
        'This link may not go where it says',
        `The words on the page show ${shownHost(words)}, but the link goes to:\n${address}\n\nOpen it only if you trust it.`,
        'Open'
      )
    : await app.confirm(
        'Open link?',
        `This link goes to:\n${address}\n\nOpen it in your web browser?`,
        'Open',
        'Cancel',
        false,
        host ? `open-link:${host.toLowerCase()}` : undefined
      )
  if (open) await velm.openExternal(address)
}

/** The text under a link; empty when it can't be read, which then raises no suspicion. */
async function coveredWords(doc: Doc, { __rect: rect, page }: FollowedLink): Promise<string> {
  if (!rect) return ''
  const text = await doc.text(page ?? doc.view.page).catch(() => null)
  if (!text) return ''
  return text.chars
    .filter((_, i) => {
      if (!hasBox(text, i)) return false
      const { x, y, w, h } = box(text, i)
      return w > 0 && inRect(rect, x + w / 2, y + h / 2)
    })
    .join('')
}
