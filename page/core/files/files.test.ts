// Opening, saving, closing and recovering in the store, with the real engine and files in memory.
import '../../window/file-hooks'
import assert from 'node:assert/strict'
import { afterEach, test } from 'node:test'
import { toLatin1 } from '../../../common/crypto/bytes'
import type { Annot } from '../../../engine/types'
import { LocalWorker, startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import { setPassword } from '../../protect/passwords/security'
import { app } from '../app'
import { Doc } from '../document/doc'
import { EngineError } from '../document/engine-client'
import { dropTyping, isUnsaved, openTyping, storeField, type Typing } from '../document/typing'
import { basename } from '../util'
import { closeWindow } from './files'
import { moveToNewWindow, openMovedDoc } from './moving'
import { autosave, offerRecovery, saveRecoveryCopy } from './recovery'
import { saveAction, saveDoc, saveEnded } from './saving'

const host = startPage()
await app.init()
app.saveSettings({ leftPane: null })

const note = (contents: string): Omit<Annot, 'id' | 'pageIndex'> => ({
  type: 1,
  rect: { origin: { x: 10, y: 10 }, size: { width: 20, height: 20 } },
  contents
})
const notes = async (doc: Doc) => (await doc.annots(0)).map(({ contents }) => contents)

async function open(path: string, pages = 1): Promise<Doc> {
  host.files.set(path, await makePdf(Array.from({ length: pages }, () => ({ text: [path] }))))
  const doc = await app.openPath(path)
  assert.ok(doc)
  return doc
}

/** Answers the questions that come up, in order; each must be asked. */
function answer(...answers: unknown[]): string[] {
  const asked: string[] = []
  const unsubscribe = app.onUI(() => {
    const [entry] = app.dialogs
    if (!entry) return
    asked.push(entry.name)
    if (answers.length === 1) unsubscribe()
    app.closeDialog(entry, answers.shift())
  })
  return asked
}

const notice = () => app.toasts.at(-1)?.text ?? ''
const recoveryFiles = () => [...host.files.keys()].filter(path => path.includes('/recovery/'))

afterEach(async () => {
  for (const doc of [...app.docs]) await app.closeDoc(doc, false)
  app.toasts = []
  host.files.clear()
})

test('a file opens once, whatever the case of its name', async () => {
  host.files.set('/docs/a.pdf', await makePdf([{}]))
  const [a, again] = await Promise.all([app.openPath('/docs/a.pdf'), app.openPath('/docs/a.pdf')])
  const b = await open('/docs/b.pdf')
  assert.equal(again, a)
  assert.equal(app.doc, b)
  assert.equal(await app.openPath('/DOCS/A.pdf'), a)
  assert.equal(app.doc, a)
  // Where both names are files, both open.
  assert.notEqual(await open('/docs/A.pdf'), a)
})

test('a long document shows before all of its pages are read', async () => {
  const sizes = Array.from({ length: 150 }, (_, i): [number, number] => [100, 200 + i])
  host.files.set('/docs/long.pdf', await makePdf(sizes.map(size => ({ size }))))
  const { postMessage } = LocalWorker.prototype
  let guessed: number | undefined
  LocalWorker.prototype.postMessage = function (...args) {
    if (args[0].op === 'info') guessed = app.doc?.pages.at(-1)?.h
    postMessage.apply(this, args)
  }
  const doc = await app.openPath('/docs/long.pdf')
  LocalWorker.prototype.postMessage = postMessage
  assert.equal(guessed, 299)
  assert.deepEqual(
    doc?.pages.map(({ w, h }) => [w, h]),
    sizes
  )
})

test('a file that is no PDF is refused with a sentence', async () => {
  host.expectError(/could not open junk\.pdf/)
  host.files.set('/docs/junk.pdf', new TextEncoder().encode('no pages here'))
  assert.equal(await app.openPath('/docs/junk.pdf'), null)
  assert.equal(
    notice(),
    'Vellumora could not open junk.pdf. The file is damaged or is not really a PDF.'
  )
  assert.equal(app.docs.length, 0)
  await assert.rejects(app.openPath('/docs/none.pdf'), /ENOENT/)
})

test('a file that ends the engine is refused, and its engine with it', async () => {
  const { postMessage } = LocalWorker.prototype
  LocalWorker.prototype.postMessage = function (...args) {
    this.deadly.add('open')
    postMessage.apply(this, args)
  }
  host.expectError(/bad\.pdf.*(memory access|engine stopped)/)
  host.files.set('/docs/bad.pdf', await makePdf([{}]))
  assert.equal(await app.openPath('/docs/bad.pdf'), null)
  LocalWorker.prototype.postMessage = postMessage
  assert.match(notice(), /^Vellumora could not open bad\.pdf\. The file is damaged/)
  assert.equal(LocalWorker.running.size, 0)
})

test('documents open where they were left, or as the settings say', async () => {
  const doc = await open('/docs/a.pdf', 5)
  Object.assign(doc.view, { page: 4, zoom: 2, fit: null, mode: 'single' })
  await app.closeDoc(doc)
  const again = await open('/docs/a.pdf', 3)
  assert.deepEqual([again.view.page, again.view.zoom, again.view.mode], [2, 2, 'single'])
  await app.saveSettings({ defaultZoom: '75', restoreView: false })
  await app.closeDoc(again)
  const { view } = await open('/docs/a.pdf')
  assert.deepEqual([view.zoom, view.fit, view.page], [0.75, null, 0])
  await app.saveSettings({ defaultZoom: 'width', restoreView: true })
})

test('saving writes the changes and clears the mark', async () => {
  const doc = await open('/docs/a.pdf')
  await doc.addAnnot(0, note('kept'))
  assert.equal(host.title, 'a.pdf • - Vellumora')
  await app.saveSettings({ backupOnSave: true })
  const before = host.files.get('/docs/a.pdf')
  assert.equal(await saveDoc(doc), true)
  await app.saveSettings({ backupOnSave: false })
  assert.deepEqual(host.files.get('/docs/a (backup).pdf'), before)
  assert.equal(host.title, 'a.pdf - Vellumora')
  assert.equal(notice(), 'Saved a.pdf')
  await app.closeDoc(doc)
  assert.deepEqual(await notes((await app.openPath('/docs/a.pdf'))!), ['kept'])
})

test('a notice that asks to save goes with the next one, the save, an undo and the document', async () => {
  const [doc, other] = [await open('/docs/a.pdf'), await open('/docs/b.pdf')]
  app.toast('The other file will be smaller.', 'ok', saveAction(other))
  app.toast('The password is set.', 'ok', saveAction(doc))
  app.toast('Security will be removed.', 'ok', saveAction(doc))
  const notices = () => app.toasts.map(({ text }) => text)
  assert.deepEqual(notices(), ['The other file will be smaller.', 'Security will be removed.'])
  assert.equal(await saveDoc(doc), true)
  assert.deepEqual(notices(), ['The other file will be smaller.', 'Saved a.pdf'])
  await doc.addAnnot(0, note('undone'))
  app.toast('A note was added.', 'ok', saveAction(doc))
  await doc.undo()
  app.toast('Words are marked.', 'ok', { label: 'Apply', run() {}, docId: other.id })
  await app.closeDoc(other, false)
  assert.deepEqual(notices(), ['Saved a.pdf'])
})

test('a file that another program has changed is replaced only when the user wants that', async () => {
  const doc = await open('/docs/a.pdf')
  await doc.addAnnot(0, note('mine'))
  assert.equal(await saveDoc(doc), true)
  const theirs = await makePdf([{ text: ['Written elsewhere'] }, {}])
  host.files.set('/docs/a.pdf', theirs)
  answer(2)
  assert.equal(await saveDoc(doc), false)
  assert.equal(host.files.get('/docs/a.pdf'), theirs)
  const asked = answer(0)
  let proposed: string | undefined
  host.bridge.saveDialog = async ({ defaultPath }) => {
    proposed = defaultPath
    return '/docs/b.pdf'
  }
  assert.equal(await saveDoc(doc), true)
  assert.deepEqual(
    [asked, proposed, doc.path, host.files.get('/docs/a.pdf')],
    [['ask'], '/docs/a (copy).pdf', '/docs/b.pdf', theirs]
  )
  host.files.set('/docs/b.pdf', theirs)
  answer(1)
  assert.equal(await saveDoc(doc), true)
  assert.notEqual(host.files.get('/docs/b.pdf'), theirs)
  assert.equal(await saveDoc(doc), true)
})

test('what is changed while a file is written is still to be saved', async () => {
  const doc = await open('/docs/a.pdf')
  await doc.addAnnot(0, note('first'))
  const { writeFile } = host.bridge
  host.bridge.writeFile = async (path, bytes) => {
    doc.dirty = true
    return writeFile!(path, bytes)
  }
  assert.equal(await saveDoc(doc), true)
  host.bridge.writeFile = writeFile
  assert.equal(doc.dirty, true)
})

test('a save waits for the change that is under way', async () => {
  const doc = await open('/docs/a.pdf')
  const pause = new Promise(resolve => setTimeout(resolve, 50))
  const change = doc.change('Two notes', async () => {
    await doc.engine.call('createAnnot', doc.id, 0, note('one'))
    await pause
    await doc.engine.call('createAnnot', doc.id, 0, note('two'))
  })
  await new Promise(setImmediate)
  await Promise.all([change, saveDoc(doc)])
  await app.closeDoc(doc)
  assert.deepEqual(await notes((await app.openPath('/docs/a.pdf'))!), ['one', 'two'])
})

test('a save writes what stands there when it is asked for', async () => {
  const doc = await open('/docs/a.pdf')
  await doc.addAnnot(0, note('one'))
  const { stat } = host.bridge
  let undo: Promise<void> | undefined
  host.bridge.stat = async path => {
    // The disk answers slowly, and somebody undoes meanwhile.
    await new Promise(setImmediate)
    await (undo ??= doc.undo())
    return stat!(path)
  }
  assert.equal(await saveDoc(doc), true)
  host.bridge.stat = stat
  assert.deepEqual([await notes(doc), doc.dirty], [[], true])
  await app.closeDoc(doc, false)
  assert.deepEqual(await notes((await app.openPath('/docs/a.pdf'))!), ['one'])
})

const WHILE_SAVING: [answer: string, closes: boolean, saves: boolean][] = [
  ['Wait', true, true],
  ["Don't save", true, false],
  ['Cancel', false, true]
]

for (const [choice, [name, closes, saves]] of WHILE_SAVING.entries())
  test(`closing while a save is under way, answered with "${name}"`, async () => {
    const doc = await open('/docs/a.pdf')
    const before = host.files.get('/docs/a.pdf')
    await doc.addAnnot(0, note('one'))
    const { writeFile } = host.bridge
    let write = () => {}
    const mayWrite = new Promise<void>(resolve => {
      write = resolve
    })
    host.bridge.writeFile = async (...args) => {
      await mayWrite
      return writeFile!(...args)
    }
    const saving = saveDoc(doc)
    const asked = answer(choice)
    const closing = app.closeDoc(doc)
    while (!asked.length) await new Promise(setImmediate)
    host.bridge.writeFile = writeFile
    if (saves) write()
    assert.deepEqual([await closing, doc.closed, await saving], [closes, closes, saves])
    assert.equal(host.files.get('/docs/a.pdf') !== before, saves)
  })

test('a failed save keeps the old file, the mark and the document', async () => {
  const doc = await open('/docs/a.pdf')
  await doc.addAnnot(0, note('unsaved'))
  const before = host.files.get('/docs/a.pdf')
  const { writeFile } = host.bridge
  host.bridge.writeFile = async () => {
    throw new Error('EBUSY: resource busy')
  }
  host.expectError(/could not save the file\. EBUSY/)
  const asked = answer(0)
  assert.equal(await app.closeDoc(doc), false)
  host.bridge.writeFile = writeFile
  assert.deepEqual(asked, ['ask'])
  assert.match(notice(), /could not save the file\. The file is open in another program/)
  assert.deepEqual([doc.dirty, doc.closed, host.files.get('/docs/a.pdf')], [true, false, before])
})

const AFTER_A_FAILURE: Record<string, (doc: Doc) => Promise<boolean>> = {
  Save: doc => saveDoc(doc),
  'Save As': doc => saveDoc(doc, '/docs/b.pdf'),
  'Save in the question before closing': doc => {
    answer(0)
    return app.closeDoc(doc)
  }
}

for (const [name, save] of Object.entries(AFTER_A_FAILURE))
  test(`${name} goes on while a save before it fails its read-back`, async t => {
    const doc = await open('/docs/a.pdf')
    await doc.addAnnot(0, note('kept'))
    const { saveBytes } = doc
    const failure = new EngineError('The file is not whole.', 'unreadable')
    const written = t.mock.method(doc, 'saveBytes', saveBytes)
    written.mock.mockImplementationOnce(() => Promise.reject(failure))
    const { writeFile } = host.bridge
    t.after(() => Object.assign(host.bridge, { writeFile }))
    // A real disk answers only when the page's thread has nothing else to do.
    host.bridge.writeFile = async (...file) => {
      await new Promise(setImmediate)
      return writeFile!(...file)
    }
    host.expectError(/could not save the file\. The file is not whole/)
    assert.deepEqual(await Promise.all([saveDoc(doc), save(doc)]), [false, true])
    await app.closeDoc(doc)
    assert.deepEqual(await notes((await app.openPath(doc.path!))!), ['kept'])
  })

test('a save that follows "Save As" goes to the new file, and leaves the old one alone', async () => {
  const doc = await open('/docs/a.pdf')
  const before = host.files.get('/docs/a.pdf')
  await doc.addAnnot(0, note('one'))
  const elsewhere = saveDoc(doc, '/docs/b.pdf')
  await doc.addAnnot(0, note('two'))
  assert.deepEqual(await Promise.all([elsewhere, saveDoc(doc)]), [true, true])
  assert.deepEqual([doc.path, host.files.get('/docs/a.pdf')], ['/docs/b.pdf', before])
  await app.closeDoc(doc)
  assert.deepEqual(await notes((await app.openPath('/docs/b.pdf'))!), ['one', 'two'])
})

test('a save that was given up stays so when its server answers again', async t => {
  const doc = await open('/docs/a.pdf')
  await doc.addAnnot(0, note('mine'))
  const { stat } = host.bridge
  t.after(() => Object.assign(host.bridge, { stat }))
  let answerAgain = () => {}
  const silence = new Promise<void>(resolve => {
    answerAgain = resolve
  })
  let hasAnswered: Promise<unknown> | undefined
  host.bridge.stat = path => {
    const facts = silence.then(() => stat!(path))
    hasAnswered = facts
    return facts
  }
  const saving = saveDoc(doc)
  while (!app.sideTasks.length) await new Promise(resolve => setTimeout(resolve, 20))
  app.sideTasks[0]!.cancel()
  assert.equal(await saving, false)
  const theirs = await makePdf([{ text: ['Written elsewhere'] }, {}])
  host.files.set('/docs/a.pdf', theirs)
  answerAgain()
  await hasAnswered
  await doc.settled(1000)
  await new Promise(setImmediate)
  assert.deepEqual([app.dialogs, host.files.get('/docs/a.pdf')], [[], theirs])
})

test('a disk that does not answer holds up its own save only', async () => {
  const [a, b] = [await open('/docs/a.pdf'), await open('/docs/b.pdf')]
  const { writeFile } = host.bridge
  let stopped = ''
  host.bridge.stopRequest = async key => void (stopped = key)
  host.bridge.writeFile = (path, bytes) =>
    path === '/docs/a.pdf' ? new Promise(() => {}) : writeFile!(path, bytes)
  await a.addAnnot(0, note('first'))
  const saving = saveDoc(a)
  while (!app.sideTasks.length) await new Promise(resolve => setTimeout(resolve, 20))
  // The document can be changed, copied and saved elsewhere meanwhile, and so can all others.
  await a.addAnnot(0, note('second'))
  await b.addAnnot(0, note('other'))
  await autosave()
  assert.equal(recoveryFiles().length, 4)
  assert.equal(await saveDoc(b), true)
  app.sideTasks[0]!.cancel()
  assert.deepEqual([await saving, a.dirty, app.sideTasks.length], [false, true, 0])
  assert.match(stopped, /^save /)
  assert.equal(await saveDoc(a, '/docs/c.pdf'), true)
  host.bridge.writeFile = writeFile
})

test('no document is saved over another one that is open', async () => {
  const a = await open('/docs/a.pdf')
  await open('/docs/b.pdf')
  const before = host.files.get('/docs/b.pdf')
  assert.equal(await saveDoc(a, '/docs/b.pdf'), false)
  assert.match(notice(), /b\.pdf is open/)
  assert.deepEqual([a.path, host.files.get('/docs/b.pdf')], ['/docs/a.pdf', before])
})

test('the window closes only when every document may', async () => {
  const a = await open('/docs/a.pdf')
  const b = await open('/docs/b.pdf')
  b.dirty = true
  answer(2)
  assert.equal(await closeWindow(), false)
  assert.deepEqual([a.closed, b.closed, host.closed], [true, false, false])
  answer(1)
  assert.equal(await closeWindow(), true)
  assert.deepEqual([host.closed, host.settings.session], [true, ['/docs/b.pdf']])
})

test('a file that comes in while the window closes keeps it open', async () => {
  await open('/docs/a.pdf')
  host.files.set('/docs/late.pdf', await makePdf([{}]))
  host.closed = false
  const closing = closeWindow()
  const late = app.openPath('/docs/late.pdf')
  assert.deepEqual([await closing, host.closed, (await late)?.closed], [false, false, false])
})

test('Cancel ends the opening of a file that keeps the engine busy', async t => {
  host.files.set('/docs/long.pdf', await makePdf([{}]))
  const post = LocalWorker.prototype.postMessage
  t.mock.method(LocalWorker.prototype, 'postMessage', function (this: LocalWorker, ...message) {
    // This one is never answered.
    if (message[0].op === 'open') setImmediate(() => app.busy?.cancel?.())
    else post.apply(this, message)
  } as typeof post)
  assert.equal(await app.openPath('/docs/long.pdf'), null)
  assert.deepEqual([app.docs, app.toasts], [[], []])
})

test('a dialog goes with the document that it was opened over', async () => {
  const a = await open('/a.pdf')
  const b = await open('/b.pdf')
  app.setActive(0)
  const crop = app.dialog('crop')
  b.dirty = true
  const closing = closeWindow()
  assert.equal(await crop, null)
  answer(2)
  assert.equal(await closing, false)
  assert.deepEqual([a.closed, app.dialogs], [true, []])
})

test('a document shows while the user is asked about it', async () => {
  const [a, b] = [await open('/a.pdf'), await open('/b.pdf')]
  a.dirty = true
  answer(2)
  assert.equal(await app.closeDoc(a), false)
  assert.equal(app.doc, a)
  app.setActive(1)
  answer(1)
  assert.equal(await app.closeDoc(a), true)
  assert.equal(app.doc, b)
})

test('the tab beside a closed one comes forward', async () => {
  const [a, b, c] = [await open('/a.pdf'), await open('/b.pdf'), await open('/c.pdf')]
  app.setActive(1)
  await app.closeDoc(b)
  assert.equal(app.doc, c)
  await app.closeDoc(c)
  assert.equal(app.doc, a)
  await app.closeDoc(a)
  assert.deepEqual([app.doc, host.title], [null, 'Vellumora'])
})

test('a changed document gets one copy, which goes when it is saved or closed', async () => {
  const doc = await open('/docs/a.pdf')
  await autosave()
  assert.deepEqual(recoveryFiles(), [])
  await doc.addAnnot(0, note('new'))
  await autosave()
  assert.equal(recoveryFiles().length, 2)
  host.files.delete(recoveryFiles()[0]!)
  doc.touch()
  await autosave()
  assert.equal(recoveryFiles().length, 1)
  await saveDoc(doc)
  assert.equal(recoveryFiles().length, 0)
})

/** In which order the disk finishes the recovery copies that are being written. */
const FINISHED: Record<string, (held: (() => void)[]) => (() => void) | undefined> = {
  'one after the other': held => held.shift(),
  'the last one first': held => held.pop()
}

for (const [order, next] of Object.entries(FINISHED))
  test(`no copy without the password outlives it when copies are written slowly, ${order}`, async t => {
    const doc = await open('/docs/a.pdf')
    const { writeFile } = host.bridge
    t.after(() => Object.assign(host.bridge, { writeFile }))
    const held: (() => void)[] = []
    host.bridge.writeFile = async (path, ...more) => {
      if (path.endsWith(`${doc.id}.pdf`)) await new Promise<void>(resolve => held.push(resolve))
      return writeFile!(path, ...more)
    }
    const finish = async (work: Promise<unknown>[]) => {
      const all = Promise.all(work).then(() => true)
      const tick = () => new Promise<false>(resolve => setImmediate(resolve, false))
      while (!(await Promise.race([all, tick()]))) next(held)?.()
    }
    const copy = async (text: string) => {
      await doc.addAnnot(0, note(text))
      return saveRecoveryCopy(doc)
    }
    const first = copy('one')
    while (!held.length) await new Promise(setImmediate)
    assert.equal(await saveDoc(doc), true)
    await finish([first, copy('two'), copy('three')])
    await finish([setPassword(doc, { user: 'u', owner: 'o', perms: 0 })])
    const left = recoveryFiles().filter(path => path.endsWith('.pdf'))
    assert.deepEqual(
      left.map(path => toLatin1(host.files.get(path)!).includes('/Encrypt')),
      [true]
    )
    await finish([saveDoc(doc).then(() => app.closeDoc(doc))])
    assert.deepEqual(recoveryFiles(), [])
  })

test('a copy of what is being typed leaves the document as it was', async () => {
  const first = await open('/docs/a.pdf')
  await first.addAnnot(0, note('by another program'))
  await saveDoc(first)
  await app.closeDoc(first)
  const doc = (await app.openPath('/docs/a.pdf'))!
  const [annot] = await doc.annots(0)
  let text = ''
  const typing: Typing<string> = {
    doc,
    text: () => text,
    write: (into, contents) => into.updateAnnot(0, annot!, { ...annot!, contents }),
    leave() {},
    giveUp() {}
  }
  openTyping(typing)
  // What can't be set leaves nothing half done, and costs the other field nothing.
  let unset = ''
  const failing: Typing<string> = {
    ...typing,
    text: () => unset,
    async write(into) {
      await into.deleteAnnots(0, await into.annots(0))
      throw new Error('No font on this computer can write it.')
    }
  }
  openTyping(failing)
  unset = 'unset'
  text = 'half a wor'
  await autosave()
  assert.deepEqual(await doc.saveBytes(), host.files.get('/docs/a.pdf'))
  const copy = recoveryFiles().find(path => path.endsWith('.pdf'))!
  assert.deepEqual(await notes((await app.openPath(copy))!), ['half a wor'])
  // Nobody wants back what was given up.
  dropTyping(failing)
  dropTyping(typing)
  while (recoveryFiles().length) await new Promise(setImmediate)
})

/** How a text may be impossible to store, and what the notice says of it. */
const UNSTORABLE: Record<string, [typing: Partial<Typing<string>>, reason: string]> = {
  'a field refuses': [{ refusal: () => 'Type a number.' }, 'Type a number.'],
  'a field cannot write': [{}, 'No font on this computer can write it.'],
  'a paragraph cannot take': [{ closesWhenWritten: true }, 'No font on this computer can write it.']
}

for (const [name, [kind, reason]] of Object.entries(UNSTORABLE))
  test(`what ${name} keeps nothing else from being saved`, async () => {
    if (!kind.refusal) host.expectError(/Saved a\.pdf without what you typed last/)
    const doc = await open('/docs/a.pdf')
    let text = ''
    const typing: Typing<string> = {
      doc,
      text: () => text,
      async write(into) {
        // A change of the document itself leaves nothing when it fails.
        if (into !== doc) await into.addAnnot(0, note('half done'))
        throw new Error(reason)
      },
      leave() {},
      giveUp: () => dropTyping(typing),
      ...kind
    }
    let other = ''
    const sound: Typing<string> = {
      ...typing,
      refusal: undefined,
      text: () => other,
      write: (into, contents) => into.addAnnot(0, note(contents))
    }
    openTyping(typing)
    openTyping(sound)
    const saved = async () => {
      const copy = new Doc()
      await copy.open(host.files.get('/docs/a.pdf')!)
      return notes(copy)
    }
    await doc.addAnnot(0, note('first'))
    ;[text, other] = ['unset', 'second']
    assert.equal(await saveDoc(doc), true)
    assert.equal(notice(), `Saved a.pdf without what you typed last. ${reason}`)
    assert.deepEqual(await saved(), ['first', 'second'])
    assert.deepEqual([text, isUnsaved(doc)], ['unset', true])

    // Typing goes on, and whoever moves or closes the document is asked.
    text = 'unset still'
    const asked = answer(null, 2)
    await moveToNewWindow(doc)
    assert.equal(await app.closeDoc(doc), false)
    assert.equal(asked.length, 2)
    // Once it can be stored, it is.
    typing.refusal = undefined
    typing.write = (into, contents) => into.addAnnot(0, note(contents))
    app.toasts = []
    assert.equal(await saveDoc(doc), true)
    assert.equal(notice(), 'Saved a.pdf')
    assert.deepEqual(await saved(), ['first', 'second', 'unset still'])
    assert.equal(isUnsaved(doc), false)
  })

test('a save that has begun before an editor has ended leaves nothing unsaved', async () => {
  const doc = await open('/docs/a.pdf')
  let noteTaken = () => {}
  let noteEnded = () => {}
  const taken = new Promise<void>(resolve => (noteTaken = resolve))
  const ended = new Promise<void>(resolve => (noteEnded = resolve))
  let text = ''
  let saving: Promise<unknown> | undefined
  const typing: Typing<string> = {
    doc,
    text: () => text,
    async write(into, contents) {
      await into.addAnnot(0, note(contents))
      if (into !== doc) return
      text = ''
      saving = saveDoc(doc)
      await taken
    },
    leave() {},
    giveUp() {},
    closesWhenWritten: true
  }
  openTyping(typing)
  text = 'one'
  await saveDoc(doc)
  text = 'one two'
  const saveBytes = doc.saveBytes.bind(doc)
  doc.saveBytes = async date => {
    const bytes = await saveBytes(date)
    noteTaken()
    await ended
    return bytes
  }
  await storeField(typing)
  noteEnded()
  await saving
  assert.equal(doc.dirty, false)
  await app.closeDoc(doc)
  assert.deepEqual(await notes((await app.openPath('/docs/a.pdf'))!), ['one two'])
})

test('the next start offers what was not saved, and keeps it until it is safe', async () => {
  const doc = await open('/docs/a.pdf')
  await doc.addAnnot(0, note('nearly lost'))
  await autosave()
  const left = recoveryFiles().map(path => [path, host.files.get(path)!] as const)
  await app.closeDoc(doc, false)
  for (const [path, bytes] of left) host.files.set(path, bytes)

  host.locks.clear()
  answer(2)
  await offerRecovery()
  assert.equal(recoveryFiles().length, 2)
  host.locks.clear()
  const asked = answer(0)
  await offerRecovery()
  assert.deepEqual(asked, ['ask'])
  assert.deepEqual(await notes(app.doc!), ['nearly lost'])
  assert.deepEqual([app.doc!.path, app.doc!.dirty], ['/docs/a.pdf', true])
  // Another accident would find a new copy in place of the old one.
  assert.deepEqual(
    recoveryFiles().map(path => path.includes(app.doc!.id)),
    [true, true]
  )
})

test('a long recovered document asks before it closes, also while it is still being read', async t => {
  host.files.set('/user/recovery/long.pdf', await makePdf(Array(150).fill({})))
  host.locks.clear()
  const asked = answer(0, 2)
  const closed: boolean[] = []
  t.mock.method(Doc.prototype, 'readPages', async function (this: Doc) {
    closed.push(await app.closeDoc(this))
  })
  await offerRecovery()
  assert.deepEqual([asked.length, closed, recoveryFiles().length], [2, [false], 2])
})

test('work that is still to be recovered may go when its file gets a password', async () => {
  const first = await open('/docs/a.pdf')
  await first.addAnnot(0, note('nearly lost'))
  await autosave()
  const left = recoveryFiles().map(path => [path, host.files.get(path)!] as const)
  await app.closeDoc(first, false)
  for (const [path, bytes] of left) host.files.set(path, bytes)
  host.locks.clear()
  answer(2)
  await offerRecovery()
  const doc = (await app.openPath('/docs/a.pdf'))!
  await setPassword(doc, { user: 'u', owner: 'o', perms: 0 })
  const asked = answer(true)
  assert.equal(await saveDoc(doc), true)
  assert.deepEqual([asked.length, recoveryFiles()], [1, []])
})

test('copies of documents that are open in a window are not offered', async () => {
  const doc = await open('/docs/a.pdf')
  await doc.addAnnot(0, note('open elsewhere'))
  await autosave()
  await offerRecovery()
  assert.deepEqual([app.dialogs.length, recoveryFiles().length], [0, 2])
})

test('of what a killed window left, whole copies are offered and the rest goes', async () => {
  const copy = await makePdf([{ text: ['Saved in the last moment'] }])
  const left = (name: string, bytes: Uint8Array = new Uint8Array(1)) =>
    host.files.set(`/user/recovery/${name}`, bytes.slice())
  left('no-record.pdf', copy)
  left('broken-record.pdf', copy)
  left('broken-record.json')
  left('broken-record.pdf.half')
  left('no-copy.json')
  left('half.pdf.part')
  answer(2)
  await offerRecovery()
  assert.deepEqual(recoveryFiles().map(basename), [
    'no-record.pdf',
    'broken-record.pdf',
    'broken-record.json'
  ])
  host.locks.clear()
  answer(0)
  await offerRecovery()
  assert.deepEqual(
    app.docs.map(({ name, count, dirty }) => [name, count, dirty]),
    [
      ['Recovered document.pdf', 1, true],
      ['Recovered document.pdf', 1, true]
    ]
  )
})

test('recovered work takes the place of its file, if that was opened again', async () => {
  const doc = await open('/docs/a.pdf')
  await doc.addAnnot(0, note('newer'))
  await autosave()
  const left = recoveryFiles().map(path => [path, host.files.get(path)!] as const)
  await app.closeDoc(doc, false)
  for (const [path, bytes] of left) host.files.set(path, bytes)
  host.locks.clear()
  await app.openPath('/docs/a.pdf')
  answer(0)
  await offerRecovery()
  assert.deepEqual(await Promise.all(app.docs.map(notes)), [['newer']])
})

test('what is cancelled once it is written is no change of another program', async t => {
  const doc = await open('/docs/a.pdf')
  await doc.addAnnot(0, note('mine'))
  const { writeFile } = host.bridge
  t.after(() => Object.assign(host.bridge, { writeFile }))
  host.bridge.writeFile = async (...file) => {
    await writeFile!(...file)
    while (!app.sideTasks.length) await new Promise(setImmediate)
    app.sideTasks[0]!.cancel()
    return true
  }
  assert.equal(await saveDoc(doc), false)
  await new Promise(setImmediate)
  assert.deepEqual([doc.dirty, app.toasts], [true, []])
  Object.assign(host.bridge, { writeFile })
  assert.equal(await saveDoc(doc), true)
})

test('whoever waits for the end of a save finds the file that it has written', async t => {
  const doc = await open('/docs/a.pdf')
  await doc.addAnnot(0, note('mine'))
  const before = host.files.get('/docs/a.pdf')
  const { writeFile } = host.bridge
  t.after(() => Object.assign(host.bridge, { writeFile }))
  const found = new Promise(resolve => {
    host.bridge.writeFile = async (...file) => {
      resolve(saveEnded(doc).then(() => host.files.get('/docs/a.pdf')))
      await new Promise(setImmediate)
      return writeFile!(...file)
    }
  })
  assert.equal(await saveDoc(doc), true)
  assert.notEqual(await found, before)
})

test('recovered work asks before it replaces a file that was changed since', async () => {
  const doc = await open('/docs/a.pdf')
  await doc.addAnnot(0, note('mine'))
  await autosave()
  const left = recoveryFiles().map(path => [path, host.files.get(path)!] as const)
  await app.closeDoc(doc, false)
  for (const [path, bytes] of left) host.files.set(path, bytes)
  host.locks.clear()
  const theirs = await makePdf([{ text: ['Written elsewhere'] }, {}])
  host.files.set('/docs/a.pdf', theirs)
  answer(0)
  await offerRecovery()
  answer(2)
  assert.equal(await saveDoc(app.doc!), false)
  assert.equal(host.files.get('/docs/a.pdf'), theirs)
})

/** As if its engine stopped too soon after a change to have told it. */
const stopKeeping = ({ kept }: Doc) =>
  Object.defineProperties(kept, {
    isCurrent: { value: false, configurable: true },
    newest: { value: null, configurable: true }
  })

/** Ends the document's engine and waits until it has another. */
async function endEngine(doc: Doc): Promise<void> {
  const { engine } = doc
  stopKeeping(doc)
  host.expectError(/stopped on a\.pdf/)
  ;(engine.worker as LocalWorker).deadly.add('info')
  await assert.rejects(doc.refreshInfo())
  while (app.toasts.length === 0) await new Promise(setImmediate)
}

test('a document whose engine died goes on from its newest copy', async () => {
  const doc = await open('/docs/a.pdf', 3)
  await doc.addAnnot(0, note('copied'))
  await autosave()
  await doc.addAnnot(0, note('lost'))
  doc.view.page = 2
  await endEngine(doc)
  assert.match(notice(), /reopened your work as it was at .*Undo starts again/)
  assert.deepEqual(await notes(doc), ['copied'])
  assert.deepEqual([doc.dirty, doc.canUndo, doc.view.page], [true, false, 2])

  app.toasts = []
  await endEngine(doc)
  assert.match(notice(), /keeps stopping on a\.pdf/)
  // Neither a question nor an open editor holds it back, since nothing more can be saved.
  let text = ''
  openTyping({
    doc,
    text: () => text,
    write: () => assert.fail(),
    leave: () => assert.ok(doc.closed),
    giveUp() {}
  })
  text = 'typed'
  assert.equal(await app.closeDoc(doc), true)
  // Its copy is all that is left of the work.
  assert.equal(recoveryFiles().length, 2)
  await app.toasts.at(-1)?.action?.run()
  assert.deepEqual([await notes(app.doc!), app.doc!.dirty], [['copied'], true])
})

test('a document reopens whichever password its copy or its file has', async () => {
  const protect = (doc: Doc, user: string) =>
    setPassword(doc, { user, owner: `${user}-owner`, perms: 0xffffffff })
  const doc = await open('/docs/a.pdf')
  await protect(doc, 'first')
  await autosave()
  await doc.undo()
  await endEngine(doc)
  assert.deepEqual([doc.info?.encrypted, doc.protection.password], [true, 'first-owner'])

  await saveDoc(doc)
  await protect(doc, 'second')
  app.toasts = []
  doc.lastRestart = 0
  await endEngine(doc)
  assert.match(notice(), /reopened the file as it was last saved/)
  assert.equal(doc.protection.password, 'first-owner')
})

test('an engine that dies before any copy leaves the file as it was saved', async () => {
  const doc = await open('/docs/a.pdf')
  await endEngine(doc)
  assert.match(notice(), /Nothing is lost/)
  assert.deepEqual([doc.count, doc.dirty], [1, false])
})

test('a document from another window keeps its changes and its page', async () => {
  host.files.set('/temp/moved.pdf', await makePdf([{}, {}, {}]))
  await openMovedDoc({
    file: '/temp/moved.pdf',
    path: '/docs/a.pdf',
    name: 'a.pdf',
    dirty: true,
    page: 2
  })
  const { path, dirty, view } = app.doc!
  assert.deepEqual([path, dirty, view.page], ['/docs/a.pdf', true, 2])
  assert.equal(host.files.has('/temp/moved.pdf'), false)
  assert.equal(recoveryFiles().length, 2)
})
