/*
 * Checks `translator` by building it from small tables and comparing what it returns for single
 * texts. Most cases share one table and differ in the text, from exact entries through slots to
 * facts, sentences and lines in a row. The last tests bring their own tables, for inserted lists
 * and for a table without any usable entry.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { listed } from '../../core/listed'
import { translator } from './word-table'

/**
 * `Save` and `Close` count as untranslated, being empty or equal to the English. `Yes` and `No`
 * are swapped, so a result that was translated twice would show.
 */
const TABLE = {
  Open: 'Öffnen',
  Save: '',
  Close: 'Close',
  'Saved {}.': '{} gespeichert.',
  '(page {} of {})': '({2}: {1})',
  'Moved {} to {}': '{0} = {2}{3}',
  'Page {}': 'Seite {}',
  'Page {} of {}': 'Seite {} von {}',
  'It stays open.': 'Es bleibt offen.',
  'It stays open. You can close it.': 'Es bleibt offen, bis man es schließt.',
  Yes: 'No',
  No: 'Yes'
}

/**
 * Undefined means that the table has no translation. In "Moved a to b to c" the first slot takes
 * as little as it can, "a", and the second "b to c"; `{0}` is the whole text and `{3}`, which has
 * no part, becomes empty.
 */
const CASES: [english: string, shown: string | undefined][] = [
  ['Open', 'Öffnen'],
  ['  Open\n', '  Öffnen\n'],
  ['open', undefined],
  ['Save', undefined],
  ['Close', undefined],
  ['Saved report.pdf.', 'report.pdf gespeichert.'],
  ['Saved a. b.pdf.', 'a. b.pdf gespeichert.'],
  ['Saved report.pdf', undefined],
  ['(page 3 of 10)', '(10: 3)'],
  ['(page 3  of\n10)', '(10: 3)'],
  ['Moved a to b to c', 'Moved a to b to c = b to c'],
  ['Yes', 'No'],
  ['Open · (page 3 of 10) · Ann', 'Öffnen · (10: 3) · Ann'],
  ['Page 3', 'Seite 3'],
  ['Page 3 of 10', 'Seite 3 von 10'],
  ['Saved a.pdf. It stays open.', 'a.pdf gespeichert. Es bleibt offen.'],
  ['Open. It stays open. You can close it.', 'Open. Es bleibt offen, bis man es schließt.'],
  ['Saved a.pdf. Page 3', 'a.pdf gespeichert. Seite 3'],
  ['Page 3 of 10. Page 4.', 'Seite 3 von 10. Seite 4.'],
  ['Saved a.pdf. Disk full. Open', 'a.pdf gespeichert. Disk full. Öffnen'],
  ['Saved It stays open..', 'Es bleibt offen. gespeichert.'],
  ['Open\n\nSaved a.pdf.', 'Öffnen\n\na.pdf gespeichert.'],
  ['', undefined]
]
for (const [english, shown] of CASES)
  test(`${JSON.stringify(english)} reads ${JSON.stringify(shown)}`, () =>
    assert.equal(translator(TABLE)!(english), shown))

test('lists of words are translated inside a sentence, and names are not', () => {
  const table = { 'Removed {}.': 'Entfernt: {}.', comments: 'Kommentare', '{} links': '{} Links' }
  const translate = translator(table)!
  assert.equal(
    translate(`Removed ${listed(['comments', '3 links'])}.`),
    'Entfernt: Kommentare, 3 Links.'
  )
  // The same word put in without `listed` counts as a name and stays, although the table has an
  // entry for it.
  assert.equal(translate('Removed comments.'), 'Entfernt: comments.')
})

test('a table that translates nothing is none', () =>
  assert.equal(translator({ Open: ' ', Save: 'Save', Close: 3 }), null))
