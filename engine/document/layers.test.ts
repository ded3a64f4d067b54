// Layers as three programs show them: each layer fills one square of a strip.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { judgeBytes, needs } from '../../tests/judges'
import { fileOf, stream } from '../../tests/raw-pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

/**
 * All tests share this store and the id 'a', so each starts by calling open() and none relies on
 * what an earlier one left.
 */
const docs = await startDocuments()

/** By square. The last two hold an annotation, and what shows only while B doesn't. */
const LAYERS = ['A', 'B', 'C', 'D', 'E']
const SQUARES = [...LAYERS, 'comment on A', 'not B']
const ALL = SQUARES.join()
/**
 * The groups are objects 5 to 9 in the order of LAYERS: A is "5 0 R", E is "9 0 R". The
 * configurations below write these numbers out, so the order must stay.
 */
const id = (name: string) => `${5 + LAYERS.indexOf(name)} 0 R`

/**
 * B states its own view state, which is read before the configuration, so B shows even under
 * /BaseState/OFF. E isn't meant for viewing and so counts as on until hiding it adds /View to its
 * intents.
 */
const USAGE: Record<string, string> = {
  B: '/Usage<</View<</ViewState/ON>>>>',
  E: '/Intent/Design'
}

/**
 * References go by position in the array: 10 is the membership dictionary behind "not B", 11 the
 * stamp's appearance, 12 the stamp. An object put in between would shift them all. The stamp alone
 * fills the sixth square, from 50 to 60.
 */
function open(config: string): void {
  const square = (at: number, mark: string) => `/OC/${mark} BDC ${10 * at} 0 10 10 re f EMC`
  const names = LAYERS.map(name => `/${name} ${id(name)}`).join('')
  const file = fileOf([
    `<</Type/Catalog/Pages 2 0 R/OCProperties<</OCGs[${LAYERS.map(id).join(' ')}]/D<<${config}>>>>>>`,
    '<</Type/Pages/Count 1/Kids[3 0 R]>>',
    `<</Type/Page/Parent 2 0 R/MediaBox[0 0 70 10]/Contents 4 0 R/Resources<</Properties<<${names}/N 10 0 R>>>>/Annots[12 0 R]>>`,
    stream(LAYERS.map((name, at) => square(at, name)).join('\n') + square(6, 'N')),
    ...LAYERS.map(name => `<</Type/OCG/Name(${name})${USAGE[name] ?? ''}>>`),
    `<</Type/OCMD/VE[/Not ${id('B')}]>>`,
    stream('0 0 10 10 re f', '/Subtype/Form/BBox[0 0 10 10]'),
    `<</Type/Annot/Subtype/Stamp/F 4/Rect[50 0 60 10]/AP<</N 11 0 R>>/OC ${id('A')}>>`
  ])
  docs.open('a', file)
}

/**
 * Looks at the middle of each square, x = 5, 15 and so on to 65, where blurred edges can't reach.
 */
const inked = (isInked: (x: number) => boolean) =>
  SQUARES.filter((_, at) => isInked(10 * at + 5)).join()

function shown(): string {
  // At scale 1 a point is a pixel. Row 5 is halfway up the strip, and with four bytes a pixel B is
  // read at 4 * (5 * 70 + 15) = 1460.
  const { data, w } = OPS.render(docs, 'a', 0, { scale: 1, annots: true })
  return inked(x => data[4 * (5 * w + x)] < 128)
}

function printed(): string {
  const places = [{ page: 0, x: 0, y: 0, w: 7, h: 1, rot: 0 } as const]
  // 7 by 1 at 10 dots makes 70 by 10 pixels, so the sheet is sampled just like the screen.
  const look = { dpi: 10, what: 'all', color: true } as const
  const { data, w } = OPS.sheetPixels(docs, 'a', { w: 7, h: 1, places }, look)
  return inked(x => data[4 * (5 * w + x)] < 128)
}

/**
 * Needs the comma in front, so E or "not B" would stay if it came first in the list.
 */
const common = (squares: string) => squares.replace(/,(E\b|not B)/g, '')

/** As the other programs draw the saved file. mutool has its own ideas about the last two kinds. */
function judged(): string[] {
  const file = docs.get('a').save({ incremental: true })
  const strips = [
    judgeBytes('pdftoppm', '-gray', '-r', '72', file),
    judgeBytes('mutool', 'draw', '-q', '-c', 'gray', '-F', 'pgm', '-o', '-', file)
  ]
  // The pixels are the last 70 * 10 bytes, one each, so the length of the image header doesn't
  // matter.
  return strips.map(strip => common(inked(x => strip.subarray(-700)[5 * 70 + x] < 128)))
}

const set = (states: Record<string, boolean>) =>
  OPS.setLayers(docs, 'a', new Map(Object.entries(states).map(([name, on]) => [id(name), on])))

/**
 * In the radio group cases C and D are rivals. Asking for D alone drops C, which showed before.
 * Asking for both keeps D, since C was off.
 */
const CHANGES: [config: string, states: Record<string, boolean>, after: string][] = [
  ['/OFF[5 0 R]', { A: true, C: false }, 'A,B,D,E,comment on A'],
  ['/BaseState/OFF/ON[5 0 R]', { C: true }, 'A,B,C,E,comment on A'],
  // The usage that a layer states gives way to the user.
  ['', { A: false, B: false }, 'C,D,E,not B'],
  ['', { E: false }, 'A,B,C,D,comment on A'],
  ['/OFF[8 0 R 5 0 R]/RBGroups[[7 0 R 8 0 R]]', { D: true }, 'B,D,E'],
  // All at once: the one that showed stays.
  ['/OFF[7 0 R]/RBGroups[[7 0 R 8 0 R]]', { A: true, C: true, D: true }, 'A,B,D,E,comment on A']
]
for (const [config, states, after] of CHANGES)
  test(`${JSON.stringify(states)} over "${config}"`, needs('pdftoppm', 'mutool'), () => {
    open(config)
    set(states)
    assert.equal(shown(), after)
    assert.deepEqual(judged(), Array(2).fill(common(after)))
    const listed = OPS.layers(docs, 'a').filter(({ visible }) => visible)
    // The list holds groups only, so the stamp and the membership square are taken out of what is
    // expected.
    assert.equal(
      listed.map(({ name }) => name).join(),
      after.replace(/,?(comment on A|not B)/g, '')
    )
  })

test('a layer prints as it is told, and its comments with it', () => {
  open('/OFF[5 0 R]/AS[<</Event/View/Category[/Zoom]/OCGs[5 0 R]>>]')
  assert.equal(printed(), 'B,C,D,E')
  const print = (name: string, state: boolean | null) =>
    OPS.changeLayer(docs, 'a', id(name), { print: state })
  // A print state counts on paper only: A stays off the screen but prints, and takes its stamp
  // along.
  print('A', true)
  print('C', false)
  assert.equal(shown(), 'B,C,D,E')
  assert.equal(printed(), 'A,B,D,E,comment on A')
  const states = () => OPS.layers(docs, 'a').map(layer => layer.print)
  assert.deepEqual(states(), [true, null, false, null, null])
  // With the last print state gone, the usage application for printing goes too, while the one for
  // /View must survive.
  for (const name of ['A', 'C']) print(name, null)
  assert.deepEqual(states(), [null, null, null, null, null])
  // What other programs do while the page is shown is none of printing's business.
  assert.match(
    Buffer.from(docs.get('a').save()).toString('latin1'),
    /\/AS \[<<\/Event \/View[^\]]*\]/
  )
})

test('what a layer hides takes no ink in the preview', async () => {
  open('/OFF[5 0 R]')
  const { k, w } = await OPS.inkPlates(docs, 'a', 0, 1, null)
  // A plate counts ink, so high values are dark here, the reverse of the pixels in shown().
  assert.equal(
    inked(x => k[5 * w + x] > 128),
    shown()
  )
})

test('a comment on a hidden layer is known for one', () => {
  const states = ['/OFF[5 0 R]', ''].map(config => {
    open(config)
    return OPS.annots(docs, 'a', 0).map(({ isOnHiddenLayer }) => isOnHiddenLayer)
  })
  // For a comment that shows, the mark is missing rather than false.
  assert.deepEqual(states, [[true], [undefined]])
})

test('names and locks are changed without a word about the rest', () => {
  open('/OFF[6 0 R]/Locked[5 0 R]')
  OPS.changeLayer(docs, 'a', id('B'), { name: ' Wände ', locked: true })
  OPS.changeLayer(docs, 'a', id('A'), { name: '  ', locked: false })
  // An id that matches no group changes nothing and doesn't throw.
  OPS.changeLayer(docs, 'a', '99 0 R', { name: 'Nobody' })
  assert.deepEqual(
    OPS.layers(docs, 'a')
      .slice(0, 2)
      .map(({ name, locked }) => [name, locked]),
    [
      ['A', false],
      ['Wände', true]
    ]
  )
})

test(
  'merged layers show everywhere, whatever depended on them',
  needs('pdftoppm', 'mutool'),
  () => {
    open('/OFF[5 0 R]')
    OPS.mergeLayers(docs, 'a')
    // "not B" was hidden because B showed, and the stamp because A didn't; both must appear now.
    assert.deepEqual([shown(), ...judged()], [ALL, common(ALL), common(ALL)])
    assert.deepEqual(OPS.layers(docs, 'a'), [])
  }
)

test('a protected file has layers like any other', needs('pdftoppm', 'mutool'), () => {
  open('')
  OPS.encrypt(docs, 'a', '', 'owner', 0)
  set({ A: false })
  OPS.changeLayer(docs, 'a', id('A'), { name: 'Geheim' })
  const [{ name, visible }] = OPS.layers(docs, 'a')
  assert.deepEqual([name, visible, judged()[0]], ['Geheim', false, 'B,C,D'])
})

test('another PDF becomes a layer that can be hidden', needs('pdftoppm', 'mutool'), async () => {
  const black = fileOf([
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Count 1/Kids[3 0 R]>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 70 10]/Contents 4 0 R>>',
    stream('0 0 70 10 re f')
  ])
  open('/BaseState/OFF')
  await OPS.overlayPdf(docs, 'a', [0], { data: black, layer: 'Markup' })
  assert.deepEqual([shown(), ...judged()], [ALL, common(ALL), common(ALL)])
  const added = OPS.layers(docs, 'a').at(-1)!
  assert.deepEqual([added.name, added.visible], ['Markup', true])
  OPS.setLayers(docs, 'a', new Map([[added.id, false]]))
  // A, C and D were off under the old base state and must stay off once the states are written
  // anew.
  assert.deepEqual([shown(), ...judged()], ['B,E', 'B', 'B'])
})
