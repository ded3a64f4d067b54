import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { resolve } from 'node:path'
import { test } from 'node:test'
import { ON_POSIX, standIn, testFolder } from '../testing'
import { officeHandlers } from './office'

testFolder()
const { officeToPdf } = officeHandlers

test(
  'LibreOffice converts one file at a time, and a name is never an option',
  ON_POSIX,
  async t => {
    const script = 'mkdir "$0.busy" || exit 1; echo "$7" > "$6/a.PDF"; rmdir "$0.busy"'
    const lastRun = standIn(t, 'soffice', script)
    const names = ['--accept=a.odt', 'b.odt']
    const made = await Promise.all(names.map(name => officeToPdf(name)))
    const sources = made.map(result => readFileSync(result!.path, 'utf8').trim())
    assert.deepEqual(
      sources,
      names.map(name => resolve(name))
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
