/*
 * Checks that radio buttons without a /Parent are still treated as one group when only the /Kids
 * of their field lead to them. Each variant is read, its page duplicated, the copy filled, and the
 * file saved and opened again. The result is compared with what qpdf reads from it.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { judge, needs } from '../../tests/judges'
import { fileOf, stream } from '../../tests/raw-pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'

const docs = await startDocuments()
after(() => docs.closeAll())

const STATES = ['card', 'cash']
const box = stream('0 0 20 20 re f', '/Type/XObject/Subtype/Form/BBox[0 0 20 20]')

/** Two radio buttons that have no /Parent, but these entries of their own. */
const radioForm = (entries: (at: number) => string) =>
  fileOf([
    '<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[4 0 R]>>>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]/Annots[5 0 R 6 0 R]>>',
    '<</FT/Btn/Ff 49152/T(pay)/Kids[5 0 R 6 0 R]>>',
    ...STATES.map(
      (state, at) =>
        `<</Subtype/Widget/F 4/Rect[20 ${50 * at} 40 ${50 * at + 20}]/AS/Off/AP<</N<</${state} 7 0 R>>>>${entries(at)}>>`
    ),
    box
  ])

/**
 * The buttons have nothing of their own, or a name and type that contradict the group. The last
 * variant also lacks the radio flags, so taken alone it would pass for a check box.
 */
const OWN: ((at: number) => string)[] = [
  () => '',
  at => `/T(button${at})/FT/Btn/Ff 49152`,
  at => `/T(button${at})/FT/Btn`
]
for (const entries of OWN)
  test(
    `radio buttons that only their group leads to are one group, with ${entries(0) || 'no entries'}`,
    needs('qpdf'),
    () => {
      docs.open('doc', radioForm(entries))
      const chosen = () =>
        OPS.fields(docs, 'doc').map(({ field, exportValue }) => {
          return `${field.name}: ${field.value === exportValue}`
        })
      assert.deepEqual(chosen(), ['pay: false', 'pay: false'])
      OPS.duplicatePages(docs, 'doc', [0])
      // The states are filled in one after the other, so the second must replace the first: only
      // "cash" may stay chosen, and the original group "pay" must stay untouched.
      for (const state of STATES) OPS.fillFields(docs, 'doc', new Map([['pay_2', state]]))
      docs.open('doc', docs.get('doc').save())
      assert.deepEqual(chosen(), ['pay: false', 'pay: false', 'pay_2: false', 'pay_2: true'])
      const { acroform } = JSON.parse(
        judge('qpdf', '--json', '--json-key=acroform', docs.get('doc').save())
      )
      const seen = acroform.fields.map((field: { fullname: string; value: string }) => {
        return `${field.fullname} ${field.value}`
      })
      // The first two entries belong to the original group. Both widgets of the copy report the
      // value of their group, not one of their own.
      assert.deepEqual(seen.slice(2), ['pay_2 /cash', 'pay_2 /cash'])
    }
  )
