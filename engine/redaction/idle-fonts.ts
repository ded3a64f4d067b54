// Fonts that a content stream still selects once all that they showed there is redacted.
import { ContentScanner } from '../content/content-scanner'
import { TEXT_SHOWING } from '../content/page-content'

interface Selection {
  start: number
  end: number
  isUsed: boolean
}

/** The content without the selections that show nothing, of the fonts whose name operands are `meant`. */
export function withoutIdleFonts(content: string, isMeant: (name: string) => boolean): string {
  const scan = new ContentScanner(content)
  const selections: Selection[] = []
  const saved: (Selection | undefined)[] = []
  let current: Selection | undefined
  while (scan.next()) {
    const { op, start, end } = scan
    if (op === 'q') saved.push(current)
    else if (op === 'Q' && saved.length) current = saved.pop()
    else if (op === 'Tf') {
      // One that isn't meant is as good as used.
      current = { start, end, isUsed: !isMeant(scan.operand(1)) }
      selections.push(current)
    }
    // A form XObject may show its text in the font that is selected where it is drawn.
    else if (current && (TEXT_SHOWING.has(op) || op === 'Do')) current.isUsed = true
  }
  const idle = selections.filter(({ isUsed }) => !isUsed)
  const ends = [0, ...idle.map(({ end }) => end)]
  return ends.map((end, i) => content.slice(end, idle[i]?.start)).join('')
}
