// Every kind of mark shows where its record says, here and in other people's programs.
import { after, test } from 'node:test'
import * as Subtype from '../../common/annot-subtypes'
import { makePdf, type TestPage } from '../../tests/pdf'
import { assertNear, type Box, type Inked, inked, inReaders, READERS } from '../../tests/readers'
import { OPS } from '../ops'
import { startDocuments } from '../testing'
import type { Annot, EngineRect, Point } from '../types'

const docs = await startDocuments()
after(() => docs.closeAll())

const rect = (x: number, y: number, width: number, height: number): EngineRect => ({
  origin: { x, y },
  size: { width, height }
})
const at = (x: number, y: number): Point => ({ x, y })

const LINE = [rect(40, 50, 80, 14)]
const TWO_LINES = [rect(40, 50, 80, 14), rect(30, 70, 60, 14)]
const AROUND = rect(30, 40, 100, 60)
const CORNERS = [at(40, 50), at(120, 50), at(120, 90)]
const LINE_POINTS = { start: at(40, 60), end: at(120, 60) }
const { SQUARE, CIRCLE, POLYGON, POLYLINE, INK } = Subtype

/** A mark, and the box that its ink fills. */
// biome-ignore format: one mark a line
const MARKS: [name: string, annot: Partial<Annot> & { type: number }, box: Box][] = [
  ['a highlight', { type: Subtype.HIGHLIGHT, segmentRects: LINE }, [40, 50, 120, 64]],
  ['a highlight over two lines', { type: Subtype.HIGHLIGHT, segmentRects: TWO_LINES }, [30, 50, 120, 84]],
  ['an underline', { type: Subtype.UNDERLINE, segmentRects: LINE }, [40, 62.5, 120, 63.5]],
  ['an underline under two lines', { type: Subtype.UNDERLINE, segmentRects: TWO_LINES }, [30, 62.5, 120, 83.5]],
  ['a squiggly line', { type: Subtype.SQUIGGLY, segmentRects: LINE }, [40, 61, 120, 64]],
  ['a squiggly line under two lines', { type: Subtype.SQUIGGLY, segmentRects: TWO_LINES }, [30, 61, 120, 84]],
  ['a strikethrough', { type: Subtype.STRIKEOUT, segmentRects: LINE }, [40, 56.5, 120, 57.5]],
  ['a strikethrough of two lines', { type: Subtype.STRIKEOUT, segmentRects: TWO_LINES }, [30, 56.5, 120, 77.5]],
  ['a redaction mark', { type: Subtype.REDACTION, segmentRects: LINE }, [40, 50, 120, 64]],
  ['a redaction mark over two lines', { type: Subtype.REDACTION, segmentRects: TWO_LINES }, [30, 50, 120, 84]],
  ['a rectangle', { type: SQUARE, rect: AROUND }, [30, 40, 130, 100]],
  ['a dashed rectangle', { type: SQUARE, rect: AROUND, strokeStyle: 2, strokeDashArray: [6, 4] }, [30, 40, 130, 100]],
  ['a filled oval', { type: CIRCLE, rect: AROUND, color: '#000000' }, [30, 40, 130, 100]],
  ['a cloud', { type: SQUARE, rect: AROUND, cloudyBorderIntensity: 1 }, [30, 40, 130, 100]],
  ['an oval cloud', { type: CIRCLE, rect: AROUND, cloudyBorderIntensity: 1 }, [30, 40, 130, 100]],
  ['a polygon', { type: POLYGON, vertices: CORNERS }, [39, 49, 121, 91]],
  ['a cloudy polygon', { type: POLYGON, vertices: CORNERS, cloudyBorderIntensity: 1 }, [34, 44, 126, 96]],
  ['connected lines', { type: POLYLINE, vertices: CORNERS }, [40, 49, 121, 90]],
  ['a line', { type: Subtype.LINE, linePoints: LINE_POINTS }, [40, 59, 120, 61]],
  ['an arrow', { type: Subtype.LINE, linePoints: LINE_POINTS, lineEndings: { start: 5, end: 4 } }, [38, 50, 122, 70]],
  ['ink', { type: INK, inkList: [{ points: CORNERS }] }, [39, 49, 121, 91]],
  ['a dot of ink', { type: INK, inkList: [{ points: [at(40, 50)] }], strokeWidth: 6 }, [37, 47, 43, 53]],
  ['a caret', { type: Subtype.CARET, rect: rect(40, 50, 10, 12) }, [40, 50, 50, 62]],
  ['a note', { type: Subtype.NOTE, rect: rect(40, 50, 20, 20) }, [40, 50, 60, 70]],
  ['a text box', { type: Subtype.FREE_TEXT, rect: AROUND, contents: 'Text' }, [30, 40, 130, 100]]
]

/** As this program draws them. */
const here = (doc: string): Inked[] =>
  MARKS.map((_, page) => {
    const { w, h, data } = OPS.render(docs, doc, page, { scale: 2, annots: true })
    return inked(w, h, 2, pixel => data[4 * pixel])
  })

const CROPS: TestPage['crop'][] = [undefined, [30, 50, 160, 150]]

for (const rotate of [0, 90, 180, 270])
  for (const crop of CROPS)
    test(`marks on a ${crop ? 'cropped ' : ''}page turned by ${rotate}°`, READERS, async () => {
      docs.open('doc', await makePdf(MARKS.map(() => ({ size: [220, 220], rotate, crop }))))
      for (const [page, [, annot]] of MARKS.entries()) {
        const [first = AROUND] = annot.segmentRects ?? []
        const look = { strokeColor: '#202020', strokeWidth: 2 }
        OPS.createAnnot(docs, 'doc', page, { rect: first, ...look, ...annot })
      }
      for (const pages of [here('doc'), ...inReaders(docs.get('doc').save())])
        for (const [page, [name, , box]] of MARKS.entries()) assertNear(pages[page].box, box, name)
    })
