// Gives the resources that page content names other names, so that it can stand on other pages.
import { NAMING } from './content-names'
import { ContentScanner } from './content-scanner'

const ALL: typeof NAMING = { ...NAMING, cs: ['ColorSpace', 0], CS: ['ColorSpace', 0] }

/** `rename` answers a name as it is when it stands for no resource. */
export function renamed(content: string, rename: (kind: string, name: string) => string): string {
  const words: string[] = []
  const scan = new ContentScanner(content)
  while (scan.next()) {
    let operation = content.slice(scan.start, scan.end)
    const [kind, fromLast] = ALL[scan.op] ?? []
    const name = kind && scan.operand(fromLast)
    if (name?.startsWith('/')) {
      const operands = Array.from({ length: scan.count }, (_, i) =>
        scan.operand(scan.count - 1 - i)
      )
      operands[scan.count - 1 - fromLast!] = rename(kind!, name)
      operation = `${operands.join(' ')} ${scan.op}`
    } else if (scan.op === 'BI') {
      const dataAt = 'BI'.length + scan.picture.entries.length
      const entries = operation
        .slice(0, dataAt)
        .replace(
          /(\/(?:CS|ColorSpace)\s*)(\/[^\s/<>[\]()]+)/,
          (_, key, space) => key + rename('ColorSpace', space)
        )
      operation = entries + operation.slice(dataAt)
    }
    words.push(operation)
  }
  return words.join('\n')
}
