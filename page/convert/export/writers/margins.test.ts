// What stands in the margins of pages, in all formats: a header is said once, and whatever differs from page to page stays.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { strFromU8, unzipSync } from 'fflate'
import type { PageSource } from '../../../../common/layout/source-types'
import { type Placed, sourcesOf, stacked } from '../../../../tests/laid-out'
import { EXPORT_DEFAULTS } from '../kinds'
import { toDocx } from './docx'
import { toEpub } from './epub'
import { toHtml } from './html'
import { toMarkdown } from './markdown'
import { toRtf } from './rtf'

const OPTIONS = { ...EXPORT_DEFAULTS, title: '', author: '', lang: '' }

const plain = (xml: string) => xml.replace(/<\/(?:w:p|p|h\d|td|li)>/g, '\n').replace(/<[^>]*>/g, '')
const partsOf = (zip: Uint8Array, path: RegExp) =>
  Object.entries(unzipSync(zip))
    .filter(([name]) => path.test(name))
    .map(([, data]) => plain(strFromU8(data)))
    .join('\n')

/** The text of a copy, without its own headers and footers. */
const FORMATS: Record<string, (sources: PageSource[]) => string> = {
  Word: sources => partsOf(toDocx(sources, OPTIONS), /document\.xml$/),
  'Word without page breaks': sources =>
    partsOf(toDocx(sources, { ...OPTIONS, pageBreaks: false }), /document\.xml$/),
  'a web page': sources => plain(toHtml(sources, OPTIONS)),
  Markdown: sources => toMarkdown(sources).join('').replace(/\\/g, ''),
  'rich text': sources => toRtf(sources, OPTIONS).replace(/\{\\(?:header|footer) .*/g, ''),
  'an e-book': sources => partsOf(toEpub(sources, OPTIONS), /ch\d+\.xhtml$/)
}

const timesIn = (text: string, part: string) => text.replace(/\s+/g, ' ').split(part).length - 1

const WORDS =
  'water stone river harbour winter people market summer street window garden letter morning evening silver carpet bottle candle mountain forest'.split(
    ' '
  )
/** Running text, of which no two pages have the same. */
const prose = (page: number, lines = 24): Placed[] =>
  stacked(
    Array.from({ length: lines }, (_, line) =>
      Array.from(
        { length: 11 },
        (_, k) => WORDS[(page * 7 + line * 3 + k * (page + 1)) % WORDS.length]
      ).join(' ')
    ),
    72,
    130
  )

const NAMES = ['Anna Reed', 'Thomas Hill', 'Maria Santos', 'Ivo Novak', 'Sarah Lind', 'Omar Haddad']
const [UP, DOWN] = [50, 750]
const at = (y: number, text: string, x = 72): Placed => [text, x, y]

/** One page for each name. Each text is on as many pages of every copy as of the PDF. */
const FORMS: [name: string, page: (name: string, i: number) => Placed[]][] = [
  [
    'certificates',
    (name, i) => [
      at(UP, `This certificate is awarded to ${name}`),
      at(70, `Result of the final test: ${[92, 71, 92, 88, 88, 92][i]} points of 100`),
      at(300, 'The course took place in Bristol and had forty lessons.')
    ]
  ],
  [
    'payslips',
    (name, i) => [
      at(UP, `Payslip No. ${4711 + i}`),
      at(62, i < 3 ? 'Department: Sales' : 'Department: Purchasing'),
      ...stacked(
        [name, `Gross pay: ${2500 + 10 * i}.00`, `Tax: ${400 + i}.50`, 'Paid by bank transfer'],
        72,
        200
      ),
      at(DOWN, `Net pay: ${[2090, 2090, 2120][i % 3]}.00`)
    ]
  ],
  [
    'payslips whose numbers stand apart from their names',
    (name, i) => [
      at(UP, 'Payslip'),
      at(UP, `2025-${4711 + i}`, 450),
      ...stacked([name, 'Gross pay', 'Tax', 'Paid by bank transfer'], 72, 200)
    ]
  ],
  [
    'letters of one mailing',
    (name, i) => [
      at(UP, 'Northern Timber Ltd, 12 Elm Close, Leeds'),
      at(72, `Our reference: ${['A17', 'A17', 'B20', 'B20', 'B20', 'C3'][i]}`),
      ...stacked([name, `${i + 3} High Street`, 'Leeds'], 72, 140),
      ...prose(0),
      at(DOWN, i % 2 ? 'Branch: York' : 'Branch: Leeds')
    ]
  ],
  [
    'badges',
    (name, i) => [[name, 150, 55, { size: 24 }], at(75, i < 4 ? 'City Museum' : 'Harbour Office')]
  ],
  [
    'badges with the name of the meeting',
    (name, i) => [
      at(40, 'Spring Meeting'),
      [name, 150, 300, { size: 24 }],
      at(DOWN, i < 4 ? 'City Museum' : 'Harbour Office')
    ]
  ],
  [
    'tickets',
    (name, i) => [
      at(UP, `Ticket ${i + 1}`),
      at(300, 'Admits one person to the concert'),
      at(320, name)
    ]
  ],
  [
    'plans of weeks',
    (name, i) => [
      at(UP, `Week ${12 + i}`),
      ...stacked(['Monday', 'Tuesday', 'Wednesday', name], 72, 200)
    ]
  ],
  [
    'invoices',
    (name, i) => [
      at(UP, `Invoice ${1001 + i}`, 400),
      at(62, i < 2 ? '3 May 2025' : '4 May 2025', 400),
      at(140, name),
      ...stacked(['Chairs', 'Tables', 'Lamps', 'Delivery'], 72, 300),
      ...stacked(['120.00', '340.50', '20.00', '5.00'], 400, 300),
      at(740, `Total: ${i < 4 ? '485.50' : '502.00'}`, 400),
      at(752, 'Please pay within 30 days.')
    ]
  ],
  [
    'measured values',
    (name, i) => [
      at(UP, `Sample weight ${12 + i}.50 g`),
      at(62, `Temperature ${i < 3 ? '20.00' : '21.00'} C`),
      at(300, name),
      at(DOWN, `Pressure ${[1014, 1014, 1007, 1014, 1014, 1035][i]} hPa`)
    ]
  ],
  [
    'school reports',
    (name, i) => [
      at(UP, i < 3 ? 'Class 4b' : 'Class 5a'),
      at(70, name),
      ...stacked(['English', 'Mathematics', 'History', 'Music', 'Sports'], 72, 200),
      ...stacked(['good', 'fair', 'good', 'very good', i % 2 ? 'fair' : 'good'], 300, 200),
      at(DOWN, `Days missed: ${i % 2}`)
    ]
  ],
  [
    'seats of examinations',
    (name, i) => [
      at(UP, `Room ${'AABBBC'[i]}`),
      at(62, `Candidate ${370 + i}`),
      at(300, name),
      ...stacked(['Answer all questions.', 'Write in black ink.'], 72, 400)
    ]
  ],
  [
    'data sheets',
    (name, i) => [
      at(UP, `Lamp ${['Aurora', 'Aurora', 'Boreal', 'Boreal', 'Corona', 'Corona'][i]}`),
      ...stacked(['Power', 'Weight', 'Colour', name], 72, 200),
      at(DOWN, `Order code LX-${100 + i}`)
    ]
  ],
  [
    'statements with a balance',
    (name, i) => [
      at(UP, 'Statement of account'),
      ...prose(i, 30).map(
        ([text, x, y]): Placed => [`${y}.${i} ${text.slice(0, 30).trim()}`, x, y]
      ),
      at(600, name),
      at(DOWN, `Balance at the end of the page: ${[0, 100, 0, 350, 0, 20][i]}.00`)
    ]
  ],
  ['guide words', (name, i) => [at(UP, name), ...prose(i), at(DOWN, `${i + 1}`, 300)]]
]

for (const [name, pageOf] of FORMS)
  test(`${name} keep what differs between them in every format`, async () => {
    const pages = NAMES.map(pageOf)
    const texts = pages.flatMap(page => page.map(([text]) => text))
    const counts = new Map(texts.map(text => [text, texts.filter(one => one === text).length]))
    const sources = await sourcesOf(pages)
    for (const [format, write] of Object.entries(FORMATS)) {
      const found = write(structuredClone(sources))
      const lost = [...counts].filter(
        ([text, count]) =>
          count < pages.length && !/^\d$/.test(text) && timesIn(found, text) < count
      )
      assert.deepEqual(lost, [], format)
    }
  })

const CHAPTERS = ['The Old Harbour', 'A Winter Abroad']
const chapterOf = (i: number) => CHAPTERS[i < 4 ? 0 : 1]!

/** Running text under headers: what each copy says once, and what it leaves out, as it counts the pages itself. */
const BOOKS: [name: string, page: (i: number) => Placed[], once: string[], never: RegExp][] = [
  ["chapters' names", i => [at(UP, chapterOf(i)), at(DOWN, `${i + 1}`, 300)], CHAPTERS, /^\d$/m],
  [
    "a book's title on the left and its chapters' on the right",
    i => [
      i % 2 ? at(UP, `${i + 1}     Letters Home`) : at(UP, `${chapterOf(i)}     ${i + 1}`, 400)
    ],
    ['Letters Home', ...CHAPTERS],
    /^\d$/m
  ],
  [
    'a header that the first page lacks',
    i => (i ? [at(UP, 'Letters Home'), at(DOWN, `- ${i + 1} -`, 300)] : []),
    ['Letters Home'],
    /- \d -/
  ],
  ['pages of how many', i => [at(DOWN, `Page ${i + 1} of 8`, 280)], [], /Page/],
  [
    'Roman numbers before others',
    i => [at(DOWN, i < 3 ? ['i', 'ii', 'iii'][i]! : `${i - 2}`, 300)],
    [],
    /^(?:i+|\d)$/m
  ],
  [
    'numbers of appendices',
    i => [at(DOWN, i < 4 ? `A-${i + 1}` : `B-${i - 3}`, 300)],
    [],
    /[AB]-\d/
  ],
  [
    'numbers that begin anew in each chapter',
    i => [at(DOWN, i < 4 ? `3-${i + 1}` : `4-${i - 3}`, 300)],
    [],
    /\d-\d/
  ]
]

for (const [name, marginOf, once, never] of BOOKS)
  test(`running text isn't interrupted by ${name}, and no word of them is lost`, async () => {
    const pages = Array.from({ length: 8 }, (_, i) => [...marginOf(i), ...prose(i, 45)])
    const sources = await sourcesOf(pages)
    for (const [format, write] of Object.entries(FORMATS)) {
      const found = write(structuredClone(sources))
      // Here every page has its own.
      if (format !== 'Word')
        assert.deepEqual(
          once.map(text => timesIn(found, text)),
          once.map(() => 1),
          format
        )
      assert.doesNotMatch(found, never, format)
    }
  })
