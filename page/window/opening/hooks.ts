// Looks at each document that opens, and keeps archival ones from being changed by accident.
import { app } from '../../core/app'
import { type Doc, mayEditLocked } from '../../core/document/doc'
import { docOpened } from '../../core/files/hooks'
import { currentTool, setTool } from '../../viewer/tools/tools'

/** Lengths are wrong until the pages' units are known, so even a search doesn't put that off for long. */
const UNITS_WITHIN_MS = 500

docOpened.listen(() => {
  // Opened to be read or filled in, not to go on with the editing of the last one.
  if (currentTool()?.bar) setTool('select')
})

docOpened.listen(doc => {
  // A command-line job shows no messages, and asks nothing.
  if (app.cli) return
  const look = async () => {
    const { allRead, checkOpened } = await import('./checks')
    await allRead(doc)
    if (doc.closed) return
    await Promise.all([checkOpened(doc), readFurther(doc)])
  }
  // A document without its messages can be used all the same.
  look().catch(failure => {
    if (!doc.closed && !doc.engine.dead) console.warn('The document was not looked at.', failure)
  })
})

async function readFurther(doc: Doc): Promise<void> {
  // The pages in view are drawn first.
  await doc.engine.rested(UNITS_WITHIN_MS)
  if (doc.closed) return
  await doc.readUnits()
  await doc.checkObjects()
}

mayEditLocked.answer(async doc => (await import('./archival')).mayEditArchival(doc))
