// Command-line jobs as a terminal runs them: the built program without a screen, beside an open window.
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { describe, test } from 'node:test'
import { setTimeout } from 'node:timers/promises'
import { zipSync } from 'fflate'
import { ON_POSIX, standIn, testFolder } from '../../host/testing'
import { judge, needs } from '../../tests/judges'
import { makePdf } from '../../tests/pdf'
import { openProgram } from '../../tests/window'
import { xfaField, xfaPdf } from '../../tests/xfa'

/**
 * Starts the built program as a process of its own for each job and checks its exit code, what it
 * printed and which files it left. The tests share one folder and run in the order they are
 * written, so files made by one are still there for the next. New names must not collide: the
 * failing jobs look for anything that starts with "new", and they expect that nothing has been
 * printed yet. The program has to be built before, as it is taken from `dist`.
 */
const folder = testFolder()
const at = (name: string) => join(folder, name)
const printed = at('printed')

interface Ended {
  code: number
  out: string
  err: string
}

/** Runs the program in the folder of the files. */
function start(...args: string[]) {
  // The empty DISPLAY takes the screen away on systems that use one, and what is printed goes to a
  // folder where the tests can count it.
  const env = { ...process.env, DISPLAY: '', VELLUMORA_PRINT_TO: printed }
  // The program is found from the folder the tests were started in, while the child works in the
  // test folder. So the jobs can use bare file names.
  const program = [join(process.cwd(), 'dist/host/main.js'), ...args]
  const child = spawn(process.execPath, program, { cwd: folder, env })
  // Both outputs are read while the program runs, since a full pipe would hold it up. The exit is
  // listened for from the start, so that it can't be missed.
  const ended = Promise.all([text(child.stdout), text(child.stderr), once(child, 'exit')]).then(
    ([out, err, [code]]): Ended => ({ code, out, err })
  )
  return { child, ended }
}
const run = (...args: string[]) => start(...args).ended

const three = await makePdf(['One', 'Two', 'Three'].map(text => ({ text: [text] })))
writeFileSync(at('three.pdf'), three)
writeFileSync(at('note.txt'), 'Milk and bread')
writeFileSync(at('odd.xyz'), 'nobody knows')
writeFileSync(at('locked.pdf'), await makePdf([{}], doc => doc.encrypt({ userPassword: 'x' })))
/**
 * Opens without a password, but permits nothing, printing included. The file above can't be opened
 * at all without its password.
 */
const noPrinting = { ownerPassword: 'owner', permissions: {} }
writeFileSync(at('banned.pdf'), await makePdf([{}], doc => doc.encrypt(noPrinting)))

test('jobs run side by side while the program is open', needs('pdftotext'), async () => {
  await openProgram([at('three.pdf')], { userData: process.env.VELLUMORA_USERDATA })
  // A job that was killed in the middle of its save has left this.
  const half = at('all.pdf.vellumora-12345678')
  const save = at('userData/saves/99999999-0')
  mkdirSync(save, { recursive: true })
  writeFileSync(half, 'half')
  // The note in the folder of saves names the half-written file, which is how the next job can
  // find it and clear it away.
  writeFileSync(join(save, 'siblings'), half)
  // The ending in capitals must be understood like a small one and still be kept in the file's
  // name.
  const ended = await Promise.all([
    run('--convert', 'note.txt', 'note.PDF'),
    run('--convert', 'three.pdf', 'three.md'),
    run('--merge', 'all.pdf', 'three.pdf', 'note.txt')
  ])
  // The results stand in the order of the calls, whichever job ends first.
  assert.deepEqual(ended, [
    { code: 0, out: `Saved ${at('note.PDF')}\n`, err: '' },
    { code: 0, out: `Saved ${at('three.md')}\n`, err: '' },
    { code: 0, out: `Combined 2 files into ${at('all.pdf')}\n`, err: '' }
  ])
  assert.equal(existsSync(half), false)
  assert.match(judge('pdftotext', at('note.PDF'), '-'), /Milk and bread/)
  assert.match(readFileSync(at('three.md'), 'utf8'), /One[\s-]+Two[\s-]+Three/)
  assert.match(judge('pdftotext', at('all.pdf'), '-'), /One\s+Two\s+Three\s+Milk and bread/)
})

test(
  'forms that build their own pages are exported and combined as they look',
  needs('pdftotext'),
  async () => {
    writeFileSync(at('form.pdf'), xfaPdf(xfaField('Surname')))
    const ended = await Promise.all([
      run('--convert', 'form.pdf', 'form.txt'),
      run('--merge', 'forms.pdf', 'three.pdf', 'form.pdf')
    ])
    assert.deepEqual(
      ended.map(({ code }) => code),
      [0, 0]
    )
    assert.match(readFileSync(at('form.txt'), 'utf8'), /Surname/)
    // The form's field must follow the last page of the first file, so its built pages were
    // combined and not the placeholder.
    assert.match(judge('pdftotext', at('forms.pdf'), '-'), /Three\s+Surname/)
  }
)

test('the pictures of pages replace no others', async () => {
  // Takes the name that the second of the three pictures would get.
  writeFileSync(at('p-2.png'), 'mine')
  const { code, out } = await run('--convert', 'three.pdf', 'p.png')
  assert.equal(code, 0)
  assert.match(out, /now: p-2 \(2\)\.png\nSaved 3 files beside .*p\.png\n$/)
  const pictures = readdirSync(folder).filter(name => name.startsWith('p-'))
  // "p-2 (2).png" sorts before "p-2.png" because a space comes before a dot.
  assert.deepEqual(pictures.toSorted(), ['p-1.png', 'p-2 (2).png', 'p-2.png', 'p-3.png'])
  assert.equal(readFileSync(at('p-2.png'), 'utf8'), 'mine')
})

test('a file that has the name of a result stays under another', needs('pdftotext'), async () => {
  const words = (name: string) => judge('pdftotext', at(name), '-').trim()
  for (const name of ['a.pdf', 'b.pdf']) writeFileSync(at(name), await makePdf([{ text: [name] }]))
  // As "*.pdf" gives the names.
  const { out } = await run('--merge', 'a.pdf', 'b.pdf', 'note.txt')
  // The first name is the result's, so only b.pdf and the note are combined. The a.pdf that was
  // there moves aside.
  assert.match(out, /another a\.pdf\. It is now a \(2\)\.pdf\.\nCombined 2 files/)
  assert.match(words('a.pdf'), /^b\.pdf\s+Milk and bread$/)
  assert.equal(words('a (2).pdf'), 'a.pdf')
  // Both names end in .pdf, so the old b.pdf is kept as "b (2).pdf" and b.pdf now holds the words
  // of the first file.
  assert.equal((await run('--convert', 'a (2).pdf', 'b.pdf')).code, 0)
  assert.deepEqual([words('b.pdf'), words('b (2).pdf')], ['a.pdf', 'b.pdf'])
  writeFileSync(at('other.txt'), 'mine')
  assert.match((await run('--convert', 'note.txt', 'other.txt')).out, /now other \(2\)\.txt/)
  assert.equal(readFileSync(at('other (2).txt'), 'utf8'), 'mine')
})

test('a job that is ended while an office document is converted ends', ON_POSIX, async t => {
  writeFileSync(at('old.odt'), zipSync({}))
  // It writes on for a while, whatever it is told.
  const busy = `trap "" TERM; touch begun; for i in $(seq 300); do mkdir -p "$6/$i"; sleep 0.02; done`
  standIn(t, 'soffice', busy)
  const { ended, child } = start('--convert', 'old.odt', 'old.pdf')
  // Waits until the converter has begun. A signal sent earlier would end the job before there was
  // a conversion to break off.
  while (!existsSync(at('begun'))) await setTimeout(20)
  child.kill('SIGTERM')
  // The program ended by itself with 1. Had the signal killed it, the code would be null.
  assert.equal((await ended).code, 1)
})

/**
 * Each line is split at its spaces, so no file name in it may contain one. Results are called
 * "new" so that leftovers can be found.
 */
const FAILURES: [line: string, says: RegExp][] = [
  ['--convert three.pdf', /^Not enough file names for --convert\.$/],
  ['--convert three.pdf new.doc', /^Vellumora cannot make \.doc files\. Use \.pdf, /],
  ['--convert three.pdf gone/new.txt', /^There is no folder .*gone\.$/],
  ['--convert gone.pdf new.txt', /^Vellumora could not open gone\.pdf\. The file could not be/],
  ['--convert locked.pdf new.txt', /^locked\.pdf is protected by a password\.$/],
  ['--convert odd.xyz new.pdf', /^Vellumora cannot turn odd\.xyz into a PDF\.$/],
  ['--merge new.pdf three.pdf locked.pdf', /^locked\.pdf is protected by a password\.$/],
  // The first name is the result's: three files to combine would become two.
  ['--merge note.txt three.pdf', /^The combined file is a PDF, so it cannot be note\.txt\./],
  ['--print banned.pdf three.pdf', /^banned\.pdf: .* do not allow printing\.$/]
]
describe('a job that fails says why in a sentence', { concurrency: 4 }, () => {
  for (const [line, says] of FAILURES)
    test(line, async () => {
      const { code, out, err } = await run(...line.split(' '))
      assert.deepEqual([code, out], [1, ''])
      assert.match(err.trimEnd(), says)
      assert.deepEqual(
        readdirSync(folder).filter(name => name.startsWith('new')),
        []
      )
      // The folder appears with the first printed sheet, so the test that prints has to stay below
      // this one.
      assert.equal(existsSync(printed), false)
    })
})

test('a merge that had to leave a file out says so and ends with 1', async () => {
  const { code, err } = await run('--merge', 'rest.pdf', 'odd.xyz', 'three.pdf')
  assert.equal(code, 1)
  // The reason comes first and the summary last. The file is written all the same, with the one
  // that could be used.
  assert.match(err, /cannot turn odd\.xyz.*\nCombined 1 file into .*rest\.pdf, without odd\.xyz\n$/)
})

test('files of every kind are printed, and nothing stays in the temporary folder', async () => {
  assert.deepEqual(await run('--print', 'three.pdf', 'note.txt', '--printer', 'Office'), {
    code: 0,
    out: 'Sent 2 files to Office.\n',
    err: ''
  })
  const sheets = readdirSync(printed).filter(name => name.endsWith('.png'))
  // Three pages of the PDF and one of the note.
  assert.equal(sheets.length, 4)
  // Each file is printed as a job of its own. The second shows that the printer's name reaches
  // more than the first.
  const { options } = JSON.parse(readFileSync(join(printed, 'job2.json'), 'utf8'))
  assert.equal(options.deviceName, 'Office')
  assert.deepEqual(readdirSync(join(process.env.VELLUMORA_USERDATA!, 'temp')), [])
})
