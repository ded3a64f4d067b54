/*
 * Checks that annotations survive being written, saved and read again. Each test puts one
 * annotation of every kind in KINDS on a single page, saves the document, opens the saved bytes as
 * a second document and compares what is read there with what was asked for. It then writes the
 * record it has read back through updateAnnot and compares once more, so that an update without
 * changes must change nothing. The tests share one host and the same two document names, which
 * relies on node:test running them one after another.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { makePdf } from '../tests/pdf'
import { OPS } from './ops'
import { openHost } from './testing'
import type { Annot, EngineRect, Point } from './types'

const host = await openHost()
after(() => host.closeAll())

const rect = (x: number, y: number, width: number, height: number): EngineRect => ({
  origin: { x, y },
  size: { width, height }
})
const at = (x: number, y: number): Point => ({ x, y })

/** One annotation of every kind that the engine writes, with what its kind may say. */
const KINDS: Record<string, Omit<Annot, 'id' | 'pageIndex'>> = {
  note: {
    type: 1,
    rect: rect(50, 50, 20, 20),
    contents: 'Grüße 漢字',
    author: 'Me',
    subject: 'Subject',
    strokeColor: '#ffcc00',
    opacity: 0.5,
    icon: 2,
    name: 2,
    state: 'Accepted',
    stateModel: 'Review',
    created: new Date(1e12),
    modified: new Date(1.1e12),
    custom: { stamp: 'x' }
  },
  'link to a page': {
    type: 2,
    rect: rect(80, 50, 60, 20),
    target: {
      type: 'destination',
      destination: {
        pageIndex: 0,
        zoom: { mode: 1, params: { x: 10, y: 20, zoom: 1.5 } },
        view: []
      }
    }
  },
  'link to the web': {
    type: 2,
    rect: rect(80, 80, 60, 20),
    target: { type: 'action', action: { type: 3, uri: 'https://example.org/' } }
  },
  'text box': {
    type: 3,
    rect: rect(150, 50, 100, 40),
    contents: 'Text',
    fontFamily: 4,
    fontSize: 12,
    fontColor: '#112233',
    textAlign: 1,
    verticalAlign: 1,
    color: '#eeeeee',
    opacity: 1,
    strokeWidth: 1,
    strokeColor: '#ff0000'
  },
  callout: {
    type: 3,
    rect: rect(150, 100, 100, 60),
    contents: 'Callout',
    fontFamily: 4,
    fontSize: 12,
    fontColor: '#112233',
    textAlign: 0,
    verticalAlign: 0,
    intent: 'FreeTextCallout',
    calloutLine: [at(150, 100), at(170, 120), at(190, 120)],
    lineEnding: 5,
    strokeWidth: 1,
    strokeColor: '#00ff00',
    rectangleDifferences: { left: 40, top: 20, right: 1, bottom: 1 }
  },
  line: {
    type: 4,
    rect: rect(50, 200, 100, 50),
    linePoints: { start: at(55, 205), end: at(145, 245) },
    lineEndings: { start: 0, end: 5 },
    strokeColor: '#0000ff',
    color: '#00ff00',
    strokeWidth: 2,
    strokeStyle: 2,
    strokeDashArray: [3, 2]
  },
  rectangle: {
    type: 5,
    rect: rect(160, 200, 50, 50),
    strokeColor: '#0000ff',
    color: 'transparent',
    strokeWidth: 3,
    strokeStyle: 1,
    opacity: 0.25,
    flags: ['print'],
    rectangleDifferences: { left: 2, top: 3, right: 4, bottom: 5 },
    cloudyBorderIntensity: 2
  },
  ellipse: {
    type: 6,
    rect: rect(220, 200, 50, 50),
    strokeColor: '#0000ff',
    color: '#123456',
    strokeWidth: 3,
    strokeStyle: 1,
    blendMode: 1
  },
  polygon: {
    type: 7,
    rect: rect(50, 260, 60, 60),
    vertices: [at(50, 260), at(110, 260), at(80, 320)],
    strokeColor: '#aa0000',
    color: '#00aa00',
    strokeWidth: 1,
    strokeStyle: 1
  },
  polyline: {
    type: 8,
    rect: rect(120, 260, 60, 60),
    vertices: [at(120, 260), at(180, 260), at(150, 320)],
    lineEndings: { start: 1, end: 2 },
    strokeColor: '#aa0000',
    color: 'transparent',
    strokeWidth: 1,
    strokeStyle: 1
  },
  ...Object.fromEntries(
    ['highlight', 'underline', 'squiggly line', 'strikeout'].map((name, i) => [
      name,
      {
        type: 9 + i,
        rect: rect(70, 400 + i * 20, 100, 15),
        segmentRects: [rect(70, 400 + i * 20, 50, 15), rect(125, 400 + i * 20, 45, 15)],
        strokeColor: '#ffee00'
      }
    ])
  ),
  caret: { type: 14, rect: rect(200, 400, 10, 10), strokeColor: '#0000ff', intent: 'Replace' },
  ink: {
    type: 15,
    rect: rect(200, 420, 60, 60),
    inkList: [{ points: [at(205, 425), at(230, 470), at(255, 430)] }],
    strokeColor: '#008800',
    strokeWidth: 2,
    opacity: 0.8
  },
  redaction: {
    type: 28,
    rect: rect(70, 75, 100, 25),
    segmentRects: [rect(70, 75, 100, 25)],
    color: '#000000',
    overlayColor: '#ff0000',
    strokeColor: '#ff0000',
    overlayText: 'X',
    overlayTextRepeat: true,
    fontFamily: 4,
    fontSize: 8,
    fontColor: '#ffffff',
    textAlign: 1
  }
}

/** Where a record doesn't say what another one says; numbers may differ by rounding. */
function differences(wanted: unknown, given: unknown, path = ''): string[] {
  // The tolerance is absolute: 0.5 that comes back as 128/255, about 0.502, passes, while 0.53
  // doesn't. A missing number becomes NaN, for which the comparison is false, so it is reported as
  // well.
  if (typeof wanted === 'number')
    return Math.abs(wanted - Number(given)) < 0.02 ? [] : [`${path}: ${wanted} became ${given}`]
  // Dates are compared by their text, which has no milliseconds; a difference below a second goes
  // unnoticed.
  if (wanted instanceof Date || typeof wanted !== 'object' || wanted === null)
    return String(wanted) === String(given) ? [] : [`${path}: ${wanted} became ${given}`]
  // Walks the keys of the wanted record only, so whatever else was read, such as an id or
  // defaults, doesn't count as a difference. Arrays are walked by index, which gives paths like
  // /vertices/1/x, and extra items at their end pass. Where a whole branch is absent, the optional
  // access hands on undefined, and each value below it is reported instead of an exception ending
  // the comparison.
  return Object.entries(wanted).flatMap(([key, value]) =>
    differences(value, (given as Record<string, unknown> | undefined)?.[key], `${path}/${key}`)
  )
}

/**
 * Asks for the list anew on each call, so after an update it gives the record as read then, not
 * the one from before.
 */
const byId = (doc: string, id: string) => OPS.annots(host, doc, 0).find(annot => annot.id === id)

for (const rotate of [0, 90, 180, 270])
  test(`annotations keep what they say, on a page turned by ${rotate} degrees`, async () => {
    // The crop box doesn't begin at the origin, so a conversion of coordinates that forgets its
    // offset shows up here, as does one that forgets the rotation.
    host.open('doc', await makePdf([{ rotate, crop: [20, 30, 560, 600] }]))
    // All kinds are created before anything is saved, so they also have to get along on the same
    // page. The id returned is kept, as KINDS has none.
    const made = Object.entries(KINDS).map(
      ([name, annot]) => [name, annot, OPS.createAnnot(host, 'doc', 0, { ...annot })] as const
    )
    host.open('saved', host.save('doc'))
    for (const [name, annot, id] of made) {
      const saved = byId('saved', id)
      // If the annotation is gone, saved is undefined and the differences aren't empty, so the
      // test ends here before the next line relies on saved.
      assert.deepEqual(differences(annot, saved), [], name)
      OPS.updateAnnot(host, 'saved', 0, saved!)
      // Now the record that was read is the wanted one, so everything the engine reported has to
      // stay, including values that KINDS never mentioned.
      assert.deepEqual(differences(saved, byId('saved', id)), [], `${name}, written back`)
    }
  })
