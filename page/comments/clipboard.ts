// Copying comments, and pasting them, or a picture or text from the system's clipboard, as new comments.
import { FREE_TEXT, STAMP } from '../../common/annot-subtypes'
import type { Point, Rect, StampSource } from '../../engine/types'
import { app } from '../core/app'
import type { Doc } from '../core/document/doc'
import { readPicture } from '../core/files/pictures'
import { keepCopy, newestCopy, type OwnCopy } from '../core/own-copy'
import { COPY_STEP, clamp, freePlace, fromE, PX, unionRects } from '../core/util'
import { annotRect } from '../viewer/controller'
import { annotBase, HELVETICA, type NewComment, props, selectComment } from './records'

interface PagePoint extends Point {
  page: number
}

/** The most of a page's width or height that a pasted picture takes. */
const PICTURE_SHARE = 0.6
/** PDFium's number for the stamp name "Image". */
const IMAGE_STAMP = 37

type Copied = Exclude<OwnCopy, string>

/** Copies the selected comments; false when none is selected. */
export async function copyComments(doc: Doc): Promise<boolean> {
  const { sel } = doc
  if (sel?.kind !== 'annots') return false
  let count = 0
  await keepCopy(async () => {
    const selected = (await doc.annots(sel.page)).filter(({ id }) => sel.ids.includes(id))
    count = selected.length
    const comments = selected.map(async ({ id, rect }) => ({
      copy: await doc.engine.call('copyComment', doc.id, sel.page, id),
      rect: fromE(rect)
    }))
    return Promise.all(comments)
  })
  return count > 0
}

/** Pastes at a point, or else onto the current page. */
export async function paste(doc: Doc, at?: PagePoint): Promise<void> {
  const page = at?.page ?? doc.view.page
  const { own, content } = await newestCopy()
  if (typeof own === 'string')
    await (await import('../edit/objects/copies')).pasteFrom(own, doc, page, at)
  else if (own?.length) await pasteComments(doc, page, own, at)
  else if (content.image) await pastePicture(doc, page, content.image, at)
  else if (content.text?.trim()) await pasteText(doc, page, content.text, at)
  else app.toast('There is nothing to paste.')
}

async function pasteComments(doc: Doc, page: number, comments: Copied, at?: Point) {
  const { w, h } = doc.pages[page]!
  const ids: string[] = []
  const all = unionRects(comments.map(({ rect }) => rect))
  // Comments from a larger page must not land beside this one.
  const x = Math.min(all.x + COPY_STEP, Math.max(w - all.w, Math.min(all.x, 0)))
  const y = Math.min(all.y + COPY_STEP, Math.max(h - all.h, Math.min(all.y, 0)))
  const first = comments[0]!.rect
  const [dx, dy] = [first.x - all.x, first.y - all.y]
  const others = (await doc.annots(page)).map(annotRect)
  const free = others.map(other => ({ ...other, x: other.x - dx, y: other.y - dy }))
  const place = at ?? freePlace({ ...all, x, y }, free, { w, h })
  const offset = { x: place.x - all.x, y: place.y - all.y }
  for (const { copy } of comments) {
    const add = () => doc.engine.call('pasteComment', doc.id, page, copy, offset)
    ids.push(await doc.change('Paste', add, [page], 'annotate'))
  }
  doc.sel = { kind: 'annots', page, ids }
  doc.goTo({ page, rect: { ...all, ...place } })
}

/** Adds a comment where none lies, selects it and brings it into sight. */
async function addPasted(
  doc: Doc,
  page: number,
  comment: NewComment,
  picture: StampSource | null,
  label: string
): Promise<void> {
  await doc.addAnnot(page, comment, picture, label)
  selectComment(doc, page, comment.id)
  doc.goTo({ page, rect: fromE(comment.rect) })
}

async function placeFor(doc: Doc, page: number, rect: Rect): Promise<Rect> {
  const others = (await doc.annots(page)).map(annotRect)
  return { ...rect, ...freePlace(rect, others, doc.pages[page]!) }
}

async function pastePicture(doc: Doc, page: number, png: Uint8Array, at?: Point): Promise<void> {
  const { data, widthPx, heightPx } = await readPicture(png)
  const size = doc.pages[page]!
  const scale = Math.min(
    1 / PX,
    (PICTURE_SHARE * size.w) / widthPx,
    (PICTURE_SHARE * size.h) / heightPx
  )
  const [w, h] = [widthPx * scale, heightPx * scale]
  const middle = { x: (size.w - w) / 2, y: (size.h - h) / 2, w, h }
  const rect = at ? { ...at, w, h } : await placeFor(doc, page, middle)
  const stamp = annotBase(STAMP, rect, { subject: 'Pasted picture', name: IMAGE_STAMP })
  await addPasted(doc, page, stamp, { data }, 'Paste picture')
}

async function pasteText(doc: Doc, page: number, text: string, at?: Point): Promise<void> {
  const contents = text.replace(/\r\n?/g, '\n').trimEnd()
  const { font = HELVETICA, fontSize = 12, fontColor } = props('textbox')
  const { x, y } = at ?? (await placeFor(doc, page, { x: 72, y: 72, w: 300, h: 20 }))
  const w = clamp(doc.pages[page]!.w - x - 10, 3 * fontSize, 300)
  // A line that wraps needs room for its rest; a glyph is about half as wide as the font's size.
  const rows = contents
    .split('\n')
    .reduce((sum, { length }) => sum + Math.max(1, Math.ceil((length * fontSize * 0.55) / w)), 0)
  const textBox = annotBase(
    FREE_TEXT,
    { x, y, w, h: Math.max(20, rows * fontSize * 1.25 + 6) },
    {
      contents,
      intent: 'FreeTextTypeWriter',
      fontFamily: font,
      fontSize,
      fontColor,
      textAlign: 0,
      verticalAlign: 0,
      opacity: 1,
      strokeWidth: 0
    }
  )
  await addPasted(doc, page, textBox, null, 'Paste text')
}
