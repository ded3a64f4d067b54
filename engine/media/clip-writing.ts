// Adding a video or a sound as a RichMedia annotation (ISO 32000-2, 13.7).
import { clipKind } from '../../common/clip-types'
import { operands } from '../../common/operands'
import { dictionary, type EditedFile } from '../file/edited-file'
import { asciiName, embedFile } from '../file/file-specification'
import { pdfDate } from '../file/pdf-dates'
import { decimal, type PdfDict, type Ref, textString } from '../file/pdf-syntax'
import { textAxes } from '../geometry'
import type { OpenDocument } from '../open-document'
import { addMediaAnnot, appearance, type MediaAnnotSpec } from './media-annots'

/** The frame that stands for a video until it plays. */
export interface Poster {
  /**
   * Stored as it is under DCTDecode, so it must be an RGB JPEG with 8 bits per component, and the
   * two sizes must be its real pixel counts.
   */
  jpeg: Uint8Array
  widthPx: number
  heightPx: number
}

interface NewClip {
  name: string
  mime: string
  data: Uint8Array
  poster?: Poster
}

const PRINT_FLAG = '4'
/** How far the control points of a Bézier quarter circle lie from its ends, in radii. */
const KAPPA = 0.5523

/**
 * One object serves all clips, so it must not be changed for a single one. The clip starts and
 * stops on an explicit action, not when its page opens.
 */
const SETTINGS = dictionary({
  Type: '/RichMediaSettings',
  Activation: dictionary({
    Type: '/RichMediaActivation',
    Condition: '/XA',
    Presentation: dictionary({
      Type: '/RichMediaPresentation',
      Style: '/Embedded',
      Toolbar: 'true',
      NavigationPane: 'false',
      PassContextClick: 'false'
    })
  }),
  Deactivation: dictionary({ Type: '/RichMediaDeactivation', Condition: '/XD' })
})

export function addClip(
  doc: OpenDocument,
  page: number,
  spec: MediaAnnotSpec,
  clip: NewClip
): true {
  const { width, height } = spec.rect.size
  // On a turned page the appearance is turned the other way, so that it stands upright.
  const upright = [...textAxes(doc.geo(page)), 0, 0]
  // The callback gets the file that is being edited; the poster, the clip and the settings are
  // added to it before the annotation that refers to them is returned.
  addMediaAnnot(doc, page, spec, file => {
    const form = dictionary({
      BBox: [0, 0, width, height].map(decimal),
      Matrix: upright.map(decimal),
      Resources: resources(file, clip.poster)
    })
    // An image fills the unit square, so this matrix stretches the poster over the whole
    // rectangle, whatever its own proportions. A clip without a poster gets the speaker, even if
    // it is a video.
    const picture = clip.poster
      ? `q ${operands(width, 0, 0, height, 0, 0)} cm /Poster Do Q`
      : speaker(width, height)
    return dictionary({
      Subtype: '/RichMedia',
      F: PRINT_FLAG,
      RichMediaContent: content(file, clip),
      RichMediaSettings: file.add(SETTINGS),
      AP: appearance(file, form, `${picture}\n${playBadge(width, height)}`)
    })
  })
  return true
}

function content(file: EditedFile, clip: NewClip): Ref {
  // Whatever isn't recognised as sound is stored as video.
  const kind = clipKind(clip.mime) === 'sound' ? 'Sound' : 'Video'
  const asset = embedFile(
    file,
    { ...clip, description: kind, modified: pdfDate(new Date()) },
    false
  )
  const instance = dictionary({ Type: '/RichMediaInstance', Subtype: `/${kind}`, Asset: asset })
  const configuration = dictionary({
    Type: '/RichMediaConfiguration',
    Subtype: `/${kind}`,
    Name: textString(clip.name),
    Instances: [file.add(instance)]
  })
  // The instance and the name tree get the same asset, so the file is embedded once. clipOf finds
  // it again through the first configuration and its first instance.
  return file.add(
    dictionary({
      Type: '/RichMediaContent',
      Assets: dictionary({ Names: [asciiName(clip.name), asset] }),
      Configurations: [file.add(configuration)]
    })
  )
}

function resources(file: EditedFile, poster: Poster | undefined): PdfDict {
  // The name must match the one in playBadge, as Poster must match the one in addClip. Lower-case
  // ca affects fills alone, which is enough for a badge without strokes.
  const half = dictionary({ Type: '/ExtGState', ca: '0.55' })
  const all = dictionary({ ExtGState: dictionary({ Half: half }) })
  if (!poster) return all
  const image = dictionary({
    Type: '/XObject',
    Subtype: '/Image',
    Width: String(poster.widthPx),
    Height: String(poster.heightPx),
    ColorSpace: '/DeviceRGB',
    BitsPerComponent: '8',
    Filter: '/DCTDecode',
    Length: String(poster.jpeg.length)
  })
  return all.set('XObject', dictionary({ Poster: file.add(image, poster.jpeg) }))
}

/**
 * Points go in order around the outline: the first moves, the others draw lines, and h closes the
 * shape before it is filled.
 */
function polygon(points: number[][]): string {
  return `${points.map((point, i) => `${operands(...point)} ${i ? 'l' : 'm'}`).join(' ')} h f`
}

function speaker(width: number, height: number): string {
  const y = height / 2
  // The icon keeps its size in any rectangle: at height 100 it reaches from 39 to 61, and from 10
  // to 23 across.
  const outline = [
    [10, y - 6],
    [16, y - 6],
    [23, y - 11],
    [23, y + 11],
    [16, y + 6],
    [10, y + 6]
  ]
  // The border is inset by 0.5, so its 0.75 wide stroke stays 0.125 inside the BBox instead of
  // being clipped.
  return [
    `0.95 g ${operands(0, 0, width, height)} re f`,
    `0.6 G 0.75 w ${operands(0.5, 0.5, width - 1, height - 1)} re S`,
    `0.25 g ${polygon(outline)}`
  ].join('\n')
}

function playBadge(width: number, height: number): string {
  const [x, y] = [width / 2, height / 2]
  // A third of the shorter side, but 18 at most: 200 by 90 gives 18, 60 by 30 gives 10.
  const r = Math.min(18, Math.min(width, height) / 3)
  const k = KAPPA * r
  // With r 18 the left edge lies 6.3 before the centre and the tip 9.9 after it.
  const triangle = [
    [x - 0.35 * r, y - 0.5 * r],
    [x + 0.55 * r, y],
    [x - 0.35 * r, y + 0.5 * r]
  ]
  // Four curves run counter-clockwise from the rightmost point. Q ends the transparency, so the
  // white triangle on top is opaque.
  return [
    `q /Half gs 0 g ${operands(x + r, y)} m`,
    `${operands(x + r, y + k, x + k, y + r, x, y + r)} c`,
    `${operands(x - k, y + r, x - r, y + k, x - r, y)} c`,
    `${operands(x - r, y - k, x - k, y - r, x, y - r)} c`,
    `${operands(x + k, y - r, x + r, y - k, x + r, y)} c f Q`,
    `1 g ${polygon(triangle)}`
  ].join('\n')
}
