import assert from 'node:assert/strict'
import { test } from 'node:test'
import { pageRows } from '../../page/convert/layout/page-rows'
import { type Placed, sourcesOf, stacked } from '../../tests/laid-out'
import { splitColumns } from './columns'

test('names and values below a title are a table, not two columns of text', async () => {
  const rows = [
    ['Housing'],
    ['Colour', 'Anthracite with a clear lacquer on it, or|any other colour'],
    ['Material', 'Cast aluminium, which is painted twice|on all sides'],
    ['Size', '969 × 985 × 66 mm'],
    ['Weight', '12 kg with its packing'],
    ['Lid', 'Tempered glass that opens to the left and|stays open'],
    ['Motor'],
    ['Power', '96 W'],
    ['Noise', 'Hardly more than a whisper'],
    ['Range', '-13 to +72 °C'],
    ['Cable', 'Two metres, in a sleeve of woven nylon|that needs no care'],
    ['Plug', 'Type F and type G'],
    ['Switch', 'On the front, beside the lamp']
  ]
  const placed = rows.flatMap((row, r) =>
    row.flatMap((text, c) =>
      text.split('|').map((line, i): Placed => [line, 76 + 180 * c, 100 + 26 * r + 12 * i])
    )
  )
  const [source] = await sourcesOf([[['Data sheet', 76, 72, { size: 16 }], ...placed]])
  const found = pageRows(source!).slice(1)
  assert.deepEqual(
    found.map(row => row.length),
    rows.map(row => row.length)
  )
})

test('the columns of a leaflet are told apart, although one holds hardly more than a table', async () => {
  const hotel = [
    'Our small hotel stands at the edge',
    'of the forest, ten minutes from the',
    'station.'
  ]
  const way = [
    'Take the train to Birken and the bus',
    'to the last stop. By car, leave the',
    'motorway and'
  ]
  const [source] = await sourcesOf([
    [
      ['Hotel', 40, 50, { size: 16 }],
      ...stacked(hotel, 40, 72),
      ['Prices', 230, 50, { size: 13 }],
      ['Breakfast', 230, 163, { size: 13 }],
      ['Served from seven to half past ten.', 230, 180],
      ...stacked([...way, 'follow the signs.', 'Parking is free for', 'guests.'], 420, 98),
      ['Telephone: 0555 123456', 420, 176]
    ]
  ])
  const table = { x: 230, y: 60, w: 165, h: 85 }
  const { phrases, w } = source!
  const regions = splitColumns(phrases, [table], w, 10)
  assert.deepEqual(
    regions.map(({ phrases, boxes }) => [phrases.length, boxes.length]),
    [
      [4, 0],
      [3, 1],
      [7, 0]
    ]
  )
})

const filling = (name: string) =>
  Array.from({ length: 9 }, (_, i) => `${i ? 'and' : 'The'} ${name} goes on from line to line`)

test('an address that is all of the last column is no part of the text beside it', async () => {
  const address = stacked(['Ada Hargreaves', '12 Mill Lane', 'Leeds LS1 4AP'], 504, 60)
  const text = [...stacked(filling('left'), 40, 60), ...stacked(filling('middle'), 272, 60)]
  const [source] = await sourcesOf([[...text, ...address]])
  const regions = splitColumns(source!.phrases, [], source!.w, 10)
  assert.deepEqual(
    regions.map(({ phrases }) => phrases.length),
    [9, 9, 3]
  )
})

test('columns are not parted where the text of one goes on', async () => {
  const shown: Placed[] = [
    ['Aushang für alle Mieter', 42.4, 53.3, { size: 13.9 }],
    ...stacked(
      [
        'Eine Abschrift des Bebauungsplans liegt für Ihre Unterlagen',
        'bei. Der Lieferant bringt die Waren an den vereinbarten Ort',
        'und trägt bis dahin das Risiko.'
      ],
      42.4,
      71.6,
      { size: 8 }
    ),
    ...stacked(
      [
        'Fragen zum Vertrag beantwortet die Hausverwaltung. Den',
        'Freiwilligen wurde für ihre Arbeit im Gemeinschaftsgarten',
        'gedankt. Fahrräder dürfen nicht im Treppenhaus stehen, da'
      ],
      42.4,
      219.6,
      { size: 8 }
    ),
    ['es ein Fluchtweg ist.', 297, 52.3, { size: 8 }],
    ['Gemeindehaus, Mühlgasse 12', 359.5, 77, { size: 8 }],
    ['Öffnungszeiten', 297, 99, { size: 10 }],
    ...stacked(
      [
        'Es regnete. Beide Parteien erhalten eine unterschriebene',
        'Ausfertigung dieses Schriftstücks.'
      ],
      297,
      116,
      { size: 8 }
    ),
    ['Reparaturen', 297, 147.4, { size: 10 }],
    ...stacked(
      [
        'Der Hausmeister prüft am Donnerstag die Heizungsanlage.',
        'Bitte geben Sie den Schlüssel bei den Nachbarn ab, wenn Sie',
        'verreisen. Wir haben Ihr Schreiben erhalten und danken für',
        'den ausführlichen Bericht. Die Rechnung wurde vorige',
        'Woche bezahlt, und die Kaution wird innerhalb von zehn',
        'Tagen überwiesen.'
      ],
      297,
      164.4,
      { size: 8 }
    ),
    ['Haftung', 297, 243.5, { size: 10 }],
    ...stacked(
      [
        'Alle Mitglieder dürfen jemanden mitbringen, doch die Zahl',
        'der Sitzplätze ist begrenzt. Die Nebenkosten werden',
        'gleichmäßig aufgeteilt, sofern nichts anderes schriftlich',
        'vereinbart ist. Unsere neuen Sprechstunden gelten ab Anfang',
        'nächsten Monats. Wer verhindert ist, teilt dies der',
        'Geschäftsstelle bis Freitag mit.'
      ],
      551.7,
      52.3,
      { size: 8 }
    ),
    ...stacked(['- Türgriff, Messing', '- Farbe, weiß', '- Holzleim'], 568.1, 146, {
      size: 8,
      pitch: 23.8
    }),
    ...stacked(['Sabine Zimmermann', 'Alte Bahnhofstraße 114', '50667 Köln'], 551.7, 219.6, {
      size: 8
    })
  ]
  const [source] = await sourcesOf([shown], page => page.setSize(842, 792))
  const picture = { x: 101, y: 105, w: 127, h: 96 }
  const regions = splitColumns(source!.phrases, [picture], source!.w, 8)
  assert.deepEqual(
    regions.map(({ phrases }) => phrases.length),
    [7, 13, 12]
  )
})

test('the names of two authors belong to the title above the columns', async () => {
  const names = ['Siobhan Quinn', 'Bjorn Akerlund'].flatMap((name, i): Placed[] => [
    [name, 110 + 230 * i, 80, { size: 12 }],
    [i ? 'SLU Uppsala' : 'Stirling', 110 + 230 * i, 94, { size: 12 }]
  ])
  const title: Placed = ['Nutrient transport in upland streams', 130, 50, { size: 17 }]
  const text = [...stacked(filling('left'), 72, 130), ...stacked(filling('right'), 300, 130)]
  const [source] = await sourcesOf([[title, ...names, ...text]])
  const regions = splitColumns(source!.phrases, [], source!.w, 10)
  assert.deepEqual(
    regions.map(({ phrases }) => phrases.length),
    [5, 9, 9]
  )
})

test('dates beside the entries of a CV are no column of text', async () => {
  const entries = [0, 1, 2, 3, 4].flatMap((i): Placed[] => [
    [`20${i}1 to 20${i}4`, 72, 100 + 40 * i],
    ['Site manager of a company for bridges', 190, 100 + 40 * i],
    ['who planned the shifts of the nights and cut the waste', 190, 112 + 40 * i]
  ])
  const [source] = await sourcesOf([entries])
  assert.equal(splitColumns(source!.phrases, [], source!.w, 10).length, 1)
})

test('a head in two parts stands above the columns, not in them', async () => {
  const head: Placed[] = [
    ['Fleetby Water', 72, 40],
    ['Questions and answers', 400, 40]
  ]
  const text = [...stacked(filling('left'), 72, 110), ...stacked(filling('right'), 300, 110)]
  const [source] = await sourcesOf([[...head, ...text]])
  const regions = splitColumns(source!.phrases, [], source!.w, 10)
  assert.deepEqual(
    regions.map(({ phrases }) => phrases.length),
    [2, 9, 9]
  )
})

const WORDS =
  'Apfel=apple Brot=bread Milch=milk Butter=butter Honig=honey Wurst=sausage Fisch=fish Salat=lettuce Gurke=cucumber Birne=pear Kirsche=cherry Mehl=flour'
const LISTS: [what: string, xs: number[], rows: string[][]][] = [
  ['pairs of words', [72, 320], WORDS.split(' ').map(pair => pair.split('='))],
  [
    'prices with their units',
    [72, 250, 320],
    WORDS.split(' ').map((pair, i) => [pair.split('=')[0]!, i % 3 ? 'kg' : 'pcs', `${i + 4}.50`])
  ],
  [
    'what is to be done, and its state',
    [72, 200, 420],
    WORDS.split(' ').map((pair, i) => [
      pair.split('=')[0]!,
      i % 2 ? 'with a new lock and two keys' : 'behind the house for all bikes',
      'open'
    ])
  ]
]
for (const [what, xs, rows] of LISTS)
  test(`cells that begin with a small letter are in their rows: ${what}`, async () => {
    const placed = rows.flatMap((row, r) =>
      row.map((text, c): Placed => [text, xs[c]!, 100 + 16 * r])
    )
    const [source] = await sourcesOf([[['Unit seven', 72, 60, { size: 14 }], ...placed]])
    assert.deepEqual(pageRows(source!).slice(1), rows)
  })

test('answers that stand lower than the labels beside them are no column of text', async () => {
  const labels = 'Given name|Family name|Street|Postcode|City|Country|Date of birth|Telephone'
  const answers = 'Magdalena|Ng|Mill Lane 27|LS1 4AP|Leeds|England|14 May 1986|0113 555 0142'
  const [source] = await sourcesOf([
    [
      ...stacked(labels.split('|'), 50, 100, { pitch: 24 }),
      ...stacked(answers.split('|'), 250, 104, { pitch: 24 })
    ]
  ])
  const { phrases, w } = source!
  for (const { words } of phrases.filter(({ x }) => x > 200))
    for (const word of words) word.look = { ...word.look, answer: true }
  assert.equal(splitColumns(phrases, [], w, 10).length, 1)
})
