// Using the current tool without a window: presses, drags and keys at points of a page.
import type { Doc } from '../page/core/document/doc'
import { drawEarly, isCertLocked } from '../page/core/files/hooks'
import type { ToolEvent } from '../page/viewer/controller'
import { currentTool } from '../page/viewer/tools/tools'

// Documents open without a view, which is all that their tools need.
isCertLocked.answer(() => false)
drawEarly.answer(() => {})

export type Spot = [x: number, y: number]

/** Waits until what a tool has started is stored: each step of it asks the engine before the next. */
export async function settle(doc: Doc): Promise<void> {
  for (let version = -1; version !== doc.version; ) {
    version = doc.version
    await doc.engine.call('info', doc.id)
    await new Promise(resolve => setImmediate(resolve))
    await doc.inTurn(async () => {})
  }
}

/** Presses at the first point, moves through the others and lets go. */
export async function drag(doc: Doc, points: Spot[], { page = 0, shiftKey = false } = {}) {
  const events = points.map(([x, y]) => {
    const e = { clientX: x, clientY: y, shiftKey }
    const vc = { emitPage() {} }
    return { doc, vc, i: page, x, y, e, ppp: 4 / 3, inside: true } as unknown as ToolEvent
  })
  const tool = currentTool()!
  if (tool.down?.(events[0]) !== false) {
    for (const event of events.slice(1)) tool.move?.(event)
    await tool.up?.(events.at(-1)!)
  }
  await settle(doc)
}

export async function click(doc: Doc, ...points: Spot[]): Promise<void> {
  for (const point of points) await drag(doc, [point])
}

/** Whether the tool took the key. */
export function pressKey(doc: Doc, key: string): boolean {
  return currentTool()?.key?.({ key } as KeyboardEvent, doc) ?? false
}
