import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate'
import { decodeHtml } from '../../../common/text-decoding'
import { startPage } from '../../../tests/page'
import { makeJpeg } from '../../../tests/picture-files'
import { scannedPdf } from '../../../tests/scanned'
import { app } from '../../core/app'
import { drawEarly, isCertLocked } from '../../core/files/hooks'
import { filesToPdfs } from './convert-file'
import { fileToPdf } from './create'
import { parseEml } from './mail'
import { markdownToHtml } from './markdown'
import { tablePage } from './markup'
import { withoutOutsideLinks } from './outside-links'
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
  assert.equal(await fileToPdf('/a.odt', zipSync({})), null)
  bridge.officeToPdf = () => Promise.reject(new Error('It broke.'))
  assert.equal(await fileToPdf('/b.odt', zipSync({})), null)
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
    ['c.ppt', ''],
    // Looking for markup behind so many comments must not take hours.
    ['d.xlsx', `${'<!---->'.repeat(60)}\0`]
  ])
    assert.equal(await fileToPdf(`/${name}`, bytesOf(content)), null)
  assert.match(notices(), /^(Vellumora could not read [a-d]\.\w+\. It is (damaged|empty)\.\n?){4}$/)
})

const EXTERNAL = (type: string, target: string) =>
  `<Relationships><Relationship Id="a" Type="x/${type}" Target="${target}" TargetMode="External"/></Relationships>`
const [SLIDE, SLIDE_LINKS] = ['ppt/slides/slide1.xml', 'ppt/slides/_rels/slide1.xml.rels']
/** What becomes of each part; `same` for a file that goes to the office program as it is. */
const PACKAGES: [
  what: string,
  lacksPictures: boolean,
  parts: Record<string, string>,
  left: Record<string, RegExp> | 'same'
][] = [
  [
    'a linked picture',
    true,
    { [SLIDE]: '<s><a:blip r:link="a"/></s>', [SLIDE_LINKS]: EXTERNAL('image', 'file:///b.png') },
    { [SLIDE_LINKS]: /Target="NULL"/ }
  ],
  [
    'a picture that is stored as well',
    false,
    {
      [SLIDE]: '<s><a:blip r:embed="b" r:link="a"/></s>',
      [SLIDE_LINKS]: EXTERNAL('image', '../b.png')
    },
    { [SLIDE_LINKS]: /Target="NULL"/ }
  ],
  [
    'a link to click',
    false,
    {
      [SLIDE]: '<s><a:hlinkClick r:id="a"/></s>',
      [SLIDE_LINKS]: EXTERNAL('hyperlink', 'annex.pdf')
    },
    'same'
  ],
  [
    'a picture whose link claims to be one to click',
    true,
    {
      [SLIDE]: '<s><a:hlinkClick r:id="a"/><a:blip r:link="a"/></s>',
      [SLIDE_LINKS]: EXTERNAL('hyperlink', 'annex.pdf')
    },
    { [SLIDE_LINKS]: /Target="NULL"/ }
  ],
  [
    'a picture in another folder, spelt with a reference',
    true,
    { 'content.xml': '<d><draw:image xlink:href="&#46;./b.pdf"/></d>' },
    { 'content.xml': /xlink:href=""/ }
  ],
  [
    'stored pictures and links to click',
    false,
    {
      'content.xml':
        '<d><draw:image xlink:href="Pictures/b.png"/><text:a xlink:href="../annex.pdf"/></d>',
      'Pictures/b.png': ''
    },
    'same'
  ],
  [
    'a drawing under the name of a photo that links a picture',
    true,
    { 'word/media/a.png': '<svg><image xlink:href="/b.png"/></svg>' },
    { 'word/media/a.png': /xlink:href=""/ }
  ],
  [
    'a cell that reads another spreadsheet',
    false,
    { 'xl/worksheets/sheet1.xml': '<c r="A1"><f>IND<![CDATA[IRECT]]>(B1)</f><v>7</v></c>' },
    { 'xl/worksheets/sheet1.xml': /<c r="A1"><v>7<\/v><\/c>$/ }
  ],
  [
    'such a cell without a value',
    false,
    { 'content.xml': '<t><table:table-cell table:formula="of:=INDIRECT([.B1])"/></t>' },
    { 'content.xml': /table:formula="of:=NA\(\)"/ }
  ]
]
for (const [what, lacksPictures, parts, left] of PACKAGES)
  test(`an office program gets no files of the reader's: ${what}`, () => {
    const file = Object.entries(parts).map(([name, text]) => [name, strToU8(text)])
    const own = withoutOutsideLinks(zipSync(Object.fromEntries(file)))
    assert.equal(own.lacksPictures, lacksPictures)
    if (left === 'same') return assert.equal(own.copy, null)
    const copy = unzipSync(own.copy!)
    assert.deepEqual(Object.keys(copy), Object.keys(parts))
    for (const [name, pattern] of Object.entries(left))
      assert.match(strFromU8(copy[name]!), pattern)
  })

test('fields of RTF files that read other files keep what they showed', () => {
  const field = (instruction: string) => `{\\field{\\*\\fldinst ${instruction}}{\\fldrslt old}}`
  const hidden = '{\\b\\*\\fldinst INCLUDETEXT "/b.txt"}'
  const rtf = `{\\rtf1 Ann\x92s \x80 ${field('INCL{\\b UDEPIC}T\\\'55RE "/b.png"')}${hidden}${field('PAGE')}}`
  const { copy, lacksPictures } = withoutOutsideLinks(bytesOf(rtf))
  assert.equal(lacksPictures, true)
  const left = `{\\rtf1 Ann\x92s \x80 {\\field{}{\\fldrslt old}}{\\b}${field('PAGE')}}`
  assert.deepEqual(copy, bytesOf(left))
})

/** A compound file with one stream, whose sectors lie in the wrong order. */
function compoundFile(stream: Buffer): Uint8Array {
  const sector = (...numbers: number[]) => {
    const bytes = Buffer.alloc(512, 0xff)
    for (const [i, number] of numbers.entries()) bytes.writeUInt32LE(number, 4 * i)
    return bytes
  }
  const header = sector(0xe011cfd0, 0xe11ab1a1)
  header.writeUInt16LE(9, 30)
  header.writeUInt32LE(1, 48)
  header.writeUInt32LE(0, 76)
  const directory = sector()
  directory.writeUInt32LE(3, 128 + 116)
  return Buffer.concat([
    header,
    // An unused sector leads to the stream's first one, too.
    sector(0xfffffffd, 0xfffffffe, 0xfffffffe, 2, 3),
    directory,
    stream.subarray(512),
    stream.subarray(0, 512)
  ])
}

test('old spreadsheets keep the values of cells that read other files', () => {
  const record = (id: number, ...bytes: number[]) => [id & 255, id >> 8, bytes.length, 0, ...bytes]
  const place = [0, 0, 2, 0, 15, 0]
  const tokens = [0x22, 1, 148, 0]
  const text = [3, 0, 0, 65, 110, 110]
  const number = record(
    6,
    ...place,
    0,
    0,
    0,
    0,
    0,
    0xc0,
    0x54,
    0x40,
    1,
    0,
    0,
    0,
    0,
    0,
    4,
    0,
    ...tokens
  )
  const word = record(6, ...place, 0, 0, 0, 0, 0, 0, 255, 255, 1, 0, 0, 0, 0, 0, 4, 0, ...tokens)
  const start = record(0x809, ...Array(200).fill(0))
  // The second cell lies across the sectors.
  const filler = record(0xfff, ...Array(255).fill(0))
  const stream = Buffer.alloc(1024)
  stream.set([...start, ...number, ...filler, ...word, ...record(0x207, ...text)])
  const { copy } = withoutOutsideLinks(compoundFile(stream))
  const left = Buffer.concat([copy!.subarray(2048), copy!.subarray(1536, 2048)])
  const cells = left.subarray(start.length)
  assert.equal(cells.readUInt16LE(0), 0x203)
  assert.equal(cells.readDoubleLE(10), 83)
  const label = cells.subarray(number.length + filler.length)
  assert.deepEqual([...label.subarray(0, 16)], record(0x204, ...place, ...text))
  assert.equal(left.indexOf(Buffer.from(tokens)), -1)
})

const DISGUISED: [name: string, content: string, shown: RegExp][] = [
  ['a.doc', '<html xmlns:w="x"><body><p>Invoice 4711</p></body></html>', /<p>Invoice 4711/],
  ['b.docx', '\xef\xbb\xbf\n<!-- x --><table><tr><td>1,250.00', /1,250\.00/],
  [
    'c.doc',
    `Date: x\r\nMIME-Version: 1.0\r\nContent-Type: multipart/related; boundary=b\r\n\r\n--b
Content-Type: text/html\n\n<h1>Minutes</h1><img src="file:///C:/p/a.png">\n--b
Content-Type: image/png\nContent-Transfer-Encoding: base64\nContent-Location: file:///C:/p/a.png\n\nAAAA\n--b--`,
    /<h1>Minutes<\/h1><img src="data:image\/png;base64,AAAA">/
  ],
  ['d.xls', 'Item\tPrice\nChair\t=INDIRECT(A1)', /<td[^>]*>Chair.*=INDIRECT/]
]
for (const [name, content, shown] of DISGUISED)
  test(`${name} is read as what it is: ${content.slice(0, 20).trim()}`, async () => {
    bridge.officeToPdf = () => assert.fail()
    assert.match(Buffer.from((await fileToPdf(name, bytesOf(content)))!).toString(), shown)
    assert.equal(notices(), '')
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
