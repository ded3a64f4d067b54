// The texts that the build gathers for translators.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { gatherWords } from '../../../scripts/words.mjs'

/** What the gatherer finds by its name. */
const KNOWN: [name: string, source: string][] = [
  ['page/core/util.ts', 'export function plural(count: number, one: string) {}'],
  ['host/ai/connector.ts', 'const capital = (name: string) => name'],
  ['page/core/command-words.ts', 'export const COMMAND_KEYWORDS = {}'],
  ['page/edit/fonts/fallback.ts', 'const SCRIPT_FONTS = {}']
]
/**
 * The source under test goes in as page/a.tsx behind the known files, because the gatherer fails
 * when a function that it looks up by name is absent.
 */
const gather = (source: string, known = KNOWN) => gatherWords([...known, ['page/a.tsx', source]])

/**
 * The first two sources differ only in the parameter's name, `label` or `id`, and that alone
 * decides whether 'ok' counts as text. A plural gives three texts: the bare word and both forms
 * with a slot for the count.
 */
const SOURCES: [what: string, source: string, texts: string[]][] = [
  ['a small word for a parameter that people read', "f('ok'); function f(label) {}", ['ok']],
  ['a small word for another parameter', "f('ok'); function f(id) {}", []],
  ['a sentence with code in it', "f('Not just {name}.')", ['Not just {name}.']],
  [
    'a count',
    "import { plural } from './core/util'; plural(n, 'page')",
    ['page', '{} page', '{} pages']
  ]
]
for (const [what, source, texts] of SOURCES)
  test(`${what} gives ${texts.length || 'no'} texts`, async () =>
    assert.deepEqual(await gather(source), texts))

test('what may be for people or for the program is named with its line', () =>
  assert.rejects(gather("\nf('so many [odd] words | here')"), /page\/a\.tsx:2: so many \[odd\]/))

// `slice(1)` drops the file that declares `plural`, so that one has to stay first in `KNOWN`.
test('a function that is found by its name may not lose it', () =>
  assert.rejects(gather('', KNOWN.slice(1)), /page\/core\/util has no plural/))
