import assert from 'node:assert/strict'
import { test } from 'node:test'
import { bareLetters, typedPattern } from './words-pattern'

const SAME: [typed: string, text: string][] = [
  ["O'Brien", 'Mr O’Brien'],
  ['“doesn’t”', '"doesn\'t"'],
  ["O'Brien", 'Mr O\r\n’Brien'],
  ['Annex A-3', 'Annex A‑3'],
  ['2019-2020', '2019–2020'],
  ['Großmann', 'GROSSMANN'],
  ['José', 'Jose\u0301'],
  ['Nguyễn', 'Nguye\u0302\u0303n'],
  ['Nguye\u0302\u0303n', 'NGUYỄN'],
  ['office', 'oﬃce'],
  ['Kashida Mill', 'Kashiⅾa Ⅿiⅼl'],
  ['office', 'oﬀice'],
  ['office', 'offi ce'],
  ['oﬃce', 'office'],
  ['two words', 'two\u00a0\u2009words'],
  ['hyphenated', 'hyphen\u00adated'],
  ['hyphenated', 'hyphen\ufffeated'],
  ['hyphenated', 'hyphen-\r\nated'],
  ['FAA-approved', 'FAA\ufffeapproved'],
  ['FAA-approved', 'FAA-\r\napproved'],
  ['me@example.org', 'me@\r\nexample.org'],
  ['me@example.org', 'me@exam\r\nple.org'],
  ['πελάτης', 'ΠΕΛΑΤΗΣ'],
  ['ΠΕΛΑΤΗΣ', 'πελάτης'],
  ['Γιώργος', 'ΓΙΩΡΓΟΣ'],
  ['ışık', 'IŞIK'],
  ['istanbul', 'İSTANBUL'],
  ['شكراً', 'شكرا'],
  ['محمد', 'مـحـمّد'],
  ['الإيجار', 'اﻹيجار'],
  ['שלום', 'שָׁלוֹם'],
  ['ค่าน้ำ', 'ค่าน\u0e4d\u0e49\u0e32'],
  ['ค่าน\u0e49\u0e4d\u0e32', 'ค่าน้ำ'],
  // Letters with a dot, as one character and as two.
  ['রায়', 'সত্যজিৎ রা\u09df'],
  ['রা\u09df', 'রা\u09af\u09bc'],
  ['बड़ौदा', 'ब\u095cौदा'],
  ['ਜ਼ਮੀਨ', '\u0a5bਮੀਨ'],
  ['ශ්‍රී', 'ශ්\u200dරී'],
  ['ශ්රී', 'ශ්\u200dරී'],
  ['రాజ్\u200cకుమార్', 'రాజ్కుమార్'],
  ['రాజ్కుమార్', 'రాజ్\u200cకుమార్'],
  ['ភ្នំពេញ', 'ភ្នំ\u200bពេញ'],
  ['علی', 'على'],
  ['كتاب', 'کتاب'],
  ['می\u200cخواهم', 'ميخواهم'],
  ['金', '\uf90a'],
  ['銀行口座', '銀行\r\n口座'],
  ['第一章 说明', '第一章说明'],
  ['第一章 说明', '第一章\u3000说明'],
  ['3월', '3 월'],
  ['ＡＢＣ', 'abc'],
  ['一', '⼀'],
  ['DE89370400440532013000', 'DE89 3704 0044 0532 0130 00'],
  ['DE89 3704 0044 0532 0130 00', 'DE89370400440532013000'],
  ['+49 221 5550147', '+49 221 555-0147'],
  ['a (b)', 'a (b)'],
  ['end ', 'the end\r\n']
]

for (const [typed, text] of SAME)
  test(`"${typed}" is found in ${JSON.stringify(text)}`, () => {
    for (const inLine of /[\r\ufffe\u00ad]|3 월/.test(text) ? [false] : [false, true])
      assert.match(text, typedPattern(typed, { matchCase: false, wholeWords: false, inLine }))
    assert.ok(bareLetters(text).includes(bareLetters(typed)))
  })

const OTHER: [typed: string, text: string, options?: { matchCase?: true; wholeWords?: true }][] = [
  ['cafe', 'cafe\u0301'],
  ['a.b', 'axb'],
  ['end ', 'ending'],
  ['well known', 'wellknown'],
  ['Cat', 'cat', { matchCase: true }],
  ['ışık', 'IŞIK', { matchCase: true }],
  ['ΠΕΛΑΤΗΣ', 'πελάτης', { matchCase: true }],
  ['number', 'num\ufffebers', { wholeWords: true }],
  ['num', 'num\ufffebers', { wholeWords: true }],
  ['ber', 'über', { wholeWords: true }]
]

for (const [typed, text, options] of OTHER)
  test(`"${typed}" isn't found in ${JSON.stringify(text)}${options ? ' so' : ''}`, () =>
    assert.doesNotMatch(
      text,
      typedPattern(typed, { matchCase: false, wholeWords: false, ...options })
    ))

for (const [typed, text] of [
  ['ค่าเช่า', 'จ่ายค่าเช่าแล้ว'],
  ['口座', '銀行口座に']
])
  test(`"${typed}" is a whole word where words have no spaces between them`, () =>
    assert.match(text, typedPattern(typed, { matchCase: true, wholeWords: true })))

for (const [typed, text] of [
  ['£', '£12.50'],
  ['%', 'by 5%'],
  ['£ 12', 'GBP£ 12']
])
  test(`"${typed}" begins or ends with a sign, which is no word, in "${text}"`, () =>
    assert.match(text, typedPattern(typed, { matchCase: true, wholeWords: true })))
