// The resources of page content that is being changed: fonts, pictures and the like, by kind and name.

import { type EditedFile, named, plainName } from '../file/edited-file'
import type { PdfDict, PdfValue } from '../file/pdf-syntax'
import { usedNames } from './content-names'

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

  /** A resource by its name as content writes it. */
  find(kind: string, name: string): PdfValue | undefined {
    return named(this.kind(kind), name)
  }

  /** Adds a resource; answers its name as content writes it. */
  add(kind: string, value: PdfValue): string {
    const entries = this.kind(kind)
    let i = entries.size
    while (entries.has(`Velm${i}`)) i++
    this.kinds.set(kind, entries.set(`Velm${i}`, value))
    return `/Velm${i}`
  }

  /** Those that this content uses. What it no longer shows mustn't stay in the file for its sake. */
  usedBy(content: string): PdfDict {
    const used = usedNames(this.file, content, this.kinds)
    return new Map(
      Array.from(this.kinds, ([kind, entries]) => [
        kind,
        entries instanceof Map && kind !== 'ColorSpace'
          ? new Map([...entries].filter(([name]) => used.has(`${kind}/${plainName(name)}`)))
          : entries
      ])
    )
  }
}
