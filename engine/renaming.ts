// Gives the resources that page content names other names, so that it can stand on other pages.
import { ContentScanner } from './content-scanner'

/** By operator: the kind of resource that it names, and which operand does, counted from the last. */
const NAMING: Record<string, [kind: string, fromLast: number]> = {
  Do: ['XObject', 0],
  gs: ['ExtGState', 0],
  sh: ['Shading', 0],
  scn: ['Pattern', 0],
  SCN: ['Pattern', 0],
  cs: ['ColorSpace', 0],
  CS: ['ColorSpace', 0],
  BDC: ['Properties', 0],
  DP: ['Properties', 0],
  Tf: ['Font', 1]
}

/** `rename` answers a name as it is when it stands for no resource. */
export function renamed(content: string, rename: (kind: string, name: string) => string): string {
  const words: string[] = []
  const scan = new ContentScanner(content)
  while (scan.next()) {
    let operation = content.slice(scan.start, scan.end)
    const [kind, fromLast] = NAMING[scan.op] ?? []
    const name = kind && scan.operand(fromLast)
    if (name?.startsWith('/')) {
      const operands = Array.from({ length: scan.count }, (_, i) =>
        scan.operand(scan.count - 1 - i)
      )
      operands[scan.count - 1 - fromLast!] = rename(kind!, name)
      operation = `${operands.join(' ')} ${scan.op}`
    } else if (scan.op === 'BI')
      operation = operation.replace(
        /(\/(?:CS|ColorSpace)\s*)(\/[^\s/<>[\]()]+)/,
        (_, key, space) => key + rename('ColorSpace', space)
      )
    words.push(operation)
  }
  return words.join('\n')
}
