/*
 * Checks which stretches of a recognized text nearWords reports for one typed phrase. Each case
 * marks its unsure words with braces; near turns these into ranges with one shared confidence,
 * runs the search on the text without them and returns the matched stretches, with a question mark
 * behind those that are only possible.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { nearWords } from './near-words'

/** Words in braces are those that recognition was unsure of. */
function near(marked: string, conf: number, typed: string): string[] {
  // Each earlier pair of braces shifts a word by two, and its own pair adds two to its length: "Mr
  // {Rhcanbaum} writes" matches at 3 with length 11, which gives the range 3 to 12.
  const unsure = Array.from(marked.matchAll(/\{(.*?)\}/g), ({ 0: { length }, index }, i) => ({
    range: [index - 2 * i, index - 2 * i + length - 2] as [number, number],
    conf
  }))
  const text = marked.replace(/[{}]/g, '')
  return nearWords(text, unsure, [typed]).map(
    ({ range, isLikely }) => text.slice(...range) + (isLikely ? '' : '?')
  )
}

/**
 * The first two differ only in confidence. Three of nine letters are wrong: at 5, up to 0.4 * 9 =
 * 3.6 may be, at 70 only 2.34, or 3.28 for a possible match.
 */
const CASES: [name: string, text: string, conf: number, typed: string, found: string[]][] = [
  ['letters that look otherwise', 'Mr {Rhcanbaum} writes', 5, 'Rosenbaum', ['Rhcanbaum']],
  [
    'only possibly, if that is rather sure',
    'Mr {Rhcanbaum} writes',
    70,
    'Rosenbaum',
    ['Rhcanbaum?']
  ],
  ['none of a word that is sure', '{Mr} Rosenbaun writes', 5, 'Rosenbaum', []],
  ['a lost letter beside a sure word', '{van} Quesada, 17', 57, 'Ivan Quesada', ['van Quesada']],
  ['another first name', '{Yusuf} Quesada, 17', 57, 'Ivan Quesada', []],
  [
    'an address over two lines',
    'to {elitfizgerald@fitzgerald.¢}\nxample now',
    34,
    'elif.fitzgerald@fitzgerald.example',
    ['elitfizgerald@fitzgerald.¢\nxample']
  ],
  [
    'the end of an address tells of its beginning',
    'to {SOnareares-}\npartners.example now',
    0,
    'tamara.hargreaves@hargreaves-partners.example',
    ['SOnareares-\npartners.example?']
  ],
  ['a letter of another language is read as two', 'Lena {Nufiez} is', 48, 'Núñez', ['Nufiez']],
  ['a name in an address', 'to {nadia.nunes@post.example}', 48, 'Núñez', []],
  ['short words look like too many others', 'in {Rone} and', 5, 'Rome', []]
]

for (const [name, text, conf, typed, found] of CASES)
  test(`misread words: ${name}`, () => assert.deepEqual(near(text, conf, typed), found))
