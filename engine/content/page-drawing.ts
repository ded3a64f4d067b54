// What a page shows, as it stands in the file: its content, taken apart by objects, and the resources that
// the names in it stand for.

import { type EditedFile, named, plainName } from '../file/edited-file'
import type { PdfDict, PdfValue, Ref } from '../file/pdf-syntax'
import { usedNames } from './content-names'
import { PageContent } from './page-content'

/** By kind and name. */
export type Resources = Map<string, PdfDict>

export class PageDrawing {
  readonly content: PageContent
  readonly resources: Resources
  private readonly entries: PdfDict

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

  /** Takes content apart that names the page's resources. */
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
      }
    })
  }

  /** Adds a resource; answers its name as content writes it. */
  add(kind: string, value: PdfValue): string {
    const entries = this.resources.get(kind) ?? new Map()
    let i = entries.size
    while (entries.has(`Velm${kind}${i}`)) i++
    this.resources.set(kind, entries.set(`Velm${kind}${i}`, value))
    return `/Velm${kind}${i}`
  }

  /** Closes words off in a form of their own; answers words that draw it. */
  asForm(words: string): string {
    const form: PdfDict = new Map<string, PdfValue>([
      ['Type', '/XObject'],
      ['Subtype', '/Form'],
      ['BBox', this.entry('MediaBox') ?? ['0', '0', '612', '792']],
      ['Resources', new Map(this.resources)]
    ])
    return `${this.add('XObject', this.file.addPacked(form, words))} Do`
  }

  /** Puts other content in the place of this one. */
  set(text: string, resources = this.resources): void {
    const { file } = this
    const gone = usedNames(file, this.content.text, resources)
    for (const name of usedNames(file, text, resources)) gone.delete(name)
    // What the page no longer shows mustn't stay in the file for its sake.
    const left = Array.from(resources, ([kind, all]): [string, PdfDict] => [
      kind,
      new Map([...all].filter(([name]) => !gone.has(`${kind}/${plainName(name)}`)))
    ])
    const changed = new Map(this.entries)
    changed.set('Contents', text ? file.addPacked(new Map(), text) : [])
    changed.set('Resources', new Map(left))
    file.set(this.page.num, changed)
  }
}
