import assert from 'node:assert/strict'
import { test } from 'node:test'
import { personalDataIn } from './personal-data'
import { asMeant, misreadPattern, toFigureEnds, withLookAlikes } from './recognized-text'

/** What was typed, what recognition reads, and whether that is it. */
const WORDS: [typed: string, read: string, isIt: boolean][] = [
  ['karim.lindqvist@lindqvist.example', 'karim.lindgvist@lindgqvist.example', true],
  ['ada@long-company-name.example', 'ada@Ilong-company name.example', true],
  ['elif.brandt@post.example', 'elif brandt®post. example', true],
  ['ada@long-company-name.example', 'ada@long-company-\n: name.example', true],
  ['Thistlewood', 'Thistiewood4', true],
  ['Großmann', 'GroBmann', true],
  ['Czerwińska', 'Czerwiriska', true],
  ['ada@long-company.example', 'ada@long-com\npany example', true],
  ['anna.schmidt@post.example', 'anna.schmitt@post.example', false],
  ['a.mueller@post.example', 'b.mueller@post.example', false],
  ['Papadakis', 'Papadakisson', false],
  ['Whitcombe', 'Whitcombel', true],
  ['Ferrari', 'Ferrarl', true],
  ['Martin', 'Martini', false],
  ["O'Sullivan", 'osullivan', false],
  ['Marks & Sons (#12: C++)', 'Marks & Sons (#12: C++)', true],
  ['Hall', 'Hail', false]
]

for (const [typed, read, isIt] of WORDS)
  test(`"${read}" ${isIt ? 'is' : 'is not'} "${typed}", misread`, () => {
    const source = misreadPattern(typed, true)
    const text = withLookAlikes(`to ${read}, then`)
    const [found] = source ? (new RegExp(source, 'iu').exec(text) ?? []) : []
    assert.equal(found?.length ?? 0, isIt ? read.replace(/\d$/, '').length : 0)
  })

const ADDRESSES: [read: string, found: string][] = [
  ['to ann.lee @post.example, then', 'ann.lee @post.example'],
  ['to ann.lee®@]post.example, then', 'ann.lee®@]post.example'],
  ['to ann. lee@post-office partners.example. Then', 'ann. lee@post-office partners.example'],
  ['to ann.lee@post. example.com or', 'ann.lee@post. example.com'],
  ['to ann@post.example www.post.example', 'ann@post.example'],
  ['Ann Lee: write to ann lee@post.example, then', 'ann lee@post.example'],
  ['Ann Lee: write to lee@post.example, then', 'lee@post.example'],
  ['Lee Ann 12 ann lee@post.example, then', 'ann lee@post.example'],
  ['to ann .lee@post.example, then', 'ann .lee@post.example'],
  ['to ann.lee@long-name .example. Then', 'ann.lee@long-name .example'],
  ['to ann.lee@long-name. example', 'ann.lee@long-name. example'],
  ['to ann.lee@long-name, example', 'ann.lee@long-name, example'],
  ['to ann.lee@long. example. com', 'ann.lee@long. example. com'],
  ['to ann.lee@long.example. com', 'ann.lee@long.example. com'],
  ['to ann.lee®long-name. example', 'ann.lee®long-name. example'],
  ['to ann. lee@long-name . example', 'ann. lee@long-name . example'],
  ['to ann.lee@post.example,com', 'ann.lee@post.example,com'],
  ['to ann.lee@long-name, then go', ''],
  ['Call O161 496 0l82 now', 'O161 496 0l82'],
  ['ring 415-555-\n@157 before', '415-555-\n@157'],
  ['Call (01572) 496 B26 now', '(01572) 496 B26'],
  ['at +44.20 7946 0004 now', '+44.20 7946 0004'],
  ['is .555 ann@post.example, then', 'ann@post.example'],
  ['to ann.lee@long\nname.example, then', 'ann.lee@long\nname.example'],
  ['to ann.lee@long-\nnameexample, then', 'ann.lee@long-\n'],
  ['for 12@each and ann@post example', 'ann@post example'],
  ['to ann@post before Friday', ''],
  ['for S67,711.32 a year', 'S67,711.32'],
  ['for E7,711.32 a year', 'E7,711.32'],
  ['for £8 11S a year', '£8 11S'],
  ['for £9:370:51 a year', '£9:370:51'],
  ['12\t$43, 377\t8', '$43, 377'],
  ['12\t£1, 747.:06', '£1, 747.:06'],
  ['12\t£3,553 4\n8', '£3,553 4'],
  ['for £5 12 pieces', '£5']
]

for (const [read, found] of ADDRESSES)
  test(`"${found}" is found where recognition has slipped`, () => {
    const [meant] = asMeant({ chars: [...read] })
    const text = meant ? meant.chars.join('') : read
    const ranges = toFigureEnds(text, personalDataIn(text, ['email', 'phone', 'money']))
    assert.deepEqual(
      ranges.map(range => read.slice(...range)),
      found ? [found] : []
    )
  })
