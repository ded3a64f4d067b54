// The tool with which the signer says where a certificate signature shows.
import type { Rect } from '../../../engine/types'
import { ontoPage } from '../../comments/tools/drawing/geometry'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { boxTool } from '../../viewer/tools/box-tool'
import { registerTool, setTool } from '../../viewer/tools/tools'
import '../../comments/tools/drawing/sketch.css'

export interface Placement {
  page: number
  rect: Rect
}

/** A smaller drag is a click, which makes a box of the usual size. */
const SMALLEST = { w: 20, h: 10 }
const USUAL = { w: 200, h: 60 }

let pending: { doc: Doc; answer: (placement: Placement | null) => void } | null = null

function answer(placement: Placement | null): void {
  pending?.answer(placement)
  pending = null
}

/** Null when the user turns to another tool or closes the document. */
export function waitForBox(doc: Doc): Promise<Placement | null> {
  answer(null)
  // These views have no pages to drag a box on.
  Object.assign(app.ui, { organize: false, reflow: null })
  if (doc.xfa) doc.xfa.show = false
  setTool('sig-place')
  app.toast('Drag a box on the page where the signature should appear.')
  const stopWatching = app.onUI(() => {
    if (doc.closed) setTool('select')
  })
  return new Promise<Placement | null>(resolve => {
    pending = { doc, answer: resolve }
  }).finally(stopWatching)
}

registerTool(
  boxTool({
    id: 'sig-place',
    label: 'Signature box',
    cls: 'tool-cross',
    hint: 'Drag a box where the signature should appear. Press Esc to cancel.',
    look: 'sketch-guide bold',
    done(dragged, _, { doc, page, from }) {
      if (pending?.doc.id === doc.id) {
        const isClick = dragged.w < SMALLEST.w || dragged.h < SMALLEST.h
        answer({ page, rect: ontoPage(isClick ? { ...from, ...USUAL } : dragged, doc.pages[page]) })
      } else if (pending)
        return app.toast(`You are signing ${pending.doc.name}. Drag the box there.`)
      setTool('select')
    },
    deactivate: () => answer(null)
  })
)
