// The host's side of printing: what Windows' script is given, the choice of paper, and print capture.
import assert from 'node:assert/strict'
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { PrintJob, TrayPrintJob } from '../contract'
import { ON_POSIX, standIn, testFolder } from '../testing'
import { userFolder } from '../this-run'
import { mediaFor, papersOf } from './media'
import { readPpdPapers } from './ppd'
import { printHandlers } from './printing'

const folder = testFolder()
const { print, printTray, printers, printerTrays } = printHandlers

function picture(name: string, where = userFolder('temp')): string {
  writeFileSync(join(where, name), name)
  return join(where, name)
}

const trayJob = (...files: string[]): TrayPrintJob => ({
  pages: files.map(file => ({ file, w: 11.69, h: 8.27, tray: 'Tray 2' })),
  printer: "Bob's",
  copies: 5000,
  collate: true,
  duplex: 'shortEdge',
  color: false
})

const plainJob = (file: string): PrintJob => ({
  pages: [{ file, cssW: '8.5in', cssH: '11in', rotate: 0 }],
  paper: { w: 8.5, h: 11 },
  options: {
    deviceName: '',
    copies: 0,
    collate: true,
    color: true,
    duplexMode: 'simplex',
    silent: false
  }
})

test('Windows gets the sheets of the temporary folder, and no other file', ON_POSIX, async t => {
  const list = join(folder, 'list.json')
  const args = standIn(
    t,
    'powershell.exe',
    `cp "${userFolder('temp')}"/print-*/*.json "${list}"; echo ok`
  )
  const [file, outside] = [picture('a.png'), picture('b.png', folder)]
  assert.deepEqual(await printTray(trayJob(outside)), { ok: false, reason: 'nothing' })
  assert.ok((await printTray(trayJob(file, outside))).ok)
  assert.deepEqual(JSON.parse(readFileSync(list, 'utf8')), [
    { file, w: 1169, h: 827, tray: 'Tray 2', exact: false }
  ])
  const script = args().join(' ')
  assert.match(script, /Name = 'Bob''s'.*Copies = 999.*'Horizontal'.*Color = \$false/s)
  assert.doesNotMatch(script, /PrintDialog/)
  assert.deepEqual([readdirSync(userFolder('temp')), existsSync(outside)], [[], true])
})

const ANSWERS: [script: string, reason: RegExp][] = [
  ['echo cancel', /^cancelled$/],
  ['echo noprinter', /No printer is set up/],
  ['echo "The spooler stopped." >&2; exit 1', /The spooler stopped/],
  ['true', /did not take/]
]
for (const [script, reason] of ANSWERS)
  test(`nothing is printed after: ${script}`, ON_POSIX, async t => {
    const args = standIn(t, 'powershell.exe', script)
    const file = picture('a.png')
    const printed = await print(plainJob(file))
    assert.match(printed.reason, reason)
    assert.match(args().join(' '), /Copies = 1\n.*PrintDialog/s)
    assert.deepEqual([printed.ok, existsSync(file)], [false, false])
  })

test("Windows' printers, trays and papers are read from its lines", ON_POSIX, async t => {
  standIn(
    t,
    'powershell.exe',
    `case "$*" in *Installed*) printf 'A 1\\tFalse\\r\\nB\\tTrue\\r\\n';; *PaperSizes*) printf '850\\t1100\\t25\\t16.5\\tLetter\\r\\n0\\t0\\t25\\t16.5\\tCustom\\r\\n';; *) printf 'Top \\r\\n\\r\\nSide\\r\\nTop\\r\\n';; esac`
  )
  const listed = (await printers()).map(({ name, isDefault }) => `${name} ${isDefault}`)
  assert.deepEqual(listed, ['A 1 false', 'B true'])
  assert.deepEqual(await printerTrays('B'), ['Top', 'Side'])
  const { papers } = await printHandlers.printerPapers('B')
  const hardMargin = { w: 0.25, h: 0.165 }
  assert.deepEqual(papers, [{ name: 'Letter', w: 8.5, h: 11, hardMargin }])
})

const OFFERED = ['Letter', 'A4', '4x6.Borderless', 'w72h154', '100x150mm', 'Custom.WIDTHxHEIGHT']
const MEDIA: [w: number, h: number, name: string][] = [
  [11, 8.55, 'Letter'],
  [6, 4, '4x6.Borderless'],
  [1, 2.14, 'w72h154'],
  [3.9, 5.9, '100x150mm'],
  [20, 10, 'Custom.720x1440']
]
for (const [w, h, name] of MEDIA)
  test(`a sheet of ${w} × ${h} in is printed on ${name}`, () => {
    const sheet = { file: '', tray: '', w, h, exact: false }
    assert.equal(mediaFor(sheet, papersOf(OFFERED, 'A4')).name, name)
  })

test(
  'without any printer its papers are unknown, and sending a job tells why',
  ON_POSIX,
  async t => {
    standIn(t, 'lpstat', 'exit 1')
    assert.deepEqual((await printHandlers.printerPapers('')).papers, [])
  }
)

test("a printer's usual paper comes first, and those without a size are left out", () => {
  const { papers, takesOthers } = papersOf([...OFFERED, 'Unheard'], 'A4')
  const names = papers.map(({ name }) => name)
  assert.deepEqual(names, ['A4', 'Letter', '4x6.Borderless', 'w72h154', '100x150mm'])
  assert.equal(takesOthers, true)
})

test('in automation mode, jobs can be captured into a folder', async t => {
  const captured = join(folder, 'captured')
  process.env.VELLUMORA_PRINT_TO = captured
  t.after(() => delete process.env.VELLUMORA_PRINT_TO)
  const job = plainJob(picture('a.png'))
  await print(job)
  await print(job)
  assert.equal(readFileSync(join(captured, 'job2-sheet1.png'), 'utf8'), 'a.png')
  assert.deepEqual(JSON.parse(readFileSync(join(captured, 'job2.json'), 'utf8')), {
    ...job,
    pages: [{ cssW: '8.5in', cssH: '11in', rotate: 0 }]
  })
})

test("a printer's PPD file tells the sizes and margins of its papers", () => {
  const described = readPpdPapers(`*PageSize Oficio/Oficio: "<</PageSize[612 965]>>setpagedevice"
*ImageableArea Oficio/Oficio: "18 36 594 947"
*ImageableArea A3.Transverse/A3 (Long Edge): "0 0 1191 842"
*PaperDimension Oficio/Oficio: "612 965"
*PaperDimension A3.Transverse/A3 (Long Edge): "1191 842"
*MaxMediaWidth: "1224"
*MaxMediaHeight: "2448"`)
  const offered = ['Oficio', 'A3.Transverse', 'Letter', 'Custom.WIDTHxHEIGHT']
  const { papers, largest } = papersOf(offered, 'Letter', described)
  const rounded = papers.map(({ name, w, h, hardMargin }) =>
    [name, ...[w, h, hardMargin?.w, hardMargin?.h].map(length => length?.toFixed(2))].join(' ')
  )
  assert.deepEqual(rounded, [
    'Letter 8.50 11.00  ',
    'Oficio 8.50 13.40 0.25 0.50',
    'A3.Transverse 16.54 11.69 0.00 0.00'
  ])
  assert.deepEqual(largest, { w: 17, h: 34 })
})
