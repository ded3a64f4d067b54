/*
 * Checks which paths pages may use and what the file handlers do on a real disk. A table drives
 * `realPath` for both platforms without touching any file, then the handlers are called directly,
 * as a page's request would reach them. These tests share one test folder, so each keeps to names
 * of its own there, and "gone" must stay uncreated for the missing-folder test.
 */
import assert from 'node:assert/strict'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { basename, dirname, join, sep } from 'node:path'
import { test } from 'node:test'
import { testFolder } from '../testing'
import { fileHandlers, realPath } from './files'

const folder = testFolder()
const temp = join(folder, 'userData', 'temp')

const UNUSABLE = /not a file path Vellumora can use/
const RESERVED = /reserved by Windows/
/**
 * What the path is, the platform, the path, and the error expected; without one the path must come
 * back unchanged. The platform is an argument, so the Windows rules are tested on any system. The
 * limit is exact: the slash and 31,999 letters make 32,000 characters, which pass, and one more
 * fails.
 */
const PATHS: [string, NodeJS.Platform, unknown, RegExp?][] = [
  ['a full path', 'linux', '/a/b.pdf'],
  ['a relative path', 'linux', 'b.pdf', UNUSABLE],
  ['nothing', 'linux', '', UNUSABLE],
  ['no text', 'linux', 7, UNUSABLE],
  ['a path as long as paths may be', 'linux', `/${'a'.repeat(31_999)}`],
  ['a longer one', 'linux', `/${'a'.repeat(32_000)}`, UNUSABLE],
  ['a NUL', 'linux', '/a\0.pdf', UNUSABLE],
  ['a Windows name elsewhere', 'linux', '/a/nul.txt'],
  ['a drive', 'win32', 'C:\\a\\b.pdf'],
  ['a network folder', 'win32', '\\\\server\\share\\b.pdf'],
  ['a device', 'win32', '\\\\.\\PhysicalDrive0', UNUSABLE],
  ['a device spelt with slashes', 'win32', '//?/C:/a.pdf', UNUSABLE],
  ['a device name with an ending', 'win32', 'C:\\a\\nul.txt', RESERVED],
  ['a device name in capitals', 'win32', 'C:\\a\\Com1', RESERVED],
  ['a name that begins like a device', 'win32', 'C:\\a\\console.txt'],
  ['a name that begins like a port', 'win32', 'C:\\a\\com10.pdf']
]
for (const [what, platform, path, refused] of PATHS)
  test(`${what} is ${refused ? 'refused' : 'a path'} on ${platform}`, () => {
    if (refused) assert.throws(() => realPath(path, platform), refused)
    else assert.equal(realPath(path, platform), path)
  })

test('questions about a refused path are answered, not failed', async () => {
  assert.equal(await fileHandlers.exists('b.pdf'), false)
  assert.equal(await fileHandlers.stat('b.pdf'), null)
  assert.deepEqual(await fileHandlers.listDir('b'), [])
})

test('finding files: endings in any case, no hidden folders, only as deep as asked', async () => {
  const root = join(folder, 'find')
  for (const name of ['b.PDF', 'a.txt', 'in/c.pdf', '.git/d.pdf', 'node_modules/e.pdf']) {
    mkdirSync(dirname(join(root, name)), { recursive: true })
    writeFileSync(join(root, name), '')
  }
  // Cuts off the root and its separator, so that results compare as relative paths.
  const find = async (deep: boolean) =>
    (await fileHandlers.findFiles(root, ['.pdf'], deep)).map(path => path.slice(root.length + 1))
  assert.deepEqual(await find(false), ['b.PDF'])
  assert.deepEqual(await find(true), ['b.PDF', `in${sep}c.pdf`])
  assert.deepEqual(await fileHandlers.findFiles(join(root, 'gone'), ['.pdf'], true), [])
})

test('names of attached files never lead out of the temporary folder', async () => {
  for (const name of ['../../a.pdf', '..\\..\\a.pdf', '..'])
    assert.equal(dirname(fileHandlers.tempPath(name)), temp)
  // Each pair takes 5 bytes in UTF-8, so the name has 504. Its last 200 begin with the final byte
  // of a "€", which decodes to a replacement character and is dropped: 39 whole pairs and ".pdf"
  // remain.
  const path = fileHandlers.tempPath(`${'ä€'.repeat(100)}.pdf`)
  assert.match(path, /-€?(ä€)+\.pdf$/)
  await fileHandlers.writeFile(path, Buffer.from('1'))
  const long = await fileHandlers.tempFile(`../ä?${'x'.repeat(200)}`, Buffer.from('1'))
  assert.equal(dirname(long), temp)
  // The run "/ä?" becomes one "_", so ".._" and 77 of the x fill the 80 characters kept.
  assert.match(basename(long), /^[0-9a-z]+-\.\._x{77}$/)
})

test('temporary files of one name made at once are two files', async () => {
  // Calls within one millisecond want the same path; the exclusive flag makes the later ones move
  // on to the next number.
  const paths = await Promise.all(
    ['1', '2', '3'].map(text => fileHandlers.tempFile('a.txt', Buffer.from(text)))
  )
  assert.deepEqual(
    paths.map(path => readFileSync(path, 'utf8')),
    ['1', '2', '3']
  )
})

test('a write says when it is the folder that is missing', async () => {
  const gone = join(folder, 'gone')
  const bytes = Buffer.from('1')
  const missing = { code: 'NO_FOLDER' }
  await assert.rejects(fileHandlers.writeFile(join(gone, 'a.pdf'), bytes), missing)
  await assert.rejects(fileHandlers.writeNewFile(gone, 'a.pdf', bytes), missing)
  const files = [{ name: 'a.pdf', ranges: [[0, 1]] as [number, number][] }]
  await assert.rejects(fileHandlers.writeNewFiles(gone, files, bytes), missing)
})

test('renaming onto another file fails and changes neither', async () => {
  const [from, to] = ['from.pdf', 'to.pdf'].map(name => join(folder, name))
  writeFileSync(from, '1')
  writeFileSync(to, '2')
  await assert.rejects(fileHandlers.renameFile(from, to), /already there/)
  assert.deepEqual(
    [from, to].map(path => readFileSync(path, 'utf8')),
    ['1', '2']
  )
  // Where capitals don't count, the target found is the source itself, which must not pass for
  // another file.
  await fileHandlers.renameFile(from, join(folder, 'From.pdf'))
  assert.ok(await fileHandlers.exists(join(folder, 'From.pdf')))
})
