// Document-level JavaScript.
import type { EngineHost } from '../host'
import { settled } from '../layer'

export function javascript(host: EngineHost, id: string): { name: string; script: string }[] {
  const doc = host.doc(id)
  try {
    const actions = settled(host.e.getDocumentJavaScriptActions(doc))
    return actions.map(({ name = '', script }) => ({ name, script }))
  } catch {
    // A document whose scripts can't be read runs none.
    return []
  }
}
