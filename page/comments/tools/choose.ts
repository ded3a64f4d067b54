// Choosing a comment tool. They load when the first one is needed.
import { app } from '../../core/app'
import { lockTool, setTool } from '../../viewer/tools/tools'
import { drawState } from '../records'

export interface ToolChoice {
  /** The tool stays chosen after each use. */
  lock?: boolean
  /** It draws into the page's content instead of adding comments. */
  toPage?: boolean
}

export async function chooseTool(
  id: string,
  { lock = false, toPage = false }: ToolChoice = {}
): Promise<void> {
  await import('./all-tools')
  lockTool(lock)
  Object.assign(drawState, { toPage, lock })
  setTool(id)
  app.notify()
}
