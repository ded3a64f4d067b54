// Recipes over files in memory, with the real engine in process.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Annot } from '../../../engine/types'
import { LocalWorker } from '../../../tests/page'
import { makePdf, type TestPage } from '../../../tests/pdf'
import { makePng } from '../../../tests/picture-files'
import { fileOf, stream } from '../../../tests/raw-pdf'
import { scannedPdf } from '../../../tests/scanned'
import { stampCorners } from '../../comments/stamps/placing'
import { app } from '../../core/app'
import { Doc } from '../../core/document/doc'
import { cancelled, HostError } from '../../core/errors'
import type { Job } from '../../core/job'
import { overlaps } from '../../core/util'
import { markedAreas } from '../../pages/marks/free-places'
import { SLOTS } from '../../pages/marks/mark-specs'
import { host } from '../../protect/testing'
import { nameFrom, today } from './names'
import { type RecipeJob, replacedFiles, reportCsv, runRecipe } from './recipe'

const NAMES: [pattern: string, name: string, number: number, part?: number][] = [
  ['{name}-done', 'report-done', 1],
  ['', 'report', 1],
  ['{name}', 'report part 2', 1, 2],
  ['{name} {part}', 'report 2', 1, 2],
  ['{name} {part}', 'report', 1],
  ['a:b', 'a_b', 1],
  ['...', 'report', 1],
  ['{n} {date}', `012 ${today()}`, 12]
]
for (const [pattern, name, number, part] of NAMES)
  test(`"${pattern}" names ${part ? `part ${part}` : `file ${number}`} "${name}"`, () =>
    assert.equal(nameFrom(pattern, 'report.pdf', number, part), name))

const job: Job = { step() {}, signal: new AbortController().signal }
const step = (action: string, o: Record<string, unknown> = {}) => ({ action, o })
const pages = (...texts: string[]): TestPage[] => texts.map(text => ({ text: [text] }))

/** Nobody may be asked anything. */
app.dialog = async name => assert.fail(`The dialog "${name}" opened.`)

async function run(files: Record<string, Uint8Array>, recipe: Partial<RecipeJob>, ofJob = job) {
  host.files.clear()
  for (const [name, bytes] of Object.entries(files)) host.files.set(`/in/${name}`, bytes)
  const paths = [...host.files.keys()]
  const whole = { files: paths, steps: [], outDir: '/out', ...recipe }
  const results = await runRecipe(whole, ofJob)
  for (const [name, bytes] of Object.entries(files))
    if (!recipe.replaces) assert.deepEqual(host.files.get(`/in/${name}`), bytes)
  return results
}

async function opened(path: string, password = ''): Promise<Doc> {
  const doc = new Doc()
  await doc.open(host.files.get(path)!, password)
  return doc
}

test('Bates numbers go on from file to file, but not from one that failed', async () => {
  const [four, two] = [await makePdf(pages('1', '2', '3', '4')), await makePdf(pages('1', '2'))]
  const bates = step('bates', { prefix: 'ABC', start: 1, digits: 6 })
  const results = await run(
    { 'a.pdf': four, 'b.pdf': two, 'c.pdf': four },
    { steps: [bates, step('keep-pages', { range: '3-4' })] }
  )
  assert.deepEqual(
    results.map(({ ok, note }) => [ok, note.split(';')[0]]),
    [
      [true, 'Add Bates numbers: ABC000001 to ABC000004'],
      [false, 'No pages 3-4 in this file'],
      [true, 'Add Bates numbers: ABC000005 to ABC000008']
    ]
  )
  const doc = await opened('/out/c.pdf')
  assert.match((await doc.text(0)).chars.join(''), /ABC000007/)
})

const SIX_SLOTS = Object.fromEntries(SLOTS.map(slot => [slot, `Page {page} at ${slot}`]))
for (const steps of [
  [step('bates'), step('header-footer')],
  [step('header-footer'), step('bates'), step('numbers')],
  [step('bates'), step('header-footer', SIX_SLOTS), step('numbers')]
])
  test(`${steps.map(({ action }) => action).join(', ')}: no mark stands on another`, async () => {
    await run({ 'a.pdf': await makePdf(pages('1', '2')) }, { steps })
    const doc = await opened('/out/a.pdf')
    const marks = (await doc.engine.call('objects', doc.id, 1)).slice(1)
    assert.ok(marks.length >= steps.length)
    for (const [i, { box }] of marks.entries())
      for (const other of marks.slice(i + 1))
        assert.ok(!overlaps(box, other.box), `${other.text} on ${marks[i]!.text}`)
  })

test('a stamp stands below the marks in its corner', async () => {
  const header = step('header-footer', { tr: 'Page {page}' })
  await run({ 'a.pdf': await makePdf(pages('1')) }, { steps: [header] })
  const doc = await opened('/out/a.pdf')
  const stamp = { name: 'recipe', data: makePng(4, 4, () => [0, 90, 0]), w: 120, h: 30, label: '' }
  await stampCorners(doc, [0], stamp, job, await markedAreas(doc, [0]))
  const mark = (await doc.engine.call('objects', doc.id, 0)).find(({ text }) => text === 'Page 1')!
  const [{ rect }] = (await doc.engine.call('annots', doc.id, 0)) as [Annot]
  assert.ok(mark.box.x + mark.box.w > rect.origin.x)
  assert.ok(rect.origin.y >= mark.box.y + mark.box.h)
})

test('a watermark lets the text show through as much as the one of the dialog', async () => {
  await run({ 'a.pdf': await makePdf(pages('1')) }, { steps: [step('watermark')] })
  const doc = await opened('/out/a.pdf')
  const objects = await doc.engine.call('objects', doc.id, 0)
  assert.equal(objects.find(({ text }) => text === 'CONFIDENTIAL')?.opacity?.toFixed(2), '0.25')
})

test('the result of a file whose end is missing says so', async () => {
  const whole = await makePdf(pages(...'1234567'))
  const cut = whole.subarray(0, Buffer.from(whole).indexOf('xref'))
  const [result] = await run({ 'cut.pdf': cut, 'whole.pdf': whole }, { steps: [step('rotate')] })
  assert.match(result!.note, /^The end of this file is missing.*Turn every page: turned$/)
})

test('a file is split into parts, and results never take the place of other files', async () => {
  const seven = await makePdf(pages(...'1234567'))
  const [result] = await run(
    { 'a.pdf': seven, 'a part 1.pdf': new Uint8Array([1]) },
    { files: ['/in/a.pdf'], outDir: undefined, steps: [step('split', { every: 3 })] }
  )
  const parts = ['/in/a part 1 (2).pdf', '/in/a part 2.pdf', '/in/a part 3.pdf']
  assert.deepEqual(result?.outputs, [...parts, '/in/a (2).pdf'])
  const counts = await Promise.all(parts.map(async path => (await opened(path)).count))
  assert.deepEqual(counts, [3, 3, 1])
})

test('an original is replaced only where that was agreed to, and then not under an open tab', async () => {
  const two = await makePdf(pages('1', '2'))
  const recipe = { steps: [step('keep-pages', { range: '2' })], outDir: '/in', replaces: true }
  await run({ 'a.pdf': two }, recipe)
  assert.deepEqual(await replacedFiles({ ...recipe, files: ['/in/a.pdf'] }), ['/in/a.pdf'])
  assert.deepEqual([...host.files.keys()], ['/in/a.pdf'])
  assert.equal((await opened('/in/a.pdf')).count, 1)

  host.files.set('/in/a.pdf', two)
  const doc = await app.openPath('/in/a.pdf')
  const [result] = await run({ 'a.pdf': two }, recipe)
  assert.match(result!.note, /a\.pdf is open/)
  assert.deepEqual(host.files.get('/in/a.pdf'), two)
  await app.closeDoc(doc!, false)
})

test('a password is set, needed, and taken off again', async () => {
  const plain = await makePdf(pages('Secret'))
  await run({ 'a.pdf': plain }, { steps: [step('password', { password: 'pw' })] })
  const locked = host.files.get('/out/a.pdf')!
  const decrypt = { steps: [step('decrypt')] }
  const [refused] = await run({ 'a.pdf': locked }, decrypt)
  assert.deepEqual([refused?.ok, refused?.note, refused?.outputs], [false, 'needs a password', []])
  await run({ 'a.pdf': locked }, { ...decrypt, password: 'pw' })
  assert.equal((await opened('/out/a.pdf')).info?.encrypted, false)
})

test('redacted text is gone from the whole file, or the file fails', async () => {
  const pdf = await makePdf(pages('Call 555-123-4567 now'), doc => doc.setTitle('555-123-4567'))
  const redact = step('redact', { pattern: 'phone' })
  const [left] = await run({ 'a.pdf': pdf }, { steps: [redact] })
  assert.match(left!.note, /still be in the file: the document properties/)
  assert.deepEqual(left?.outputs, [])
  const [split] = await run({ 'a.pdf': pdf }, { steps: [redact, step('split')] })
  assert.deepEqual([split?.ok, split?.outputs], [false, []])
  const [done] = await run({ 'a.pdf': pdf }, { steps: [redact, step('sanitize')] })
  assert.match(done!.note, /1 redacted/)
  const doc = await opened('/out/a.pdf')
  assert.equal((await doc.text(0)).chars.join('').trim(), 'Call now')
  const typed = step('redact', { pattern: 'words', words: 'Zanzibar, 555-123' })
  const titled = await makePdf(pages('Call me'), doc => doc.setTitle('Mr Zanzibar'))
  const [title] = await run({ 'a.pdf': titled }, { steps: [typed] })
  assert.match(title!.note, /still be in the file: the document properties/)
  const [cleaned] = await run({ 'a.pdf': titled }, { steps: [typed, step('sanitize')] })
  assert.match(cleaned!.note, /on the pages, but elsewhere/)
  const [none] = await run({ 'a.pdf': pdf }, { steps: [step('redact', { pattern: 'words' })] })
  assert.match(none!.note, /nothing found/)
})

test('a file that cannot be searched must not stay attached to a redacted one', async () => {
  const attach = (name: string, text: string) =>
    makePdf(pages('Call 555-123-4567 now'), doc => doc.attach(new TextEncoder().encode(text), name))
  const files = {
    'a.pdf': await attach('minutes.pdf', '%PDF-1.4 (555-123) (-4567)'),
    'b.pdf': await attach('notes.txt', 'Nothing to hide')
  }
  const [sealed, open] = await run(files, { steps: [step('redact')] })
  assert.deepEqual([sealed!.ok, sealed!.outputs, open!.ok], [false, [], true])
  assert.match(sealed!.note, /“minutes\.pdf” can't be searched.* The step “Remove hidden/)
  const typed = step('redact', { pattern: 'words', words: 'Zanzibar' })
  const [unfound] = await run(files, { steps: [typed] })
  assert.match(unfound!.note, /“minutes\.pdf” can't be searched/)
  const [cleaned] = await run(files, { steps: [typed, step('sanitize')] })
  assert.match(cleaned!.note, /nothing found; .*cleaned/)
})

test('a backup that still has the redacted text is named', async t => {
  const pdf = await makePdf(pages('Call 555-123-4567 now'))
  t.after(() => app.saveSettings({ backupOnSave: false }))
  await app.saveSettings({ backupOnSave: true })
  const recipe = { steps: [step('redact')], outDir: '/in', replaces: true }
  const [result] = await run({ 'a.pdf': pdf }, recipe)
  assert.match(result!.note, /“a \(backup\)\.pdf” holds the file as it was/)
})

test('a scan without text is no proof that there is nothing to redact', async () => {
  const scan = await makePdf([{}], doc => {
    doc.getPage(0).drawRectangle({ x: 10, y: 10, width: 90, height: 90 })
  })
  const [result] = await run({ 'a.pdf': scan }, { steps: [step('redact')] })
  assert.deepEqual(result?.ok, false)
  assert.match(result!.note, /no text to search on page 1/)
})

test('a page that cannot be read is named, and never passes for one without the word', async t => {
  t.after(() => LocalWorker.failingOn.clear())
  for (const op of ['pageText', 'pageSource']) LocalWorker.failingOn.add(`${op} 1`)
  const file = await makePdf(pages('Call 555-123-4567', 'Call me', 'Bye'))
  const [redacted] = await run({ 'a.pdf': file }, { steps: [step('redact')] })
  assert.deepEqual([redacted!.ok, redacted!.outputs], [false, []])
  assert.match(redacted!.note, /text of page 2 could not be read/)
})

/** The second word's letters have no characters. */
const UNCLEAR = fileOf([
  '<</Type/Catalog/Pages 2 0 R>>',
  '<</Type/Pages/Kids[3 0 R]/Count 1>>',
  '<</Type/Page/Parent 2 0 R/MediaBox[0 0 400 200]/Contents 4 0 R/Resources<</Font<</F 5 0 R/A 6 0 R>>>>>>',
  stream('BT /F 12 Tf 20 99 Td (Call 555-123-4567) Tj /A 12 Tf 0 -30 Td <0008000900080007> Tj ET'),
  '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>',
  '<</Type/Font/Subtype/Type0/BaseFont/A/Encoding/Identity-H/DescendantFonts[7 0 R]>>',
  '<</Type/Font/Subtype/CIDFontType2/BaseFont/A/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>>>'
])

test('letters that cannot be told make a redaction doubtful', async () => {
  const [result] = await run({ 'a.pdf': UNCLEAR }, { steps: [step('redact')] })
  assert.match(result!.note, /1 redacted/)
  assert.deepEqual(result!.doubts, ["Some text on page 1 can't be read. Look at it yourself."])
})

test('stamped marks are no text of the scan under them', async () => {
  const stamp = step('numbers', { format: 'Page {page} of {pages}, as received by the office' })
  const scan = await scannedPdf([{ text: ['Call 555-123-4567'] }])
  const [result] = await run({ 'a.pdf': scan }, { steps: [stamp, step('redact')] })
  assert.match(result!.note, /no text to search on page 1/)
})

test('a step that finds nothing to do says so', async () => {
  const idle = 'straighten clean-scans delete-blank grayscale flatten remove-comments redact'
  const steps = [...idle.split(' '), 'properties'].map(action => step(action, { title: '' }))
  const [result] = await run({ 'a.pdf': await makePdf(pages('Black words only')) }, { steps })
  assert.equal(
    result!.note.replace(/[^;]*: /g, ' ').trim(),
    'no crooked pages; no scanned pictures; no blank pages; no color to convert; nothing to flatten; no comments; nothing found; no properties to set'
  )
})

test('a results folder that is gone is told apart from a file that is', async t => {
  const pdf = await makePdf(pages('1'))
  const { writeNewFile } = host.bridge
  t.after(() => Object.assign(host.bridge, { writeNewFile }))
  host.bridge.writeNewFile = async () => {
    throw new HostError('ENOENT: no such file or directory', 'NO_FOLDER')
  }
  const [result] = await run({ 'a.pdf': pdf }, { steps: [step('rotate')] })
  assert.match(result!.note, /folder for the results/)
  Object.assign(host.bridge, { writeNewFile })
  const [missing] = await run({}, { files: ['/in/b.pdf'], steps: [step('rotate')] })
  assert.match(missing!.note, /file could not be found/)
})

const SIGNED = fileOf([
  '<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]/SigFlags 3>>>>',
  '<</Type/Pages/Kids[3 0 R]/Count 1>>',
  '<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]>>',
  '<</FT/Sig/T(s)/V<</Type/Sig/Contents<00>/ByteRange[0 1 2 3]>>>>'
])
for (const action of ['compress', 'sanitize', 'password'])
  test(`"${action}" leaves a signed file alone`, async () => {
    const [result] = await run({ 'a.pdf': SIGNED }, { steps: [step(action, { password: 'pw' })] })
    assert.match(result!.note, /certificate signatures/)
    assert.deepEqual(result?.outputs, [])
  })

test('Cancel ends the file under way, and the next ones are left out', async () => {
  const pdf = await makePdf(pages('1', '2'))
  const control = new AbortController()
  const stopping = {
    signal: control.signal,
    step(done: number) {
      if (done > 1) control.abort(cancelled())
    }
  }
  const files = { 'a.pdf': pdf, 'b.pdf': pdf, 'c.pdf': pdf }
  const results = await run(files, { steps: [step('rotate'), step('rotate')] }, stopping)
  assert.deepEqual(
    results.map(({ ok, note }) => [ok, ok || note]),
    [
      [true, true],
      [false, 'stopped']
    ]
  )
  assert.equal(host.files.has('/out/b.pdf'), false)
})

test('Cancel does not wait for a damaged file that keeps the engine busy', async t => {
  const control = new AbortController()
  const { postMessage } = LocalWorker.prototype
  const stuck: typeof postMessage = function (this: LocalWorker, ...sent) {
    // An engine that is started ahead for a later test has to work.
    if (sent[0].op !== 'open') return postMessage.apply(this, sent)
    setImmediate(() => control.abort(cancelled()))
  }
  t.mock.method(LocalWorker.prototype, 'postMessage', stuck)
  const ofJob: Job = { step() {}, signal: control.signal }
  const results = await run({ 'a.pdf': new Uint8Array(9) }, {}, ofJob)
  assert.deepEqual(
    results.map(({ note }) => note),
    ['stopped']
  )
})

test('a file that gets nowhere is given up, and the next has its turn', async t => {
  const { postMessage } = LocalWorker.prototype
  let isStuck = false
  const stuck: typeof postMessage = function (this: LocalWorker, ...sent) {
    if (isStuck || sent[0].op !== 'compress') return postMessage.apply(this, sent)
    isStuck = true
    setImmediate(() => t.mock.timers.tick(300_000))
  }
  t.mock.method(LocalWorker.prototype, 'postMessage', stuck)
  t.mock.timers.enable({ apis: ['setInterval'] })
  const pdf = await makePdf(pages('1'))
  const results = await run({ 'a.pdf': pdf, 'b.pdf': pdf }, { steps: [step('compress')] })
  assert.deepEqual(
    results.map(({ ok, note }) => ok || note),
    ['It took too long, so Vellumora gave up.', true]
  )
})

test('a report is a table that runs no formulas', () => {
  const done = { file: '=1+1.pdf', ok: true, note: 'a, b', doubts: [], outputs: ['/a', '/b'] }
  assert.equal(
    reportCsv([done, { ...done, doubts: ['Look.'] }]),
    `\ufeffFile,Result,Details,Saved as\r\n'=1+1.pdf,done,"a, b",/a; /b\r\n'=1+1.pdf,look at it,"a, b; Look.",/a; /b\r\n`
  )
})
