// FileAttachment annotations: creating one with its paper clip appearance.

import { FILE_ATTACHMENT } from '../../common/annot-subtypes'
import { pdfDate } from '../file/pdf-dates'
import { parseHexColor } from '../geometry'
import type { EngineHost } from '../host'
import type { EngineRect } from '../types'
import { placeAnnot } from './annotations'

interface FileAttachmentSpec {
  /** The new annotation's name. */
  id: string
  rect: EngineRect
  author?: string
  contents?: string
  /** The file's name. */
  name: string
  color?: string
  data: Uint8Array
}

const CLIP_COLOR = '#2f6fb3'
/** The annotation flags Print, NoZoom and NoRotate. */
const FLAGS = 4 + 8 + 16

export function createFileAttachment(
  host: EngineHost,
  id: string,
  page: number,
  spec: FileAttachmentSpec
): true {
  host.page(id, page)
  return host.ctx(id).borrowPage(page, ({ pagePtr }) => {
    const annot = host.m.FPDFPage_CreateAnnot(pagePtr, FILE_ATTACHMENT)
    if (!annot) throw new Error('Vellumora could not add the attachment.')
    let stored = false
    try {
      stored = fill(host, id, page, annot, spec)
    } finally {
      if (!stored) host.m.FPDFPage_RemoveAnnot(pagePtr, host.m.FPDFPage_GetAnnotCount(pagePtr) - 1)
      host.m.FPDFPage_CloseAnnot(annot)
    }
    if (!stored) throw new Error('Vellumora could not store the file in the PDF.')
    return true
  })
}

/** Writes the annotation's entries; false when the file can't be stored. */
function fill(
  host: EngineHost,
  id: string,
  page: number,
  annot: number,
  { rect, color = CLIP_COLOR, ...spec }: FileAttachmentSpec
): boolean {
  const { m, mem, e } = host
  m.FPDFAnnot_SetFlags(annot, FLAGS)
  placeAnnot(host, id, page, annot, rect)
  e.setAnnotString(annot, 'NM', spec.id)
  if (spec.author) e.setAnnotString(annot, 'T', spec.author)
  e.setAnnotString(annot, 'Contents', spec.contents || spec.name)
  e.setAnnotString(annot, 'M', pdfDate(new Date()))
  const file = mem.withUtf16(spec.name, name => m.FPDFAnnot_AddFileAttachment(annot, name))
  if (!file) return false
  const { data } = spec
  const kept = mem.withBytes(data, ptr =>
    m.FPDFAttachment_SetFile(file, host.docPtr(id), ptr, data.length)
  )
  return kept && drawPaperClip(host, annot, color)
}

/** Gives the annotation this colour and a paper clip in it as its appearance. */
export function drawPaperClip({ m, mem, e }: EngineHost, annot: number, color: string): boolean {
  const rgb = parseHexColor(color)
  e.setAnnotationColor(annot, color, 0)
  const [left, top, right, bottom] = mem.with(16, ptr => {
    m.EPDFAnnot_GetRect(annot, ptr)
    return [0, 1, 2, 3].map(side => mem.f32(ptr, side))
  })
  const appearance = paperClip(left, bottom, right - left, top - bottom, rgb)
  return mem.withUtf16(appearance, ptr => m.FPDFAnnot_SetAP(annot, 0, ptr))
}

function paperClip(
  left: number,
  bottom: number,
  width: number,
  height: number,
  rgb: number[]
): string {
  const at = (x: number, y: number) => `${(x * width).toFixed(2)} ${(y * height).toFixed(2)}`
  return [
    `q 1 0 0 1 ${left.toFixed(2)} ${bottom.toFixed(2)} cm`,
    `${rgb.map(part => (part / 255).toFixed(3)).join(' ')} RG 1.4 w 1 J 1 j`,
    `${at(0.62, 0.3)} m ${at(0.62, 0.78)} l`,
    `${at(0.62, 0.92)} ${at(0.38, 0.92)} ${at(0.38, 0.78)} c`,
    `${at(0.38, 0.22)} l`,
    `${at(0.38, 0.06)} ${at(0.72, 0.06)} ${at(0.72, 0.22)} c`,
    `${at(0.72, 0.7)} l S Q`
  ].join('\n')
}
