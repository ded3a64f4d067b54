/*
 * Checks both directions against fixed pairs: typed text must give the shown line, and the shown
 * line must give back the typed text.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { inVisualOrder, logicalOrder, readsRightToLeft } from './bidi'

const LINES: [text: string, shown: string][] = [
  ['אבג', 'גבא'],
  ['אבג (hello) דהו', 'והד (hello) גבא'],
  ['אבג hello (world) דהו', 'והד hello (world) גבא'],
  ['אבג hello (דהו)', '(והד) hello גבא'],
  ['אבג 12 (34) דהו', 'והד (34) 12 גבא'],
  ['אבג 50% דהו', 'והד 50% גבא'],
  ['abc אבג 12.5 דהו def', 'abc והד 12.5 גבא def'],
  ['abc (אבג) def', 'abc (גבא) def']
]
for (const [text, shown] of LINES)
  test(`"${text}" goes into visual order and back`, () => {
    assert.equal(inVisualOrder(text), shown)
    const units = Array.from(shown, char => ({ text: char }))
    // The direction comes from the shown line itself, as nothing else is known when a page is
    // read.
    const typed = logicalOrder(units, readsRightToLeft(shown))
    assert.equal(typed.map(unit => unit.text).join(''), text)
  })
