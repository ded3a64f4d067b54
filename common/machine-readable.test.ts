import assert from 'node:assert/strict'
import { test } from 'node:test'
import { machineReadableFields } from './machine-readable'

const LINES: [line: string, fields: string][] = [
  ['P<GBRMONTGOMERY<<ELEANOR<JANE<<<<<<<<<<<<<<<', 'P GBR|MONTGOMERY  ELEANOR JANE'],
  [
    '9256654161GBR8809128F2507122<<<<<<<<<<<<<<06',
    '925665416|1|GBR|880912|8|F|250712|2|              06'
  ],
  ['I<UTOD231458907<<<<<<<<<<<<<<<', 'I UTO|D23145890|7|'],
  ['7408122F1204159UTO<<<<<<<<<<<6', '740812|2|F|120415|9|UTO|           6'],
  ['ERIKSSON<<ANNA<MARIA<<<<<<<<<<', 'ERIKSSON  ANNA MARIA'],
  ['a <b> and ABCDEFGHIJKLMNOPQRSTUVWXYZABCDEF', 'a <b> and ABCDEFGHIJKLMNOPQRSTUVWXYZABCDEF']
]

for (const [line, fields] of LINES)
  test(`the words of "${line}" stand apart`, () => {
    const { starts, fillers } = machineReadableFields(line)
    const read = Array.from(
      line,
      (char, i) => (starts.has(i) ? '|' : '') + (fillers.has(i) ? ' ' : char)
    )
    assert.equal(read.join('').trimEnd(), fields)
  })
