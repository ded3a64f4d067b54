// The names in page content that stand for resources: which are used, and giving them others.

import { type EditedFile, named, plainName } from '../file/edited-file'
import { type PdfDict, type PdfValue, toText } from '../file/pdf-syntax'
import { ContentScanner } from './content-scanner'

/** By operator: the kind of resource that it names, and which operand does, counted from the last. */
const NAMING: Record<string, [kind: string, fromLast: number]> = {
  Do: ['XObject', 0],
  gs: ['ExtGState', 0],
  sh: ['Shading', 0],
  scn: ['Pattern', 0],
  SCN: ['Pattern', 0],
  BDC: ['Properties', 0],
  DP: ['Properties', 0],
  Tf: ['Font', 1]
}

/** The resources that content uses, by kind and name, with those of forms that have none of their own. */
export function usedNames(
  file: EditedFile,
  content: string,
  resources: PdfDict,
  used = new Set<string>()
): Set<string> {
  const forms = file.dict(resources.get('XObject'))
  const scan = new ContentScanner(content)
  while (scan.next()) {
    const naming = NAMING[scan.op]
    const name = naming && scan.operand(naming[1])
    if (!name?.startsWith('/')) continue
    const key = naming[0] + plainName(name)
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
const ALL: typeof NAMING = { ...NAMING, cs: ['ColorSpace', 0], CS: ['ColorSpace', 0] }

/** Content with other names for its resources. `rename` answers a name as it is when it stands for no resource. */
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
