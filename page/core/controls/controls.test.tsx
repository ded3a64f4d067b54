import assert from 'node:assert/strict'
import { test } from 'node:test'
import { render } from 'preact-render-to-string'
import { plainNumber, readNumber } from './fields'
import { placeSubMenu } from './menu'
import { BigButton, SmallButton } from './ribbon-button'
import { firstIcon, RibbonColumn, RibbonGroup, startRibbonPass } from './ribbon-group'

const NUMBERS: [
  text: string,
  min: number | undefined,
  max: number | undefined,
  number: number | null
][] = [
  ['500', 0, 100, 100],
  ['-3.5', undefined, undefined, -3.5],
  ['-3', 0, 100, 0],
  ['', 0, 100, null],
  ['abc', 0, 100, null]
]
for (const [text, min, max, number] of NUMBERS)
  test(`a number field reads "${text}" as ${number}`, () =>
    assert.equal(readNumber(text, min, max), number))

const TYPED: [typed: string, meant: string][] = [
  ['1,000', '1000'],
  ['10,000.5', '10000.5'],
  ['1,234,567', '1234567'],
  ['1.000,5', '1000.5'],
  ['1.000.000', '1000000'],
  ['1,5', '1.5'],
  ['1,6093', '1.6093'],
  ['0,125', '0.125'],
  ['1.234', '1.234'],
  ['1,234.50 m', '1234.50 m'],
  ['€ 1.234,50', '€ 1234.50']
]
for (const [typed, meant] of TYPED)
  test(`"${typed}" means ${meant}`, () => assert.equal(plainNumber(typed), meant))

test('a button with a menu runs its own click when it has one, and then shows no caret', () => {
  const menu = () => []
  assert.match(render(<BigButton icon="file" label="Insert" menu={menu} />), /▾/)
  assert.doesNotMatch(
    render(<BigButton icon="file" label="Insert" menu={menu} onClick={() => {}} />),
    /▾/
  )
})

test('groups are numbered in drawing order, and those in the fold set fold', () => {
  startRibbonPass(new Set([1]))
  const html = render(
    <>
      <RibbonGroup label="One">
        <SmallButton label="First" />
      </RibbonGroup>
      <RibbonGroup label="Two">
        <SmallButton label="Second" />
      </RibbonGroup>
      <RibbonGroup label="Three">
        <SmallButton label="Third" />
      </RibbonGroup>
    </>
  )
  assert.match(html, /First/)
  assert.doesNotMatch(html, /Second/)
  assert.match(html, /Third/)
})

test('a folded group shows the first icon among its items, at any depth', () => {
  const column = (
    <RibbonColumn>
      <SmallButton label="Plain" />
      <SmallButton label="Copy" icon="copy" />
    </RibbonColumn>
  )
  assert.equal(firstIcon([column, <BigButton key="b" icon="save" label="Save" />]), 'copy')
  assert.equal(firstIcon(<SmallButton label="Plain" />), null)
})

test('a sub-menu opens to the left where the window ends', () => {
  const row = { right: 300, top: 50 } as DOMRect
  assert.deepEqual(placeSubMenu(row, 100, 1000), { x: 302, y: 46 })
  assert.deepEqual(placeSubMenu({ ...row, right: 900 } as DOMRect, 700, 1000), { x: 476, y: 46 })
  assert.deepEqual(placeSubMenu(row, 100, 400), { x: 4, y: 46 })
})
