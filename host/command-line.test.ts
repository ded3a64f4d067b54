/*
 * Checks how the words of a command line become a job, a window action or a list of files. Names
 * are resolved against a test folder, so the expected paths are built the same way.
 */
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { resolve } from 'node:path'
import { test } from 'node:test'
import { cliJob, pdfArgs, uiAction } from './command-line'
import { testFolder } from './testing'

const cwd = testFolder()
const at = (name: string) => resolve(cwd, name)
const bad = (kind: string) => ({
  kind: 'bad',
  inputs: [],
  message: `Not enough file names for --${kind}.`
})

/**
 * Each line is split at its spaces. Null means that no job was asked for, while a job with too few
 * or too many names is "bad".
 */
const JOBS: [string, object | null][] = [
  ['a.pdf --new', null],
  ['--print a.pdf -b.pdf', { kind: 'print', inputs: [at('a.pdf'), at('-b.pdf')], printer: '' }],
  ['--PRINT a.pdf --Printer Big', { kind: 'print', inputs: [at('a.pdf')], printer: 'Big' }],
  ['--print a.pdf --printer', { kind: 'print', inputs: [at('a.pdf')], printer: '' }],
  ['--print --printer Big', bad('print')],
  ['--convert a.pdf b.docx', { kind: 'convert', inputs: [at('a.pdf')], output: at('b.docx') }],
  ['--convert a.pdf', bad('convert')],
  ['--convert a.pdf b.docx c.pdf', bad('convert')],
  ['--merge all.pdf a b', { kind: 'merge', inputs: [at('a'), at('b')], output: at('all.pdf') }],
  ['--merge all.pdf', bad('merge')],
  [
    '--merge all.pdf a --b.pdf --c',
    { kind: 'merge', inputs: [at('a'), at('--b.pdf')], output: at('all.pdf') }
  ]
]
// It must exist before `cliJob` looks: that is why "--b.pdf" counts as a name, while "--c" is
// dropped as an option.
writeFileSync(at('--b.pdf'), '')
for (const [line, job] of JOBS)
  test(`the job of "${line}"`, () => assert.deepEqual(cliJob(line.split(' '), cwd), job))

test('every name reaches the window, also one that it will have to refuse', () => {
  // No file is created for these. "-c.pdf" drops out here for its dash, though `cliJob` keeps
  // "-b.pdf" above.
  const args = ['a.PDF', '-c.pdf', 'gone.pdf']
  const files = [at('a.PDF'), at('gone.pdf')]
  assert.deepEqual(pdfArgs(args, cwd), files)
  assert.deepEqual(uiAction(['--Combine', ...args], cwd), { action: 'combine', files })
  assert.deepEqual(uiAction(['--combine', '--new'], cwd), { action: 'new' })
})
