// Protected and certified files in the real engine: what is refused, and what is asked first.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { PDFHexString, PDFName, PDFString } from '@cantoo/pdf-lib'
import { PERM } from '../../../common/permissions'
import { startPage } from '../../../tests/page'
import { makePdf } from '../../../tests/pdf'
import { app } from '../app'
import { Doc } from './doc'
import { type Act, allows, type ChangeAct } from './permissions'

startPage()

const NOTE = { type: 1, rect: { origin: { x: 9, y: 9 }, size: { width: 20, height: 20 } } }
const ACTS: Act[] = ['print', 'copy', 'annotate', 'fill', 'assemble', 'modify']

async function opened(bytes: Uint8Array, password = ''): Promise<Doc> {
  const doc = new Doc()
  await doc.open(bytes, password)
  return doc
}

/**
 * The user password is empty, so the file opens without one but under the limits; only "owner"
 * lifts them. The engine is called directly, past the checks of the page.
 */
async function restrictedTo(bits: number): Promise<Uint8Array> {
  const doc = await opened(await makePdf([{}]))
  await doc.engine.call('encrypt', doc.id, '', 'owner', bits)
  return doc.saveBytes()
}

/**
 * Some acts accept either of two bits: the one for annotating also allows filling in, and the one
 * for modifying also allows assembling. The acts stand in the order of `ACTS`, since the lists are
 * compared in order.
 */
const ALLOWED: [bits: number, Act[]][] = [
  [0, []],
  [PERM.print | PERM.fill, ['print', 'fill']],
  [PERM.annotate, ['annotate', 'fill']],
  [PERM.modify | PERM.copy, ['copy', 'assemble', 'modify']]
]
for (const [bits, acts] of ALLOWED)
  test(`the permission bits ${bits} allow ${acts.join(', ') || 'nothing'}`, async () => {
    const { info } = await opened(await restrictedTo(bits))
    assert.deepEqual(
      ACTS.filter(act => allows(info, act)),
      acts
    )
  })

test('a forbidden comment is refused with a way out, but not to the owner', async () => {
  const bytes = await restrictedTo(PERM.print)
  const doc = await opened(bytes)
  // The check has to return true, or `rejects` fails; so it covers the label of the offered action
  // as well as the message.
  await assert.rejects(doc.addAnnot(0, NOTE), (refusal: Error & { action: { label: string } }) => {
    assert.match(refusal.message, /do not allow commenting/)
    return refusal.action.label === 'Remove security'
  })
  // The refusal came before anything was changed: there is no comment, and nothing to save.
  assert.deepEqual([await doc.annots(0), doc.dirty], [[], false])
  // The same bytes opened with the owner's password: the bits no longer count, and the test passes
  // if this doesn't throw.
  await (await opened(bytes, 'owner')).addAnnot(0, NOTE)
})

/** A file whose signature says that it certifies at this DocMDP level. */
function certified(level: number): Promise<Uint8Array> {
  // Only the dictionaries of a signature are written; nothing is really signed. The level is read
  // from `P`, and the field is listed in the form's `Fields`.
  return makePdf([{}], ({ context, catalog }) => {
    const Reference = [{ TransformMethod: 'DocMDP', TransformParams: { P: level } }]
    const V = { Type: 'Sig', Contents: PDFHexString.of('3000'), ByteRange: [0, 1, 2, 3], Reference }
    const field = context.register(context.obj({ FT: 'Sig', T: PDFString.of('s'), V }))
    catalog.set(PDFName.of('AcroForm'), context.obj({ Fields: [field] }))
  })
}

/**
 * Filling in needs level 2 and annotating level 3. Assembling needs 4, which no file can have, so
 * it asks even at level 3.
 */
const ASKED: [level: number, ChangeAct, asks: boolean][] = [
  [1, 'fill', true],
  [2, 'fill', false],
  [2, 'annotate', true],
  [3, 'annotate', false],
  [3, 'assemble', true]
]
for (const [level, act, asks] of ASKED)
  test(`certified at level ${level}, "${act}" ${asks ? 'asks' : 'goes through'}`, async () => {
    const doc = await opened(await certified(level))
    // Declining makes the question visible in the result: a change that asks isn't made, and one
    // that goes through never gets here.
    app.confirm = async () => false
    // A declined change may end in an error; the catch turns that into false, so only a change
    // that went through gives true.
    const changed = await doc.change('Change', async () => true, 'all', act).catch(() => false)
    assert.deepEqual([changed, doc.dirty], [!asks, !asks])
  })

test('whoever breaks a certification is asked once, and again after the file was signed anew', async () => {
  const doc = await opened(await certified(1))
  let asked = 0
  // Counts the question and agrees to it, as the count is above 0 from the first call on.
  app.confirm = async () => ++asked > 0
  const change = () => doc.change('Change', async () => {}, 'all')
  await change()
  // The first agreement is remembered by the document, so this one goes through without a
  // question.
  await change()
  assert.equal(asked, 1)
  const anew = await certified(1)
  // Agreement holds only for the file it was given for: starting over with a newly signed one has
  // to clear it.
  await doc.inTurn(() => doc.startOver(anew, doc.protection))
  await change()
  assert.equal(asked, 2)
})

/** Two pages, of which the first shows a signature. */
function signed(): Promise<Uint8Array> {
  return makePdf([{}, {}], pdf => {
    const { context, catalog } = pdf
    // Without a `Reference` there is no DocMDP level, so the certification check lets every act
    // pass. What asks in the tests below is the loss of signatures alone.
    const V = { Type: 'Sig', Contents: PDFHexString.of('3000'), ByteRange: [0, 1, 2, 3] }
    const widget = { Subtype: 'Widget', Rect: [0, 0, 9, 9], FT: 'Sig', T: PDFString.of('s'), V }
    const field = context.register(context.obj(widget))
    pdf.getPage(0).node.addAnnot(field)
    catalog.set(PDFName.of('AcroForm'), context.obj({ Fields: [field] }))
  })
}

/**
 * Appends a second ending whose offset points to no cross-reference table, so that the file has to
 * be repaired when it is opened.
 */
const damaged = (bytes: Uint8Array) =>
  Buffer.concat([bytes, Buffer.from('\nstartxref\n1\n%%EOF\n')])

const LOSSES: [string, page: number, isDamaged: boolean, asks: boolean][] = [
  ['the page of a signature', 0, false, true],
  ['another page of a signed file', 1, false, false],
  ['a page of a signed file that has to be repaired', 1, true, true]
]
for (const [what, page, isDamaged, asks] of LOSSES)
  test(`deleting ${what} ${asks ? 'asks' : 'goes through'}`, async () => {
    const bytes = await signed()
    const doc = await opened(isDamaged ? new Uint8Array(damaged(bytes)) : bytes)
    app.confirm = async () => false
    const remove = () => doc.engine.call('deletePages', doc.id, [page])
    await doc.change('Delete', remove, 'structure', 'assemble').catch(() => {})
    // When declined, both pages are there again and nothing is left to save. The signature is
    // still counted in either case, as the deletion that goes through takes the other page.
    assert.deepEqual([doc.count, doc.dirty, doc.info!.signatureCount], [asks ? 2 : 1, !asks, 1])
  })

test('a comment that costs a signature is asked about, too', async () => {
  const doc = await opened(new Uint8Array(damaged(await signed())))
  const asked: string[] = []
  // `push` returns the new length, which is at least 1, so this notes the title and declines.
  app.confirm = async title => asked.push(title) < 1
  await assert.rejects(doc.addAnnot(1, NOTE), /Not changed: the file is signed/)
  assert.deepEqual([asked, doc.dirty, await doc.annots(1)], [['Break signatures?'], false, []])
})

test('a change that would ask fails with the question when nobody watches', async () => {
  const doc = await opened(await certified(2))
  // No `confirm` is set here: an unattended document has the question's text thrown as a refusal
  // instead. Modifying needs more than level 2, so it would ask.
  doc.unattended = true
  const changed = doc.change('Change', async () => {}, 'all', 'modify')
  await assert.rejects(changed, /is certified, and its author allows/)
  assert.equal(doc.dirty, false)
})
