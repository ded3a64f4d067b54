// Document-level JavaScript.

import type { OpenDocument } from '../open-document'

export function javascript(doc: OpenDocument): { name: string; script: string }[] {
  const { m, mem } = doc.engine
  const { docPtr } = doc.forReading()
  // PDFium answers -1 where the scripts can't be read.
  const count = Math.max(0, m.FPDFDoc_GetJavaScriptActionCount(docPtr))
  // An action that can't be loaded gives an empty script, so that the filter below drops it like
  // one without code.
  const scripts = Array.from({ length: count }, (_, i) => {
    const action = m.FPDFDoc_GetJavaScriptAction(docPtr, i)
    if (!action) return { name: '', script: '' }
    const name = mem.readUtf16((ptr, size) => m.FPDFJavaScriptAction_GetName(action, ptr, size))
    const script = mem.readUtf16((ptr, size) => m.FPDFJavaScriptAction_GetScript(action, ptr, size))
    // The handle is closed only after both strings are read from it, and before the next action is
    // loaded.
    m.FPDFDoc_CloseJavaScriptAction(action)
    return { name, script }
  })
  return scripts.filter(({ script }) => script)
}
