// Changing annotations. Only what the user changed is written: the rest of the dictionary stays, and so
// does the appearance stream as long as its look isn't concerned.

import {
  FILE_ATTACHMENT,
  FREE_TEXT,
  LINK,
  MEDIA_TYPES,
  PRINTER_MARK,
  REDACTION,
  SOUND,
  STAMP,
  THREE_D,
  TRAP_NET,
  WATERMARK
} from '../../common/annot-subtypes'

import type { OpenDocument } from '../open-document'
import type { Annot } from '../types'
import { answer, cantWrite, checkColors, isWritable, turned } from './annot-creation'
import { changeAnnotDict } from './annot-dictionary'
import { missingAnnot } from './annot-ids'
import { GEOMETRY, movedQuads, offsetBetween, placeAnnot } from './annot-moving'
import { setOpacity } from './annot-opacity'
import { readAnnot } from './annot-reading'
import { FADED, writeEntries } from './annot-writing'
import { changeAnnot, placeOf } from './annotations'
import type { DrawnAnnot } from './appearance'
import { drawAnnot } from './appearance-writing'
import { LOOKS } from './looks/looks'
import { MADE_UP } from './open-annot'
import { restyle } from './restyling'
import { quadsOf } from './text-direction'

/** Subtypes that carry something; what they show is never drawn anew. */
const CARRIERS = new Set([
  FILE_ATTACHMENT,
  SOUND,
  ...MEDIA_TYPES,
  PRINTER_MARK,
  TRAP_NET,
  WATERMARK,
  THREE_D
])

/** Properties that are told by others, or by the annotation's place. */
const DERIVED = new Set<keyof Annot>([
  ...(['id', 'type', 'pageIndex', 'appearanceModes', 'isOnHiddenLayer'] as const),
  ...(['defaultStyle', 'richContent', 'segmentCorners', 'textTurns', 'dimension'] as const)
])

/** Properties that don't affect the appearance stream. */
const DETAILS = new Set<keyof Annot>([
  ...(['author', 'subject', 'created', 'modified', 'flags', 'custom', 'target'] as const),
  ...(['inReplyToId', 'replyType', 'state', 'stateModel'] as const)
])

export function updateAnnot(doc: OpenDocument, page: number, annot: Annot): true {
  doc.page(page)
  checkColors(annot)
  const { inReplyToId } = annot
  const current = changeAnnot(doc, page, annot.id, ({ ptr, isBare }) => {
    const record = readAnnot(doc.engine, placeOf(doc, page), ptr)
    return record && isBare ? bareRecord(record) : record
  })
  if (!current) throw missingAnnot()
  if (!isWritable(annot) && !CARRIERS.has(annot.type)) throw cantWrite()
  if (inReplyToId && !changeAnnot(doc, page, inReplyToId, () => true)) throw cantWrite()

  const changed = changedProperties(current, annot)
  const change = changeOfLook(current, annot, changed)
  const isRestyled =
    change.isRedrawn &&
    change.visible.length > 0 &&
    restyle(doc, page, { was: current, now: annot, changed: change.visible })
  const quads = quadsOf(doc, page, annot)
  changeAnnot(doc, page, annot.id, (open, pagePtr) => {
    const wanted: DrawnAnnot = { ...annot, quads }
    if (!changed.has('segmentRects')) wanted.quads = open.quads
    else if (change.offset) wanted.quads = movedQuads(open.quads, change.offset)
    writeEntries(open, turned(wanted), changed)
    if (changed.has('inReplyToId') || changed.has('replyType')) answer(open, pagePtr, annot)
    if (change.isRedrawn && !isRestyled)
      drawAnnot(open, LOOKS[annot.type]!, wanted, current.textTurns)
  })
  if (changed.has('rect') && !change.isRedrawn) placeAnnot(doc, page, annot)
  if (changed.has('opacity') && FADED.has(annot.type))
    setOpacity(doc, page, annot.id, annot.opacity ?? 1)
  dropStaleEntries(doc, page, annot, changed)
  return true
}

/**
 * Readers give a text box without an appearance stream a border. Once it has one, that must say so itself:
 * the border counts as changed.
 */
function bareRecord(record: Annot): Annot {
  const { type, strokeWidth } = record
  const hasBorder = type === FREE_TEXT && strokeWidth
  return { ...record, appearanceModes: 0, ...(hasBorder && { strokeWidth: 0 }) }
}

function changedProperties(current: Annot, wanted: Annot): Set<keyof Annot> {
  const keys = Object.keys({ ...current, ...wanted }) as (keyof Annot)[]
  return new Set(keys.filter(key => !DERIVED.has(key) && !same(current[key], wanted[key])))
}

const same = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b)

/** Whether the annotation has to be drawn again; `offset` says how far one has moved that hasn't. */
function changeOfLook(current: Annot, wanted: Annot, changed: Set<keyof Annot>) {
  const { type } = current
  const visible = [...changed].filter(key => !DETAILS.has(key) && !isUnseen(key, current))
  const isMoved = visible.every(key => GEOMETRY.has(key))
  const offset = isMoved ? offsetBetween(current, wanted) : null
  if (type === STAMP || !LOOKS[type]) return { isRedrawn: false, offset, visible }
  if (CARRIERS.has(type)) return { isRedrawn: changed.has('color'), offset, visible }
  // A link shows nothing of its own unless it says so; other readers draw what has no appearance.
  const isBare = !current.appearanceModes && !(type === LINK && isMoved)
  return { isRedrawn: isBare || (visible.length > 0 && !offset), offset, visible }
}

/** Text boxes and the captions of lines show their text; the others show theirs elsewhere. */
const isUnseen = (key: keyof Annot, { type, dimension }: Annot) =>
  (key === 'contents' && type !== FREE_TEXT && !dimension?.caption) ||
  (key === 'opacity' && FADED.has(type))

const TEXT_STYLE = ['fontFamily', 'fontSize', 'fontColor', 'textAlign'] as const

/**
 * Removes what would go on showing what was before: rich text (/RC) and its style (/DS), which other
 * programs prefer, the prepared overlay of a redaction mark, and the quadrilaterals that are left over.
 */
function dropStaleEntries(
  doc: OpenDocument,
  page: number,
  { id: name, type, segmentRects = [] }: Annot,
  changed: Set<keyof Annot>
): void {
  // By now the appearance stream is ours.
  const stale = [MADE_UP]
  if (changed.has('contents')) stale.push('RC')
  // By now /DA says how the text of a text box looks.
  const isRestyled = TEXT_STYLE.some(key => changed.has(key))
  if (isRestyled || (type === FREE_TEXT && changed.has('contents'))) stale.push('RC', 'DS')
  if (type === REDACTION && [...changed].some(key => !DETAILS.has(key))) stale.push('RO')
  if (!changed.size) return
  const found = changeAnnot(doc, page, name, annot => {
    const hasMore = changed.has('segmentRects') && annot.quads.length > segmentRects.length
    return { keys: stale.filter(key => annot.has(key)), hasMore }
  })
  if (!found?.keys.length && !found?.hasMore) return
  changeAnnotDict(doc, page, name, (dict, file) => {
    for (const key of found.keys) dict.delete(key)
    const quads = file.list(dict.get('QuadPoints'))
    return found.hasMore ? dict.set('QuadPoints', quads.slice(0, 8 * segmentRects.length)) : dict
  })
}
