// Resource names in a content stream: finding those in use, and renaming them.

import { byName } from '../../common/by-name'
import { decodeName, type EditedFile, named } from '../file/edited-file'
import { type PdfDict, type PdfValue, toText } from '../file/pdf-syntax'
import { ContentScanner } from './content-scanner'

/** By operator: the kind of resource that it names, and which operand does, counted from the last. */
const NAMING = byName<[kind: string, fromLast: number]>({
  Do: ['XObject', 0],
  gs: ['ExtGState', 0],
  sh: ['Shading', 0],
  scn: ['Pattern', 0],
  SCN: ['Pattern', 0],
  BDC: ['Properties', 0],
  DP: ['Properties', 0],
  Tf: ['Font', 1]
})

/** The resources a stream uses, as "Kind/Name", including through form XObjects without /Resources. */
export function usedNames(
  file: EditedFile,
  content: string,
  resources: PdfDict,
  used = new Set<string>()
): Set<string> {
  // Scanning a large drawing takes long, and many name nothing.
  if (!content.includes('/')) return used
  const forms = file.dict(resources.get('XObject'))
  const scan = new ContentScanner(content)
  while (scan.next()) {
    const [kind, fromLast] = NAMING.get(scan.op) ?? []
    const name = kind && scan.operand(fromLast)
    if (!name?.startsWith('/')) continue
    const key = kind + decodeName(name)
    if (used.has(key)) continue
    used.add(key)
    const form = scan.op === 'Do' && file.stream(named(forms, name))
    if (form && file.dict(form.value).get('Subtype') === '/Form' && !hasResources(form.value))
      usedNames(file, toText(file.decoded(form)), resources, used)
  }
  return used
}

const hasResources = (form: PdfValue) => form instanceof Map && form.has('Resources')

/** Colour spaces, too, which may also have names that stand for no resource. */
const ALL: typeof NAMING = new Map([
  ...NAMING,
  ['cs', ['ColorSpace', 0]],
  ['CS', ['ColorSpace', 0]]
])

/** Renames the resources in a stream. `rename` returns a name unchanged when it is no resource. */
export function renamed(content: string, rename: (kind: string, name: string) => string): string {
  const operations: string[] = []
  const scan = new ContentScanner(content)
  while (scan.next()) {
    let operation = content.slice(scan.start, scan.end)
    const [kind, fromLast] = ALL.get(scan.op) ?? []
    const name = kind && scan.operand(fromLast)
    if (name?.startsWith('/')) {
      const operands = Array.from({ length: scan.count }, (_, i) =>
        scan.operand(scan.count - 1 - i)
      )
      operands[scan.count - 1 - fromLast!] = rename(kind!, name)
      operation = `${operands.join(' ')} ${scan.op}`
    } else if (scan.op === 'BI') {
      const dataAt = 'BI'.length + scan.inlineImage.entries.length
      const entries = operation
        .slice(0, dataAt)
        .replace(
          /(\/(?:CS|ColorSpace)\s*)(\/[^\s/<>[\]()]+)/,
          (_, key, space) => key + rename('ColorSpace', space)
        )
      operation = entries + operation.slice(dataAt)
    }
    operations.push(operation)
  }
  return operations.join('\n')
}
