// The resource dictionary of a content stream that is being changed (ISO 32000-1, 7.8.3).

import { decodeName, type EditedFile, named } from '../file/edited-file'
import type { PdfDict, PdfValue } from '../file/pdf-syntax'
import { usedNames } from './resource-names'

export class ContentResources {
  private readonly kinds: Map<string, PdfValue>

  constructor(
    private readonly file: EditedFile,
    resources: PdfDict
  ) {
    this.kinds = new Map(
      Array.from(resources, ([kind, value]) => {
        const entries = file.resolve(value) ?? 'null'
        return [kind, entries instanceof Map ? new Map(entries) : entries]
      })
    )
  }

  get all(): PdfDict {
    return this.kinds
  }

  kind(kind: string): PdfDict {
    return this.file.dict(this.kinds.get(kind))
  }

  /** Looks a resource up by its name operand, with the leading slash. */
  find(kind: string, name: string): PdfValue | undefined {
    return named(this.kind(kind), name)
  }

  /** Adds a resource and returns its name operand. */
  add(kind: string, value: PdfValue): string {
    const entries = this.kind(kind)
    let i = entries.size
    while (entries.has(`Velm${i}`)) i++
    this.kinds.set(kind, entries.set(`Velm${i}`, value))
    return `/Velm${i}`
  }

  /** Only the resources that `content` uses, so that what was removed doesn't stay in the file. */
  usedBy(content: string): PdfDict {
    const used = usedNames(this.file, content, this.kinds)
    return new Map(
      Array.from(this.kinds, ([kind, entries]) => [
        kind,
        entries instanceof Map && kind !== 'ColorSpace'
          ? new Map([...entries].filter(([name]) => used.has(`${kind}/${decodeName(name)}`)))
          : entries
      ])
    )
  }
}
