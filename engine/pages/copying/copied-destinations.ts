// Destinations of links on copied pages: redirected to the copies, or dropped.
import type { EditedFile } from '../../file/edited-file'
import { nameTreeEntries } from '../../file/name-tree'
import { type PdfValue, Ref, stringBytes } from '../../file/pdf-syntax'
import type { ObjectCopier } from './object-copier'

/** Named destinations by file: splitting makes many copiers of one. */
const NAMED = new WeakMap<EditedFile, Map<string, PdfValue>>()

export class CopiedDestinations {
  /** The first copy of each page: links to a page that is copied several times lead there. */
  private readonly pages = new Map<number, Ref>()

  constructor(private readonly from: EditedFile) {}

  addPage(page: Ref, copy: Ref): void {
    if (!this.pages.has(page.num)) this.pages.set(page.num, copy)
  }

  /** An explicit destination in the target, where a destination's name could mean something else. */
  destination(value: PdfValue, copier: ObjectCopier): PdfValue | undefined {
    const { from } = this
    let dest = from.resolve(value)
    if (typeof dest === 'string') dest = from.resolve(this.namedDestination(dest))
    if (dest instanceof Map) dest = from.resolve(dest.get('D'))
    if (!Array.isArray(dest)) return undefined
    const [page, ...view] = dest
    const copy = page instanceof Ref && (copier.copyOf(page) ?? this.pages.get(page.num))
    return copy ? [copy, ...view.map(item => copier.copy(item))] : undefined
  }

  private namedDestination(name: string): PdfValue | undefined {
    const named = NAMED.get(this.from) ?? this.readNamedDestinations()
    NAMED.set(this.from, named)
    return named.get(name.startsWith('/') ? name : stringBytes(name))
  }

  private readNamedDestinations(): Map<string, PdfValue> {
    const { from } = this
    const { catalog } = from
    const named = new Map<string, PdfValue>()
    for (const [name, dest] of from.dict(catalog.get('Dests'))) named.set(`/${name}`, dest)
    for (const [name, dest] of nameTreeEntries(from, from.dict(catalog.get('Names')).get('Dests')))
      named.set(stringBytes(String(from.resolve(name))), dest)
    return named
  }
}
