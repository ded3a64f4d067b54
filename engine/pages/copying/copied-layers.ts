// Optional content groups (layers) of copied pages: visibility and order (ISO 32000-1, 8.11).
import { changeCatalog } from '../../file/document-edit'
import type { EditedFile } from '../../file/edited-file'
import { type PdfDict, type PdfValue, Ref, writeValue } from '../../file/pdf-syntax'

export class CopiedLayers {
  /** By object number in the source. */
  private readonly copies = new Map<number, Ref>()
  private readonly source: OptionalContent
  /** The target's groups, keyed by their state and dictionary. */
  private present?: Map<string, Ref>

  constructor(
    private readonly from: EditedFile,
    private readonly to: EditedFile
  ) {
    this.source = new OptionalContent(from)
  }

  /** An identical group in the target, left by an earlier import from the same document. */
  find(layer: Ref): Ref | undefined {
    this.present ??= new OptionalContent(this.to).byContent()
    return this.present.get(this.source.contentOf(layer))
  }

  /** A group missing from the source's OCGs array is always visible, so it stays unlisted. */
  add(layer: Ref, copy: Ref): void {
    if (this.source.has(layer)) this.copies.set(layer.num, copy)
  }

  /** Adds the copied groups to the target's OCProperties, on or off as they were. */
  join(): void {
    const { from, to, source } = this
    if (!this.copies.size) return
    const all = [...this.copies]
    const usages = from
      .list(source.config.get('AS'))
      .map(use => new Map(from.dict(use)).set('OCGs', this.copied(from.dict(use).get('OCGs'))))
    const groups = from.list(source.config.get('RBGroups')).map(group => this.copied(group))
    changeCatalog(to, ['OCProperties'], properties => {
      // Some readers stop at a dangling reference in OCGs.
      const present = to.list(properties.get('OCGs')).filter(layer => to.dict(layer).size)
      properties.set('OCGs', [...present, ...this.copies.values()])
    })
    changeCatalog(to, ['OCProperties', 'D'], config => {
      const isHiding = config.get('BaseState') === '/OFF'
      const others = all.filter(([num]) => source.isShown(num) === isHiding)
      const added: Record<string, PdfValue[]> = {
        [isHiding ? 'ON' : 'OFF']: others.map(([, copy]) => copy),
        Order: this.copyOrder(from.list(source.config.get('Order'))),
        RBGroups: groups.filter(({ length }) => length),
        Locked: this.copied(source.config.get('Locked')),
        AS: usages.filter(use => to.list(use.get('OCGs')).length)
      }
      for (const [key, items] of Object.entries(added))
        if (items.length) config.set(key, [...to.list(config.get(key)), ...items])
    })
  }

  private copyOf(value: PdfValue): Ref | undefined {
    return value instanceof Ref ? this.copies.get(value.num) : undefined
  }

  private copied(list: PdfValue | undefined): Ref[] {
    return this.from.list(list).flatMap(layer => this.copyOf(layer) ?? [])
  }

  /** The Order array for the copied groups. A label stays if a group under it does. */
  private copyOrder(items: PdfValue[]): PdfValue[] {
    return items.flatMap((item): PdfValue[] => {
      const layer = this.copyOf(item)
      if (layer) return [layer]
      const list = this.from.resolve(item)
      if (typeof list === 'string') return /^[(<]/.test(list) ? [list] : []
      const group = Array.isArray(list) ? this.copyOrder(list) : []
      return group.some(part => typeof part !== 'string') ? [this.to.add(group)] : []
    })
  }
}

class OptionalContent {
  readonly config: PdfDict
  private readonly layers: PdfValue[]
  private readonly on: Set<number>
  private readonly off: Set<number>

  constructor(private readonly file: EditedFile) {
    const properties = file.dict(file.catalog.get('OCProperties'))
    this.config = file.dict(properties.get('D'))
    this.layers = file.list(properties.get('OCGs'))
    const numbers = (key: string) =>
      new Set(file.list(this.config.get(key)).flatMap(one => (one instanceof Ref ? one.num : [])))
    this.on = numbers('ON')
    this.off = numbers('OFF')
  }

  has({ num }: Ref): boolean {
    return this.layers.some(layer => layer instanceof Ref && layer.num === num)
  }

  isShown(num: number): boolean {
    return this.config.get('BaseState') === '/OFF' ? this.on.has(num) : !this.off.has(num)
  }

  contentOf(layer: Ref): string {
    return `${this.isShown(layer.num)} ${writeValue(this.file.dict(layer))}`
  }

  byContent(): Map<string, Ref> {
    const refs = this.layers.filter(layer => layer instanceof Ref)
    return new Map(refs.map(layer => [this.contentOf(layer), layer]))
  }
}
