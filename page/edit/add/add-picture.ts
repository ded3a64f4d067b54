// Putting a picture on a page: with the tool "Add picture", or by dropping its file.
import type { Point, Rect } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import { choosePicture, fitInside, type Picture, readPicture } from '../../core/files/pictures'
import { clamp, PX } from '../../core/util'
import { velm } from '../../core/velm'
import { boxTool } from '../../viewer/tools/box-tool'
import { registerTool, setTool, toolDone } from '../../viewer/tools/tools'
import './frames.css'

/** The most of a page's width or height that a picture takes unless a box is dragged for it. */
const CLICKED_SHARE = 0.6
const DROPPED_SHARE = 0.5
/** A box narrower or lower than this counts as a click. */
const MIN_BOX = 8

/** The picture that the tool places next. */
let pending: Picture | null = null

/** At 96 pixels to the inch, or smaller, around the point. */
function centredAt(doc: Doc, page: number, picture: Picture, { x, y }: Point, share: number): Rect {
  const { widthPx, heightPx } = picture
  const size = doc.pages[page]
  const scale = Math.min(1 / PX, (share * size.w) / widthPx, (share * size.h) / heightPx)
  const [w, h] = [widthPx * scale, heightPx * scale]
  return { x: x - w / 2, y: y - h / 2, w, h }
}

async function addPicture(doc: Doc, page: number, { data, mime }: Picture, box: Rect) {
  const { w, h } = doc.pages[page]
  const inside = (start: number, room: number) => clamp(start, 0, Math.max(0, room))
  const rect = { ...box, x: inside(box.x, w - box.w), y: inside(box.y, h - box.h) }
  const add = () => doc.engine.call('addImage', doc.id, page, { data, mime, rect })
  await doc.change('Add picture', add, [page])
}

export async function dropImageAt(doc: Doc, page: number, at: Point, path: string): Promise<void> {
  const picture = await readPicture(await velm.readFile(path))
  await addPicture(doc, page, picture, centredAt(doc, page, picture, at, DROPPED_SHARE))
}

export async function startAddPicture(): Promise<void> {
  const picture = await choosePicture('Add a picture')
  if (!picture) return
  setTool('add-image')
  pending = picture
}

registerTool(
  boxTool({
    id: 'add-image',
    clickPlaces: true,
    label: 'Add picture',
    cls: 'tool-cross',
    hint: 'Click to place the picture, or drag to size it.',
    look: 'new-picture-frame',
    deactivate() {
      pending = null
    },
    async done(box, _, { doc, page, from }) {
      const picture = pending
      if (!picture) return
      const rect =
        Math.min(box.w, box.h) < MIN_BOX
          ? centredAt(doc, page, picture, from, CLICKED_SHARE)
          : { ...fitInside(picture.widthPx, picture.heightPx, box), x: box.x, y: box.y }
      toolDone()
      await addPicture(doc, page, picture, rect)
    }
  })
)
