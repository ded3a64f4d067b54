import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  answerFromData,
  answerInData,
  readAnswer,
  shownAnswer
} from '../../common/forms/xfa/values'
import { xfaField, xfaPdf } from '../../tests/xfa'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()

/** Its own words for the months, and a currency. */
const LOCALES = `<locale name="de_AT"><calendarSymbols name="gregorian"><monthNames>${[
  'Jänner',
  'Februar',
  'März',
  'April',
  'Mai',
  'Juni',
  'Juli',
  'August',
  'September',
  'Oktober',
  'November',
  'Dezember'
]
  .map(month => `<month>${month}</month>`)
  .join(
    ''
  )}</monthNames></calendarSymbols><datePatterns><datePattern name="med">D. MMMM YYYY</datePattern></datePatterns>
  <numberPatterns><numberPattern name="currency">$ z,zz9.99</numberPattern></numberPatterns>
  <numberSymbols><numberSymbol name="decimal">,</numberSymbol><numberSymbol name="grouping"> </numberSymbol></numberSymbols>
  <currencySymbols><currencySymbol name="symbol">öS</currencySymbol></currencySymbols></locale>`

/** The format of a field in a form for this country. */
function formatOf(locale: string, inner: string, ui = '<numericEdit/>') {
  const field = xfaField('A', inner, `<ui>${ui}</ui>`)
  docs.open('doc', xfaPdf(`<subform locale="${locale}">${field}</subform>`, { locales: LOCALES }))
  return OPS.xfaStored(docs, 'doc', ['form1[0].A[0]']).get('form1[0].A[0]')?.format
}

const picture = (symbols: string) => `<format><picture>${symbols}</picture></format>`
const DATE = '<value><date/></value>'

const TYPED: [locale: string, inner: string, typed: string, raw: string | null, shown?: string][] =
  [
    ['de_DE', '<value><decimal/></value>', '1.234,50', '1234.50', '1234,50'],
    ['de_DE', '', '1,234.50', '1234.50', '1234,50'],
    ['de_DE', '', '1.500', '1500', '1500'],
    ['en_US', '', '1.500', '1.500', '1.500'],
    ['en_US', picture('num{$z,zz9.99}'), '1500', '1500', '$1,500.00'],
    ['en_US', picture('$z,zz9.99|($z,zz9.99)'), '($12.5)', '-12.5', '($12.50)'],
    ['fr_FR', picture("num{z,zz9.99 '€'}"), '1 234,5 €', '1234.5', '1\u202f234,50 €'],
    ['de_CH', picture('num{z,zz9.99}'), "1'234.50", '1234.50', '1’234.50'],
    ['en_IN', picture('num{z,zz,zz9}'), '12,34,567', '1234567', '12,34,567'],
    ['de_DE', picture('num(en_GB){z,zz9.99}'), '1,234', '1234', '1,234.00'],
    ['de_AT', picture('num.currency{}'), '1 234,5', '1234.5', 'öS 1 234,50'],
    ['en_US', picture('num{zz9.9%}'), '12.5', '0.125', '12.5%'],
    // The form may show less than it stores.
    ['en_US', picture('num{zz9.99}'), '1.005', '1.005', '1.01'],
    ['en_US', '', '12 apples', null],
    ['en_US', '', '1,23.4', null],
    ['en_US', '<value><integer/></value>', '1.5', null],
    ['de_DE', DATE + picture('DD.MM.YYYY'), '8.3.26', '2026-03-08', '08.03.2026'],
    ['en_US', DATE, '3/8/2026', '2026-03-08', 'Mar 8, 2026'],
    ['de_AT', DATE, '8. jänner 2026', '2026-01-08', '8. Jänner 2026'],
    [
      'en_US',
      `${DATE}<validate><picture>DD/MM/YYYY</picture></validate>`,
      '8/3/2026',
      '2026-03-08',
      'Mar 8, 2026'
    ],
    ['fr_FR', DATE, '31/02/2026', null],
    ['de_DE', `<value><time/></value>${picture('time{HH:MM}')}`, '2:30 pm', '14:30:00', '14:30'],
    [
      'en_GB',
      `<value><dateTime/></value>${picture('date{DD/MM/YYYY} time{HH:MM}')}`,
      '8/3/2026 14:05',
      '2026-03-08T14:05:00',
      '08/03/2026 14:05'
    ]
  ]

for (const [locale, inner, typed, raw, shown] of TYPED)
  test(`"${typed}" in a form for ${locale} is stored as ${raw}`, () => {
    const format = formatOf(locale, inner)!
    const answer = readAnswer(format, typed)
    assert.equal('raw' in answer ? answer.raw : null, raw)
    if (raw) assert.equal(shownAnswer(format, raw).replace("'", '’'), shown)
  })

test('a form can want its data in a form of their own', () => {
  const format = formatOf('de_DE', '<bind><picture>num{z,zz9.99}</picture></bind>')!
  assert.equal(answerInData(format, '1234.5'), '1.234,50')
  assert.equal(answerFromData(format, '1.234,50'), '1234.50')
})

test('fields for text, also those with a control for numbers, take any text', () => {
  assert.equal(formatOf('de_DE', '<value><text/></value>'), undefined)
  assert.equal(formatOf('de_DE', '', '<textEdit/>'), undefined)
})

test('an amount in the fields of an ordinary form reaches its XFA data as a number', () => {
  const amount = xfaField('A', '<value><decimal/></value>', '<ui><numericEdit/></ui>')
  const body = `<subform locale="de_DE">${amount}</subform>`
  const name = 'form1[0].#subform[0].A[0]'
  docs.open('doc', xfaPdf(body, { data: '', widget: `/FT/Tx/T(${name})` }))
  for (const typed of ['1.234,50', 'none']) {
    OPS.fillFields(docs, 'doc', new Map([[name, typed]]))
    OPS.copyAnswersToXfa(docs, 'doc', [name])
    const { value } = OPS.xfaStored(docs, 'doc', ['form1[0].A[0]']).get('form1[0].A[0]')!
    assert.equal(value, typed === 'none' ? typed : '1234.50')
  }
})
