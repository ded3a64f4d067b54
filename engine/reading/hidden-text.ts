// Text on layers that are off. It is part of the page's text, so that search and redaction find it, but
// nobody sees it to select it.

import { OBJECT } from '../../common/page-objects'
import { ContentScanner } from '../content/content-scanner'
import { type LoadedPage, objectsOf, objectsOfForm } from '../content/loaded-page'
import { openMarks, PageContent } from '../content/page-content'
import { hiddenByLayers } from '../document/layer-visibility'
import { lookInto, readableFile } from '../file/document-edit'
import { named } from '../file/edited-file'
import { type PdfDict, Ref, readValue } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'

/** Forms may draw each other in circles. */
const MAX_DEPTH = 12

/** PDFium's handles of the text objects that layers hide. */
export function hiddenTexts(doc: OpenDocument, page: number, loaded: LoadedPage) {
  const hidden = new Set<number>()
  // Asking for the file as it is now would have it checked for damage, and written after each change.
  if (!lookInto(doc, file => file.catalog.has('OCProperties'), true)) return hidden
  const file = readableFile(doc)
  const isHidden = hiddenByLayers(file)

  const walk = (text: string, resources: PdfDict, handles: number[], isOff: boolean, depth = 0) => {
    const find = (kind: string, name: string) => named(file.dict(resources.get(kind)), name)
    const kindOf = (name: string) => file.resolve(file.dict(find('XObject', name)).get('Subtype'))
    const { objects } = new PageContent(text, {
      kindOf: name => kindOf(name) as string | undefined,
      alphasOf: () => [],
      isMasked: () => undefined
    })
    // PDFium has read the content otherwise than we have: nobody knows which object is which.
    if (objects.length !== handles.length) return
    const operation = (start: number, end: number) => {
      const scan = new ContentScanner(text.slice(start, end))
      scan.next()
      return scan
    }
    const hides = ({ start, end }: { start: number; end: number }) => {
      const scan = operation(start, end)
      if (scan.op !== 'BDC' || scan.operand(1) !== '/OC') return false
      const list = scan.operand()
      return isHidden(list.startsWith('/') ? find('Properties', list) : readValue(list, 0)?.value)
    }
    for (const [k, { type, at, end, mark }] of objects.entries()) {
      const isOwnOff = isOff || openMarks(mark).some(hides)
      if (type === OBJECT.text && isOwnOff) hidden.add(handles[k])
      if (type !== OBJECT.form || depth > MAX_DEPTH) continue
      const form = find('XObject', operation(at, end).operand())
      const dict = file.dict(form)
      const own = dict.has('Resources') ? file.dict(dict.get('Resources')) : resources
      const isFormOff = isOwnOff || isHidden(dict.get('OC'))
      walk(file.joined(form), own, objectsOfForm(doc.engine, handles[k]), isFormOff, depth + 1)
    }
  }
  const entries = file.dict(new Ref(doc.page(page).objectNumber))
  const resources = file.dict(file.inherited(entries, 'Resources'))
  walk(file.joined(entries.get('Contents')), resources, objectsOf(doc.engine, loaded), false)
  return hidden
}
