// The tool "Links": it shows a page's links, and makes, moves, resizes, changes and deletes them.
import { LINK } from '../../../common/annot-subtypes'
import type { Annot, Point, Rect } from '../../../engine/types'
import { app } from '../../core/app'
import type { MenuItem } from '../../core/controls'
import type { Doc } from '../../core/document/doc'
import { attempt } from '../../core/job'
import { fromE, inRect, normRect, toE } from '../../core/util'
import { velm } from '../../core/velm'
import type { ToolEvent } from '../../viewer/controller'
import { svgRect } from '../../viewer/tools/box-tool'
import { registerTool } from '../../viewer/tools/tools'
import { shifted } from '../objects/placement'
import { cornersOf } from '../tool/drag-geometry'
import { addLink, changeLink, linkInfo } from './links'
import './links.css'

/**
 * One press of the pointer until its release. The optional fields tell what it does: with neither
 * a new link is drawn, with link alone that link moves, and with link and anchor it is resized.
 */
interface Gesture {
  doc: Doc
  page: number
  from: Point
  to: Point
  /** The link that is moved or resized; none while a new one is drawn. */
  link?: Annot
  /** The corner that stays where it is in a resize. */
  anchor?: Point
}

/**
 * In page units, unlike the sizes ending in PX. Those are screen pixels, so distances on the page
 * are multiplied by ppp before they are compared with them.
 */
const MIN_SIDE = 3
const HANDLE_PX = 8
const REACH_PX = 7
/** A link stays as it is until the pointer has gone further than this. */
const SLACK_PX = 2

/**
 * Holds the id and not the annotation, which is looked up again at each use. A link that has gone
 * meanwhile, for example by an undo, therefore just stops being selected.
 */
let selected: { doc: Doc; page: number; id: string } | null = null
let gesture: Gesture | null = null

/**
 * Reads what is cached and does not wait. Until a page's annotations are there it has no links to
 * hit or to draw.
 */
function linksOn(doc: Doc, page: number): Annot[] {
  return doc.cachedAnnots(page)?.filter(({ type }) => type === LINK) ?? []
}

function selectedOn(doc: Doc, page: number): Annot | undefined {
  if (selected?.doc !== doc || selected.page !== page) return undefined
  return linksOn(doc, page).find(({ id }) => id === selected?.id)
}

/**
 * Without an id this deselects. That includes the null that addLink answers when the user cancels
 * the dialog.
 */
function select(doc: Doc, page: number, id?: string | null): void {
  selected = id ? { doc, page, id } : null
  doc.touch()
}

/** The smallest link under the pointer. */
function linkAt({ doc, i, x, y }: ToolEvent): Annot | undefined {
  // The smallest wins so that a link lying within a larger one can still be reached.
  const area = ({ rect: { size } }: Annot) => size.width * size.height
  return linksOn(doc, i)
    .filter(({ rect }) => inRect(fromE(rect), x, y, 1))
    .sort((a, b) => area(a) - area(b))[0]
}

/** The selected link's corner under the pointer, clockwise from the top left one; -1 for none. */
function cornerAt({ doc, i, x, y, ppp }: ToolEvent): number {
  // Distances are compared in pixels, so the reach is the same at every zoom. At a ppp of 2, a
  // pointer 3 units from a corner is 6 pixels away and hits it; at 4 units it is 8 pixels away and
  // misses.
  const link = selectedOn(doc, i)
  if (!link) return -1
  const distances = cornersOf(fromE(link.rect)).map(at => Math.hypot(at.x - x, at.y - y) * ppp)
  const nearest = Math.min(...distances)
  return nearest <= REACH_PX ? distances.indexOf(nearest) : -1
}

/**
 * A move shifts the link by the pointer's whole path. Drawing and resizing span a box from the
 * fixed point to the pointer, in any direction: with the anchor at 210,160 and the pointer at
 * 50,60 the box is 50,60 with a size of 160 by 100.
 */
function linkDragBox({ from, to, link, anchor }: Gesture): Rect {
  if (link && !anchor) return shifted(fromE(link.rect), { x: to.x - from.x, y: to.y - from.y })
  const { x, y } = anchor ?? from
  return normRect(x, y, to.x, to.y)
}

function down(event: ToolEvent): void {
  const { doc, i, x, y } = event
  // Corners go before links: the reach of a selected link's corner extends beyond its box, where
  // another link or nothing may lie.
  const corner = cornerAt(event)
  const link = corner < 0 ? linkAt(event) : selectedOn(doc, i)
  // Two corners further on is the opposite one: for the top right corner, 1, the bottom left one,
  // 3, stays in place.
  const anchor = link && corner >= 0 ? cornersOf(fromE(link.rect))[(corner + 2) % 4] : undefined
  gesture = { doc, page: i, from: { x, y }, to: { x, y }, link, anchor }
  select(doc, i, link?.id)
}

async function finish(ended: Gesture, ppp: number): Promise<void> {
  const { doc, page, from, to, link, anchor } = ended
  const box = linkDragBox(ended)
  // Applies to each kind of gesture, so a link cannot be resized to less than this either. Nothing
  // is changed and no dialog opens.
  if (Math.min(box.w, box.h) < MIN_SIDE) return
  if (!link) select(doc, page, await addLink(doc, page, box))
  else if (Math.hypot(to.x - from.x, to.y - from.y) * ppp > SLACK_PX) {
    const label = anchor ? 'Resize link' : 'Move link'
    await doc.updateAnnot(page, link, { ...link, rect: toE(box) }, label)
  }
}

async function deleteLink(doc: Doc, page: number, link: Annot): Promise<void> {
  // Deselects first, so that no handles are drawn for a link that is being deleted.
  select(doc, page)
  await doc.deleteAnnots(page, [link], 'Delete link')
}

function context(event: ToolEvent): void {
  const { doc, i, e } = event
  const link = linkAt(event)
  if (!link) return
  select(doc, i, link.id)
  const { url } = linkInfo(link)
  const copy: MenuItem = {
    label: 'Copy the address',
    icon: 'copy',
    run: () => attempt(() => velm.writeClipboard({ text: url }))
  }
  app.openMenu(e.clientX, e.clientY, [
    {
      label: 'Change where it goes…',
      icon: 'link-2',
      run: () => attempt(() => changeLink(doc, i, link))
    },
    ...(url ? [copy] : []),
    { sep: true },
    {
      label: 'Delete link',
      icon: 'trash',
      keys: 'Delete',
      run: () => attempt(() => deleteLink(doc, i, link))
    }
  ])
}

/**
 * Answers whether the key was used. That has to be known at once, so the changes are started
 * without waiting for them.
 */
function key({ key }: KeyboardEvent, doc: Doc): boolean {
  const page = selected?.page ?? -1
  const link = selectedOn(doc, page)
  if (!link) return false
  if (key === 'Delete' || key === 'Backspace') void attempt(() => deleteLink(doc, page, link))
  else if (key === 'Enter') void attempt(() => changeLink(doc, page, link))
  else if (key === 'Escape') {
    // Ends a drag as well: the release of the pointer then finds no gesture and changes nothing.
    gesture = null
    select(doc, page)
  } else return false
  return true
}

function overlay(doc: Doc, page: number, ppp: number) {
  const drag = gesture?.doc === doc && gesture.page === page ? gesture : null
  const chosen = selectedOn(doc, page)
  // Until the pointer has moved, the link's own box is drawn. A resize box reaches exactly to the
  // pointer, so a press slightly beside the corner would make it jump.
  const isDragged = drag?.link && (drag.from.x !== drag.to.x || drag.from.y !== drag.to.y)
  const box = chosen && (isDragged ? linkDragBox(drag) : fromE(chosen.rect))
  // Divided by ppp, so that the handles keep their size on the screen at every zoom.
  const side = HANDLE_PX / ppp
  return (
    <g class="link-outlines">
      {linksOn(doc, page).map(
        link =>
          link !== chosen && <rect key={link.id} class="link" {...svgRect(fromE(link.rect), ppp)} />
      )}
      {box && <rect class="link-chosen" {...svgRect(box, ppp)} />}
      {box &&
        cornersOf(box).map(({ x, y }, k) => (
          <rect
            key={k}
            class="link-handle"
            {...svgRect({ x: x - side / 2, y: y - side / 2, w: side, h: side }, ppp)}
          />
        ))}
      {drag && !drag.link && <rect class="link-new" {...svgRect(linkDragBox(drag), ppp)} />}
    </g>
  )
}

function clear(): void {
  selected = null
  gesture = null
}

registerTool({
  id: 'link',
  label: 'Links',
  cls: 'tool-cross',
  hint: 'Drag around an area to make a link. Click a link to select it, double-click to change where it goes, Delete removes it.',
  down,
  move({ vc, i, x, y }) {
    // Also ends here when there is no gesture. While the pointer is over another page, the box
    // keeps its last end on the page where it began.
    if (gesture?.page !== i) return
    gesture.to = { x, y }
    vc.emitPage(i)
  },
  async up({ ppp }) {
    const ended = gesture
    if (!ended) return
    // The box stays in view while the dialog asks where it goes.
    await attempt(() => finish(ended, ppp))
    // The user may have begun another gesture while this one was being finished, and that one must
    // stay.
    if (gesture === ended) gesture = null
    ended.doc.touch()
  },
  hover(event) {
    const corner = cornerAt(event)
    // Corners count clockwise from the top left: 0 and 2 lie on one diagonal, 1 and 3 on the
    // other.
    if (corner >= 0) return corner % 2 ? 'nesw-resize' : 'nwse-resize'
    return linkAt(event) && 'move'
  },
  dbl(event) {
    const link = linkAt(event)
    return link && attempt(() => changeLink(event.doc, event.i, link))
  },
  context,
  key,
  overlay,
  activate: clear,
  deactivate: clear
})
