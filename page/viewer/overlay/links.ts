// Following links, bookmarks and named places.
import { ACTION } from '../../../common/actions'
import type { Destination, LinkTarget, PageInfo, Rect } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import type { DocView } from '../../core/document/doc-view'
import { box, hasBox } from '../../core/document/text-geometry'
import { clamp, inRect } from '../../core/util'
import { velm } from '../../core/velm'
import { rememberView } from '../history'
import { asOpened, hostOf, linkMismatch, shownHost } from './link-check'

/** A link on a page also says where it stands, so that its words can be compared with its address. */
type FollowedLink = LinkTarget & { page?: number; __rect?: Rect }

/** Where the left edge and the top stand among a destination's numbers, by its kind of zoom. */
const PLACES: Record<number, [left: number | null, top: number | null]> = {
  1: [0, 1], // a point
  3: [null, 0], // fit the width
  4: [0, null], // fit the height
  5: [0, 3], // fit a rectangle
  7: [null, 0] // fit the width of what is on the page
}

/** The tooltip of a link, or nothing. */
export function linkTitle(target: LinkTarget): string | undefined {
  if (target.type === 'action') {
    const { action } = target
    if (action.type === ACTION.web) return asOpened(action.uri)
    if (action.type === ACTION.otherFile) return `Another file: ${action.path}`
    if (action.type === ACTION.attachedFile)
      return `Attached file: ${action.path}`.replace(/: $/, '')
    return undefined
  }
  const { pageIndex: page } = target.destination
  return page < 0 ? PAGE_IS_GONE : `Go to page ${page + 1}`
}

const PAGE_IS_GONE = 'The page that this link leads to is gone.'

export async function followLink(
  doc: Doc,
  target: FollowedLink | null | undefined,
  half?: DocView
): Promise<void> {
  if (!target) return
  if (target.type === 'destination') return goTo(doc, target.destination, half)
  const { action } = target
  if (action.type === ACTION.web) await openAddress(doc, target, asOpened(action.uri))
  else if (action.type === ACTION.launch)
    app.toast(`Vellumora does not open this kind of link: ${action.path}`)
  else if (action.type === ACTION.otherFile)
    app.toast(`This leads to a place in another file. Open that file to see it: ${action.path}`)
  else if (action.type === ACTION.attachedFile)
    app.toast(
      `This leads to a place in an attached file. Open it from the Attachments pane${action.path && `: ${action.path}`}`
    )
}

function goTo(doc: Doc, destination: Destination, half?: DocView): void {
  const { pageIndex: page } = destination
  // It was deleted, or a damaged file names one that it doesn't have.
  if (!doc.pages[page]) {
    app.toast(PAGE_IS_GONE)
    return
  }
  const y = downTo(doc.pages[page], destination)
  rememberView(doc)
  doc.goTo({ page, y, smooth: true }, half)
}

/** How far below the page's top a destination lies; its numbers are in the file's own space. */
function downTo(page: PageInfo, { zoom, view = [] }: Destination): number {
  const { h, rot, mediaBox, cropBox = mediaBox } = page
  const [leftAt, topAt] = PLACES[zoom?.mode] ?? []
  const left = view[leftAt ?? -1]
  const top = view[topAt ?? -1]
  const start = rot % 2 ? left : top
  if (typeof start !== 'number') return 0
  const edge = rot % 2 ? 'left' : 'bottom'
  const fromEdge = start - Math.max(cropBox?.[edge] ?? 0, mediaBox?.[edge] ?? 0)
  return clamp(rot === 0 || rot === 3 ? h - fromEdge : fromEdge, 0, h)
}

async function openAddress(doc: Doc, target: FollowedLink, address: string): Promise<void> {
  if (!/^(https?|mailto):/i.test(address)) {
    app.toast(`Vellumora does not open this kind of link: ${address}`)
    return
  }
  await openLink(await coveredWords(doc, target), address)
}

/** Opens a web address in the browser once the user agrees, who may have read another one. */
export async function openLink(words: string, address: string): Promise<void> {
  if (!linkMismatch(words, address)) return askToOpen(address)
  const open = await app.confirm(
    'This link may not go where it says',
    `The words on the page show ${shownHost(words)}, but the link goes to ${hostOf(address)}:\n${address}\n\nOpen it only if you trust it.`,
    'Open'
  )
  if (open) await velm.openExternal(address)
}

/** Opens an address in the web browser once the user agrees. */
export async function askToOpen(written: string, from: 'link' | 'button' = 'link'): Promise<void> {
  const address = asOpened(written)
  const host = hostOf(address)
  const open = await app.confirm(
    'Open link?',
    `This ${from} goes to${host && ` ${host}`}:\n${address}\n\nOpen it in your web browser?`,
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
