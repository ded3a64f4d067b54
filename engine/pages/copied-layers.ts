// The layers on copied pages: which are shown, and how they are listed.
import { changeCatalog } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref, writeValue } from '../file/pdf-syntax'

export class CopiedLayers {
  /** By their numbers where they come from. */
  private readonly copies = new Map<number, Ref>()
  private readonly source: LayerList
  /** Layers that are there already, by what they say. */
  private present?: Map<string, Ref>

  constructor(
    private readonly from: EditedFile,
    private readonly to: EditedFile
  ) {
    this.source = new LayerList(from)
  }

  /** The same layer, which pages have that came from the same document before. */
  find(layer: Ref): Ref | undefined {
    this.present ??= new LayerList(this.to).byContent()
    return this.present.get(this.source.contentOf(layer))
  }

  /** Layers that aren't listed where they come from are always shown, and can't be chosen. */
  add(layer: Ref, copy: Ref): void {
    if (this.source.has(layer)) this.copies.set(layer.num, copy)
  }

  /** Puts the copied layers into the list of the document, shown or hidden as they were. */
  join(): void {
    const { from, to, source } = this
    if (!this.copies.size) return
    const all = [...this.copies]
    const uses = from
      .list(source.settings.get('AS'))
      .map(use => new Map(from.dict(use)).set('OCGs', this.copied(from.dict(use).get('OCGs'))))
    const groups = from.list(source.settings.get('RBGroups')).map(group => this.copied(group))
    changeCatalog(to, ['OCProperties'], properties => {
      // Some readers stop at entries that lead nowhere.
      const present = to.list(properties.get('OCGs')).filter(layer => to.dict(layer).size)
      properties.set('OCGs', [...present, ...this.copies.values()])
    })
    changeCatalog(to, ['OCProperties', 'D'], settings => {
      const isHiding = settings.get('BaseState') === '/OFF'
      const others = all.filter(([num]) => source.isShown(num) === isHiding)
      const added: Record<string, PdfValue[]> = {
        [isHiding ? 'ON' : 'OFF']: others.map(([, copy]) => copy),
        Order: this.outline(from.list(source.settings.get('Order'))),
        RBGroups: groups.filter(({ length }) => length),
        Locked: this.copied(source.settings.get('Locked')),
        AS: uses.filter(use => to.list(use.get('OCGs')).length)
      }
      for (const [key, items] of Object.entries(added))
        if (items.length) settings.set(key, [...to.list(settings.get(key)), ...items])
    })
  }

  private copyOf(value: PdfValue): Ref | undefined {
    return value instanceof Ref ? this.copies.get(value.num) : undefined
  }

  private copied(list: PdfValue | undefined): Ref[] {
    return this.from.list(list).flatMap(layer => this.copyOf(layer) ?? [])
  }

  /** What readers list: the names of groups stay when a layer in them does. */
  private outline(items: PdfValue[]): PdfValue[] {
    return items.flatMap((item): PdfValue[] => {
      const layer = this.copyOf(item)
      if (layer) return [layer]
      const list = this.from.resolve(item)
      if (typeof list === 'string') return /^[(<]/.test(list) ? [list] : []
      const group = Array.isArray(list) ? this.outline(list) : []
      // Its texts are encrypted with an object of their own.
      return group.some(part => typeof part !== 'string') ? [this.to.add(group)] : []
    })
  }
}

class LayerList {
  readonly settings: PdfDict
  private readonly layers: PdfValue[]
  private readonly on: Set<number>
  private readonly off: Set<number>

  constructor(private readonly file: EditedFile) {
    const properties = file.dict(file.catalog.get('OCProperties'))
    this.settings = file.dict(properties.get('D'))
    this.layers = file.list(properties.get('OCGs'))
    const numbers = (key: string) =>
      new Set(file.list(this.settings.get(key)).flatMap(one => (one instanceof Ref ? one.num : [])))
    this.on = numbers('ON')
    this.off = numbers('OFF')
  }

  has({ num }: Ref): boolean {
    return this.layers.some(layer => layer instanceof Ref && layer.num === num)
  }

  isShown(num: number): boolean {
    return this.settings.get('BaseState') === '/OFF' ? this.on.has(num) : !this.off.has(num)
  }

  contentOf(layer: Ref): string {
    return `${this.isShown(layer.num)} ${writeValue(this.file.dict(layer))}`
  }

  byContent(): Map<string, Ref> {
    const refs = this.layers.filter(layer => layer instanceof Ref)
    return new Map(refs.map(layer => [this.contentOf(layer), layer]))
  }
}
