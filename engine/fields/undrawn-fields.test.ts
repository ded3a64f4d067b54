// Fields that came without an appearance stream show the same in the window, flattened and in copies.
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { unlike } from '../../tests/pictures'
import { fileOf, stream } from '../../tests/raw-pdf'
import { inReaders, READERS } from '../../tests/readers'
import { toText } from '../file/pdf-syntax'
import { OPS } from '../ops'
import { combineAdd, combineFinish } from '../pages/copying/combining'
import { startDocuments } from '../testing'

const docs = await startDocuments()
after(() => docs.closeAll())

/**
 * The order matters: the index gives each field its name, its place and its entry in the expected
 * `isEmpty` list. By the PDF standard, Ff 16777216 makes a comb, 131072 a combo box, 32768 a radio
 * button and 65536 a push button.
 */
const FIELDS = [
  '/FT/Tx/V<FEFF0645063106280627>',
  '/FT/Tx/V(12345)/MaxLen 8/Ff 16777216',
  '/FT/Tx/V(Up)/MK<</BC[0 0 1]/R 90>>',
  '/FT/Ch/Ff 131072/V(o)/Opt[[(r)(Rome)][(o)(Oslo)]]',
  '/FT/Btn/V/Ja/MK<</BC[0 0 1]/CA(4)>>',
  '/FT/Btn/V/Off/AS/Off/MK<</BC[0 0 1]/CA(4)>>',
  '/FT/Btn/Ff 32768/V/card/AS/card/MK<</BC[0 0 1]/CA(l)>>',
  '/FT/Btn/Ff 65536/MK<</BG[0.8 0.8 0.8]/CA(Press me)>>'
]
/** The place of each field on the page as it shows. */
const at = (field: number) => ({ x: 20, y: 20 + 30 * field, w: 60, h: 20 })

function form(flag = '', fields = FIELDS, ...more: string[]): Uint8Array {
  const widgets = fields.map((entries, i) => {
    // `at` counts from the top of the page but /Rect from the bottom, so y is flipped on the 300
    // high page: field 0 gets /Rect[20 260 80 280].
    const { x, y, w, h } = at(i)
    const frame = entries.includes('/MK') ? '' : '/MK<</BC[0 0 1]>>'
    const place = `/Rect[${x} ${300 - y - h} ${x + w} ${300 - y}]`
    return `<</Type/Annot/Subtype/Widget/F 4/T(f${i})${place}${entries}${frame}>>`
  })
  // Objects are numbered by their place in the list below: five come before the widgets, so the
  // first widget is 6. Whatever is passed as `more` follows the last widget, which makes it object
  // 7 in a form with one field.
  const refs = widgets.map((_, i) => `${6 + i} 0 R`).join(' ')
  return fileOf([
    `<</Type/Catalog/Pages 2 0 R/AcroForm<</Fields[${refs}]/DA(/F 0 Tf 0 g)/DR<</Font<</F 5 0 R>>>>${flag}>>>>`,
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    `<</Type/Page/Parent 2 0 R/MediaBox[0 0 100 300]/Contents 4 0 R/Annots[${refs}]>>`,
    stream(''),
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>',
    ...widgets,
    ...more
  ])
}

const shown = (rect = { x: 0, y: 0, w: 100, h: 300 }) =>
  OPS.render(docs, 'doc', 0, { scale: 2, rect, annots: true })
const FLAG = '/NeedAppearances true'

test('where the form asks for new appearances, an empty box shows its frame from the start', () => {
  // Many programs only say how a box looks that is ticked.
  const ticked = '/FT/Btn/V/Off/AS/Off/MK<</BC[0 0 1]>>/AP<</N<</Yes 4 0 R>>>>'
  docs.open('doc', form(FLAG, [ticked]))
  const { x, y, h } = at(0)
  // Half a unit at scale 2 is one pixel, here on the left edge halfway up. Its first three bytes
  // are the colour, blue if the frame is drawn.
  const edge = () => [...shown({ x, y: y + h / 2, w: 0.5, h: 0.5 }).data.subarray(0, 3)]
  assert.deepEqual(edge(), [0, 0, 255])
  OPS.flattenFields(docs, 'doc')
  assert.deepEqual(edge(), [0, 0, 255])
})

test('a chosen button shows its own mark, not the stretched placeholder that LaTeX writes', () => {
  const cross = '/FT/Btn/Ff 32768/V/a/AS/a/MK<</BC[0 0 1]/CA(8)>>'
  docs.open('doc', form(FLAG, [cross]))
  // The picture of the field without any appearance stream is the reference. The same field with a
  // 4 by 8 placeholder, which would be stretched over its 60 by 20 box, must not differ from it.
  const own = shown()
  const placeholder = stream('0 0 4 8 re f', '/Type/XObject/Subtype/Form/BBox[0 0 4 8]')
  docs.open('doc', form(FLAG, [`${cross}/AP<</N<</a 7 0 R>>>>`], placeholder))
  assert.equal(unlike(own, shown()), 0)
})

for (const flag of ['', FLAG])
  test(`fields without appearances are flattened as they show${flag && ', also where the form asks for new ones'}`, () => {
    const pdf = form(flag)
    docs.open('doc', pdf)
    const before = shown()
    // Inside their frames: all but the box that isn't ticked say something.
    const isEmpty = FIELDS.map((_, i) => {
      const { x, y, w, h } = at(i)
      // Three units are cut off on each side because the blue frame has no red and would count as
      // dark. The grey of the push button, 0.8 * 255 = 204, stays above the limit of 100, so only
      // the mark or text is found.
      const { data } = shown({ x: x + 3, y: y + 3, w: w - 6, h: h - 6 })
      return !data.some((part, byte) => byte % 4 === 0 && part < 100)
    })
    assert.deepEqual(isEmpty, [false, false, false, false, false, true, false, false])
    // Showing the fields must not change the file: until they are flattened, saving gives back the
    // same bytes.
    assert.deepEqual(docs.get('doc').save(), pdf)
    OPS.flattenFields(docs, 'doc')
    assert.equal(unlike(before, shown()), 0)
  })

test(
  'a form that asks for new appearances brings its own into other files, and asks no more',
  READERS,
  () => {
    const [plain, asking] = [form(), form(FLAG)]
    docs.open('doc', asking)
    const before = shown()
    const copies = [OPS.extractPages(docs, 'doc', [0])]
    // Both orders are tried, since either the file that is added to or the one that is added may
    // carry the flag. With the extracted page that makes five copies.
    for (const files of [
      [asking, plain],
      [plain, asking]
    ]) {
      for (const file of files) combineAdd(docs.engine, file, '', null)
      copies.push(combineFinish(docs.engine, false))
      docs.open('doc', files[0])
      OPS.importPages(docs, 'doc', files[1], 0)
      copies.push(docs.get('doc').save())
    }
    for (const copy of copies) {
      docs.open('doc', copy)
      assert.equal(unlike(before, shown()), 0)
      assert.doesNotMatch(toText(docs.get('doc').written()), /NeedAppearances/)
      // The box spans all the fields, measured from the top: field 0 starts at 20 and field 7 ends
      // at 20 + 30 * 7 + 20 = 250. A reader that left out the first or last one would give a
      // smaller box.
      for (const [{ box }] of inReaders(copy))
        assert.deepEqual(box.map(Math.round), [20, 20, 80, 250])
    }
  }
)
