// Changes of an annotation that don't concern how it is drawn. Drawing it anew would cost the
// annotations of other programs their look: fonts, colours and shapes that the engine can't draw.
import { placeAnnot, withAnnot } from './annotations'
import type { EngineHost } from './host'
import type { Annot } from './types'

const NOTE = 1
const TEXT_BOX = 3
const STAMP = 13
const CARET = 14

/** What an annotation says but doesn't show. */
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

/** Writes the details and the place of an annotation; false when more than these have changed. */
export function changeDetails(host: EngineHost, id: string, page: number, annot: Annot): boolean {
  const record = host.page(id, page)
  const doc = host.doc(id)
  const done = withAnnot(host, id, page, annot.id, (ptr, pagePtr) => {
    const current = host.e.readPageAnnotation(doc, host.docPtr(id), record, ptr)
    if (!current?.appearanceModes || !looksTheSame(current, annot)) return false
    if (!host.e.applyBaseAnnotationProperties(doc, record, pagePtr, ptr, annot)) return false
    if (annot.state) host.e.setAnnotString(ptr, 'State', annot.state)
    if (annot.stateModel) host.e.setAnnotString(ptr, 'StateModel', annot.stateModel)
    return same(current.rect, annot.rect) || placeAnnot(host, id, page, ptr, annot.rect)
  })
  return done ?? false
}

function looksTheSame(current: Annot, wanted: Annot): boolean {
  if (current.type !== wanted.type) return false
  if (current.type === TEXT_BOX && current.contents !== wanted.contents) return false
  const keys = new Set([...Object.keys(current), ...Object.keys(wanted)]) as Set<keyof Annot>
  for (const key of keys) {
    if (DETAILS.has(key) || same(current[key], wanted[key])) continue
    if (key !== 'rect' || !isMoved(current, wanted)) return false
  }
  return true
}

/** Whether an annotation without points of its own has moved and kept its size. */
function isMoved(current: Annot, { rect }: Annot): boolean {
  const whole = [NOTE, TEXT_BOX, STAMP, CARET].includes(current.type)
  return whole && !current.calloutLine && !current.rotation && same(current.rect.size, rect.size)
}

const same = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b)
