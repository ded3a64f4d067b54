// Putting a video or a sound file on a page.
import { MEDIA_TYPES, SOUND } from '../../../common/annot-subtypes'
import { clipKind, isPlayable, mimeOf } from '../../../common/clip-types'
import type { Rect } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { attempt } from '../../core/job'
import { basename, fromE, overlaps, padRect, plural, toE, uid } from '../../core/util'
import { velm } from '../../core/velm'
import { author } from '../records'
import { probeClip } from './clip-probe'

interface Size {
  w: number
  h: number
}

const EXTENSIONS = 'mp4 m4v mov webm mp3 m4a aac wav ogg oga opus flac'.split(' ')
const MIB = 1024 ** 2
const LARGE_MIB = 300
const SOUND_BOX: Size = { w: 180, h: 44 }
const WIDEST_VIDEO = 360
/** Of the page's width and of its height. */
const LARGEST_SHARE = 0.6
const MARGIN = 24
const CLEARANCE = 8
const STEP = 6

/**
 * Nothing is read until the file is chosen and, if large, agreed to; cancelling at either point
 * adds nothing. Later failures, from reading to changing the document, all go through `attempt`.
 */
export async function addClipFromFile(doc: Doc): Promise<void> {
  const filters = [{ name: 'Video and sound', extensions: EXTENSIONS }]
  const [path] = await velm.openDialog({ title: 'Add video or sound', filters })
  if (!path) return
  const name = basename(path)
  await attempt(async () => {
    const sizeMib = ((await velm.stat(path))?.size ?? 0) / MIB
    const warning = `${name} is ${Math.round(sizeMib)} MB. The PDF will grow by that much. Add it anyway?`
    if (sizeMib > LARGE_MIB && !(await app.confirm('A large clip', warning, 'Add it'))) return
    // Arguments are evaluated in order, so the page is fixed before the file is read. Turning
    // pages during a long read doesn't put the clip elsewhere.
    await app.working('Adding the clip', async () =>
      addMediaBytes(doc, doc.view.page, name, await velm.readFile(path))
    )
    app.toast(`Added ${name}. Click its play button to play it; drag it to move it.`, 'ok')
  }, 'Vellumora could not add the clip.')
}

/** Answers the new comment's id. */
async function addMediaBytes(
  doc: Doc,
  page: number,
  name: string,
  data: Uint8Array
): Promise<string> {
  const mime = mimeOf(name)
  const kind = clipKind(mime)
  if (!isPlayable(kind))
    throw new Error(`“${name}” is not a video or sound file Vellumora can add.`)
  // Probing comes before `doc.change`, so a clip the player rejects throws here and leaves the PDF
  // as it was. A video whose proportion isn't known gets a 16:9 box.
  const { seconds, poster, proportion = 9 / 16 } = await probeClip(data, mime)
  const others = (await doc.annots(page)).filter(
    ({ type }) => type === SOUND || MEDIA_TYPES.has(type)
  )
  const paper = doc.pages[page]!
  const size = clipSize(paper, kind === 'video' ? proportion : null)
  const rect = toE(
    freePlace(
      paper,
      size,
      others.map(other => fromE(other.rect))
    )
  )
  const length = seconds ? ` (${plural(Math.round(seconds), 'second')})` : ''
  const contents = `${kind === 'video' ? 'Video' : 'Sound'}: ${name}${length}`
  const spec = { id: `media-${uid().slice(0, 8)}`, rect, author: author(), contents }
  const add = () => doc.engine.call('addClip', doc.id, page, spec, { name, mime, data, poster })
  await doc.change(`Add a ${kind}`, add, [page], 'annotate')
  return spec.id
}

/** The box of a video of this height over width, or of a sound. */
export function clipSize(paper: Size, proportion: number | null): Size {
  const width = Math.min(WIDEST_VIDEO, LARGEST_SHARE * paper.w)
  const { w, h } = proportion === null ? SOUND_BOX : { w: width, h: width * proportion }
  // One factor for both sides keeps the shape, and it never enlarges. On a page of 612 by 792, a
  // video twice as high as wide starts at 360 by 720; 475.2 / 720 = 0.66 makes it 237.6 by 475.2.
  // The last term is for sounds on pages narrower than 180.
  const scale = Math.min(1, (LARGEST_SHARE * paper.h) / h, paper.w / w)
  return { w: w * scale, h: h * scale }
}

/** Centred, and as near to a third of the way down as the other boxes allow. */
export function freePlace(paper: Size, size: Size, taken: Rect[]): Rect {
  const at = (y: number): Rect => ({ x: (paper.w - size.w) / 2, y, ...size })
  const wanted = Math.max(MARGIN, (paper.h - size.h) / 3)
  const tops: number[] = []
  // Candidates lie 6 apart within the margins. For a box of 180 by 44 on 612 by 792, `wanted` is
  // 249.3 and 252 is nearest. Once that is taken, 198 wins: it is 51.3 away, 306 is 56.7.
  for (let y = MARGIN; y + size.h <= paper.h - MARGIN; y += STEP) tops.push(y)
  const free = tops
    .sort((a, b) => Math.abs(a - wanted) - Math.abs(b - wanted))
    .find(y => !taken.some(box => overlaps(box, padRect(at(y), CLEARANCE))))
  // When nothing is free the boxes must overlap. Each clip already there moves the new one 24
  // further down, as far as the bottom edge.
  return at(free ?? Math.min(paper.h - size.h, wanted + MARGIN * taken.length))
}
