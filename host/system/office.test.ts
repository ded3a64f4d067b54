import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync, writeFileSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { join, resolve } from 'node:path'
import { test } from 'node:test'
import { ON_POSIX, standIn, testFolder } from '../testing'
import { officeHandlers } from './office'

const folder = testFolder()
const { officeToPdf } = officeHandlers

test(
  'LibreOffice converts one file at a time, and a name is never an option',
  ON_POSIX,
  async t => {
    const script = 'mkdir "$0.busy" || exit 1; echo "$7" > "$6/a.PDF"; rmdir "$0.busy"'
    const lastRun = standIn(t, 'soffice', script)
    const names = ['--accept=a.odt', 'b.odt']
    const made = await Promise.all(names.map(officeToPdf))
    const sources = made.map(result => readFileSync(result!.path, 'utf8').trim())
    assert.deepEqual(
      sources,
      names.map(name => resolve(name))
    )
    assert.match(lastRun()[0], /^-env:UserInstallation=file:.*userData/)
  }
)

const hasLibreOffice = spawnSync('soffice', ['--version']).status === 0

/** Everything on a page that can stand outside its file. */
const links = (kind: string, address: string) => {
  const link = (element: string, path: string) =>
    `<draw:frame svg:width="3cm" svg:height="3cm"><draw:${element} xlink:href="${path}" xlink:type="simple" xlink:show="embed" xlink:actuate="onLoad"/></draw:frame>`
  const frames = [
    link('image', `http://${address}/${kind}.png`),
    link('image', `ftp://${address}/${kind}.png`),
    link('object', `http://${address}/${kind}.ods`),
    link('floating-frame', `http://${address}/${kind}.html`),
    link('plugin', `http://${address}/${kind}.mp4" draw:mime-type="application/vnd.sun.star.media`)
  ].join('')
  return {
    text: `<text:p>${frames}</text:p>`,
    presentation: `<draw:page draw:name="a">${frames}</draw:page>`,
    spreadsheet: `<table:table table:name="a"><table:table-row><table:table-cell table:formula="of:=WEBSERVICE(&quot;http://${address}/&quot;)"/></table:table-row><table:shapes>${frames}</table:shapes></table:table>`
  }[kind]
}

/** An OpenDocument file in a single XML file. */
function flatDocument(kind: string, address: string): string {
  const names = ['office', 'text', 'table', 'style', 'presentation']
    .map(name => `xmlns:${name}="urn:oasis:names:tc:opendocument:xmlns:${name}:1.0"`)
    .join(' ')
  return `<?xml version="1.0"?><office:document ${names} xmlns:draw="urn:oasis:names:tc:opendocument:xmlns:drawing:1.0" xmlns:svg="urn:oasis:names:tc:opendocument:xmlns:svg-compatible:1.0" xmlns:xlink="http://www.w3.org/1999/xlink" office:version="1.2" office:mimetype="application/vnd.oasis.opendocument.${kind}"><office:body><office:${kind}>${links(kind, address)}</office:${kind}></office:body></office:document>`
}

test('no link of a document is followed while LibreOffice converts it', {
  skip: !hasLibreOffice && 'LibreOffice is not installed'
}, async t => {
  let calls = 0
  const server = createServer(socket => {
    calls++
    socket.destroy()
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  t.after(() => server.close())
  const address = `127.0.0.1:${(server.address() as AddressInfo).port}`
  for (const kind of ['text', 'spreadsheet', 'presentation']) {
    const file = join(folder, `${kind}.xml`)
    writeFileSync(file, flatDocument(kind, address))
    assert.equal((await officeToPdf(file))?.via, 'LibreOffice')
    assert.equal(calls, 0, kind)
  }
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
