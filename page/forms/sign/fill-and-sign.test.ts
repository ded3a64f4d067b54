/*
 * Runs the fill and sign commands end to end against PDFs built in memory, and checks the
 * annotations, form fields and saved files that come out. Tests arm a tool with `run`, act on the
 * page with `click` or `drag`, then read the result back through `boxes` or the engine. Dialogs
 * are met by `answering`, which has to be set up before the command that opens them. The app, its
 * settings, its current tool and the host's bridge are shared, so what one test leaves there is
 * seen by the next.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { LINK } from '../../../common/annot-subtypes'
import { FIELD_FLAGS } from '../../../common/forms/form-types'
import type { Rect } from '../../../engine/types'
import { startAuthority } from '../../../tests/authority'
import { click, drag, type Spot, settle } from '../../../tests/gestures'
import { judge, needs } from '../../../tests/judges'
import { makePdf, type TestPage } from '../../../tests/pdf'
import { idOf } from '../../../tests/signing'
import { xfaField, xfaPdf } from '../../../tests/xfa'
import { typewriter } from '../../comments/tools/free-text'
import { app } from '../../core/app'
import { run } from '../../core/commands'
import type { Doc } from '../../core/document/doc'
import { fromE } from '../../core/util'
import { removeSecurity, setPassword } from '../../protect/passwords/security'
import { sanitize } from '../../protect/sanitizing/sanitize'
import type { SignRequest } from '../../protect/signing/sign-request'
import { answering, host, lastNotice, openFile, savedFile } from '../../protect/testing'
import type { ToolEvent } from '../../viewer/controller'
import { currentTool, setTool, waitsForTool } from '../../viewer/tools/tools'
import { createField } from '../fields/new-fields'
import { digitalSign, signatureDateText } from './digital-sign'
import { prepareForSigning } from './prepare-signing'
import { placeDetail } from './profile'
import './commands'

// Documents stay open in the shared app from test to test and are released together at the end.
after(() => {
  for (const doc of app.docs) doc.dispose()
})

const open = async (...pages: TestPage[]) => (await openFile(await makePdf(pages)))!
/**
 * Rounded to tenths, so that the conversion to and from PDF coordinates can't fail a comparison by
 * a tiny fraction.
 */
const rounded = ({ x, y, w, h }: Rect) => [x, y, w, h].map(n => Math.round(n * 10) / 10)
/**
 * Annotations come back in the order they were added, which the tests rely on when they pick one
 * by index. Form fields are among them.
 */
const boxes = async (doc: Doc, page = 0) =>
  (await doc.annots(page)).map(({ rect }) => rounded(fromE(rect)))
const BOX = { x: 10, y: 10, w: 100, h: 20 }
const data =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAQAAAABCAYAAAD5PA/NAAAAD0lEQVQI12NkYGD4z4AEAA0VAQEyOCBTAAAAAElFTkSuQmCC'
/**
 * Twice as wide as initials may be on a page: 120 by 30 has to come out as 60 by 15.
 */
const INITIALS = { id: 'a', kind: 'initials', data, w: 120, h: 30 } as const

test('marks are placed by a click and sized by a drag, until their command is chosen again', async () => {
  const doc = await open({})
  await run('sign-dot')
  await click(doc, [100, 100])
  await run('sign-check')
  await drag(doc, [
    [230, 210],
    [200, 200]
  ])
  // Choosing the command of the active mark a second time puts the tool down.
  await run('sign-check')
  assert.equal(app.ui.tool, 'select')
  // The dot is 7 by 7 and centred on the click: 100 - 3.5 = 96.5.
  assert.deepEqual((await boxes(doc))[0], [96.5, 96.5, 7, 7])
  // The drag spans 30 by 10 and the longer side counts, so the check's box is 30 by 30 at 200,
  // 200. Its third point lies at 0.94 and 0.1 of that: 200 + 28.2 and 200 + 3. Dragging up and to
  // the left makes no difference.
  const { points } = (await doc.annots(0))[1].inkList![0]
  assert.deepEqual(rounded({ ...points[2], w: 0, h: 0 }), [228.2, 203, 0, 0])
})

test('a detail that is missing is asked for, and one that was not placed is forgotten', async () => {
  const doc = await open({})
  // With no answer prepared, the list just records which dialogs were opened.
  const asked = answering()
  await run('detail-email')
  assert.deepEqual(asked, ['profile'])
  await app.setToolProps('profile', { email: 'ann@example.org' })
  await run('detail-email')
  await click(doc, [100, 100])
  // Picks the detail up again without placing it. Going to `select` must drop it, or the plain
  // typewriter below would write the address a second time instead of an empty text.
  await run('detail-email')
  setTool('select')
  setTool('typewriter')
  await click(doc, [100, 200])
  const texts = (await doc.annots(0)).map(({ contents = '' }) => contents)
  assert.deepEqual(texts, ['ann@example.org', ''])
})

test('a press that waits for the typewriter finds the detail in it', async () => {
  await app.setToolProps('profile', { email: 'ann@example.org' })
  // Not awaited yet: the press has to arrive while the tool is still on its way, since that is the
  // moment under test.
  const placed = placeDetail('email', '')
  let found = ''
  const press = () => {
    found = typewriter.text
  }
  assert.ok(waitsForTool(press, true))
  await placed
  assert.equal(found, 'ann@example.org')
  // Puts the typewriter down, so that the next test doesn't start with a tool in hand.
  setTool('select')
})

test('initials shrink into the corner of every page, and making them final keeps links', async () => {
  // The link is written straight into the file, because it has to be there before the app opens
  // it. The second page is turned to check that the corner is the one the reader sees.
  const pdf = await makePdf([{}, { rotate: 90 }], pdf => {
    const link = pdf.context.obj({ Subtype: 'Link', Rect: [0, 0, 9, 9] })
    pdf.getPage(0).node.addAnnot(pdf.context.register(link))
  })
  const doc = (await openFile(pdf))!
  app.settings.signatures = [INITIALS]
  await run('initials-all')
  // Turned, the page is 792 wide and 612 high. That gives x = 792 - 60 - 36 = 696 and y = 612 - 15
  // - 30 = 567.
  assert.deepEqual(await boxes(doc, 1), [[696, 567, 60, 15]])
  // A field beside the initials, so that both kinds of content have to disappear while the link
  // remains.
  await createField(doc, 0, 'text', BOX)
  answering(true)
  await run('sign-flatten')
  const left = [...(await doc.annots(0)), ...(await doc.annots(1))].map(({ type }) => type)
  assert.deepEqual(left, [LINK])
})

test('signers who do not fit get new pages, and each a field of their own', async () => {
  // The lines of text matter: ten rows of 70 would just fit on an empty page, from 30 to 730 with
  // 736 as the limit.
  const doc = await open({ text: Array(35).fill('Terms') })
  // The blank name is dropped, which leaves ten. The repeated one needs a field name of its own,
  // and its period must go, as a period in a field name separates parent from child.
  const names = ['Dr. Ann', ' ', 'Dr. Ann', ...'abcdefgh']
  assert.equal(await prepareForSigning(doc, names), 10)
  const widgets = await doc.engine.call('fields', doc.id)
  const rows = widgets
    .filter(({ field }) => field.name.startsWith('Signature'))
    .map(({ field, pageIndex, rect }) => `${field.name}: ${pageIndex}, ${rect.origin.y}`)
  // Nine rows fit on a new page, from 72 to 632. The tenth would start at 702 and end at 772, past
  // 736, so it opens another page.
  assert.deepEqual(
    [rows[0], rows[1], rows[9]],
    ['Signature Dr Ann: 1, 72', 'Signature Dr Ann 1: 1, 142', 'Signature h: 2, 72']
  )
  // A single Undo has to remove the two pages, the labels and the fields together.
  await doc.undo()
  assert.deepEqual([doc.count, doc.canUndo, (await doc.annots(0)).length], [1, false, 0])
})

test('signers go below a scan and below a placed signature, and a long name clears "Date"', async () => {
  const scan = await makePdf([{}], async pdf => {
    // PDF measures from the bottom, so this image covers the top 400 of the page's 792.
    pdf.getPage(0).drawImage(await pdf.embedPng(data), { x: 0, y: 392, width: 612, height: 400 })
  })
  const doc = (await openFile(scan))!
  await prepareForSigning(doc, ['Chair of the Supervisory Board '.repeat(3)])
  // The scan ends at 400 and the row starts 30 below it.
  assert.equal((await boxes(doc))[0][1], 430)
  // The scan is the first object, followed by the two labels in the order they were added. The
  // name has 92 letters, so its size drops from 9 to 220 / (0.55 * 92), about 4.3, to stay within
  // its 220.
  const [, name, date] = await doc.engine.call('objects', doc.id, 0)
  assert.ok(name.box.x + name.box.w < date.box.x)
  await run('sign-dot')
  // The dot reaches from 593 to 600, lower than the first row, so the next row starts at 630. The
  // signature box is the last but one, since its date field is added after it.
  await click(doc, [100, 596.5])
  await prepareForSigning(doc, ['Ann'])
  assert.equal((await boxes(doc)).at(-2)![1], 630)
})

for (const command of ['sign-date', 'sign-initials'])
  test(`a double click after ${command} places one`, async () => {
    const doc = await open({})
    answering(INITIALS)
    await run(command)
    // A bare press with just the parts that the tools use, sent directly so that both clicks
    // arrive before any pending work can finish.
    const press = { doc, vc: { emitPage() {} }, i: 0, x: 99, y: 99, e: {} } as unknown as ToolEvent
    for (const _ of [1, 2]) {
      // Looked up again for the second click: a tool that has put itself down after the first must
      // not get another press.
      const tool = app.ui.tool === 'select' ? undefined : currentTool()
      tool?.down?.(press)
      void tool?.up?.(press)
    }
    // The mark is added in the background, so counting earlier could miss a second one.
    await settle(doc)
    assert.equal((await boxes(doc)).length, 1)
  })

test('a form that builds its own pages is not filled or made final on its placeholder', async () => {
  const doc = (await openFile(xfaPdf(xfaField('name'))))!
  // Saved initials are needed here, or `initials-all` would stop at its notice that there are
  // none.
  app.settings.signatures = [INITIALS]
  for (const id of ['sign-flatten', 'initials-all', 'prepare-sign', 'sign-add', 'sign-dot']) {
    // Emptied each time, so that the notice of one command can't pass for that of the next.
    app.toasts = []
    answering(true)
    await run(id)
    assert.match(lastNotice() ?? '', /normal copy/, id)
  }
  assert.equal(doc.dirty, false)
})

for (const [zone, text] of [
  ['Europe/Berlin', "2026.03.05 14:30:00 +01'00'"],
  ['America/St_Johns', "2026.03.05 10:00:00 -03'30'"]
])
  test(`the signing time in ${zone}`, () => {
    // Node takes up a changed `TZ` while running. Berlin is one hour ahead in early March, before
    // summer time, and St. John's is three and a half behind, which checks the minutes and the
    // sign of the offset.
    process.env.TZ = zone
    assert.equal(signatureDateText(new Date('2026-03-05T13:30:00Z')), text)
  })

test('certificate signatures', needs('openssl', 'pdftotext'), async t => {
  const authority = await startAuthority()
  t.after(authority.close)
  // The request that the tests vary. Being invisible it needs no click for a box, and overwriting
  // it needs no answer from a save dialog.
  const usual: SignRequest = {
    id: idOf(authority.issue('Ann'), authority.root),
    ...{ reason: '', location: '', contact: '' },
    show: { name: true, date: true, reason: true, location: true },
    ...{ invisible: true, overwrite: true, lockFields: false, ltv: false }
  }
  // Left without `await` by the tests with a visible box, as the promise stays open until the box
  // is placed.
  const sign = (doc: Doc, request: Partial<SignRequest>) => {
    answering({ ...usual, ...request })
    return digitalSign(doc)
  }
  // Gives way to other work between checks, so the signing that it waits for can go on.
  const until = async (isSo: () => unknown) => {
    while (!isSo()) await new Promise(resolve => setImmediate(resolve))
  }
  const locked = async (doc: Doc) =>
    (await doc.engine.call('fieldAnswers', doc.id))
      .filter(({ flags }) => flags & FIELD_FLAGS.READONLY)
      .map(({ name }) => name)

  // The box is 200 by 60 with its top left corner at the click. At x = 580 it would leave the 612
  // wide page, so it moves back to 412. The turned page is 612 high, so y = 600 becomes 552.
  const PLACES: [rotate: number, click: Spot, box: number[]][] = [
    [0, [580, 100], [412, 100, 200, 60]],
    [90, [100, 600], [100, 552, 200, 60]]
  ]
  for (const [rotate, spot, box] of PLACES)
    await t.test(`a box stays on a page that is turned by ${rotate}°`, async () => {
      const doc = await open({ rotate })
      const signing = sign(doc, { invisible: false })
      await until(() => app.ui.tool === 'sig-place')
      await click(doc, spot)
      await signing
      assert.deepEqual(await boxes(doc), [box])
    })

  await t.test('only the chosen fields are locked, and none without a place to save', async () => {
    const doc = await open({})
    for (const name of ['a', 'b']) await createField(doc, 0, 'text', BOX, { name })
    const request = { lockFields: true, lockOnly: ['b'], overwrite: false }
    // A cancelled save dialog: signing has to stop before the fields are locked in the open
    // document.
    host.bridge.saveDialog = async () => null
    await sign(doc, request)
    assert.deepEqual(await locked(doc), [])
    // Worked out beforehand, because signing moves the document on to the path of the copy.
    const copy = doc.path!.replace('.pdf', '-signed.pdf')
    host.bridge.saveDialog = async options => options!.defaultPath!
    await sign(doc, request)
    // The undo stack is empty too: no earlier step can be taken back in the signed document.
    assert.deepEqual([await locked(doc), doc.path, doc.undoStack], [['b'], copy, []])
  })

  await t.test('a long reason is wrapped instead of cut off', async () => {
    const doc = await open({})
    const reason = `I agree, ${'subject to the terms '.repeat(9)}but not to the price`
    const signing = sign(doc, { invisible: false, reason })
    await until(() => app.ui.tool === 'sig-place')
    // In the page's corner, so that the box matches the area that `pdftotext` reads below.
    await click(doc, [0, 0])
    await signing
    const area = '-x 0 -y 0 -W 200 -H 60'.split(' ')
    const shown = judge('pdftotext', ...area, host.files.get(doc.path!)!, '-')
    // Wrapping turns spaces into line breaks, so white space is evened out before the reason is
    // looked for.
    assert.ok(shown.replace(/\s+/g, ' ').includes(reason), shown)
  })

  await t.test('closing the document ends the wait for its box', async () => {
    const doc = await open({})
    const signing = sign(doc, { invisible: false })
    await until(() => app.ui.tool === 'sig-place')
    await app.closeDoc(doc)
    app.now()
    assert.equal(app.ui.tool, 'select')
    // Has to settle without an error; if closing left the wait open, the test would hang here.
    await signing
  })

  await t.test('signing over a redacted file offers to delete the backup', async t => {
    const doc = await open({})
    app.settings.backupOnSave = true
    t.after(() => Object.assign(app.settings, { backupOnSave: false }))
    // Removing the metadata makes the backup a concern, as it would still hold what was taken out.
    await sanitize(doc, { meta: true }, { signal: new AbortController().signal, step() {} })
    // The first answer is for the signing dialog, the second agrees to the deletion.
    const asked = answering(usual, true)
    await digitalSign(doc)
    assert.deepEqual(asked, ['sign-digital', 'Delete the backup copy?'])
    assert.ok(!host.files.has(doc.path!.replace('.pdf', ' (backup).pdf')))
  })

  await t.test('a password stays on the signed file, and one taken off stays off', async () => {
    const doc = await open({})
    await setPassword(doc, { user: 'a', owner: 'b', perms: 0 })
    await sign(doc, {})
    const reopened = (await openFile(host.files.get(doc.path!)!, 'a'))!
    assert.deepEqual([reopened.info!.encrypted, reopened.info!.signatureCount], [true, 1])
    answering()
    // Opened with the user password and no permissions, the file refuses another signature.
    await assert.rejects(digitalSign(reopened), /do not allow/)

    const freed = await open({})
    await setPassword(freed, { user: 'a', owner: 'b', perms: 0 })
    // Saved with its password first, so that signing starts from an encrypted file whose
    // protection was removed just in the open document.
    await savedFile(freed)
    await removeSecurity(freed)
    await sign(freed, {})
    const signed = (await openFile(host.files.get(freed.path!)!))!
    assert.deepEqual([signed.info!.encrypted, signed.info!.signatureCount], [false, 1])
  })

  await t.test('a silent server can be left, and nothing is written', async () => {
    const doc = await open({})
    const before = host.files.get(doc.path!)
    // The promise never settles, and creating it presses Cancel on the running job. Signing can
    // therefore return only by giving up the wait.
    host.bridge.tsaRequest = () => new Promise(() => app.busy!.cancel!())
    await sign(doc, { tsa: 'http://localhost/tsa' })
    await settle(doc)
    assert.equal(host.files.get(doc.path!), before)
    assert.equal(doc.info!.signatureCount, 0)
  })

  await t.test('a file certified for no changes is neither signed nor made final', async () => {
    const doc = await open({})
    await sign(doc, { certify: 1 })
    // No answers are prepared and none may be asked for: both commands have to refuse before they
    // open a dialog.
    const asked = answering()
    await run('sign-digital')
    assert.match(lastNotice()!, /allows no changes/)
    await run('sign-flatten')
    assert.match(lastNotice()!, /would break them/)
    assert.deepEqual(asked, [])
  })
})
