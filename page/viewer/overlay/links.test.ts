/*
 * Runs `followLink`, `linkTitle` and the host checks against a stub document with four pages and
 * one line of text. Links go in as engine targets, and what comes out is read from three records:
 * the places passed to `doc.goTo`, the questions put to `app.confirm` and the messages given to
 * `app.toast`. The last two are emptied before each test, so an index such as `asked[0]` counts
 * from the start of that test.
 */
import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import type { LinkTarget } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { linkMismatch, shownHost } from './link-check'
import { followLink, linkTitle } from './links'

/**
 * Neither a subdomain in the words nor one in the address is a mismatch, so `bank.example` and
 * `login.bank.example` agree both ways. Words that show no host never disagree with an address.
 */
const HOSTS: [words: string, address: string, mismatch: boolean][] = [
  ['www.bank.example', 'https://bank.example/login', false],
  ['bank.example', 'https://login.bank.example/', false],
  ['login.bank.example', 'https://bank.example/', false],
  ['bank.example', 'https://bank.example.evil.test/', true],
  ['bank.example', 'https://bank.example@evil.test/', true],
  ['notbank.example', 'https://bank.example/', true],
  ['Read more', 'https://evil.test/', false],
  ['münchen.example', 'https://xn--mnchen-3ya.example/', false],
  ['bank.example', 'mailto:info@evil.test', false]
]
for (const [words, address, mismatch] of HOSTS)
  test(`"${words}" leading to ${address}`, () =>
    assert.equal(linkMismatch(words, address), mismatch))

test('the host in a text', () => {
  assert.equal(shownHost('see HTTPS://WWW.Bank.example/a?b'), 'bank.example')
  // Dotted numbers are no host, so a text like this gives the empty string.
  assert.equal(shownHost('version 1.2'), '')
})

let asked: unknown[][] = []
let shown: string[] = []
beforeEach(() => {
  asked = []
  shown = []
  // Keeps the arguments by position: 0 is the title, 1 the text and 5 the key under which the
  // answer can be remembered. The answer is no, so `velm.openExternal` isn't reached.
  app.confirm = async (...question) => {
    asked.push(question)
    return false
  }
  app.toast = text => {
    shown.push(text)
  }
})

/**
 * The first two pages have no boxes, so their edges count as 0. The last is 400 by 600 in the
 * file's space but turned by a quarter, which makes it 600 by 400 here.
 */
const doc = {
  id: 'a',
  view: { page: 0, zoom: 1, fit: null, mode: 'continuous' },
  pages: [
    { w: 612, h: 792, rot: 0 },
    { w: 612, h: 792, rot: 0 },
    { w: 400, h: 600, rot: 0, cropBox: { left: 100, bottom: 100, right: 500, top: 700 } },
    { w: 600, h: 400, rot: 1, cropBox: { left: 100, bottom: 100, right: 500, top: 700 } }
  ],
  // Twelve letters side by side, each 1 wide and 10 high. Their middles run from 0.5 to 11.5, so
  // `rect` covers them all.
  text: async () => ({
    n: 12,
    chars: [...'bank.example'],
    flags: new Uint8Array(12).fill(4),
    boxes: new Float32Array(Array.from({ length: 12 }, (_, i) => [i, 0, 1, 10]).flat())
  })
} as unknown as Doc

const web = (uri: string): LinkTarget => ({ type: 'action', action: { type: 3, uri } })
const rect = { x: 0, y: 0, w: 20, h: 10 }

test('a link to a place scrolls there', async () => {
  const places: unknown[] = []
  doc.goTo = ({ page, ...place }) => places.push([page, place])
  const to = (pageIndex: number, mode: number, view: number[]): LinkTarget => ({
    type: 'destination',
    destination: { pageIndex, zoom: { mode }, view }
  })
  await followLink(doc, to(1, 1, [0, 700, 0]))
  await followLink(doc, to(1, 2, []))
  // Fitting the width has the top as its first number: 792 - 600 = 192. The point before the last
  // has it second: 792 - 700 = 92. Fitting the page names no place and gives 0.
  await followLink(doc, to(1, 3, [600]))
  // A cropped page, and one that stands on its side.
  await followLink(doc, to(2, 1, [0, 500, 0]))
  // On the page before, 500 is 400 above the crop's bottom, so 600 - 400 = 200 from the top. Here
  // the left edge runs down the page: 150 - 100 = 50.
  await followLink(doc, to(3, 1, [150, 500, 0]))
  // To a page that was deleted, or past the last one.
  for (const page of [-1, 7]) await followLink(doc, to(page, 1, [0, 700, 0]))
  assert.match(shown.join(), /is gone/)
  assert.match(linkTitle(to(-1, 1, []))!, /is gone/)
  // Seven links were followed but only five places are expected, since a page that is gone never
  // reaches `goTo`.
  assert.deepEqual(
    places,
    [
      [1, 92],
      [1, 0],
      [1, 192],
      [2, 200],
      [3, 50]
    ].map(([page, y]) => [page, { y, smooth: true }])
  )
})

test('a web link asks first, and can be remembered by its host', async () => {
  await followLink(doc, { ...web('https://Bank.example/a'), page: 0, __rect: rect })
  assert.deepEqual([asked[0]?.[0], asked[0]?.[5]], ['Open link?', 'open-link:bank.example'])
})

test('the question shows the address that opens, its host first', async () => {
  // Parsing an address drops its line breaks, so the host that opens is `bank.example.evil.test`.
  // Left as written, the breaks would push its ending far down the dialog.
  const hidden = `https://bank.example${'\n'.repeat(60)}.evil.test/a`
  await followLink(doc, { ...web(hidden), page: 0 })
  // What stands before the `@` is a user name, and the host comes after it.
  await followLink(doc, { ...web('https://bank.example@evil.test/'), page: 0 })
  assert.deepEqual(
    asked.map(([, text]) => String(text).split('\n')[0]),
    ['This link goes to bank.example.evil.test:', 'This link goes to evil.test:']
  )
  assert.match(String(asked[0]![1]), /:\nhttps:\/\/bank\.example\.evil\.test\/a\n\n/)
})

test('a link that says one thing and leads elsewhere warns every time', async () => {
  await followLink(doc, { ...web('https://evil.test/'), page: 0, __rect: rect })
  assert.equal(asked[0]?.[0], 'This link may not go where it says')
  assert.match(
    String(asked[0]?.[1]),
    /show bank\.example, but the link goes to evil\.test:\nhttps:\/\/evil\.test/
  )
  // Without a key the answer can't be remembered, so the warning comes back for the same host.
  assert.equal(asked[0]?.[5], undefined)
})

test('other kinds of links open nothing', async () => {
  // The scheme is tested before any question is asked, so these end in a toast.
  await followLink(doc, web('file:///etc/passwd'))
  await followLink(doc, web('javascript:alert(1)'))
  for (const type of [2, 5] as const)
    await followLink(doc, { type: 'action', action: { type, path: 'b.pdf' } })
  assert.equal(asked.length, 0)
  assert.deepEqual(shown, [
    'Vellumora does not open this kind of link: file:///etc/passwd',
    'Vellumora does not open this kind of link: javascript:alert(1)',
    'This leads to a place in another file. Open that file to see it: b.pdf',
    'This leads to a place in an attached file. Open it from the Attachments pane: b.pdf'
  ])
})
