import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { type Pen, printedForm } from '../../../tests/printed-form'
import { fileOf, stream } from '../../../tests/raw-pdf'
import { OPS } from '../../ops'
import { startDocuments } from '../../testing'
import { cleanLabel, kindFor } from './labels'

const docs = await startDocuments()
after(() => docs.closeAll())

const PAGES: [what: string, draw: (pen: Pen) => void, found: string[]][] = [
  [
    'a caption under its line',
    ({ text, line }) => {
      line(72, 100, 200)
      text('Print name', 72, 113)
    },
    ['text Print name']
  ],
  [
    'underscores on lines close together',
    ({ text }) => {
      text('Town: __________ Zip: ______', 72, 100)
      text('Phone: __________', 72, 112)
    },
    ['text Town', 'text Zip', 'text Phone']
  ],
  [
    'circles with a question between them',
    ({ text, circle }) => {
      for (const x of [72, 200]) circle(x, 100)
      text('Married?', 87, 100)
      text('Retired', 215, 100)
    },
    ['check Married?', 'check Retired']
  ],
  [
    'circles below a question',
    ({ text, circle }) => {
      text('Size', 72, 100)
      for (const y of [116, 132]) circle(72, y)
    },
    ['radio Size', 'radio Size']
  ],
  [
    'small boxes under headers of their own',
    ({ text, box }) => {
      for (const [i, header] of ['A', 'B', 'C'].entries()) {
        for (const y of [100, 120]) box(72 + 20 * i, y, 20, 20)
        text(header, 78 + 20 * i, 114)
      }
    },
    ['check A', 'check B', 'check C']
  ],
  [
    'room under and behind a label in its cell',
    ({ text, box }) => {
      box(72, 100, 200, 36)
      text('Employer', 75, 111)
      box(72, 200, 200, 18)
      text('Start date', 75, 213)
    },
    ['text Employer', 'date Start date']
  ],
  [
    'an amount behind its sign, far from its label',
    ({ text, box }) => {
      text('Total:', 72, 114)
      box(250, 100, 100, 20)
      text('$', 253, 114)
      box(72, 400, 100, 20)
    },
    ['text Total', 'text']
  ],
  [
    'ticks on a line',
    ({ text, line, box }) => {
      text('Code', 72, 100)
      line(110, 102, 60)
      for (let i = 0; i < 5; i++) box(110 + 15 * i, 94, 0.5, 8, [0, 0, 0])
    },
    ['text Code']
  ],
  [
    'a white box on a tint, but not one on paper',
    ({ box }) => {
      box(50, 50, 400, 200, [0.9, 0.9, 1])
      for (const y of [100, 400]) box(72, y, 200, 20, [1, 1, 1])
    },
    ['text']
  ],
  [
    'words beside small boxes, under the heading of a cell far above',
    ({ text, box }) => {
      box(300, 60, 240, 30)
      text('For official use only', 360, 80)
      for (const [i, status] of ['Single', 'Married'].entries()) {
        box(310 + 80 * i, 120, 10, 10)
        text(status, 324 + 80 * i, 129)
      }
    },
    ['check Single', 'check Married']
  ],
  [
    'captions before their boxes',
    ({ text, box }) => {
      for (const [i, answer] of ['oui', 'non'].entries()) {
        text(answer, 72 + 45 * i, 109)
        box(95 + 45 * i, 100, 10, 10)
      }
    },
    ['check oui', 'check non']
  ],
  [
    'the same answers to two questions',
    ({ text, box }) => {
      for (const [i, question] of ['Do you smoke?', 'Do you drive?'].entries()) {
        text(question, 72, 109 + 20 * i)
        for (const [k, answer] of ['Yes', 'No'].entries()) {
          box(200 + 50 * k, 100 + 20 * i, 10, 10)
          text(answer, 214 + 50 * k, 109 + 20 * i)
        }
      }
    },
    [
      'check Do you smoke? Yes',
      'check Do you smoke? No',
      'check Do you drive? Yes',
      'check Do you drive? No'
    ]
  ],
  [
    'captions under lines close together',
    ({ text, line }) => {
      for (const [i, caption] of ['Street', 'Town', 'Country'].entries()) {
        line(72, 100 + 26 * i, 200)
        text(caption, 72, 110 + 26 * i)
      }
    },
    ['text Street', 'text Town', 'text Country']
  ],
  [
    'amounts in a column behind the text of their rows',
    ({ text, box }) => {
      for (const [i, row] of ['Wages', 'Interest', 'Total'].entries()) {
        text(`${i + 1} ${row}`, 72, 114 + 20 * i)
        box(380, 100 + 20 * i, 24, 20)
        text(`${i + 1}`, 388, 114 + 20 * i)
        box(404, 100 + 20 * i, 100, 20)
      }
    },
    ['text 1 Wages', 'text 2 Interest', 'text 3 Total']
  ],
  [
    'small squares between the lines of a table',
    ({ text, box, line }) => {
      text('Member', 72, 98)
      for (let i = 0; i < 3; i++) line(72, 100 + 12 * i, 200)
      for (const x of [72, 172, 272]) box(x, 100, 0.5, 24, [0, 0, 0])
      for (const y of [102, 114]) box(120, y, 8, 8)
    },
    ['check Member', 'text', 'check Member', 'text']
  ],
  [
    'advice behind a label, and a cell that is not for answers',
    ({ text, box }) => {
      box(72, 100, 240, 36)
      text('Full name. Print in capitals.', 75, 111)
      box(312, 100, 240, 36)
      text('Do not write in this space.', 315, 111)
    },
    ['text Full name']
  ],
  [
    'a table of circles without lines',
    ({ text, circle }) => {
      for (const [i, rate] of ['Good', 'Poor'].entries()) text(rate, 250 + 80 * i, 88)
      for (const [i, subject] of ['Staff', 'Food'].entries()) {
        text(subject, 72, 100 + 16 * i)
        for (const x of [256, 336]) circle(x, 100 + 16 * i)
      }
    },
    ['radio Staff Good', 'radio Staff Poor', 'radio Food Good', 'radio Food Poor']
  ],
  [
    'the same rows under two titles of a table',
    ({ text, box }) => {
      for (const [i, title] of ['Applicant', 'Partner'].entries()) {
        box(72, 100 + 40 * i, 300, 20)
        text(title, 76, 114 + 40 * i)
        box(72, 120 + 40 * i, 80, 20)
        text('Name', 76, 134 + 40 * i)
        box(152, 120 + 40 * i, 220, 20)
      }
    },
    ['text Applicant Name', 'text Partner Name']
  ],
  [
    'boxes to tick in the cells of a table',
    ({ text, box }) => {
      for (const [i, header] of ['', 'Monday', 'Tuesday'].entries())
        for (const [k, hours] of ['', 'Morning', 'Evening'].entries()) {
          box(72 + 90 * i, 100 + 20 * k, 90, 20)
          text(k ? (i ? '' : hours) : header, 76 + 90 * i, 114 + 20 * k)
          if (i && k) box(76 + 90 * i, 105 + 20 * k, 9, 9)
        }
    },
    [
      'check Morning Monday',
      'check Morning Tuesday',
      'check Evening Monday',
      'check Evening Tuesday'
    ]
  ],
  [
    'letter boxes in groups under one caption',
    ({ text, box }) => {
      text('Account number', 72, 96)
      for (const x of [72, 150]) for (let i = 0; i < 4; i++) box(x + 14 * i, 100, 14, 20)
      text('-', 137, 114)
    },
    ['text Account number', 'text Account number 2']
  ],
  [
    'a label in its own cell, under the header of another',
    ({ text, box }) => {
      for (const [i, labels] of [
        ['Department', 'Cost centre'],
        ['Purpose'],
        ['From', 'To']
      ].entries())
        for (const [k, label] of labels.entries()) {
          box(72 + 200 * k, 100 + 20 * i, 80, 20)
          text(label, 76 + 200 * k, 114 + 20 * i)
          box(152 + 200 * k, 100 + 20 * i, labels[1] ? 120 : 320, 20)
        }
    },
    ['text Department', 'text Cost centre', 'text Purpose', 'text From', 'text To']
  ],
  [
    'a title over the headers of several columns',
    ({ text, box }) => {
      box(72, 100, 200, 30)
      text('Costs', 158, 111)
      for (const [i, header] of ['Hotel', 'Meals'].entries()) {
        box(72 + 100 * i, 130, 100, 20)
        text(header, 76 + 100 * i, 144)
        box(72 + 100 * i, 150, 100, 20)
      }
    },
    ['text Hotel 1', 'text Meals 1']
  ],
  [
    'a further question behind the answers',
    ({ text, box }) => {
      box(72, 100, 9, 9)
      text('Yes', 84, 109)
      box(120, 100, 9, 9)
      text('No   If yes, how far? __________', 132, 109)
    },
    ['check Yes', 'check No', 'text If yes, how far?']
  ],
  [
    'questions over their answers',
    ({ text, box }) => {
      for (const [i, question] of ['Do you smoke?', 'Do you drive?'].entries()) {
        text(question, 72, 97 + 40 * i)
        for (const [k, answer] of ['Yes', 'No'].entries()) {
          box(72 + 150 * k, 100 + 40 * i, 10, 10)
          text(answer, 86 + 150 * k, 109 + 40 * i)
        }
      }
    },
    [
      'check Do you smoke? Yes',
      'check Do you smoke? No',
      'check Do you drive? Yes',
      'check Do you drive? No'
    ]
  ],
  [
    'labels at the top of high rows',
    ({ text, line }) => {
      for (const [i, label] of ['Name', 'Phone', 'Town'].entries()) {
        text(label, 72, 110 + 30 * i)
        line(160, 128 + 30 * i, 300)
      }
      text('Please choose your courses from the list:', 72, 200)
    },
    ['text Name', 'text Phone', 'text Town']
  ],
  [
    'narrow cells to tick before what they choose',
    ({ text, box }) => {
      for (const [i, course] of ['Basic course', 'Advanced course'].entries()) {
        box(72, 100 + 30 * i, 26, 30)
        box(98, 100 + 30 * i, 250, 30)
        text(course, 102, 111 + 30 * i)
        box(348, 100 + 30 * i, 80, 30)
        text('120 EUR', 352, 111 + 30 * i)
      }
    },
    ['text Basic course', 'text Advanced course']
  ],
  [
    'the parts of a date',
    ({ text }) => text('Date of last visit: __/__/____', 72, 100),
    ['text Date of last visit', 'text Date of last visit 2', 'text Date of last visit 3']
  ],
  [
    'gaps that the words in brackets behind them name',
    ({ text }) => {
      text('I, ______________ (print name), of ______________ (address), hereby', 72, 100)
      text('declare that all this is true.', 72, 113)
    },
    ['text print name', 'text address']
  ],
  [
    'like captions in several rows',
    ({ text }) => {
      text('Weight: ________ lbs', 72, 70)
      for (const [i, person] of ['Witness', 'Guardian'].entries())
        text(`${person}: __________________   Date: __________`, 72, 100 + 24 * i)
    },
    ['text Weight', 'text Witness', 'date Witness Date', 'text Guardian', 'date Guardian Date']
  ],
  [
    'the heading of a section in a table',
    ({ text, box }) => {
      for (const [i, caption] of ['SECTION 7: SIGNATURE', 'Town'].entries()) {
        box(72, 100 + 20 * i, 400, 20)
        text(caption, 76, 114 + 20 * i)
      }
    },
    ['text Town']
  ],
  [
    'words to tick in the cells of a table, with initials in another',
    ({ text, box }) => {
      for (const [i, [name, choice]] of [
        ['First name', 'Asthma'],
        ['M.I.', 'Diabetes']
      ].entries()) {
        for (const y of [100, 130]) box(72 + 150 * i, y, 150, 30)
        text(name, 76 + 150 * i, 111)
        box(76 + 150 * i, 133, 9, 9)
        text(choice, 88 + 150 * i, 141)
      }
    },
    ['text First name', 'text M.I', 'check Asthma', 'check Diabetes']
  ],
  [
    'places in several sections',
    ({ text }) => {
      for (const [i, person] of ['Doctor', 'Insurance'].entries()) {
        text(person, 72, 100 + 50 * i)
        text('Name ______________ Telephone __________', 72, 120 + 50 * i)
      }
    },
    ['text Doctor Name', 'text Doctor Telephone', 'text Insurance Name', 'text Insurance Telephone']
  ],
  [
    'answers to a single question',
    ({ text, box }) => {
      text('I want to receive letters', 72, 109)
      for (const [i, answer] of ['YES', 'NO'].entries()) {
        box(250 + 50 * i, 100, 10, 10)
        text(answer, 264 + 50 * i, 109)
      }
    },
    ['check I want to receive letters YES', 'check I want to receive letters NO']
  ],
  [
    'answers before their boxes, behind their question',
    ({ text, box }) => {
      for (const [i, question] of ['Do you smoke?', 'Do you drive?'].entries()) {
        text(`${question} Yes`, 72, 109 + 20 * i)
        text('No', 190, 109 + 20 * i)
        for (const x of [170, 208]) box(x, 100 + 20 * i, 10, 10)
      }
    },
    [
      'check Do you smoke? Yes',
      'check Do you smoke? No',
      'check Do you drive? Yes',
      'check Do you drive? No'
    ]
  ],
  [
    'a cell to fill in behind one to tick',
    ({ text, box }) => {
      for (const [i, row] of [
        ['', 'Years', 'Finished?', 'Subjects'],
        ['College', '', 'Yes', '']
      ].entries())
        for (const [k, words] of row.entries()) {
          box(72 + 100 * k, 100 + 30 * i, 100, 30)
          text(words, 90 + 100 * k, 119 + 30 * i)
        }
      box(276, 140, 10, 10)
    },
    ['text College Years', 'check College Yes', 'text College Subjects']
  ],
  [
    'gaps in running text over several lines',
    ({ text }) => {
      text('The rent is $__________ and is due every month. It has', 72, 100)
      text('been paid by ______________ ("Tenant") in full.', 72, 113)
    },
    ['text The rent is $', 'text Tenant']
  ],
  [
    'spaces that are underlined one by one',
    ({ text, line }) => {
      text('Class:', 72, 100)
      for (let i = 0; i < 30; i++) line(110 + 2.8 * i, 102, 2.9)
    },
    ['text Class']
  ],
  [
    'lines under a question, with room between',
    ({ text }) => {
      text('What should we know of:', 72, 100)
      for (const y of [128, 154]) text('_'.repeat(60), 72, y)
    },
    ['text What should we know of', 'text What should we know of 2']
  ],
  [
    'captions under the parts of a labelled line',
    ({ text, line }) => {
      text('Full name:', 72, 100)
      for (const [i, part] of ['Last', 'First', 'Middle'].entries()) {
        line(140 + 130 * i, 102, 120)
        text(part, 142 + 130 * i, 114)
      }
      text('Address: ____________________ ______________', 72, 140)
      text('Street', 150, 152)
      text('Town', 270, 152)
    },
    ['text Last', 'text First', 'text Middle', 'text Street', 'text Town']
  ],
  [
    'lines of one length under a caption, but not the one under a heading',
    ({ text, line }) => {
      text('Remarks', 72, 100)
      for (const y of [120, 140]) line(72, y, 200)
      text('Conditions', 72, 200)
      line(72, 220, 200)
    },
    ['text Remarks', 'text Remarks 2']
  ],
  [
    'lines as close together as those of a text',
    ({ text, line }) => {
      for (const [i, label] of ['Invoice no.', 'Date of order'].entries()) {
        text(label, 72, 100 + 13 * i)
        line(150, 101 + 13 * i, 120)
      }
    },
    ['text Invoice no', 'date Date of order']
  ],
  [
    'captions that are two spaces apart',
    ({ text, box }) => {
      text('Name  Street  Town', 72, 100)
      for (const [x, w] of [
        [72, 32],
        [108, 34],
        [146, 60]
      ])
        box(x, 104, w, 16)
    },
    ['text Name', 'text Street', 'text Town']
  ],
  [
    'captions under an address, a greeting and half a label',
    ({ text, box }) => {
      for (const [i, lines] of [
        ['12 Mill Lane', 'Bristol BS1 4QA', 'Bill to'],
        ['Thank you for choosing us', 'Comments'],
        ['Name of the', 'Insurance company']
      ].entries()) {
        for (const [k, line] of lines.entries()) text(line, 72, 100 + 100 * i + 13 * k)
        box(72, 104 + 100 * i + 13 * (lines.length - 1), 200, 20)
      }
      text('Bristol BS1 4QA', 72, 400)
      text('Ship to ______________', 72, 413)
    },
    ['text Bill to', 'text Comments', 'text Name of the Insurance company', 'text Ship to']
  ],
  [
    'running text with an underlined word',
    ({ text, line }) => {
      text('Please read the following conditions with care.', 72, 100)
      line(150, 101.5, 90)
    },
    []
  ]
]

test('an area with a tint in a cell leaves the cell whole', async () => {
  const draw = ({ box }: Pen) => {
    box(172, 100, 60, 20, [0.8, 0.8, 0.8])
    box(72, 100, 300, 20)
  }
  await docs.open('tint', await printedForm(draw))
  assert.deepEqual(
    OPS.findBlanks(docs, 'tint', 0).map(({ rect }) => Math.round(rect.w)),
    [298]
  )
})

for (const [what, draw, found] of PAGES)
  test(`blanks: ${what}`, async () => {
    await docs.open(what, await printedForm(draw))
    assert.deepEqual(
      OPS.findBlanks(docs, what, 0).map(({ kind, name, option = '' }) =>
        `${kind} ${name} ${option.replace(/^Choice.*/, '')}`.trimEnd()
      ),
      found
    )
  })

test('captions with a tab between them are parted, however near they are', async () => {
  const content =
    'BT/F 11 Tf 72 700 Td(Name\t)Tj 36 0 Td(Phone)Tj ET 72 676 30 20 re 108 676 80 20 re S'
  await docs.open(
    'tabs',
    fileOf([
      '<</Type/Catalog/Pages 2 0 R>>',
      '<</Type/Pages/Kids[3 0 R]/Count 1>>',
      '<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>>>',
      stream(content),
      '<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>'
    ])
  )
  assert.deepEqual(
    OPS.findBlanks(docs, 'tabs', 0).map(({ name }) => name),
    ['Name', 'Phone']
  )
})

const LABELS = [
  ['3. Full name:', 'Full name', 'text'],
  ['Part A. Your details. Name', 'Name', 'text'],
  ['(2) Sign here: ....', 'Sign here', 'sig'],
  ['Signature date', 'Signature date', 'date'],
  ['Signature and date of signing', 'Signature and date of signing', 'sig'],
  ['B) Wages (line 2) 4)', 'Wages (line 2)', 'text'],
  ['Typed signature', 'Typed signature', 'text'],
  ['Place, date', 'Place, date', 'text'],
  ['Last update', 'Last update', 'text']
]

for (const [text, label, kind] of LABELS)
  test(`the label "${text}"`, () =>
    assert.deepEqual([cleanLabel(text), kindFor(label)], [label, kind]))
