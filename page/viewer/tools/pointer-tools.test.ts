/*
 * Sends pointer events straight to the marquee zoom and the snapshot, and checks the zoom, the
 * scroll target and the picture scale that come of them, as well as how one tool gives way to
 * another. The document and the view note the calls they get in shared lists, which the tests then
 * compare.
 */
import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import { startPage } from '../../../tests/page'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import type { ScrollTarget } from '../../core/document/view-state'
import type { ToolEvent } from '../controller'
import './pointer-tools'
import { currentTool, getTool, lockTool, registerTool, setTool } from './tools'

const host = startPage()
const calls: string[] = []
const asked: { scale: number }[] = []
const gone: ScrollTarget[] = []

const doc = {
  id: 'doc',
  view: { zoom: 1, fit: 'width' },
  touch() {},
  goTo: (target: ScrollTarget) => gone.push(target),
  engine: {
    async call(_op: string, _id: string, _page: number, options: { scale: number }) {
      asked.push(options)
      return { data: new Uint8Array([1]) }
    }
  }
} as unknown as Doc
const vc = {
  vw: 800,
  vh: 600,
  lay: { rot: 0 },
  emitPage() {},
  zoomBy: (factor: number, x: number, y: number) =>
    calls.push(`zoom ${factor.toFixed(2)} ${x} ${y}`)
}

// Importing the pointer tools doesn't register this one, yet setTool falls back to it and each
// test starts from it.
registerTool({
  id: 'select',
  activate: () => calls.push('select on'),
  deactivate: () => calls.push('select off')
})

// The lists are emptied last, because setTool itself may log that the select tool went on.
beforeEach(() => {
  lockTool(false)
  setTool('select')
  calls.length = 0
  asked.length = 0
})

/** Drags the current tool from a point of page 0 to another, which may lie on another page. */
async function drag(from: [number, number], to: [number, number], over = 0, altKey = false) {
  const event = (i: number, [x, y]: [number, number]) => {
    const e = { clientX: x, clientY: y, altKey }
    return { doc, vc, i, x, y, e, ppp: 4 / 3, inside: true } as unknown as ToolEvent
  }
  const tool = currentTool()!
  tool.down?.(event(0, from))
  tool.move?.(event(over, to))
  await tool.up?.(event(over, to))
}

test('choosing a tool turns the last one off; choosing it again does nothing', () => {
  setTool('hand')
  setTool('hand')
  setTool('no such tool')
  // The second 'hand' adds nothing, and the unknown name leads back to the select tool, which logs
  // 'select on'.
  assert.deepEqual(calls, ['select off', 'select on'])
  assert.equal(app.ui.tool, 'select')
})

test('the marquee zoom fits the dragged area into the view', async () => {
  setTool('zoom')
  await drag([100, 100], [200, 150])
  // The area is 100 by 50 points, so the width decides: 800 / (100 × 4/3) is 6, against 9 for the
  // height, and 95% of 6 is 5.70.
  assert.equal(doc.view.zoom.toFixed(2), '5.70')
  // Its middle comes to the middle of the view.
  assert.deepEqual(gone, [{ page: 0, point: { x: 150, y: 125 }, at: { x: 400, y: 300 } }])
  assert.equal(app.ui.tool, 'zoom')
})

/**
 * At 4/3 pixels per point, 2 by 1 points stay under the 8 pixels that make an area, so these count
 * as clicks. In the last row the pointer goes far, but on another page, which leaves the area
 * empty.
 */
const CLICKS: [why: string, over: number, alt: boolean, zoom: string][] = [
  ['a click zooms in', 0, false, 'zoom 1.50 10 20'],
  ['Alt+click zooms out', 0, true, 'zoom 0.67 10 20'],
  ['another page does not stretch the area', 1, false, 'zoom 1.50 10 20']
]
for (const [why, over, alt, zoom] of CLICKS)
  test(`marquee zoom: ${why}`, async () => {
    setTool('zoom')
    // Choosing the zoom tool has just logged 'select off'.
    calls.length = 0
    await drag([10, 20], over ? [300, 300] : [12, 21], over, alt)
    assert.deepEqual(calls, [zoom])
  })

/**
 * A side under 3 points copies nothing. Otherwise the scale is 2400 divided by the longer side, at
 * most 4: 2400 / 600 = 4 and 2400 / 1200 = 2.
 */
const SNAPSHOTS: [width: number, height: number, scale: number | undefined][] = [
  [2, 40, undefined],
  [600, 300, 4],
  [1200, 300, 2]
]
for (const [width, height, scale] of SNAPSHOTS)
  test(`a snapshot of ${width} by ${height} points ${scale ? `has scale ${scale}` : 'copies nothing'}`, async () => {
    let copied = false
    host.bridge.writeClipboard = async ({ image }) => {
      copied = !!image
      return true
    }
    Object.assign(globalThis.window, { __velmTest: host.bridge })
    setTool('snapshot')
    await drag([0, 0], [width, height])
    assert.equal(asked[0]?.scale, scale)
    assert.equal(copied, !!scale)
    // Only a finished copy gives the tool back; after too small an area it stays on for another
    // try.
    assert.equal(app.ui.tool, scale ? 'select' : 'snapshot')
  })

test('a locked tool stays after it was used', async () => {
  host.bridge.writeClipboard = async () => true
  setTool('snapshot')
  lockTool(true)
  await drag([0, 0], [100, 100])
  assert.equal(currentTool(), getTool('snapshot'))
})
