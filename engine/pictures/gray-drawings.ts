// What pages draw by name in grey: drawings with content of their own, patterns and smooth shadings. Each
// gets a copy, once, as other pages may go on showing it in its colours.
import { ContentScanner } from '../content/content-scanner'
import { editDocument } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref, toText } from '../file/pdf-syntax'
import type { EngineHost } from '../host'
import { grayOf, graySpace } from './gray-spaces'

/** What is drawn by name; fonts are, when their letters are drawings. */
const DRAWINGS = ['XObject', 'Pattern', 'Shading', 'Font']

/** Names for the spaces that content can use without naming them in its resources. */
const PLAIN_SPACES: Record<string, string> = { '/DeviceRGB': 'VelmRGB', '/DeviceCMYK': 'VelmCMYK' }

/** Answers how many drawings had colours. */
export function turnDrawingsGray(host: EngineHost, id: string, pages: Iterable<number>): number {
  return editDocument(host, id, (file, readable) => {
    const drawings = new GrayDrawings(file, readable())
    for (const page of pages) {
      const num = host.page(id, page).objectNumber!
      const record = file.dict(new Ref(num))
      const resources = file.dict(file.inherited(record, 'Resources'))
      const gray = drawings.ofPage(resources)
      if (gray !== resources) file.set(num, new Map(record).set('Resources', gray))
    }
    return drawings.count
  })
}

class GrayDrawings {
  private readonly copies = new Map<number, PdfValue>()
  count = 0

  /** Texts and data are read from `readable`. */
  constructor(
    private readonly file: EditedFile,
    private readonly readable: EditedFile
  ) {}

  /** The resources of a page. Its pictures and its own colours are left to others. */
  ofPage(resources: PdfDict): PdfDict {
    const isPicture = (value: PdfValue) => this.readable.dict(value).get('Subtype') === '/Image'
    return this.changed(resources, DRAWINGS, value =>
      isPicture(value) ? value : this.drawing(value)
    )
  }

  /** The resources of a drawing, with the spaces that its content names now. */
  private ofDrawing(resources: PdfDict, spaces: PdfDict = new Map()): PdfDict {
    const gray = this.changed(
      resources,
      ['ColorSpace'],
      value => graySpace(this.file, this.readable, value) ?? value
    )
    const own = this.changed(gray, DRAWINGS, value => this.drawing(value))
    if (!spaces.size) return own
    return new Map(own).set(
      'ColorSpace',
      new Map([...this.readable.dict(own.get('ColorSpace')), ...spaces])
    )
  }

  /** The same dictionary when nothing in it changes. */
  private changed(dict: PdfDict, kinds: string[], change: (value: PdfValue) => PdfValue): PdfDict {
    const result = new Map(dict)
    for (const kind of kinds) {
      const entries = this.readable.dict(dict.get(kind))
      const gray = new Map(Array.from(entries, ([name, value]) => [name, change(value)]))
      if ([...entries].some(([name, value]) => gray.get(name) !== value)) result.set(kind, gray)
    }
    return [...result].some(([kind, value]) => dict.get(kind) !== value) ? result : dict
  }

  private drawing(value: PdfValue): PdfValue {
    if (!(value instanceof Ref)) return value instanceof Map ? this.shading(value) : value
    const known = this.copies.get(value.num)
    if (known) return known
    // A drawing may name itself.
    this.copies.set(value.num, value)
    const copy = this.copy(value)
    if (copy !== value) this.count++
    this.copies.set(value.num, copy)
    return copy
  }

  private copy(ref: Ref): PdfValue {
    const { readable, file } = this
    const dict = readable.dict(ref)
    const stream = readable.stream(ref)
    if (dict.get('Subtype') === '/Type3') return this.font(ref, dict)
    if (dict.get('Subtype') === '/Form' || dict.get('PatternType') === '1') {
      const resources = readable.dict(dict.get('Resources'))
      const gray = this.content(ref, resources)
      const own = this.ofDrawing(resources, gray?.spaces)
      if (!gray || (own === resources && gray.isSame)) return ref
      return file.addPacked(new Map(dict).set('Resources', own), gray.content)
    }
    const gray = this.shading(dict)
    return gray === dict ? ref : file.add(gray, stream?.data)
  }

  /** A font whose letters are drawings, such as coloured faces and flags. */
  private font(ref: Ref, dict: PdfDict): PdfValue {
    const { readable, file } = this
    const resources = readable.dict(dict.get('Resources'))
    const spaces: PdfDict = new Map()
    const letters = new Map<string, PdfValue>()
    for (const [name, letter] of readable.dict(dict.get('CharProcs'))) {
      const gray = this.content(letter, resources)
      for (const space of gray?.spaces ?? []) spaces.set(...space)
      const isSame = !gray || gray.isSame
      letters.set(name, isSame ? letter : file.addPacked(readable.dict(letter), gray.content))
    }
    const own = this.ofDrawing(resources, spaces)
    const isSame = [...readable.dict(dict.get('CharProcs'))].every(
      ([name, letter]) => letters.get(name) === letter
    )
    if (own === resources && isSame) return ref
    return file.add(new Map(dict).set('Resources', own).set('CharProcs', letters))
  }

  /** A shading, or a pattern that shows one, or a picture: what names its colour space. */
  private shading(dict: PdfDict): PdfDict {
    if (dict.has('Shading')) {
      const shading = this.drawing(dict.get('Shading')!)
      return shading === dict.get('Shading') ? dict : new Map(dict).set('Shading', shading)
    }
    const space = graySpace(this.file, this.readable, dict.get('ColorSpace'))
    return space ? new Map(dict).set('ColorSpace', space) : dict
  }

  /** What a drawing says without colours, and the spaces that it names for that. */
  private content(ref: PdfValue, resources: PdfDict) {
    const stream = this.readable.stream(ref)
    if (!stream) return null
    const text = toText(this.readable.decoded(stream))
    const spaces: PdfDict = new Map()
    const scanner = new ContentScanner(text)
    let content = ''
    let at = 0
    const put = (words: string) => {
      content += text.slice(at, scanner.start) + words
      at = scanner.end
    }
    while (scanner.next()) {
      const { op } = scanner
      if (op === 'rg' || op === 'k') put(`${grayOf(scanner.numbers(op === 'k' ? 4 : 3))} g`)
      else if (op === 'RG' || op === 'K') put(`${grayOf(scanner.numbers(op === 'K' ? 4 : 3))} G`)
      else if (op === 'cs' || op === 'CS') {
        const plain = scanner.operand()
        const name = PLAIN_SPACES[plain]
        // A drawing without resources uses those of the page.
        const space = name && resources.size ? graySpace(this.file, this.readable, plain) : null
        if (!space) continue
        spaces.set(name, space)
        put(`/${name} ${op}`)
      }
    }
    return { content: content + text.slice(at), spaces, isSame: !at }
  }
}
