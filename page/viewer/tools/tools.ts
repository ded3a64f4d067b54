// What the pointer does on a page: the tools by id, the current one, and the lock that keeps it.
import type { ComponentChild } from 'preact'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import type { ToolEvent } from '../controller'

/**
 * One tool. Its handlers are called as members of the record; what a tool remembers during a drag
 * lives in the module or function that makes it.
 */
export interface Tool {
  id: string
  label?: string
  /** Class of the viewer while the tool is current; it sets the pointer's look. */
  cls?: 'tool-hand' | 'tool-zoom' | 'tool-cross' | 'tool-text'
  /** One line over the document, with a "Done" button. */
  hint?: string | (() => string)
  /** A press off every page goes to the nearest page. */
  loose?: boolean
  /** A click puts something on the page, and a double click still only one. */
  clickPlaces?: boolean
  /** The content-editing bar takes the hint's place. */
  bar?: boolean
  /** A left press on a page. False: the tool doesn't follow this press. */
  down?(e: ToolEvent): unknown
  move?(e: ToolEvent): void
  up?(e: ToolEvent): unknown
  /** The pointer moves without a press; answers a CSS cursor or nothing. */
  hover?(e: ToolEvent): string | undefined
  dbl?(e: ToolEvent): unknown
  context?(e: ToolEvent): unknown
  /** True: the tool took the key. */
  key?(e: KeyboardEvent, doc: Doc): boolean
  /** SVG drawn over a page, in page points times `ppp`. Asked on every redraw of the page. */
  overlay?(doc: Doc, page: number, ppp: number): ComponentChild
  /** HTML drawn over a page. */
  html?(doc: Doc, page: number, ppp: number): ComponentChild
  activate?(): void
  deactivate?(): void
  /** A left press that hits no page. */
  outside?(doc: Doc): void
}

export const TOOLS = new Map<string, Tool>()

let locked = false

export function registerTool(tool: Tool): void {
  TOOLS.set(tool.id, tool)
}

export function getTool(id: string): Tool | undefined {
  return TOOLS.get(id)
}

export function currentTool(): Tool | undefined {
  return TOOLS.get(app.ui.tool) ?? TOOLS.get('select')
}

/** For tools and views in which the keys no longer act on a selected comment. */
export function deselectComments(): void {
  for (const doc of app.docs)
    if (doc.sel?.kind === 'annots') {
      doc.sel = null
      doc.touch()
    }
}

let choices = 0

export function setTool(id: string): void {
  choices++
  // The format tab, too, is to show the tool's look and not that of the comment made before.
  if (id !== 'select') deselectComments()
  if (app.ui.tool === id) return
  TOOLS.get(app.ui.tool)?.deactivate?.()
  app.ui.tool = TOOLS.has(id) ? id : 'select'
  TOOLS.get(app.ui.tool)?.activate?.()
  // Every page's overlay asks the tools again.
  for (const doc of app.docs) doc.touch()
  app.notify()
}

let loading = 0
const held: (() => void)[] = []

/** Runs what loads a tool's code and chooses it. Presses on the pages wait meanwhile, and meet that tool. */
export async function loadTool(choose: () => Promise<void>): Promise<void> {
  loading++
  try {
    await choose()
  } finally {
    loading--
    if (!loading) for (const act of held.splice(0)) act()
  }
}

/** Whether this is put off until the tool that loads is there: a press, and all that follows it. */
export function waitsForTool(act: () => void, isPress = false): boolean {
  const waits = held.length > 0 || (isPress && loading > 0)
  if (waits) held.push(act)
  return waits
}

/** A tool has done its work once: back to selecting, unless it was locked. */
export function toolDone(): void {
  if (!locked) setTool('select')
}

/**
 * For a tool whose work goes on after the release: answers what ends it then. A tool that somebody has chosen
 * meanwhile stays, even if it is the same.
 */
export function toolInUse(): () => void {
  const choice = choices
  return () => {
    if (choice === choices) toolDone()
  }
}

export function lockTool(lock: boolean): void {
  locked = lock
}

/** The way in which each arrow key nudges a selection. */
export const ARROWS: Record<string, [dx: number, dy: number]> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1]
}
