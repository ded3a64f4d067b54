// Where the links on copied pages lead: to other copied pages, or nowhere.
import type { EditedFile } from '../file/edited-file'
import { type PdfValue, Ref, stringBytes } from '../file/pdf-syntax'
import type { FileCopier } from './file-copier'

export class CopiedLinks {
  /** The first copies of pages: links to a page that stands there several times lead to these. */
  private readonly pages = new Map<number, Ref>()
  private named?: Map<string, PdfValue>

  constructor(private readonly from: EditedFile) {}

  addPage(page: Ref, copy: Ref): void {
    if (!this.pages.has(page.num)) this.pages.set(page.num, copy)
  }

  /** The place as the other file has it, without a name, which could mean something else there. */
  destination(value: PdfValue, copier: FileCopier): PdfValue | undefined {
    const { from } = this
    let place = from.resolve(value)
    if (typeof place === 'string') place = from.resolve(this.placeNamed(place))
    if (place instanceof Map) place = from.resolve(place.get('D'))
    if (!Array.isArray(place)) return undefined
    const [page, ...view] = place
    const copy = page instanceof Ref && (copier.copyOf(page) ?? this.pages.get(page.num))
    return copy ? [copy, ...view.map(item => copier.copy(item))] : undefined
  }

  private placeNamed(name: string): PdfValue | undefined {
    this.named ??= this.readNames()
    return this.named.get(name.startsWith('/') ? name : stringBytes(name))
  }

  private readNames(): Map<string, PdfValue> {
    const { from } = this
    const { catalog } = from
    const named = new Map<string, PdfValue>()
    for (const [name, place] of from.dict(catalog.get('Dests'))) named.set(`/${name}`, place)
    const seen = new Set<number>()
    const visit = (node: PdfValue | undefined) => {
      if (node instanceof Ref) {
        if (seen.has(node.num)) return
        seen.add(node.num)
      }
      const dict = from.dict(node)
      const names = from.list(dict.get('Names'))
      for (let i = 0; i + 1 < names.length; i += 2)
        named.set(stringBytes(String(from.resolve(names[i]))), names[i + 1])
      for (const kid of from.list(dict.get('Kids'))) visit(kid)
    }
    visit(from.dict(catalog.get('Names')).get('Dests'))
    return named
  }
}
