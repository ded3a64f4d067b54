// PDFium shows an appearance that it imports through two more form XObjects. This takes them out again.

import { type PdfDict, type PdfValue, Ref } from './pdf-syntax'
import type { SavedFile, SavedObject } from './saved-file'

/** The name under which a wrapper has what it shows, and nothing else. */
const WRAPPED = 'EPDFWRAP'
const WRAPPERS = 2

/** Changes those of the objects that are about to be written. */
export function unwrapAppearances(now: SavedFile, changed: Map<number, SavedObject>): void {
  for (const { value } of [...changed.values()]) {
    const normal = value instanceof Map ? now.dict(value.get('AP')).get('N') : undefined
    const wrapper = normal instanceof Ref && changed.get(normal.num)
    if (!wrapper) continue
    const inner: Ref[] = []
    let form: PdfValue | undefined = normal
    for (let i = 0; i < WRAPPERS && form; i++) {
      form = wrappedIn(now, form)
      if (form) inner.push(form)
    }
    const shown = form instanceof Ref && changed.get(form.num)
    if (!shown || !(shown.value instanceof Map)) continue
    const dict: PdfDict = new Map(shown.value)
    const matrix = now.dict(normal).get('Matrix')
    if (matrix) dict.set('Matrix', matrix)
    changed.set(normal.num, { value: dict, data: shown.data })
    for (const { num } of inner) changed.delete(num)
  }
}

function wrappedIn(now: SavedFile, form: PdfValue): Ref | undefined {
  const names = now.dict(now.dict(now.dict(form).get('Resources')).get('XObject'))
  const wrapped = names.get(WRAPPED)
  return names.size === 1 && wrapped instanceof Ref ? wrapped : undefined
}
