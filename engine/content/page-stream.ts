// A page's content stream as stored in the file, parsed into objects, together with its resources.

import { decodeName, dictionary, type EditedFile, named } from '../file/edited-file'
import {
  decimal,
  type PdfDict,
  type PdfValue,
  Ref,
  readValue,
  writeValue
} from '../file/pdf-syntax'
import { ContentScanner } from './content-scanner'
import { type GraphicsObject, PageContent } from './page-content'
import { usedNames } from './resource-names'

const hasRef = (value: PdfValue): boolean =>
  value instanceof Ref ||
  (value instanceof Map && [...value.values()].some(hasRef)) ||
  (Array.isArray(value) && value.some(hasRef))

/** By kind and name. */
export type Resources = Map<string, PdfDict>

export class PageStream {
  readonly content: PageContent
  readonly resources: Resources
  private entries: PdfDict
  private readonly alphaStates = new Map<string, string>()

  constructor(
    readonly file: EditedFile,
    private readonly page: Ref
  ) {
    this.entries = file.dict(page)
    const resources = file.dict(this.entry('Resources'))
    this.resources = new Map(
      Array.from(resources, ([kind, entries]) => [kind, new Map(file.dict(entries))])
    )
    this.content = this.read(file.joined(this.entries.get('Contents')))
  }

  /** An entry of the page, its own or one that it inherits. */
  entry(key: string): PdfValue | undefined {
    return this.file.inherited(this.entries, key)
  }

  /** Changes an entry of the page, which is written with its content stream. */
  setEntry(key: string, value: PdfValue): void {
    this.entries = new Map(this.entries).set(key, value)
  }

  /** Parses a content stream that uses the page's resources. */
  read(text: string): PageContent {
    const { file, resources } = this
    const find = (kind: string, name: string) =>
      file.dict(named(resources.get(kind) ?? new Map(), name))
    return new PageContent(text, {
      kindOf: name => file.resolve(find('XObject', name).get('Subtype')) as string | undefined,
      alphasOf: name => {
        const state = find('ExtGState', name)
        const [fill, stroke] = ['ca', 'CA'].map(key => file.resolve(state.get(key)))
        return [fill ? Number(fill) : undefined, stroke ? Number(stroke) : undefined]
      },
      isMasked: name => {
        const mask = file.resolve(find('ExtGState', name).get('SMask'))
        return mask === undefined ? undefined : mask !== '/None'
      }
    })
  }

  /** The tag and property list of a BMC or BDC operation. */
  propertiesOf(operation: string): { tag: string; properties: PdfDict } {
    const scan = new ContentScanner(operation)
    scan.next()
    const operand = scan.operand()
    if (scan.op !== 'BDC') return { tag: operand, properties: new Map() }
    const value = operand.startsWith('/')
      ? named(this.resources.get('Properties') ?? new Map(), operand)
      : readValue(operand, 0)?.value
    return { tag: scan.operand(1), properties: this.file.dict(value) }
  }

  /** The operation that opens a marked-content sequence. */
  opening(tag: string, properties: PdfDict): string {
    if (!properties.size) return `${tag} BMC`
    // A content stream can't refer to objects (ISO 32000-1, 14.6.2).
    const isInline = !hasRef(properties)
    return `${tag} ${isInline ? writeValue(properties) : this.add('Properties', properties)} BDC`
  }

  /** Adds a resource and returns its name operand. */
  add(kind: string, value: PdfValue): string {
    const entries = this.resources.get(kind) ?? new Map()
    let i = entries.size
    while (entries.has(`Velm${kind}${i}`)) i++
    this.resources.set(kind, entries.set(`Velm${kind}${i}`, value))
    return `/Velm${kind}${i}`
  }

  /** The name operand of an ExtGState with these constant alphas. */
  alphaState([fill, stroke]: readonly [number, number]): string {
    const key = `${fill} ${stroke}`
    if (!this.alphaStates.has(key)) {
      const state = dictionary({ ca: decimal(fill), CA: decimal(stroke) })
      this.alphaStates.set(key, this.add('ExtGState', state))
    }
    return this.alphaStates.get(key)!
  }

  /** Wraps operators in a form XObject and returns the Do that paints it. */
  asForm(operators: string): string {
    const form: PdfDict = new Map<string, PdfValue>([
      ['Type', '/XObject'],
      ['Subtype', '/Form'],
      ['BBox', this.entry('MediaBox') ?? ['0', '0', '612', '792']],
      ['Resources', new Map(this.resources)]
    ])
    return `${this.add('XObject', this.file.addCompressed(form, operators))} Do`
  }

  /**
   * The Do of a form XObject, with a copy that is a transparency group; undefined when it is one already.
   * Only a group takes an alpha as a whole, whatever its content sets (ISO 32000-1, 11.6.6).
   */
  asGroup(object: GraphicsObject): string | undefined {
    const { file } = this
    const form = file.stream(this.xobjectOf(object))
    if (!form || file.dict(form.value).has('Group')) return undefined
    const group = new Map(file.dict(form.value)).set('Group', dictionary({ S: '/Transparency' }))
    return `${this.add('XObject', file.add(group, form.data))} Do`
  }

  /** The XObject that an object's Do paints. */
  xobjectOf({ op, at, end }: GraphicsObject): PdfValue | undefined {
    const [name] = /\/[^\s/%]*/.exec(this.content.text.slice(at, end)) ?? []
    return op === 'Do' && name ? named(this.resources.get('XObject') ?? new Map(), name) : undefined
  }

  /** Replaces the page's content stream. */
  set(text: string, resources = this.resources): void {
    const { file } = this
    const gone = usedNames(file, this.content.text, resources)
    for (const name of usedNames(file, text, resources)) gone.delete(name)
    // Resources that are no longer used are dropped, so that deleted content leaves the file.
    const left = Array.from(resources, ([kind, all]): [string, PdfDict] => [
      kind,
      new Map([...all].filter(([name]) => !gone.has(`${kind}/${decodeName(name)}`)))
    ])
    const changed = new Map(this.entries)
    changed.set('Contents', text ? file.addCompressed(new Map(), text) : [])
    changed.set('Resources', new Map(left))
    file.set(this.page.num, changed)
  }
}
