import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import { strToU8, zipSync } from 'fflate'
import { decodeHtml } from '../../../common/text-decoding'
import { startPage } from '../../../tests/page'
import { makeJpeg } from '../../../tests/picture-files'
import { scannedPdf } from '../../../tests/scanned'
import { app } from '../../core/app'
import { drawEarly, isCertLocked } from '../../core/files/hooks'
import { filesToPdfs } from './convert-file'
import { fileToPdf } from './create'
import { linksPictures } from './linked-pictures'
import { parseEml } from './mail'
import { markdownToHtml } from './markdown'
import { tablePage } from './markup'
import { SCAN_PRESETS } from './scan-settings'
import { afterScan, scanToPdf } from './scanning'

const { files, bridge } = startPage()
isCertLocked.answer(() => false)
drawEarly.answer(() => {})
await app.init()
const bytesOf = (text: string) => new Uint8Array(Buffer.from(text, 'latin1'))
bridge.htmlToPdf = async ({ htmlBytes = new Uint8Array() }) => htmlBytes
const notices = () => app.toasts.map(({ text }) => text).join('\n')
beforeEach(() => {
  app.toasts = []
})

const MARKDOWN: [string, string][] = [
  ['# A <b>\r\none\ntwo', '<h1>A &lt;b&gt;</h1><p>one two</p>'],
  ['**a** *b* `*c*` 2 * 3 * 4', '<p><b>a</b> <i>b</i> <code>*c*</code> 2 * 3 * 4</p>'],
  [
    '[a](https://x.org/*"*) [b](javascript:c)',
    '<p><a href="https://x.org/*&quot;*">a</a> [b](javascript:c)</p>'
  ],
  [
    '1. a\n   more\n- b\n2) c',
    '<ol start="1"><li>a more</li></ol><ul><li>b</li></ul><ol start="2"><li>c</li></ol>'
  ],
  [
    'x\n|a|b|\n|:---|---|\n|1|2|\n---',
    '<p>x</p><table><tr><th>a</th><th>b</th></tr><tr><td>1</td><td>2</td></tr></table><hr>'
  ],
  [
    '> a\n> b\n```js\n# <never closed',
    '<blockquote>a<br>b</blockquote><pre># &lt;never closed\n</pre>'
  ]
]
for (const [markdown, html] of MARKDOWN)
  test(`Markdown ${JSON.stringify(markdown)}`, () => assert.equal(markdownToHtml(markdown), html))

test('one long row among many short ones gets no billions of empty cells', () => {
  const table = `${'b,'.repeat(50_000)}\n${'a\n'.repeat(50_000)}`
  assert.ok(tablePage(table, 'odd').html.length < 10_000_000)
})

test('Markdown whose marks have no partner is read as quickly as any other', () => {
  const before = performance.now()
  markdownToHtml('**a '.repeat(250_000))
  // Looking for the partner of each would take minutes.
  assert.ok(performance.now() - before < 10_000)
})

const ENCODED: [bytes: string, text: string][] = [
  ['\xef\xbb\xbfK\xc3\xa4se', 'Käse'],
  ['\xff\xfeK\0\xe4\0', 'Kä'],
  ['K\xe4se', 'Käse'],
  ['\xc3\xa4\xc3\xb6\xff', 'äö\ufffd'],
  ['<meta charset="koi8-r">\xc4\xc1', '<meta charset="koi8-r">да'],
  ['<meta charset=none>\xe4', '<meta charset=none>ä']
]
for (const [bytes, text] of ENCODED)
  test(`decoding ${text}`, () => assert.equal(decodeHtml(bytesOf(bytes)), text))

const ROUTES: [name: string, content: string, printed: RegExp][] = [
  ['notes.TXT', '<a>', /<title>notes\.TXT<.*<pre>\n&lt;a&gt;/s],
  ['notes.md', '# A', /<title>notes<.*<h1>A/s],
  [
    't.csv',
    'a;b\n-$1,5%\n-;<',
    /9\.5pt.*<td class="number">-\$1,5%<\/td><td><\/td><\/tr><tr><td>-<\/td><td>&lt;/s
  ],
  ['open.html', '<html lang=en><textarea>a', /^<html lang=en><title>open<\/title>.*<textarea>a$/],
  ['cut.html', '<html '.repeat(200_000), /^<html /],
  ['wide.tsv', 'a\t'.repeat(11), /font: 8pt/],
  [
    'm.eml',
    'Subject: <Hi>\n\n<b>',
    /<title>&lt;Hi&gt;<.*<table[^>]*><tr><th>Subject<.*<pre>&lt;b&gt;/s
  ]
]
for (const [name, content, printed] of ROUTES)
  test(`the page made of ${name}`, async () =>
    assert.match(new TextDecoder().decode((await fileToPdf(name, bytesOf(content)))!), printed))

test('a message is read with its encoded words, its own pictures and its named files', async () => {
  const message = `From: =?iso-8859-1?Q?Zo=EB_B?= <z@x.org>
Date: Mon, 1 Jan 2024 10:00 +0100
Content-Type: multipart/related; boundary=b

--b
Content-Type: text/html; charset=iso-8859-1

\xe4<img src="cid:p@x">
--b
Content-Type: image/png; name="=?utf-8?B?w6kucG5n?="
Content-ID: <p@x>
Content-Transfer-Encoding: base64

AAAA
--b
Content-Disposition: attachment

nameless
--b--`
  const { from, date, html, attachments } = await parseEml(bytesOf(message))
  assert.deepEqual(
    [from, date, html.trim(), attachments],
    [
      'Zoë B <z@x.org>',
      'Mon, 1 Jan 2024 10:00 +0100',
      'ä<img src="data:image/png;base64,AAAA">',
      ['é.png']
    ]
  )
})

test('installing an office program is advised only when there is none', async () => {
  bridge.officeToPdf = async () => null
  assert.equal(await fileToPdf('/a.odt', bytesOf('PK')), null)
  bridge.officeToPdf = () => Promise.reject(new Error('It broke.'))
  assert.equal(await fileToPdf('/b.odt', bytesOf('PK')), null)
  assert.equal(
    notices(),
    'To turn a.odt into a PDF, Vellumora needs LibreOffice installed.\nVellumora could not turn b.odt into a PDF. It broke.'
  )
})

test('what the built-in Word reader leaves out is told', async () => {
  bridge.officeToPdf = async () => null
  const shape = '<w:p><w:r><w:drawing><wsp/></w:drawing></w:r></w:p>'
  const document = `<w:document><w:body>${shape.repeat(2)}</w:body></w:document>`
  await fileToPdf('/a.docx', zipSync({ 'word/document.xml': strToU8(document) }))
  assert.match(notices(), /Left out: 2 drawn shapes\. .* install LibreOffice\.$/)
})

test('a damaged office file is refused, not printed as if it were text', async () => {
  bridge.officeToPdf = () => assert.fail()
  for (const [name, content] of [
    ['a.xlsx', '\x9f\x01\0junk'],
    ['b.docx', '\0\0\0\0'],
    ['c.ppt', '']
  ])
    assert.equal(await fileToPdf(`/${name}`, bytesOf(content)), null)
  assert.match(notices(), /^(Vellumora could not read [a-c]\.\w+\. It is (damaged|empty)\.\n?){3}$/)
})

const BLIP = '<a:blip r:link="a"/>'
const IMAGE = '<Relationship Id="a" Type="http://a.example/image" Target="http://a.example/b.png"/>'
const PACKAGES: [what: string, links: boolean, parts: Record<string, string>][] = [
  ['a linked picture', true, { 'word/document.xml': BLIP, 'word/_rels/document.xml.rels': IMAGE }],
  [
    'a picture that is stored as well',
    false,
    {
      'ppt/slides/slide1.xml': '<a:blip r:embed="b" r:link="a"/>',
      'ppt/slides/_rels/slide1.xml.rels': IMAGE
    }
  ],
  ['a linked picture', true, { 'content.xml': '<draw:image xlink:href="https://a.example/b"/>' }],
  ['a stored picture', false, { 'content.xml': '<draw:image xlink:href="Pictures/b.png"/>' }]
]
for (const [what, links, parts] of PACKAGES)
  test(`${Object.keys(parts)[0]} with ${what}`, () => {
    const file = Object.entries(parts).map(([name, text]) => [name, strToU8(text)])
    assert.equal(linksPictures(zipSync(Object.fromEntries(file))), links)
  })

test('the user hears of the pictures that a file goes without', async () => {
  await fileToPdf('a.html', bytesOf('<img src="data:image/png;base64,AAAA">'))
  assert.equal(notices(), '')
  await fileToPdf('a.html', bytesOf('<IMG alt=x src=logo.png>'))
  await fileToPdf('c.eml', bytesOf('Content-Type: text/html\n\n<img src="http://a.example/b.png">'))
  assert.match(notices(), /a\.html were left out\..*c\.eml were left out/s)
})

test('converting many files replaces none, and goes on after a failure', async () => {
  for (const name of ['a.txt', 'a.pdf', 'b.zip']) files.set(`/in/${name}`, bytesOf(name))
  const { done, failed } = await filesToPdfs(
    ['/in/b.zip', '/in/a.txt', '/in/gone.md', '/in/a.pdf'],
    null
  )
  assert.deepEqual(done, ['/in/a (2).pdf', '/in/a (copy).pdf'])
  assert.deepEqual(
    failed.map(({ path }) => path),
    ['/in/b.zip', '/in/gone.md']
  )
  assert.deepEqual(files.get('/in/a.pdf'), bytesOf('a.pdf'))
})

const PHOTO = { device: '', ...SCAN_PRESETS.find(({ id }) => id === 'photo')!.settings }

test('a jam is told, and the pages before it keep their real size', async t => {
  files.set('/scan/1.png', makeJpeg(400, 600))
  bridge.scanWith = async () => ({ pages: ['/scan/1.png'], dpi: 100, problem: 'It jammed.' })
  const ask = t.mock.method(app, 'ask', async () => 0)
  const doc = await app.openBytes((await scanToPdf(PHOTO))!, 'Scan.pdf')
  assert.match(ask.mock.calls[0]!.arguments[1]!, /It jammed.*keeps the 1 page /)
  assert.deepEqual(
    doc!.info!.pages.map(({ w, h }) => [w, h]),
    [[288, 432]]
  )
})

test('blank backs are dropped, but never all of a scan', async () => {
  const written = { text: Array(12).fill('Words that were written on this sheet') }
  const doc = (await app.openBytes(await scannedPdf([written, {}, {}, written]), 'Scan.pdf'))!
  await afterScan(doc, [1, 2], { ...PHOTO, dropBlank: true })
  assert.equal(doc.count, 4)
  await afterScan(doc, [1, 2, 3], { ...PHOTO, dropBlank: true })
  assert.deepEqual([doc.count, notices()], [2, 'Dropped 2 blank pages.'])
})
