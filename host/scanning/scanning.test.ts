import assert from 'node:assert/strict'
import { readFileSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { test } from 'node:test'
import { needs } from '../../tests/judges'
import { ON_POSIX, standIn, testFolder } from '../testing'
import { readScanOptions } from './options'
import { firstArguments, otherArguments, readOptions } from './sane'
import { scanHandlers } from './scanning'

const { scanDevices, scanWith } = scanHandlers
const folder = testFolder()
// Only SANE's virtual scanner: the other backends search the network.
process.env.SANE_CONFIG_DIR = folder
writeFileSync(join(folder, 'dll.conf'), 'test\n')
writeFileSync(join(folder, 'test.conf'), 'geometry_max 360.0\nresolution 300\n')

test(
  "SANE's virtual scanner gives its pages as they were asked for",
  needs('scanimage'),
  async () => {
    assert.equal((await scanDevices())[0].id, 'test:0')
    const stack = await scanWith({ dpi: '75', color: 'bw', source: 'feeder', paper: 'A5' })
    const png = readFileSync(stack.pages[9])
    assert.deepEqual([stack.pages.length, stack.dpi, stack.problem], [10, 75, undefined])
    assert.deepEqual([png.readUInt32BE(16), png.readUInt32BE(20), png[24]], [437, 620, 1])
    await assert.rejects(scanWith({ device: 'test:9' }), /No scanner was found/)
    await assert.rejects(scanWith({ source: 'duplex' }), /cannot scan both sides/)
  }
)

test('a scanner gets only options that it has, in its own words', () => {
  const options = readOptions(`
    --source Flatbed|ADF Back|ADF Front|ADF Duplex [Flatbed]
    --mode Black & White|Gray[Error Diffusion]|True Gray|24bit Color [24bit Color]
    --resolution 100|200|400dpi [200]
    --brightness -50..50% (in steps of 1) [0]
    --contrast -50..50% (in steps of 1) [inactive]
    -x 0..215.9mm (in steps of 0.1) [215.9]
    -y 0..297mm (in steps of 0.1) [297]`)
  const asked = { color: 'gray', source: 'duplex', paper: 'Legal', dpi: 600 } as const
  const request = readScanOptions({ ...asked, brightness: 80, contrast: 5 })
  const first = firstArguments(options, request)
  assert.deepEqual(first, ['--source=ADF Duplex', '--mode=True Gray'])
  assert.deepEqual(otherArguments(options, request, first), {
    args: ['--resolution=400', '-x', '215.9', '-y', '297', '--brightness=50'],
    dpi: 400
  })
})

const FEEDERS: [pages: number, exit: number, outcome: RegExp][] = [
  [2, 6, /^2 pages: The paper is jammed/],
  [3, 7, /^3 pages: undefined/],
  [0, 8, /^Error: The scanner's cover is open/],
  [0, 0, /^Error: There is no paper/]
]
for (const [pages, exit, outcome] of FEEDERS)
  test(`scanimage ends with ${exit} after ${pages} pages`, ON_POSIX, async t => {
    const script = `for word; do case $word in
      --all-options) echo '    --source Flatbed|ADF [Flatbed]'; exit;;
      --batch=*) for n in $(seq ${pages}); do : > "$(printf "\${word#*=}" $n)"; done;;
    esac; done; exit ${exit}`
    standIn(t, 'scanimage', script)
    const scanning = scanWith({ device: 'a', source: 'feeder' })
    assert.match(
      await scanning.then(got => `${got.pages.length} pages: ${got.problem}`, String),
      outcome
    )
  })

test('Windows is asked for the chosen values, and its jam is passed on', ON_POSIX, async t => {
  const script = `for page in "$VELLUMORA_USERDATA"/temp/scan-*; do : > "$page/page-1000.png"; : > "$page/page-999.png"; done
    printf 'dpi 200\\r\\nproblem Paper is jammed.\\r\\nok 2\\r\\n'`
  const lastRun = standIn(t, 'powershell.exe', script)
  const asked = { device: "it's", dpi: 250, source: 'duplex', paper: 'A4', contrast: -3.4 } as const
  const { pages, ...rest } = await scanWith(asked)
  assert.deepEqual(
    pages.map(page => basename(page)),
    ['page-999.png', 'page-1000.png']
  )
  assert.deepEqual(rest, { dpi: 200, problem: 'Paper is jammed.' })
  const sent = lastRun().join(' ')
  assert.equal(
    [...sent.matchAll(/Set-Wia \$\w+ (\d+) \(?(-?\d+)/g)]
      .map(([, id, value]) => `${id}=${value}`)
      .join(' '),
    '3088=5 3096=0 6146=1 6147=300 6148=300 6151=2481 6152=3507 6155=-3'
  )
  assert.ok(sent.includes("$wanted = 'it''s'"))
})
