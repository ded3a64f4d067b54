/*
 * Checks that the opening view is read from a catalog and written back without harm to other
 * entries. Each row of a table pairs catalog entries with the view expected from them; that view
 * is then written into a document without such entries and read again. The last test looks at the
 * saved catalog through qpdf, because entries that the view doesn't cover can't be seen through
 * OPS.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { judge, needs } from '../../tests/judges'
import { fileOf } from '../../tests/raw-pdf'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import type { OpeningView } from './opening-view'

const docs = await startDocuments()

const open = (catalog: string) =>
  docs.open(
    'a',
    fileOf([
      `<</Type/Catalog/Pages 2 0 R${catalog}>>`,
      '<</Type/Pages/Count 2/Kids[3 0 R 4 0 R]/MediaBox[0 0 200 300]>>',
      '<</Type/Page/Parent 2 0 R>>',
      '<</Type/Page/Parent 2 0 R>>'
    ])
  )

/**
 * What a catalog without any of these entries gives. The rows below state only how they differ
 * from it.
 */
const PLAIN: OpeningView = {
  pane: 'none',
  fullScreen: false,
  layout: 'default',
  page: 0,
  fit: 'default',
  title: false,
  hideToolbar: false,
  hideMenubar: false,
  center: false
}

/**
 * Page 4 0 R is the second one, hence index 1. The last row has an action that leads to no page,
 * so it reads as the plain view.
 */
const VIEWS: [catalog: string, Partial<OpeningView>][] = [
  ['', {}],
  ['/PageMode/UseOC/PageLayout/TwoColumnRight', { pane: 'layers', layout: 'TwoColumnRight' }],
  [
    '/PageMode/FullScreen/ViewerPreferences<</NonFullScreenPageMode/UseOutlines/CenterWindow true>>',
    { fullScreen: true, pane: 'bookmarks', center: true }
  ],
  ['/OpenAction[4 0 R/XYZ null null 1]', { page: 1, fit: 'actual' }],
  [
    '/OpenAction<</S/GoTo/D(x)>>/Names<</Dests<</Names[(x)[4 0 R/FitH 3]]>>>>',
    { page: 1, fit: 'width' }
  ],
  ['/OpenAction<</S/JavaScript/JS(app.beep\\(\\))>>', {}]
]

for (const [catalog, view] of VIEWS)
  test(`the opening view of "${catalog}" is read, and written back`, () => {
    open(catalog)
    const found = OPS.openingView(docs, 'a')
    assert.deepEqual(found, { ...PLAIN, ...view })
    // Starting again from an empty catalog means that whatever is read next was written by
    // setOpeningView.
    open('')
    OPS.setOpeningView(docs, 'a', found)
    assert.deepEqual(OPS.openingView(docs, 'a'), found)
  })

test('only what was changed is written', needs('qpdf'), () => {
  open(
    '/OpenAction<</S/JavaScript/JS(x)>>/ViewerPreferences<</Direction/R2L/HideToolbar true/PrintScaling/None>>'
  )
  // One flag is turned off and one on. Direction and PrintScaling are no part of the view and must
  // survive.
  OPS.setOpeningView(docs, 'a', { ...OPS.openingView(docs, 'a'), hideToolbar: false, title: true })
  const { qpdf } = JSON.parse(judge('qpdf', '--json=2', '--json-key=qpdf', OPS.save(docs, 'a')))
  const catalog = qpdf[1]['obj:1 0 R'].value
  assert.deepEqual(catalog['/ViewerPreferences'], {
    '/Direction': '/R2L',
    '/DisplayDocTitle': true,
    '/PrintScaling': '/None'
  })
  // Page and fit are the same as before, so the script stays, although the view can't express it.
  assert.equal(catalog['/OpenAction']['/S'], '/JavaScript')
  assert.equal(catalog['/PageMode'], undefined)
})
