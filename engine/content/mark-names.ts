// Other programs say with a name what kind of page mark something is. PDFium tells only of texts and numbers
// in marks, so such names are read from the words of the page.

import { readableFile } from '../file/document-edit'
import { type EditedFile, named, plainName } from '../file/edited-file'
import { Ref, readValue } from '../file/pdf-syntax'
import type { EngineHost } from '../host'
import { ContentScanner } from './content-scanner'
import { openMarks } from './page-content'
import { PageDrawing } from './page-drawing'

export class MarkNames {
  private file: EditedFile | undefined
  private page = -1
  private drawing: PageDrawing | undefined

  constructor(
    private readonly host: EngineHost,
    private readonly id: string
  ) {}

  /** What the mark says under this key; undefined when its words can't be found. */
  find(page: number, object: number, mark: number, key: string): string | undefined {
    const { host, id } = this
    if (this.page !== page) {
      this.file ??= readableFile(host, id)
      this.drawing = new PageDrawing(this.file, new Ref(host.page(id, page).objectNumber!))
      this.page = page
    }
    const { content, resources, file } = this.drawing!
    const words = openMarks(content.parts[object]?.mark)[mark]
    if (!words) return undefined
    const scan = new ContentScanner(content.text.slice(words.start, words.end))
    scan.next()
    const operand = scan.operand()
    const entries = operand.startsWith('/')
      ? named(resources.get('Properties') ?? new Map(), operand)
      : readValue(operand, 0)?.value
    const value = file.resolve(file.dict(entries).get(key))
    return typeof value === 'string' ? plainName(value.slice(1)) : undefined
  }
}
