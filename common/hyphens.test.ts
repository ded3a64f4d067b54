/*
 * Checks withWholeWords against a table of texts broken at line ends, with one test for each. The
 * cases set words that are merely divided beside hyphens that must stay, as in compounds, ranges,
 * addresses and amounts with a minus behind. Some breaks are plain line breaks behind a digit's
 * hyphen, without the mark U+FFFE.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { withWholeWords } from './hyphens'

/** A bar stands for a hyphen and the line's end behind it. */
const BROKEN: [broken: string, whole: string][] = [
  ['Some infor|mation', 'Some information'],
  ['Some infor|mation.12 Then', 'Some information.12 Then'],
  ['Some infor|mation12 on', 'Some information12 on'],
  ['FAA|approved', 'FAA-approved'],
  ['Call 0800-555-\n1234 now', 'Call 0800-555-1234 now'],
  ['4712 88,00-\n4719 12.000,00|4720 3,10', '4712 88,00-\n4719 12.000,00-\n4720 3,10'],
  ['from 9.30|10.45 or 12.30-\n13.00', 'from 9.30-10.45 or 12.30-13.00'],
  ['see eur|lex.europa.eu', 'see eur-lex.europa.eu'],
  ['anna|maria.smith@example.org', 'anna-maria.smith@example.org'],
  ['https://example.org/new|rules|of|this year', 'https://example.org/new-rules-of-this year'],
  ['https://example.org/rules/\r\nannual|report.', 'https://example.org/rules/annual-report.'],
  [
    'It is on www.example.org.\r\nMore infor|mation',
    'It is on www.example.org.\r\nMore information'
  ],
  ['part ab|4711, type2|b and x|ray', 'part ab-4711, type2-b and x-ray'],
  ['notre profil d’a|dolescent', 'notre profil d’adolescent'],
  ['Alle Vor|und Nachteile', 'Alle Vor- und Nachteile']
]
// Only breaks behind a hyphen are mended, so the one behind an address's slash is still in the
// result and is taken out before comparing.
for (const [broken, whole] of BROKEN)
  test(`a line's end in "${broken}"`, () =>
    assert.equal(withWholeWords(broken.replaceAll('|', '\ufffe')).replace('/\r\n', '/'), whole))
