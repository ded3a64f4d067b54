import assert from 'node:assert/strict'
import { test } from 'node:test'
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate'
import { TASKS } from './readers'

const NAMESPACES =
  'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main" xmlns:r="r" xmlns:wp="wp" xmlns:a="a"'
const RELATIONS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'

interface Parts {
  body: string
  header?: string
  numbering?: string
  styles?: string
  /** A chart's, or a diagram's data. */
  graphic?: string
}

function docx({ body, header = '', numbering = '', styles = '', graphic = '' }: Parts): Uint8Array {
  const part = (name: string, inner: string) =>
    strToU8(`<?xml version="1.0"?><w:${name} ${NAMESPACES}>${inner}</w:${name}>`)
  const targets = ['numbering.xml', 'styles.xml', 'media/a.png', 'header.xml', 'graphic.xml']
  const relations = targets.map((target, i) => {
    const type = ['numbering', 'styles', 'image', 'header', 'chart'][i]
    return `<Relationship Id="r${i}" Type="${RELATIONS}/${type}" Target="${target}"/>`
  })
  return zipSync({
    'word/document.xml': part('document', `<w:body>${body}</w:body>`),
    'word/numbering.xml': part('numbering', numbering),
    'word/styles.xml': part('styles', styles),
    'word/header.xml': part('hdr', header),
    'word/graphic.xml': strToU8(graphic),
    'word/media/a.png': new Uint8Array(9),
    'word/_rels/document.xml.rels': strToU8(`<Relationships>${relations.join('')}</Relationships>`)
  })
}

async function pageOf(parts: Parts): Promise<string> {
  const { htmlBytes } = await TASKS.read('word', docx(parts), 'a.docx', 'a')
  return new TextDecoder().decode(htmlBytes)
}

const read = async (parts: Parts) => (await pageOf(parts)).replace(/^.*<body>/s, '')
const textOf = (html: string) => html.replace(/<[^>]*>/g, '')

const level = (at: number, format: string, text: string, more = '') =>
  `<w:lvl w:ilvl="${at}"><w:start w:val="1"/><w:numFmt w:val="${format}"/><w:lvlText w:val="${text}"/>${more}</w:lvl>`
const list = (id: number, ...levels: string[]) =>
  `<w:abstractNum w:abstractNumId="${id}">${levels.join('')}</w:abstractNum>`
const use = (id: number, of: number, more = '') =>
  `<w:num w:numId="${id}"><w:abstractNumId w:val="${of}"/>${more}</w:num>`
const NUMBERING = [
  list(
    0,
    level(0, 'decimal', '%1.'),
    level(1, 'decimal', '%1.%2'),
    level(2, 'lowerRoman', '(%3)', '<w:lvlRestart w:val="1"/>')
  ),
  list(1, level(0, 'lowerLetter', '%1)')),
  list(2, level(0, 'upperRoman', 'Part %1', '<w:pStyle w:val="Part"/>')),
  list(3, level(0, 'bullet', '\uf0b7')),
  use(1, 0),
  use(2, 1),
  use(3, 1, '<w:lvlOverride w:ilvl="0"><w:startOverride w:val="26"/></w:lvlOverride>'),
  use(4, 2),
  use(5, 3)
].join('')

/** The list and level of each paragraph, none for a plain one, and the label that it gets. */
const COUNTED: [what: string, places: ([list: number, level: number] | null)[], labels: string][] =
  [
    ['clauses with plain text between them', [[1, 0], null, [1, 0], null, [1, 0]], '1.  2.  3.'],
    [
      'inner levels',
      [
        [1, 0],
        [1, 1],
        [1, 1],
        [1, 0],
        [1, 1]
      ],
      '1. 1.1 1.2 2. 2.1'
    ],
    [
      'a level that goes on after the one above it',
      [
        [1, 0],
        [1, 1],
        [1, 2],
        [1, 1],
        [1, 2],
        [1, 0],
        [1, 2]
      ],
      '1. 1.1 (i) 1.2 (ii) 2. (i)'
    ],
    [
      'a second list that starts with a number of its own',
      [
        [2, 0],
        [3, 0],
        [3, 0],
        [2, 0]
      ],
      'a) z) aa) bb)'
    ],
    [
      'an inner level without an outer one',
      [
        [1, 1],
        [1, 0]
      ],
      '1.1 2.'
    ],
    ['bullets', [[5, 0]], '•'],
    ['no list', [[0, 0]], '']
  ]
for (const [what, places, labels] of COUNTED)
  test(`a Word document's numbers: ${what}`, async () => {
    const paragraphs = places.map(place => {
      const [id, at] = place ?? []
      const mark = place ? `<w:numPr><w:ilvl w:val="${at}"/><w:numId w:val="${id}"/></w:numPr>` : ''
      return `<w:p><w:pPr>${mark}</w:pPr><w:r><w:t>x</w:t></w:r></w:p>`
    })
    const html = await read({ body: paragraphs.join(''), numbering: NUMBERING })
    const found = html
      .match(/<(li|p) .*?<\/\1>/g)!
      .map(it => /label"[^>]*>([^<]*)/.exec(it)?.[1] ?? '')
    assert.equal(found.join(' '), labels)
  })

test('headings are numbered by their style', async () => {
  const styles = `<w:style w:type="paragraph" w:styleId="Part"><w:name w:val="heading 2"/>
    <w:pPr><w:numPr><w:numId w:val="4"/></w:numPr></w:pPr></w:style>`
  const heading = '<w:p><w:pPr><w:pStyle w:val="Part"/></w:pPr><w:r><w:t>Terms</w:t></w:r></w:p>'
  const html = await read({ body: heading.repeat(2), numbering: NUMBERING, styles })
  assert.equal(
    html.replace(/<(?!\/?h2)[^>]*>|(?<=<h2)[^>]*/g, ''),
    '<h2>Part ITerms</h2><h2>Part IITerms</h2>'
  )
})

test('pictures keep their size, and what was deleted stays away', async () => {
  const picture = '<a:graphic><a:graphicData><a:blip r:embed="r2"/></a:graphicData></a:graphic>'
  const html = await read({
    body: `<w:p><w:del><w:r><w:t>old</w:t></w:r></w:del><w:ins><w:r><w:t>new</w:t></w:r></w:ins>
      <w:r><w:drawing><wp:inline><wp:extent cx="1270000" cy="635000"/><wp:docPr descr="A &amp; B"/>${picture}</wp:inline></w:drawing></w:r></w:p>`
  })
  assert.match(
    html,
    /^<div[^>]*><p[^>]*>new<img alt="A &amp; B" style="width:100\.0pt;aspect-ratio:2\.0000;" src="data:image\/png;base64,A{12}">/
  )
})

const words = (text: string) => `<a:p><a:r><a:t>${text}</a:t></a:r></a:p>`
const cells = (...values: unknown[]) =>
  values.map((value, i) => `<c:pt idx="${i}"><c:v>${value}</c:v></c:pt>`).join('')
const CHART = `<c:chartSpace><c:chart><c:title>${words('Sales')}</c:title><c:plotArea><c:barChart><c:ser>
  <c:tx><c:strRef><c:strCache>${cells('2026')}</c:strCache></c:strRef></c:tx>
  <c:cat><c:numRef><c:numCache><c:formatCode>mmm yy</c:formatCode>${cells(46023, 46054)}</c:numCache></c:numRef></c:cat>
  <c:val><c:numRef><c:numCache><c:formatCode>0%</c:formatCode>${cells(0.07, 0.25)}</c:numCache></c:numRef></c:val>
  </c:ser></c:barChart></c:plotArea></c:chart></c:chartSpace>`
const DIAGRAM = `<d:dataModel><d:ptLst>${['Order', 'Pay'].map(text => `<d:pt><d:t>${words(text)}</d:t></d:pt>`).join('')}</d:ptLst></d:dataModel>`
const shape = (inner: string) => `<wps:wsp><wps:cNvSpPr/>${inner}</wps:wsp>`
const boxed =
  '<wps:txbx><w:txbxContent><w:p><w:r><w:t>Start</w:t></w:r></w:p></w:txbxContent></wps:txbx>'
const GRAPHICS: [what: string, graphic: string, part: string, shown: string, kind: string][] = [
  ['a chart', '<c:chart r:id="r4"/>', CHART, 'Sales 2026 2026-01-01 7% 2026-02-01 25%', 'chart'],
  [
    'a chart of a newer kind',
    '<cx:chart r:id="r4"/>',
    '<cx:chartSpace><cx:strDim><cx:lvl><cx:pt idx="0">North</cx:pt></cx:lvl></cx:strDim><cx:series><cx:tx><cx:txData><cx:v>Sales</cx:v></cx:txData></cx:tx></cx:series></cx:chartSpace>',
    'Sales North',
    'chart'
  ],
  ['a diagram', '<d:relIds r:dm="r4"/>', DIAGRAM, 'Order Pay', 'diagram'],
  ['a shape', shape(boxed), '', 'Start', 'drawn shape'],
  ['a shape without words', shape(''), '', '', 'drawn shape'],
  ['WordArt', '<v:shape><v:textpath string="Open!"/></v:shape>', '', 'Open!', 'drawn shape']
]

for (const [what, drawn, graphic, shown, kind] of GRAPHICS)
  test(`a box with its words stands for ${what}, and is told of`, async () => {
    const extent = '<wp:extent cx="1270000" cy="635000"/>'
    const body = `<w:p><w:r><w:drawing><wp:inline>${extent}${drawn}</wp:inline></w:drawing></w:r></w:p>`
    const { htmlBytes, leftOut } = await TASKS.read('word', docx({ body, graphic }), 'a.docx', 'a')
    const [, box] =
      /<div class="drawn" style="width:100\.0pt;[^>]*>(.*)<\/div><\/div><\/body>/s.exec(
        new TextDecoder().decode(htmlBytes)
      )!
    assert.equal(
      box
        .replace(/<[^>]*>/g, ' ')
        .replace(/\s+/g, ' ')
        .trim(),
      shown
    )
    assert.deepEqual(leftOut, [[kind, 1]])
  })

test('ink shows as the picture that older programs get', async () => {
  const fallback = '<w:drawing><wp:inline><a:blip r:embed="r2"/></wp:inline></w:drawing>'
  const ink = `<mc:AlternateContent><mc:Choice><w:drawing><w14:contentPart r:id="r9"/></w:drawing></mc:Choice><mc:Fallback>${fallback}</mc:Fallback></mc:AlternateContent>`
  assert.match(await read({ body: `<w:p><w:r>${ink}</w:r></w:p>` }), /<img /)
})

test('a damaged document is named as that', async () => {
  const whole = docx({ body: '' })
  for (const bytes of [whole.slice(0, 99), whole.fill(7, 50, 300), new Uint8Array(99)])
    await assert.rejects(async () => TASKS.read('word', bytes, 'a.docx', 'a'), /damaged/)
})

const run = (text: string) => `<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`
const fieldPart = (type: string) => `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`
const instruction = (text: string) => `<w:r><w:instrText> ${text} </w:instrText></w:r>`
const field = (asks: string, shows: string) =>
  fieldPart('begin') + asks + fieldPart('separate') + run(shows) + fieldPart('end')

const INSIDE: [what: string, paragraph: string, text: string][] = [
  [
    'a change of direction',
    `<w:dir w:val="rtl">${run('a')}</w:dir><w:bdo>${run('b')}</w:bdo>`,
    'ab'
  ],
  [
    'text with its reading above it',
    `<w:r><w:ruby><w:rt>${run('b')}</w:rt><w:rubyBase>${run('a')}</w:rubyBase></w:ruby></w:r>`,
    'ab'
  ],
  [
    'a formula of its own line',
    '<m:oMathPara><m:oMath><m:r><m:t>E=1</m:t></m:r></m:oMath></m:oMathPara>',
    'E=1'
  ],
  [
    'a field that compares another one',
    field(
      instruction('IF') + field(instruction('MERGEFIELD sex'), 'f') + instruction('= "m"'),
      'Ms'
    ),
    'Ms'
  ],
  [
    'a check box',
    '<w:r><w:fldChar w:fldCharType="begin"><w:ffData><w:checkBox><w:default w:val="1"/></w:checkBox></w:ffData></w:fldChar></w:r>',
    '☒'
  ]
]
const FORMULAS: [what: string, formula: string, math: string][] = [
  [
    'a fraction in brackets',
    '<m:d><m:e><m:f><m:num><m:r><m:t>x+1</m:t></m:r></m:num><m:den><m:r><m:t>25</m:t></m:r></m:den></m:f></m:e></m:d>',
    '[[([frac[x+1][25]])]]'
  ],
  [
    'a bracket on one side only, a root and an index',
    '<m:d><m:dPr><m:begChr m:val="{"/><m:endChr m:val=""/></m:dPr><m:e><m:rad><m:radPr><m:degHide m:val="1"/></m:radPr><m:deg/><m:e><m:sSub><m:e><m:r><m:t>a</m:t></m:r></m:e><m:sub><m:r><m:t>n</m:t></m:r></m:sub></m:sSub></m:e></m:rad></m:e></m:d>',
    '[[{[sqrt[sub[a][n]]]]]'
  ],
  [
    'a part of an unknown kind',
    '<m:toString><m:e><m:r><m:rPr><m:nor/></m:rPr><m:t>a &lt; b</m:t></m:r></m:e></m:toString>',
    '[[[a &lt; b]]]'
  ]
]
for (const [what, formula, math] of FORMULAS)
  test(`a formula keeps its shape: ${what}`, async () => {
    const html = await read({ body: `<w:p><m:oMath>${formula}</m:oMath></w:p>` })
    const shape = /<math>(.*)<\/math>/
      .exec(html)![1]
      .replaceAll('<mrow>', '[')
      .replaceAll('</mrow>', ']')
      .replace(/<m(frac|sqrt|sub)>/g, '$1')
      .replace(/<[^>]*>/g, '')
    assert.equal(shape, math)
  })

for (const [what, paragraph, text] of INSIDE)
  test(`a Word document keeps its words: ${what}`, async () => {
    assert.equal(textOf(await read({ body: `<w:p>${paragraph}</w:p>` })), text)
  })

test('paragraphs whose division was deleted are one', async () => {
  const deleted = '<w:pPr><w:rPr><w:del w:id="1"/></w:rPr></w:pPr>'
  const html = await read({ body: `<w:p>${deleted}${run('a')}</w:p><w:p>${run('b')}</w:p>` })
  assert.match(html, /<p[^>]*>ab<\/p>/)
})

test('namespaces may have other names', async () => {
  const bytes = docx({ body: `<w:p><w:pPr><w:jc w:val="center"/></w:pPr>${run('a')}</w:p>` })
  const files = unzipSync(bytes)
  const main = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main'
  const xml = strFromU8(files['word/document.xml']!)
  files['word/document.xml'] = strToU8(
    xml.replaceAll('w:', 'ns0:').replace(/xmlns:w="[^"]*"/, `xmlns:ns0="${main}"`)
  )
  const { htmlBytes } = await TASKS.read('word', zipSync(files), 'a.docx', 'a')
  assert.match(new TextDecoder().decode(htmlBytes), /text-align:center;">a</)
})

test('each section has its paper, its columns and its header', async () => {
  const section = (more: string, paper = '') =>
    `<w:sectPr><w:headerReference w:type="default" r:id="r3"/>${more}<w:pgSz ${paper}/></w:sectPr>`
  const last = (more: string, paper?: string) =>
    `<w:p><w:pPr>${section(more, paper)}</w:pPr>${run('x')}</w:p>`
  const page = await pageOf({
    header: `<w:p>${run('"A" &lt;/style&gt;')}<w:r><w:tab/></w:r>${field(instruction('PAGE'), '7')}</w:p>`,
    body: [
      last(''),
      last('<w:type w:val="continuous"/><w:cols w:num="2"/>'),
      section('', 'w:w="15840" w:h="12240"')
    ].join('')
  })
  const divisions = Array.from(page.matchAll(/<div style="([^"]*)"/g), ([, style]) => style)
  assert.deepEqual(divisions, [
    'page:page0;',
    'page:page0;columns:2;column-gap:36pt;',
    'page:page1;break-before:page;'
  ])
  assert.match(page, /@page page0 \{ size: 612pt 792pt;/)
  assert.match(page, /@page page1 \{ size: 792pt 612pt;/)
  assert.match(page, /@top-left \{ content: "\\22 A\\22 {2}\\3c \/style\\3e ";/)
  assert.match(page, /@top-center \{ content: counter\(page\);/)
})

test('text after a tab stands where its stop is', async () => {
  const tabs =
    '<w:tabs><w:tab w:val="left" w:pos="1440"/><w:tab w:val="right" w:pos="7200" w:leader="dot"/></w:tabs>'
  const tab = '<w:r><w:tab/></w:r>'
  const html = await read({
    body: `<w:p><w:pPr>${tabs}</w:pPr>${run('a')}${tab}${run('b')}${tab}${run('9')}</w:p>`
  })
  const boxes = Array.from(
    html.matchAll(/min-width:([\d.]+)pt[^>]*><span>(\w)<.*?bottom-style:(\w+)/g),
    it => it.slice(1)
  )
  assert.deepEqual(boxes, [
    ['72.0', 'a', 'none'],
    ['288.0', 'b', 'dotted']
  ])
  assert.equal(textOf(html), 'ab9')
})
