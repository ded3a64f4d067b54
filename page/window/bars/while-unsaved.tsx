// The marks that say that a document isn't saved.
import type { ComponentChildren } from 'preact'
import { useEffect, useState } from 'preact/hooks'
import type { Doc } from '../../core/document/doc'
import { isUnsaved } from '../../core/document/typing'

export function WhileUnsaved({ doc, children }: { doc: Doc; children: ComponentChildren }) {
  const isShown = isUnsaved(doc)
  const [, redraw] = useState(0)
  // The window isn't redrawn with every key.
  useEffect(() => {
    const look = () => isUnsaved(doc) !== isShown && redraw(count => count + 1)
    addEventListener('input', look)
    return () => removeEventListener('input', look)
  }, [doc, isShown])
  return isShown ? children : null
}
