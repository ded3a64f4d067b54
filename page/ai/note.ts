// An answer as a sticky note on the current page.
import { NOTE } from '../../common/annot-subtypes'
import { annotBase } from '../comments/records'
import { openNote } from '../comments/tools/notes'
import { app } from '../core/app'
import type { Doc } from '../core/document/doc'

const SIDE = 20
const COLOR = '#ffd54f'

export async function addAnswerAsNote(doc: Doc, contents: string): Promise<void> {
  const { page } = doc.view
  const rect = { x: Math.max(8, doc.pages[page]!.w - 2 * SIDE), y: 24, w: SIDE, h: SIDE }
  const note = annotBase(NOTE, rect, {
    contents,
    color: COLOR,
    strokeColor: COLOR,
    opacity: 1,
    // The engine's number for the icon "Comment".
    name: 0,
    flags: ['print', 'noZoom', 'noRotate'],
    subject: 'AI helper'
  })
  await doc.addAnnot(page, note, null, 'Add note')
  openNote(doc, note)
  app.toast(`Added as a note on page ${page + 1}.`)
}
