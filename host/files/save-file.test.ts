/*
 * Plays two parts. Without a role it defines the tests. With one, it is the child that some of
 * these tests spawn from the same file: it starts a save whose bytes don't end, and waits for the
 * signal that kills it. The other tests call the saves in their own process and look at what is
 * left on the disk. All share one test folder with `userData` in it, so names must not clash, and
 * what one test leaves in `locks` or `saves` another may meet.
 */
import assert from 'node:assert/strict'
import { execFileSync, spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import {
  chmodSync,
  chownSync,
  existsSync,
  lchownSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync
} from 'node:fs'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { fileURLToPath } from 'node:url'
import { needs } from '../../tests/judges'
import { testFolder } from '../testing'
import { statOf } from './replacing'
import { mendSaves, saveCopy, saveFile, saveNewFile } from './save-file'

/**
 * Only a spawned child gets these two arguments. In a test run the role is undefined, which leads
 * to `tests()`.
 */
const [, , role, childTarget] = process.argv

/** Pieces of a file that never ends: the first is announced, the rest never comes. */
async function* endless() {
  yield Buffer.from('new')
  // A generator runs on only when its reader asks for the next piece. So this message tells the
  // parent that the save has taken the first one and is under way.
  console.log('writing')
  await new Promise(resolve => setTimeout(resolve, 60_000))
}

// `process.exit` runs the `exit` listeners, which a death by the signal's default would skip.
// SIGKILL can't be caught, so after that only the next start can tidy up.
process.on('SIGTERM', () => process.exit(1))
if (role === 'save') await saveFile(childTarget, endless())
else if (role === 'new') await saveNewFile(dirname(childTarget), 'b.pdf', endless())
else tests()

function tests() {
  const folder = testFolder()
  const posix = { skip: process.platform === 'win32' }

  /** A document that holds "old", alone in a folder of its own. */
  function oldFile(name: string): string {
    // `mkdirSync` throws if the folder exists, so each call needs a name of its own.
    const path = join(folder, name, 'a.pdf')
    mkdirSync(dirname(path))
    writeFileSync(path, 'old')
    return path
  }

  for (const role of ['save', 'new'])
    test(`killed midway ("${role}"), a save leaves whole files only, and the next start tidies up`, async () => {
      const path = oldFile(`killed-${role}`)
      const child = spawn(process.execPath, [fileURLToPath(import.meta.url), role, path])
      // Killed any sooner, the child might not have begun to write, and the test would prove
      // nothing.
      await once(child.stdout, 'data')
      child.kill('SIGKILL')
      await once(child, 'exit')
      assert.equal(readFileSync(path, 'utf8'), 'old')
      // Other leftovers may still lie here until `mendSaves` has run, but none under the name that
      // the user would take for a finished file.
      assert.ok(!readdirSync(dirname(path)).includes('b.pdf'))
      await mendSaves()
      assert.deepEqual(readdirSync(dirname(path)), ['a.pdf'])
    })

  test('ended midway, a run takes away what it has half written', async () => {
    const path = oldFile('ended')
    const child = spawn(process.execPath, [fileURLToPath(import.meta.url), 'save', path])
    await once(child.stdout, 'data')
    child.kill('SIGTERM')
    await once(child, 'exit')
    assert.equal(readFileSync(path, 'utf8'), 'old')
    // Unlike after SIGKILL, `mendSaves` isn't called here: the child itself must have left the
    // folder clean.
    assert.deepEqual(readdirSync(dirname(path)), ['a.pdf'])
  })

  test('new files of one name that are written at once are several files', async () => {
    const path = oldFile('new')
    const texts = ['1', '2', '3']
    // All three start before any has finished, so they compete for the same free names.
    // `Promise.all` keeps the order of the texts, whichever number each file gets.
    const paths = await Promise.all(
      texts.map(text => saveNewFile(dirname(path), 'a.pdf', Buffer.from(text)))
    )
    assert.deepEqual(
      [path, ...paths].map(path => readFileSync(path, 'utf8')),
      ['old', ...texts]
    )
    // The numbers begin at 2, as `a.pdf` itself is taken. A space sorts before a dot, so `a.pdf`
    // comes last.
    assert.deepEqual(readdirSync(dirname(path)).sort(), [
      ...['a (2).pdf', 'a (3).pdf', 'a (4).pdf', 'a.pdf']
    ])
  })

  test('of saves that know the same file, only one succeeds', async () => {
    const path = oldFile('raced')
    // A race can end well by chance, hence the many rounds.
    for (let round = 0; round < 20; round++) {
      // Must be read anew in each round: the winner of the last one has changed the file, and with
      // older facts all three saves would be refused.
      const replaces = statOf(statSync(path))
      // All have three letters, like "old", so the size never gives a change away. Only the time
      // and the id can.
      const texts = ['one', 'two', 'six']
      const saves = await Promise.allSettled(
        texts.map(text => saveFile(path, Buffer.from(text), { replaces }))
      )
      const saved = texts.filter((_, i) => saves[i]?.status === 'fulfilled')
      assert.deepEqual(saved, [readFileSync(path, 'utf8')])
    }
    assert.deepEqual(readdirSync(dirname(path)), ['a.pdf'])
  })

  // The time limit matters: a lock is dropped for its age alone only after 30 seconds. To pass
  // within 20, the save must find out that the owner is gone, which it asks after two.
  const LINUX = { skip: process.platform !== 'linux', timeout: 20_000 }
  test(
    'a lock whose owner was killed holds up no save, though another process has its number by now',
    LINUX,
    async () => {
      const path = oldFile('locked')
      const locks = join(folder, 'userData', 'locks')
      mkdirSync(locks, { recursive: true })
      // Has to be the name that `lock` in `replacing.ts` makes from the path. Otherwise the save
      // would never meet this lock.
      const lock = join(locks, createHash('sha1').update(path).digest('hex'))
      // The parent process is running, so whoever looked at the number alone would take the owner
      // for alive.
      writeFileSync(lock, `${process.ppid}.1`)
      await saveFile(path, Buffer.from('new'), { replaces: statOf(statSync(path)) })
      assert.deepEqual([readFileSync(path, 'utf8'), existsSync(lock)], ['new', false])
    }
  )

  test('a file of the same length that another program has just written is not the known one', async () => {
    const path = oldFile('rewritten')
    const replaces = statOf(statSync(path))
    writeFileSync(path, 'own')
    // Size and id are still the same, and half a second is less than the 3000 ms that `isSame`
    // lets pass. But it does so only for places that may stop answering; on the own disk any
    // difference counts.
    utimesSync(path, new Date(), new Date(replaces.mtimeMs + 500))
    await assert.rejects(saveFile(path, Buffer.from('new'), { replaces }), /Another program/)
    assert.equal(readFileSync(path, 'utf8'), 'own')
  })

  test('a save that is called off while its bytes arrive leaves the old file', async () => {
    const path = oldFile('called-off')
    const control = new AbortController()
    async function* bytes() {
      yield Buffer.from('new')
      // Runs when the save asks for a second piece. Then the bytes end as if they were whole, so
      // only the signal can keep "new" from being saved.
      control.abort(new Error('Cancelled.'))
    }
    await assert.rejects(saveFile(path, bytes(), { signal: control.signal }), /Cancelled/)
    assert.equal(readFileSync(path, 'utf8'), 'old')
    assert.deepEqual(readdirSync(dirname(path)), ['a.pdf'])
  })

  test('a save whose bytes stop coming leaves the old file and nothing else', async () => {
    const path = oldFile('stopped')
    async function* stopping() {
      yield Buffer.from('new')
      throw new Error('The page is gone.')
    }
    await assert.rejects(saveFile(path, stopping()), /The page is gone/)
    assert.equal(readFileSync(path, 'utf8'), 'old')
    assert.deepEqual(readdirSync(dirname(path)), ['a.pdf'])
  })

  test(
    'a save keeps the link, and the permissions of the file that it leads to',
    posix,
    async () => {
      const path = oldFile('linked')
      // Differs from the 0o644 that a new file gets under the common umask 022, so a save that
      // forgot the permissions would show.
      chmodSync(path, 0o640)
      const link = join(dirname(path), 'link.pdf')
      symlinkSync('a.pdf', link)
      await saveFile(link, Buffer.from('new'))
      // A plain move onto the link's path would have put a file in its place.
      assert.ok(lstatSync(link).isSymbolicLink())
      assert.equal(readFileSync(path, 'utf8'), 'new')
      assert.equal(statSync(path).mode & 0o777, 0o640)
    }
  )

  test('a link to a file that is gone brings the file back', posix, async () => {
    const link = join(folder, 'dangling.pdf')
    symlinkSync('gone.pdf', link)
    await saveFile(link, Buffer.from('new'))
    assert.equal(readFileSync(join(folder, 'gone.pdf'), 'utf8'), 'new')
  })

  test("another user's link in a shared folder leads no save to a file", posix, async t => {
    if (process.getuid?.()) return t.skip('only root can make a link of another user')
    const path = oldFile('victim')
    const shared = join(folder, 'everybody')
    mkdirSync(shared)
    chmodSync(shared, 0o1777)
    const link = join(shared, 'report.pdf')
    symlinkSync(path, link)
    await saveFile(link, Buffer.from('own'))
    // Changes the owner of the link itself, not of the file behind it. Until then the link was
    // root's own, and the save above followed it.
    lchownSync(link, 65534, 65534)
    await assert.rejects(saveFile(link, Buffer.from('new')), /Another user/)
    await saveCopy(path, link)
    // Had `saveCopy` left the link in place, this write would aim at the victim, which must still
    // hold "own".
    writeFileSync(link, 'copy')
    assert.equal(readFileSync(path, 'utf8'), 'own')
  })

  test('a copy has the permissions of its original', posix, async () => {
    const path = oldFile('copied')
    const copy = join(dirname(path), 'copy.pdf')
    writeFileSync(copy, 'older')
    // Under umask 022, creating a file with 0o664 gives only 0o644, so the mode has to be set
    // afterwards as well. The second round also replaces a copy that has the mode of the first.
    for (const mode of [0o600, 0o664]) {
      chmodSync(path, mode)
      await saveCopy(path, copy)
      assert.equal(statSync(copy).mode & 0o777, mode)
    }
    assert.equal(readFileSync(copy, 'utf8'), 'old')
    assert.deepEqual(readdirSync(dirname(path)), ['a.pdf', 'copy.pdf'])
  })

  test('links that lead in a circle are refused', posix, async () => {
    const link = join(folder, 'circle.pdf')
    symlinkSync('circle.pdf', link)
    await assert.rejects(saveFile(link, Buffer.from('new')), /ELOOP/)
  })

  /** Runs work as somebody whom permissions bind, also when the tests run as root. */
  async function asUser(work: () => Promise<void>) {
    if (process.getuid?.()) return work()
    // Only the effective user changes. The real one stays root, which is what allows the way back,
    // and without that the later tests would run with too few rights.
    process.seteuid?.(65534)
    try {
      await work()
    } finally {
      process.seteuid?.(0)
    }
  }

  test('a write-protected file is not replaced', posix, async () => {
    const path = oldFile('protected')
    // Anybody may replace files in this folder, so a move over the old one would succeed. The
    // refusal has to come from the file's own mode.
    chmodSync(dirname(path), 0o777)
    chmodSync(path, 0o444)
    await asUser(() => assert.rejects(saveFile(path, Buffer.from('new')), /EACCES/))
    assert.equal(readFileSync(path, 'utf8'), 'old')
  })

  test('a file is saved in a folder that takes no new files', posix, async () => {
    const path = oldFile('full')
    chmodSync(path, 0o666)
    // No file can be made beside the old one now, so the save has to write into it.
    chmodSync(dirname(path), 0o555)
    // The other user must get through to `saves` and write there. `chmodSync` makes no folders, so
    // all three have to exist by now.
    for (const ours of ['', 'userData', 'userData/saves']) chmodSync(join(folder, ours), 0o777)
    await asUser(() => saveFile(path, Buffer.from('new')))
    chmodSync(dirname(path), 0o755)
    assert.equal(readFileSync(path, 'utf8'), 'new')
    assert.deepEqual(readdirSync(join(folder, 'userData', 'saves')), [])
  })

  // Leaves out the header and the notes on effective rights, and prints ids as numbers, so that
  // the lists of two files can be compared as text.
  const listOf = (path: string) =>
    execFileSync('getfacl', ['-cEnp', path], { encoding: 'utf8' }).trim().split('\n')

  /** Who may do what with the old file, and what its folder gives to new ones. */
  const LISTS: [what: string, list: string, folderList: string][] = [
    ['a colleague, but not the group', 'u::rw,u:1234:rw,g::-,m::rw,o::-', ''],
    ['no list, in a folder with one', 'u::rw,g::r,o::r', 'd:u:1234:rwx'],
    ['another list than the folder', 'u::rw,g:1234:r,g::r,m::r,o::-', 'd:u:1234:rwx']
  ]
  for (const [what, list, folderList] of LISTS)
    test(`who may use a file stays after a save: ${what}`, needs('setfacl'), async () => {
      const path = oldFile(`list ${what}`)
      execFileSync('setfacl', ['--set', list, path])
      // A folder's default list passes to new files in it. A file written beside the old one would
      // thus start with rights for 1234 that the old one may not give.
      if (folderList) execFileSync('setfacl', ['-m', folderList, dirname(path)])
      const before = listOf(path)
      await saveFile(path, Buffer.from('new'))
      const copy = join(dirname(path), 'copy.pdf')
      await saveCopy(path, copy)
      assert.equal(readFileSync(path, 'utf8'), 'new')
      assert.deepEqual([listOf(path), listOf(copy)], [before, before])
    })

  const NO_COPY: [
    what: string,
    list: string,
    folderList: string,
    tools: string[],
    isNew: boolean
  ][] = [
    ['a list', LISTS[0]![1], '', [], false],
    ['a list that a tool tells of', LISTS[0]![1], '', ['getfacl'], false],
    ['no list', 'u::rw,g::rw,o::r', '', ['ls'], true],
    ['no list, in a folder with one', 'u::rw,g::rw,o::r', 'd:u:1234:rwx', ['ls'], false]
  ]
  for (const [what, list, folderList, tools, isNew] of NO_COPY)
    test(
      `where no tool can copy lists, a save gives nobody more rights: ${what}`,
      needs('setfacl'),
      async t => {
        const path = oldFile(`no copy, ${what}`)
        execFileSync('setfacl', ['--set', list, path])
        if (folderList) execFileSync('setfacl', ['-m', folderList, dirname(path)])
        const before = listOf(path)
        // Tells the two ways of saving apart: a new file moved into place has another inode, while
        // writing into the old one keeps it.
        const { ino } = statSync(path)
        const { PATH } = process.env
        t.after(() => Object.assign(process.env, { PATH }))
        const bin = join(folder, `tools, ${what}`)
        mkdirSync(bin)
        // `which` and the tools are looked up by the old PATH, so the links must be made before it
        // is replaced.
        for (const tool of tools)
          symlinkSync(execFileSync('which', [tool], { encoding: 'utf8' }).trim(), join(bin, tool))
        process.env.PATH = bin
        await saveFile(path, Buffer.from('new'))
        // `listOf` needs `getfacl` again. The `after` hook does the same for a save that throws.
        process.env.PATH = PATH
        assert.deepEqual([readFileSync(path, 'utf8'), listOf(path)], ['new', before])
        // Beside the old file, a new one is written more safely than into it.
        assert.equal(statSync(path).ino !== ino, isNew)
      }
    )

  test('a colleague who saves a file does not shut out its owner', needs('setfacl'), async t => {
    if (process.getuid?.()) return t.skip('only root can give files away')
    const path = oldFile('shared')
    chownSync(path, 1234, 1234)
    chmodSync(dirname(path), 0o777)
    // The file belongs to 1234, and `asUser` works as 65534, who may write only by this entry.
    execFileSync('setfacl', ['--set', 'u::rw,u:65534:rw,g::-,m::rw,o::-', path])
    for (const ours of ['', 'userData', 'userData/saves']) chmodSync(join(folder, ours), 0o777)
    const before = listOf(path)
    await asUser(() => saveFile(path, Buffer.from('new')))
    assert.equal(readFileSync(path, 'utf8'), 'new')
    // A file made by the colleague would belong to 65534, and only root could give it away. The
    // old owner shows that the file itself was written.
    assert.deepEqual([statSync(path).uid, listOf(path)], [1234, before])
    assert.deepEqual(readdirSync(dirname(path)), ['a.pdf'])
  })

  const LEFT: [string, string, string][] = [
    ['half written: the old file comes back', 'ne', 'old'],
    ['emptied: the old file comes back', '', 'old'],
    ['written to its end', 'newer', 'newer'],
    ['written by somebody else since', 'no', 'no']
  ]
  // What is left is compared with the start of the new text: "ne" begins "newer", so it is a save
  // cut short. "no" is as long but doesn't, so somebody else wrote it and it stays.
  for (const [state, left, mended] of LEFT)
    test(`after a kill, a file saved in place: ${state}`, async () => {
      const path = join(folder, 'in-place.pdf')
      writeFileSync(path, left)
      const save = join(folder, 'userData', 'saves', '99999999-0')
      mkdirSync(save, { recursive: true })
      // What a save in place keeps until it is done: the text before, the text to come, and the
      // path they belong to.
      for (const [name, text] of Object.entries({ old: 'old', new: 'newer', target: path }))
        writeFileSync(join(save, name), text)
      await mendSaves()
      assert.equal(readFileSync(path, 'utf8'), mended)
      // Goes in all four cases, also where the file is left as it is, or a later start would judge
      // the same file again.
      assert.ok(!existsSync(save))
    })
}
