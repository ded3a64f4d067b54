// Closing page content off: it may leave things open, or close what it hasn't opened, and other content shows
// that comes before or after it.
import { ContentScanner } from './content-scanner'

/** Whether content breaks off in a path. What comes after it would belong to that path. */
export function endsInPath(content: string): boolean {
  return /(^|[\s\d])([mlcvyh]|re|W\*?)[\s\d.+-]*$/.test(content.slice(-200))
}

/** Words to put around content so that it keeps its graphics state to itself. */
export function closeOff(content: string): { before: string; after: string } {
  // "q" keeps the state, "Q" brings it back.
  let [missing, open] = [0, 0]
  const scan = new ContentScanner(content)
  while (scan.next())
    if (scan.op === 'q') open++
    else if (scan.op === 'Q' && open) open--
    else if (scan.op === 'Q') missing++
  const end = endsInPath(content) ? '\nn' : ''
  return { before: 'q\n'.repeat(missing + 1), after: `${end}${'\nQ'.repeat(open + 1)}\n` }
}
