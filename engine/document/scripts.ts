// Document-level JavaScript.

import { settled } from '../layer'
import type { OpenDocument } from '../open-document'

export function javascript(doc: OpenDocument): { name: string; script: string }[] {
  const { record, engine } = doc.forReading()
  try {
    const actions = settled(engine.layer.getDocumentJavaScriptActions(record))
    return actions.map(({ name = '', script }) => ({ name, script }))
  } catch {
    // A document whose scripts can't be read runs none.
    return []
  }
}
