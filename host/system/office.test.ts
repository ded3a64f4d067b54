import assert from 'node:assert/strict'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { test } from 'node:test'
import { needs } from '../../tests/judges'
import { ON_POSIX, standIn, testFolder } from '../testing'
import { officeHandlers } from './office'
import { sandboxed } from './sandbox'
import { runTool } from './tools'

const folder = testFolder()

function officeToPdf(name: string) {
  const path = join(folder, name)
  writeFileSync(path, name)
  return officeHandlers.officeToPdf(path)
}

test(
  'LibreOffice converts one file at a time, and a name is never an option',
  ON_POSIX,
  async t => {
    const script = 'mkdir "$0.busy" || exit 1; echo "$7" > "$6/a.PDF"; rmdir "$0.busy"'
    const lastRun = standIn(t, 'soffice', script)
    const names = ['--accept=a.odt', 'b.odt']
    const made = await Promise.all(names.map(officeToPdf))
    const sources = made.map(result => readFileSync(result!.path, 'utf8').trim())
    assert.ok(sources.every(path => path.startsWith(folder)))
    assert.deepEqual(
      sources.map(path => basename(path)),
      names
    )
    assert.match(lastRun()[0], /^-env:UserInstallation=file:.*userData/)
  }
)

/** A document's links would tell its sender that it was opened. */
const OFFLINE = [
  /BlockUntrustedRefererLinks"[^>]*><value>true/,
  /ooInetProxyType"[^>]*><value>2/,
  /ooInetHTTPProxyName"[^>]*><value>127\.0\.0\.1/,
  /ooInetFTPProxyName"[^>]*><value>127\.0\.0\.1/,
  /^GST_PLUGIN_SYSTEM_PATH_1_0=$/m,
  /^GIO_USE_VFS=local$/m
]
test('LibreOffice converts without a way to the network', ON_POSIX, async t => {
  const script = `settings=$(echo "$1" | sed 's/.*file:..//')/user/registrymodifications.xcu
    (cat "$settings"; env) > "$6/a.pdf"`
  standIn(t, 'soffice', script)
  const seen = readFileSync((await officeToPdf('a.odt'))!.path, 'utf8')
  for (const setting of OFFLINE) assert.match(seen, setting)
})

test('what reads a stranger’s file sees only that, and no network', needs('bwrap'), async () => {
  const [own, mine] = ['own', 'mine'].map(name => join(folder, name))
  for (const path of [own, mine]) {
    mkdirSync(path)
    writeFileSync(join(path, 'a.txt'), path)
  }
  const look = `cat ${own}/a.txt ${mine}/a.txt /etc/passwd; cat /proc/net/dev | grep -c :; ls ${folder}`
  const { command, args } = sandboxed('/bin/sh', ['-c', look], [own])!
  assert.equal(String(await runTool(command, args)), `${own}1\nown\n`)
})

test('LibreOffice that writes nothing is a failure, not a missing program', ON_POSIX, async t => {
  standIn(t, 'soffice', 'exit 0')
  await assert.rejects(officeToPdf('a.odt'), /could not open it/)
})

test('Windows tells an Office that is missing from one that fails', ON_POSIX, async t => {
  const script = `case "$*" in
    *Word.Application*) echo missing;;
    *Excel.Application*) exit 1;;
    *) : > "$(echo "$*" | sed -n "s/^.output = '\\(.*\\)'$/\\1/p")";;
  esac`
  const lastRun = standIn(t, 'powershell.exe', script)
  assert.equal(await officeToPdf('a.DOCX'), null)
  await assert.rejects(officeToPdf('a.xlsx'), /could not open it/)
  assert.equal((await officeToPdf("Ann's.pptx"))?.via, 'Microsoft Office')
  assert.match(lastRun().join(' '), /Ann''s\.pptx'\n.*AutomationSecurity = 3.*Presentations\.Open/s)
})
