// Changing annotations. A change that doesn't affect the appearance leaves the appearance stream alone:
// regenerating it would lose fonts, colours and shapes of other programs that the engine can't draw.

import {
  CARET,
  CIRCLE,
  FILE_ATTACHMENT,
  FREE_TEXT,
  LINK,
  MEDIA_TYPES,
  NOTE,
  PRINTER_MARK,
  SOUND,
  SQUARE,
  STAMP,
  TEXT_MARKUP,
  THREE_D,
  TRAP_NET,
  WATERMARK
} from '../../common/annot-subtypes'
import type { EngineHost } from '../host'
import { layerError, settled } from '../layer'
import type { Annot } from '../types'
import { changeAnnotDict } from './annot-dictionary'
import { GEOMETRY, moveAnnot, offsetBetween } from './annot-moving'
import { setOpacity } from './annot-opacity'
import { checkColors, isWritable, placeAnnot, withAnnot, withUnicodeText } from './annotations'
import { drawPaperClip } from './file-attachment-annots'
import { FADED } from './layer-drawings'
import { restoreSlant, slantedQuads } from './slanted-markup'

/** Subtypes whose appearance is never generated anew. */
const KEPT = new Set([
  FILE_ATTACHMENT,
  SOUND,
  ...MEDIA_TYPES,
  PRINTER_MARK,
  TRAP_NET,
  WATERMARK,
  THREE_D
])

/** Properties that don't affect the appearance stream. */
const DETAILS = new Set([
  'author',
  'contents',
  'subject',
  'created',
  'modified',
  'flags',
  'custom',
  'inReplyToId',
  'replyType',
  'state',
  'stateModel',
  'pageIndex',
  'appearanceModes'
])

export function updateAnnot(host: EngineHost, id: string, page: number, annot: Annot): true {
  const record = host.page(id, page)
  const doc = host.doc(id)
  const { inReplyToId } = annot
  checkColors(annot)
  const isThere = (name: string) => withAnnot(host, id, page, name, () => true) ?? false
  if (!isThere(annot.id)) throw layerError('NotFound', 'annotation not found')
  const isKept = KEPT.has(annot.type)
  if (!(isKept || isWritable(annot)) || (inReplyToId && !isThere(inReplyToId)))
    throw layerError('CantSetAnnotContent', 'failed to update annotation')
  const current = withAnnot(host, id, page, annot.id, ptr =>
    host.e.readPageAnnotation(doc, host.docPtr(id), record, ptr)
  )
  const wanted = { ...annot, pageIndex: page }
  // Unchanged values aren't written back: the engine would lose time zones and remote destinations.
  for (const key of ['created', 'modified', 'target'] as const)
    if (current && same(current[key], annot[key])) delete wanted[key]
  const offset = current && offsetBetween(current, annot)
  if (current && (isKept || keepsAppearance(current, annot)))
    changeDetails(host, id, page, current, wanted)
  else if (current && !isOwn(host, id, page, annot.id) && keepsLook(current, annot) && offset) {
    changeDetails(host, id, page, current, { ...wanted, ...placeOf(current) })
    moveAnnot(host, id, page, annot.id, offset)
  } else {
    const keepsQuads =
      TEXT_MARKUP.has(annot.type) && same(current?.segmentRects, annot.segmentRects)
    const quads = keepsQuads && slantedQuads(host, id, page, annot.id)
    withUnicodeText(host, id, page, wanted, drawn =>
      settled(host.e.updatePageAnnotation(doc, record, drawn))
    )
    if (quads) restoreSlant(host, id, wanted, quads)
  }
  const { color, opacity = current?.opacity ?? 1 } = annot
  const isRecolored = annot.type === FILE_ATTACHMENT && !!color && color !== current?.color
  if (isRecolored) withAnnot(host, id, page, annot.id, ptr => drawPaperClip(host, ptr, color))
  if (FADED.has(annot.type) && (opacity !== current?.opacity || (isRecolored && opacity < 1)))
    setOpacity(host, id, page, annot.id, opacity)
  if (current) dropRichText(host, id, page, current, annot)
  return true
}

const placeOf = ({ rect, unrotatedRect }: Annot) => ({ rect, unrotatedRect })

/** Made since the document was last loaded, so drawing it again loses nothing and is quicker. */
function isOwn(host: EngineHost, id: string, page: number, name: string): boolean {
  const num = withAnnot(host, id, page, name, ptr => host.m.EPDFAnnot_GetObjectNumber(ptr))
  return !!num && !host.inUse?.isStored(num)
}

const TEXT_STYLE = ['fontFamily', 'fontSize', 'fontColor', 'textAlign'] as const

/** Other programs prefer rich text (/RC) and its style (/DS): they would go on showing what was before. */
function dropRichText(host: EngineHost, id: string, page: number, was: Annot, now: Annot): void {
  const isRestyled = TEXT_STYLE.some(key => was[key] !== now[key])
  const isReworded = (was.contents ?? '') !== (now.contents ?? '')
  const stale = (isRestyled ? ['RC', 'DS'] : isReworded ? ['RC'] : []).filter(key =>
    withAnnot(host, id, page, now.id, ptr => host.m.FPDFAnnot_HasKey(ptr, key))
  )
  if (!stale.length) return
  changeAnnotDict(host, id, page, now.id, dict => {
    for (const key of stale) dict.delete(key)
    return dict
  })
}

/** Writes the details and the rectangle of an annotation. */
function changeDetails(
  host: EngineHost,
  id: string,
  page: number,
  current: Annot,
  annot: Annot
): void {
  const change = (ptr: number, pagePtr: number): boolean => {
    const { e } = host
    if (!e.applyBaseAnnotationProperties(host.doc(id), host.page(id, page), pagePtr, ptr, annot))
      return false
    if (annot.state) e.setAnnotString(ptr, 'State', annot.state)
    if (annot.stateModel) e.setAnnotString(ptr, 'StateModel', annot.stateModel)
    return same(current.rect, annot.rect) || placeAnnot(host, id, page, ptr, annot.rect)
  }
  if (!withAnnot(host, id, page, annot.id, change))
    throw layerError('CantSetAnnotContent', 'failed to update annotation')
}

/** Whether it looks as before, apart from its geometry. */
function keepsLook(current: Annot, wanted: Annot): boolean {
  if (!current.appearanceModes && wanted.type !== LINK) return false
  if (current.type === FREE_TEXT && current.contents !== wanted.contents) return false
  const keys = Object.keys({ ...current, ...wanted }) as (keyof Annot)[]
  return keys.every(
    key =>
      DETAILS.has(key) ||
      GEOMETRY.has(key) ||
      same(current[key], wanted[key]) ||
      (key === 'opacity' && FADED.has(current.type))
  )
}

function keepsAppearance(current: Annot, wanted: Annot): boolean {
  const stays = (key: keyof Annot) =>
    same(current[key], wanted[key]) || (key === 'rect' && isMoved(current, wanted))
  return keepsLook(current, wanted) && [...GEOMETRY].every(stays)
}

/**
 * Whether an annotation without points of its own has moved and kept its size. Links may change it, and
 * stamps, whose appearance every reader scales to the rectangle.
 */
function isMoved(current: Annot, { rect }: Annot): boolean {
  if (current.type === LINK || (current.type === STAMP && !current.rotation)) return true
  const whole = [NOTE, FREE_TEXT, STAMP, CARET, SQUARE, CIRCLE].includes(current.type)
  return whole && !current.calloutLine && !current.rotation && same(current.rect.size, rect.size)
}

const same = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b)
