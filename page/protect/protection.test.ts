// How a document's file is protected after each step that changes it: done, undone, redone, with saves
// between and after the engine has stopped. Other programs say what the files are.
import assert from 'node:assert/strict'
import { randomBytes } from 'node:crypto'
import { after, describe, test } from 'node:test'
import { REDACTION } from '../../common/annot-subtypes'
import { certPem } from '../../common/crypto/x509'
import { startDocuments } from '../../engine/testing'
import type { MovedDocument } from '../../host/contract'
import { PASSWORD, startAuthority } from '../../tests/authority'
import { judge, needs } from '../../tests/judges'
import type { LocalWorker } from '../../tests/page'
import { makePdf } from '../../tests/pdf'
import { idOf, pdfsigVerdicts, signBytes } from '../../tests/signing'
import { reduceSize, SIZE_LEVELS } from '../convert/reduce/reduce'
import { app } from '../core/app'
import type { Doc } from '../core/document/doc'
import { moveToNewWindow, openMovedDoc } from '../core/files/moving'
import { offerRecovery, saveRecoveryCopy } from '../core/files/recovery'
import { saveUnderWay } from '../core/files/saving'
import { slimDown } from '../pages/repair/slimming'
import { removeSecurity, setPassword } from './passwords/security'
import { isCertLocked } from './recipients/cert-lock'
import { encryptForPeople, stopEncrypting } from './recipients/encrypting'
import { FULL_RIGHTS } from './recipients/rights'
import { applyChosen, redactionMarks } from './redaction/applying'
import { sanitize } from './sanitizing/sanitize'
import { answering, host, openFile, savedFile } from './testing'

/**
 * A stand-by job that is never aborted and ignores progress.
 */
const job = { signal: new AbortController().signal, step() {} }
const EXTRAS = {
  unused: true,
  thumbs: false,
  scripts: false,
  metadata: false,
  bookmarks: false,
  links: false,
  attachments: false
}
/**
 * limits('u') opens with 'u' and has the permissions password 'u-owner', which the step tests use
 * to open their files.
 */
const limits = (user: string) => ({ user, owner: `${user}-owner`, perms: 0 })

describe('protection', needs('qpdf', 'openssl', 'pdfsig', 'certutil'), async () => {
  const authority = await startAuthority()
  after(authority.close)
  const ann = authority.issue('Ann')
  // The digital ID is put where the host lists it, so that files encrypted for Ann can be opened
  // again here.
  host.files.set('/user/ids/ann.pfx', ann.p12())
  const id = { name: 'ann.pfx', path: '/user/ids/ann.pfx', meta: { cert: certPem(ann.cert) } }
  host.bridge.idsList = async () => [id]
  // Without backups, a save would have no old copy to ask about, and the second half of what
  // `save` returns would mean nothing.
  app.settings.backupOnSave = true

  // The title and the unused stream give the cleaning steps something to remove.
  const plain = await makePdf([{ text: ['Dear Zanzibar'] }], pdf => {
    pdf.setTitle('Zanzibar')
    // Nothing leads there, so it goes when the file is written anew.
    pdf.context.register(pdf.context.stream(randomBytes(50_000)))
  })
  // The steps that rewrite or remove content start from this file, since a lost signature shows
  // that they took effect.
  const signed = await signBytes(await startDocuments(), plain, idOf(ann))
  /** The plain file after a step, as another session leaves it. */
  async function filed(step: (doc: Doc) => Promise<unknown>): Promise<Uint8Array> {
    // Each call opens its own document, so the files prepared for different steps share no undo
    // history.
    const doc = (await openFile(plain))!
    await step(doc)
    answering(true)
    return savedFile(doc)
  }
  const lock = async (doc: Doc) => {
    // One answer, which is itself a list: the recipients chosen in the dialog.
    answering([{ cert: ann.cert, perms: FULL_RIGHTS }])
    await encryptForPeople(doc)
  }

  // Names the state by trial. The certificate lock is looked for first, then a valid signature;
  // only then are passwords tried.
  function stateOf(file: Uint8Array): string {
    if (isCertLocked(file)) return 'for people'
    if (/Signature is Valid/.test(String(pdfsigVerdicts(authority, file)))) return 'signed'
    const opens = (password: string) => {
      try {
        return judge('qpdf', `--password=${password}`, '--check', file)
      } catch {
        // judge throws when qpdf cannot open the file with this password, and "" makes find go on
        // to the next.
        return ''
      }
    }
    // "" is tried first. If it opens the file, find returns "", which is falsy and becomes 'open';
    // a file locked with 'v' fails on "" and 'u' and gives 'v'.
    return ['', 'u', 'v'].find(opens) || 'open'
  }

  /** `hides`: afterwards the file no longer tells what it told before; `reveals`: the other way round. */
  const STEPS: Record<
    string,
    {
      file: Uint8Array
      step: (doc: Doc) => Promise<unknown>
      /**
       * Both are names that stateOf returns.
       */
      states: [before: string, after: string]
      hides?: boolean
      reveals?: boolean
      /**
       * Once saved, the step cannot be undone.
       */
      isFinal?: boolean
    }
  > = {
    'adding a password': {
      file: plain,
      step: doc => setPassword(doc, limits('u')),
      states: ['open', 'u'],
      hides: true
    },
    'changing the password': {
      file: await filed(doc => setPassword(doc, limits('u'))),
      // Starts from a file locked with 'u' and opened as its owner. The old backup would still
      // open with the old password, hence `hides`.
      step: doc => setPassword(doc, limits('v')),
      states: ['u', 'v'],
      hides: true
    },
    'removing the password': {
      file: await filed(doc => setPassword(doc, limits('u'))),
      step: removeSecurity,
      states: ['u', 'open'],
      reveals: true
    },
    'encrypting for people': {
      file: plain,
      step: lock,
      states: ['open', 'for people'],
      hides: true
    },
    'ending the encryption for people': {
      file: await filed(lock),
      step: stopEncrypting,
      states: ['for people', 'open'],
      reveals: true
    },
    'removing hidden information': {
      file: signed,
      // Rewriting the content ends the signature, so the file goes from 'signed' to 'open'.
      step: doc => sanitize(doc, { meta: true }, job),
      states: ['signed', 'open'],
      hides: true
    },
    'reducing the size': {
      file: signed,
      // The signature goes here too, but the old backup is not treated as telling something that
      // had to be hidden.
      step: doc => reduceSize(doc, { ...SIZE_LEVELS.low, meta: true }, job),
      states: ['signed', 'open']
    },
    'removing extras': {
      file: signed,
      step: doc => slimDown(doc, EXTRAS, job),
      states: ['signed', 'open']
    },
    redacting: {
      file: signed,
      step: async doc => {
        const rect = { origin: { x: 90, y: 60 }, size: { width: 90, height: 20 } }
        // applyChosen works on marks already in the document, so one is added first.
        await doc.addAnnot(0, { type: REDACTION, rect })
        await applyChosen(doc, await redactionMarks(doc), [], null, job)
      },
      states: ['signed', 'open'],
      hides: true,
      isFinal: true
    }
  }

  /** Saves, and says what the file is then and whether the backup had to go. */
  async function save(doc: Doc): Promise<[state: string, asksForBackup: boolean]> {
    // The answer is queued before the save that may ask, and `asked` fills up while the save runs.
    const asked = answering(true)
    const saved = await savedFile(doc)
    return [stateOf(saved), asked.includes('Delete the backup copy?')]
  }

  async function stopEngine(doc: Doc): Promise<void> {
    // Emptied so that the wait below ends with the toast about this stop, which the caller reads
    // as the first one.
    app.toasts = []
    // As if it stopped too soon after the last change to have told that.
    Object.defineProperty(doc.kept, 'isCurrent', { value: false, configurable: true })
    // Announced before the stop, because the engine's error is logged while it happens.
    host.expectError(/^\[engine\] stopped on/)
    ;(doc.engine.worker as LocalWorker).deadly.add('info')
    // The worker dies on the next 'info' call, and refreshInfo makes that call.
    await assert.rejects(doc.refreshInfo())
    // The rejection comes before the page has dealt with the stop, so the loop yields until a
    // toast appears.
    while (!app.toasts.length) await new Promise(setImmediate)
  }

  test('a step that fails leaves the signatures and the backup alone', async () => {
    const doc = (await openFile(signed))!
    const fail = async () => {
      // Says that content is gone, then the change fails. The save must take no notice: the
      // signature stays valid and no backup is offered for deletion.
      doc.contentRemoved()
      throw new Error('half done')
    }
    await assert.rejects(doc.change('Remove', fail), /half done/)
    assert.deepEqual(await save(doc), ['signed', false])
  })

  test('the question about the backup comes when the file counts as saved', async () => {
    const doc = (await openFile(plain))!
    await setPassword(doc, limits('u'))
    const underWay: unknown[] = []
    app.dialog = async () => {
      // Records the save still in progress at the moment of the question. One undefined entry
      // means that it was asked once, with no save under way.
      underWay.push(saveUnderWay(doc))
      return null
    }
    await savedFile(doc)
    assert.deepEqual(underWay, [undefined])
  })

  // The need to delete the backup has to travel with the document, first to another window and
  // then through a recovery copy.
  test('a locked file still has its backup deleted when its document has gone on elsewhere', async () => {
    const start = async () => {
      const doc = (await openFile(plain))!
      await setPassword(doc, limits('u'))
      return doc
    }
    Object.assign(host.bridge, {
      tempFile: async (_name: string, bytes: Uint8Array<ArrayBuffer>) => {
        host.files.set('/temp/moved.pdf', bytes)
        return '/temp/moved.pdf'
      },
      // The new window is played by this same page, so the moved document becomes app.doc.
      newWindow: async ([item]: MovedDocument[]) => openMovedDoc(item!)
    })
    const asked = answering()
    await moveToNewWindow(await start())
    // `asked` covers the move alone, as `save` queues its own answers and gets a new list.
    assert.deepEqual([asked, await save(app.doc!)], [[], ['u', true]])

    await saveRecoveryCopy(await start())
    host.locks.clear()
    // Recover it, with this password.
    answering(0, 'u')
    await offerRecovery()
    assert.deepEqual(await save(app.doc!), ['u', true])
  })

  // For 'adding a password' the five saves give open, u, open, open, u, with the backup question
  // at both u. For 'removing the password' they give u, open, u, u, u, with the question only at
  // the third.
  for (const [
    name,
    { file, step, states, hides = false, reveals = false, isFinal }
  ] of Object.entries(STEPS))
    test(name, async () => {
      const [before, changed] = states
      // A file encrypted for Ann asks for the password of her digital ID when it opens.
      answering(before === 'for people' ? PASSWORD : true)
      // Opening with the permissions password makes the user the owner, so the steps that change
      // security need not ask for it.
      const doc = (await openFile(file, 'u-owner'))!
      const run = async () => {
        answering(true)
        await step(doc)
      }
      await run()
      await doc.undo()
      // Nothing was saved in between, so a step taken back leaves no trace in the file and no
      // question.
      assert.deepEqual(await save(doc), [before, false], 'undone')
      await doc.redo()
      assert.deepEqual(await save(doc), [changed, hides], 'redone')
      await doc.undo()
      // Undoing a saved step restores the earlier state, except after a redaction, whose content
      // is gone for good.
      const last = isFinal ? changed : before
      // Here the backup is the file as just saved. If the step had taken a lock off, that copy is
      // open while the document is locked again, so it has to go.
      assert.deepEqual(await save(doc), [last, reveals], 'undone after a save')

      // The redone step is unsaved when the engine stops, so it is lost and the document comes
      // back as last saved.
      await doc.redo()
      await stopEngine(doc)
      // Only what was hidden is worth a warning. A redaction was saved, with no way back.
      assert.equal(/Do that again/.test(app.toasts[0]!.text), hides && !isFinal)
      assert.deepEqual(await save(doc), [last, false], 'reopened as it was saved')
      await run()
      // The copy is made with the step done, and the undo comes after it, so the two differ when
      // the engine stops again.
      await saveRecoveryCopy(doc)
      await doc.undo()
      // Makes the last restart look long past, so that this second stop is handled like the first.
      doc.lastRestart = 0
      await stopEngine(doc)
      // No copy without the lock outlives the way back to it.
      const copied = reveals ? before : changed
      // After a step that locks or hides, the copy brings the changed state back, along with the
      // need to delete the backup.
      assert.deepEqual(await save(doc), [copied, hides], 'reopened from its copy')
    })
})
