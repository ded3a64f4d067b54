// Other programs give an artifact's /Subtype as a name object. PDFium exposes only strings and
// numbers of a property list, so such names are read from the content stream.

import { readableFile } from '../file/document-edit'
import { decodeName, type EditedFile, named } from '../file/edited-file'
import { Ref, readValue } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { ContentScanner } from './content-scanner'
import { openMarks } from './page-content'
import { PageStream } from './page-stream'

export class MarkNames {
  private file: EditedFile | undefined
  private page = -1
  private stream: PageStream | undefined

  constructor(private readonly doc: OpenDocument) {}

  /** The name under `key` in the mark's property list; undefined when it can't be found. */
  find(page: number, object: number, mark: number, key: string): string | undefined {
    const { doc } = this
    if (this.page !== page) {
      this.file ??= readableFile(doc)
      this.stream = new PageStream(this.file, new Ref(doc.page(page).objectNumber))
      this.page = page
    }
    const { content, resources, file } = this.stream!
    const sequence = openMarks(content.objects[object]?.mark)[mark]
    if (!sequence) return undefined
    const scan = new ContentScanner(content.text.slice(sequence.start, sequence.end))
    scan.next()
    const operand = scan.operand()
    const entries = operand.startsWith('/')
      ? named(resources.get('Properties') ?? new Map(), operand)
      : readValue(operand, 0)?.value
    const value = file.resolve(file.dict(entries).get(key))
    return typeof value === 'string' ? decodeName(value.slice(1)) : undefined
  }
}
