// Choosing a comment tool. They load when the first one is needed.
import { app } from '../../core/app'
import { loadTool, lockTool, setTool } from '../../viewer/tools/tools'
import { drawState } from '../records'

interface ToolChoice {
  /** The tool stays chosen after each use. */
  lock?: boolean
  /** It draws into the page's content instead of adding comments. */
  toPage?: boolean
}

let choices = 0

export function chooseTool(
  id: string,
  { lock = false, toPage = false }: ToolChoice = {}
): Promise<void> {
  const choice = ++choices
  return loadTool(async () => {
    await import('./all-tools')
    // The first use takes a moment to load, and the two clicks of a double click can arrive here in any order.
    if (choice !== choices) return
    lockTool(lock)
    Object.assign(drawState, { toPage, lock })
    setTool(id)
    app.notify()
  })
}
