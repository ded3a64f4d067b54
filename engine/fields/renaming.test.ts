import assert from 'node:assert/strict'
import { test } from 'node:test'
import { renameInScript, renamingOf } from './renaming'

/** "a", "row" with the fields below it, and "Größe" get new names; "ab" and "list.2" don't. */
const MOVED = new Map([
  ['a', 'b"c'],
  ['row', 'line'],
  ['row.net', 'line.net'],
  ['Größe', 'size'],
  ['list', 'list_2'],
  ['list.1', 'list_2.1']
])
const renaming = renamingOf(MOVED, ['ab', 'list.2'])

const SCRIPTS: [script: string, renamed: string][] = [
  [
    `AFSimple_Calculate('SUM', ['a', "ab", 'row.net']); x == "a"`,
    `AFSimple_Calculate('SUM', ['b"c', "ab", 'line.net']); x == "a"`
  ],
  ['AFSimple_Calculate("SUM", "ab, row")', 'AFSimple_Calculate("SUM", "ab, line")'],
  ['AFSimple_Calculate("SUM", ["list"])', 'AFSimple_Calculate("SUM", ["list_2", "list.2"])'],
  ['/** BVCALC Größe*2 - list\\.1 EVCALC **/', '/** BVCALC size*2 - list_2\\.1 EVCALC **/'],
  ['this.getField ( "Gr\\u00f6\\xdfe" )["value"]', 'this.getField ( "size" )["value"]'],
  [
    `getField("row.0").value + getField('row.' + i)`,
    `getField("line.0").value + getField('line.' + i)`
  ],
  [
    'var f = ["a", "ab"]\nevent.value = "a"\nfor (i in f) s += getField(f[i]).value',
    'var f = ["b\\"c", "ab"]\nevent.value = "a"\nfor (i in f) s += getField(f[i]).value'
  ],
  ["x.replace(/'/g, ''); resetForm(['a'])", "x.replace(/'/g, ''); resetForm(['b\"c'])"],
  [
    '// getField("a")\napp.alert("a", getField("a"))',
    '// getField("a")\napp.alert("a", getField("b\\"c"))'
  ]
]
for (const [script, renamed] of SCRIPTS)
  test(`renames in ${script}`, () => assert.equal(renameInScript(script, renaming), renamed))

test('a list keeps a field that leaves the name above it', () => {
  const { one, listed } = renamingOf(new Map([['row.a', 'total']]))
  assert.deepEqual([one('row'), listed('row')], ['row', ['row', 'total']])
})

const TOGETHER: [script: string, renamed: string][] = [
  ['getField("qty" + (i + 1) + ".net")', 'getField("qty" + (i + 1) + "_2.net")'],
  ['getField("row." + i).value + "qty"', 'getField("row_2." + i).value + "qty"'],
  ['var n = "qty" + i\ngetField(n)', 'var n = "qty" + i + "_2"\ngetField(n)']
]
for (const [script, renamed] of TOGETHER)
  test(`names that are put together get the ending of all: ${script}`, () => {
    const start = (text: string) => {
      const [root, ...below] = text.split('.')
      return below.length
        ? { start: `${root}_2.${below}`, ending: '' }
        : { start: text, ending: '_2' }
    }
    const together = { ...renamingOf(new Map([['qty1', 'qty1_2']])), start }
    assert.equal(renameInScript(script, together), renamed)
  })
