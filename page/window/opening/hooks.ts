// Looks at each document that opens, and keeps archival ones from being changed by accident.
import { app } from '../../core/app'
import { Doc } from '../../core/document/doc'
import { openHooks } from '../../core/files/hooks'
import { currentTool, setTool } from '../../viewer/tools/tools'

openHooks.push(() => {
  // Opened to be read or filled in, not to go on with the editing of the last one.
  if (currentTool()?.bar) setTool('select')
})

openHooks.push(doc => {
  // A command-line job shows no messages, and asks nothing.
  if (app.cli) return
  const look = async () => {
    const { allRead, checkOpened } = await import('./checks')
    await allRead(doc)
    if (doc.closed) return
    await doc.readUnits()
    await checkOpened(doc)
    await doc.checkObjects()
  }
  // A document without its messages can be used all the same.
  look().catch(failure => {
    if (!doc.closed && !doc.engine.dead) console.warn('The document was not looked at.', failure)
  })
})

Doc.guardHook = async doc => (await import('./archival')).mayEditArchival(doc)
