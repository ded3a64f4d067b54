// Which paper a sheet lands on, and what the preview says of it.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { layoutSheets, type PrintSource } from './layouts'
import { PRINT_DEFAULTS, type PrintLayout } from './options'
import { remarkOn } from './sheet-remarks'

const paper = (name: string, w: number, h: number) => ({ name, w, h })
const LETTER = paper('Letter', 8.5, 11)
const A4 = paper('A4', 8.27, 11.69)
const OFFICE = [A4, LETTER, paper('Legal', 8.5, 14), paper('A3', 11.69, 16.54)]
/** Such a printer leaves half an inch blank at the short edges. */
const INKJET = [{ ...LETTER, hardMargin: { w: 0.2, h: 0.5 } }]
const LABELS = [paper('w162h90', 2.25, 1.25), paper('w288h432', 4, 6)]

/** The page's width and height in inches, and the sheet's as it is fed. */
const FED: [size: number[], papers: typeof OFFICE, Partial<PrintLayout>, fed: number[], RegExp][] =
  [
    [[11.69, 8.27], OFFICE, {}, [11.69, 8.27], /^$/],
    [[2, 1], OFFICE, {}, [11.69, 8.27], /no 1 × 2 in paper\. This prints on A4\.$/],
    // A slide needn't wait for somebody to bring Legal paper.
    [[13.33, 7.5], OFFICE, {}, [11.69, 8.27], /on A4, at 84% of its size/],
    [[11, 17], OFFICE, {}, [11.69, 16.54], /no Tabloid paper.* A3, at 94%/],
    [[11, 17], [LETTER, OFFICE[2]!], {}, [8.5, 11], /on Letter, at 62%/],
    [[8.5, 11], [A4], { fit: 'actual' }, [8.27, 11.69], /on A4\. What lies beyond .* cut off/],
    [[8.5, 14], [A4, OFFICE[3]!], { fit: 'actual' }, [11.69, 16.54], /on A3\.$/],
    [[4, 6], LABELS, {}, [4, 6], /^$/],
    [[3, 40], LABELS, { fit: 'actual' }, [3, 40], /will ask for paper of this size/],
    [[8.5, 11], OFFICE, { fit: 'custom', scale: 200 }, [8.5, 11], /^What lies beyond/],
    [[11.69, 16.54], [A4], { fit: 'custom', scale: 50 }, [8.27, 11.69], /on A4, at 50%[^.]*\.$/],
    [[8.5, 11], [A4], { layout: 'poster' }, [8.27, 11.69], /This prints on A4\.$/],
    [[5.83, 8.27], OFFICE, { layout: 'booklet' }, [11.69, 8.27], /no A5 paper/],
    [[8.5, 11], INKJET, { fit: 'actual' }, [8.5, 11], /leaves up to 0\.5 in blank/]
  ]
for (const [[w, h], papers, layout, fed, remark] of FED)
  test(`${w} × ${h} in on ${papers[0]!.name} ${JSON.stringify(layout)}`, () => {
    const pages = [{ w: w! * 72, h: h! * 72, rot: 0, label: '' }]
    const src = { name: 'a.pdf', pages } as PrintSource
    const printer = { papers, takesOthers: papers === LABELS }
    const sheets = layoutSheets(src, [0], { ...PRINT_DEFAULTS, ...layout }, printer)
    assert.deepEqual([sheets[0]!.w, sheets[0]!.h], fed)
    assert.match(remarkOn(sheets, 0), remark)
  })

test('a page that is cut off is told before blank edges, whichever sheet shows', () => {
  const pages = [612, 900, 612].map(w => ({ w, h: 792, rot: 0, label: '' }))
  const src = { name: 'a.pdf', pages } as PrintSource
  const printer = { papers: INKJET, takesOthers: false }
  const options: PrintLayout = {
    ...PRINT_DEFAULTS,
    paper: 'Letter',
    orient: 'portrait',
    fit: 'actual'
  }
  const sheets = layoutSheets(src, [0, 1, 2], options, printer)
  assert.match(remarkOn(sheets, 0), /^Sheet 2: What lies beyond .* cut off\. The printer leaves/)
  assert.match(remarkOn(sheets, 1), /^What lies beyond .* cut off\.$/)
})

const LAYOUTS: Partial<PrintLayout>[] = [
  {},
  { layout: 'multi' },
  { layout: 'booklet' },
  { layout: 'poster' },
  { marks: true }
]
for (const layout of LAYOUTS)
  for (const [w, h] of [
    [612, 792],
    [792, 612]
  ])
    test(`nothing lands where the printer can't print: ${w} × ${h} ${JSON.stringify(layout)}`, () => {
      const page = { w, h, rot: 0, label: '' }
      const src = { name: 'a.pdf', pages: [page, page, page, page] } as PrintSource
      const printer = { papers: INKJET, takesOthers: false }
      const sheets = layoutSheets(src, [0, 1, 2, 3], { ...PRINT_DEFAULTS, ...layout }, printer)
      for (const [i, sheet] of sheets.entries())
        assert.doesNotMatch(remarkOn([sheet], 0), /blank|cut off/, `sheet ${i + 1}`)
    })
