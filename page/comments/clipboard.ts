// Copying comments, and pasting them, or a picture or text from the system's clipboard, as new comments.
import { FREE_TEXT, STAMP } from '../../common/annot-subtypes'
import type { CopiedComment } from '../../engine/comments/comment-clipboard'
import type { Point, Rect } from '../../engine/types'
import type { ClipboardContent } from '../../host/contract'
import { app } from '../core/app'
import type { Doc } from '../core/document/doc'
import { readPicture } from '../core/files/pictures'
import { clamp, fromE, PX } from '../core/util'
import { velm } from '../core/velm'
import { mustShowFilePages } from '../forms/xfa/xfa-state'
import { annotBase, HELVETICA, props, selectComment } from './records'

export interface PagePoint extends Point {
  page: number
}

/** A copy lies this far right of and below its original. */
const SHIFT = 12
/** The most of a page's width or height that a pasted picture takes. */
const PICTURE_SHARE = 0.6
/** PDFium's number for the stamp name "Image". */
const IMAGE_STAMP = 37

interface Copied {
  comments: { copy: CopiedComment; rect: Rect }[]
  /** What the system's clipboard held then. When it holds something else, that is the newer copy. */
  over: string
}

let copied: Promise<Copied> | null = null

const readClipboard = () => velm.readClipboard().catch((): ClipboardContent => ({}))
const summaryOf = ({ text, image }: ClipboardContent) => `${image?.length} ${text}`

/** Copies the selected comments; false when none is selected. */
export async function copyComments(doc: Doc): Promise<boolean> {
  const { sel } = doc
  if (sel?.kind !== 'annots') return false
  const take = async (): Promise<Copied> => {
    const selected = (await doc.annots(sel.page)).filter(({ id }) => sel.ids.includes(id))
    const comments = selected.map(async ({ id, rect }) => ({
      copy: await doc.engine.call('copyComment', doc.id, sel.page, id),
      rect: fromE(rect)
    }))
    return { comments: await Promise.all(comments), over: summaryOf(await readClipboard()) }
  }
  // A paste that follows at once waits for it.
  const taking = take()
  copied = taking.catch(() => ({ comments: [], over: '' }))
  return (await taking).comments.length > 0
}

/** Text was copied, which takes the place of comments even when it is the same as before. */
export function forgetCopiedComments(): void {
  copied = null
}

/** Pastes at a point, or else onto the current page. */
export async function paste(doc: Doc, at?: PagePoint): Promise<void> {
  mustShowFilePages(doc)
  const page = at?.page ?? doc.view.page
  const [own, content] = await Promise.all([copied, readClipboard()])
  if (own?.comments.length && own.over === summaryOf(content))
    await pasteComments(doc, page, own, at)
  else if (content.image) await pastePicture(doc, page, content.image, at)
  else if (content.text?.trim()) await pasteText(doc, page, content.text, at)
  else app.toast('There is nothing to paste.')
}

async function pasteComments(doc: Doc, page: number, { comments }: Copied, at?: Point) {
  const { w, h } = doc.pages[page]!
  const ids: string[] = []
  for (const { copy, rect } of comments) {
    // A comment from a larger page must not land beside this one.
    const x = at?.x ?? Math.min(rect.x + SHIFT, Math.max(w - rect.w, Math.min(rect.x, 0)))
    const y = at?.y ?? Math.min(rect.y + SHIFT, Math.max(h - rect.h, Math.min(rect.y, 0)))
    const offset = { x: x - rect.x, y: y - rect.y }
    const add = () => doc.engine.call('pasteComment', doc.id, page, copy, offset)
    ids.push(await doc.change('Paste', add, [page], 'annotate'))
  }
  doc.sel = { kind: 'annots', page, ids }
  doc.touch()
}

async function pastePicture(doc: Doc, page: number, png: Uint8Array, at?: Point): Promise<void> {
  const { data, mime, widthPx, heightPx } = await readPicture(png)
  const size = doc.pages[page]!
  const scale = Math.min(
    1 / PX,
    (PICTURE_SHARE * size.w) / widthPx,
    (PICTURE_SHARE * size.h) / heightPx
  )
  const [w, h] = [widthPx * scale, heightPx * scale]
  const { x, y } = at ?? { x: (size.w - w) / 2, y: (size.h - h) / 2 }
  const stamp = annotBase(STAMP, { x, y, w, h }, { subject: 'Pasted picture', name: IMAGE_STAMP })
  await doc.addAnnot(page, stamp, { data, mimeType: mime }, 'Paste picture')
  selectComment(doc, page, stamp.id)
}

async function pasteText(doc: Doc, page: number, text: string, at?: Point): Promise<void> {
  const contents = text.replace(/\r\n?/g, '\n').trimEnd()
  const { font = HELVETICA, fontSize = 12, fontColor } = props('textbox')
  const { x, y } = at ?? { x: 72, y: 72 }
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
  await doc.addAnnot(page, textBox, null, 'Paste text')
  selectComment(doc, page, textBox.id)
}
