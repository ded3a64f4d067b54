// Turns a page's resources grey: form XObjects, patterns, shadings and Type 3 fonts. Each is
// copied, once, because other pages may go on showing it in colour.
import { ContentScanner } from '../content/content-scanner'
import { editDocument } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref, toText } from '../file/pdf-syntax'
import type { EngineHost } from '../host'
import { grayColorSpace, grayOf } from './gray-color-spaces'

/** The resource categories that can carry colour. Of fonts, only Type 3 fonts do. */
const PAINTED_KINDS = ['XObject', 'Pattern', 'Shading', 'Font']

/**
 * Resource names for the grey stand-ins of device colour spaces, which need no resource themselves.
 */
const DEVICE_SPACES: Record<string, string> = { '/DeviceRGB': 'VelmRGB', '/DeviceCMYK': 'VelmCMYK' }

/** Returns how many resources had colour. */
export function turnResourcesGray(host: EngineHost, id: string, pages: Iterable<number>): number {
  return editDocument(host, id, file => {
    const converter = new GrayResources(file)
    for (const page of pages) {
      const num = host.page(id, page).objectNumber!
      const pageDict = file.dict(new Ref(num))
      const resources = file.dict(file.inherited(pageDict, 'Resources'))
      const gray = converter.ofPage(resources)
      if (gray !== resources) file.set(num, new Map(pageDict).set('Resources', gray))
    }
    return converter.count
  })
}

class GrayResources {
  private readonly copies = new Map<number, PdfValue>()
  count = 0

  constructor(private readonly file: EditedFile) {}

  /** The resources of a page. Its images and its own content stream are converted by the caller. */
  ofPage(resources: PdfDict): PdfDict {
    const isImage = (value: PdfValue) => this.file.dict(value).get('Subtype') === '/Image'
    return this.changed(resources, PAINTED_KINDS, value =>
      isImage(value) ? value : this.resource(value)
    )
  }

  /** The resources of a form, pattern or font, plus the colour spaces its converted content names. */
  private ofStream(resources: PdfDict, spaces: PdfDict = new Map()): PdfDict {
    const gray = this.changed(
      resources,
      ['ColorSpace'],
      value => grayColorSpace(this.file, value) ?? value
    )
    const own = this.changed(gray, PAINTED_KINDS, value => this.resource(value))
    if (!spaces.size) return own
    return new Map(own).set(
      'ColorSpace',
      new Map([...this.file.dict(own.get('ColorSpace')), ...spaces])
    )
  }

  /** The same dictionary when nothing in it changes. */
  private changed(dict: PdfDict, kinds: string[], change: (value: PdfValue) => PdfValue): PdfDict {
    const result = new Map(dict)
    for (const kind of kinds) {
      const entries = this.file.dict(dict.get(kind))
      const gray = new Map(Array.from(entries, ([name, value]) => [name, change(value)]))
      if ([...entries].some(([name, value]) => gray.get(name) !== value)) result.set(kind, gray)
    }
    return [...result].some(([kind, value]) => dict.get(kind) !== value) ? result : dict
  }

  private resource(value: PdfValue): PdfValue {
    if (!(value instanceof Ref)) return value instanceof Map ? this.shading(value) : value
    const known = this.copies.get(value.num)
    if (known) return known
    // A form XObject may refer to itself.
    this.copies.set(value.num, value)
    const copy = this.copy(value)
    if (copy !== value) this.count++
    this.copies.set(value.num, copy)
    return copy
  }

  private copy(ref: Ref): PdfValue {
    const { file } = this
    const dict = file.dict(ref)
    const stream = file.stream(ref)
    if (dict.get('Subtype') === '/Type3') return this.font(ref, dict)
    if (dict.get('Subtype') === '/Form' || dict.get('PatternType') === '1') {
      const resources = file.dict(dict.get('Resources'))
      const gray = this.content(ref, resources)
      const own = this.ofStream(resources, gray?.spaces)
      if (!gray || (own === resources && gray.isSame)) return ref
      return file.addCompressed(new Map(dict).set('Resources', own), gray.content)
    }
    const gray = this.shading(dict)
    return gray === dict ? ref : file.add(gray, stream?.data)
  }

  /** A Type 3 font, whose glyph procedures may set colours, as emoji do. */
  private font(ref: Ref, dict: PdfDict): PdfValue {
    const { file } = this
    const resources = file.dict(dict.get('Resources'))
    const spaces: PdfDict = new Map()
    const charProcs = new Map<string, PdfValue>()
    for (const [name, charProc] of file.dict(dict.get('CharProcs'))) {
      const gray = this.content(charProc, resources)
      for (const space of gray?.spaces ?? []) spaces.set(...space)
      const isSame = !gray || gray.isSame
      charProcs.set(name, isSame ? charProc : file.addCompressed(file.dict(charProc), gray.content))
    }
    const own = this.ofStream(resources, spaces)
    const isSame = [...file.dict(dict.get('CharProcs'))].every(
      ([name, charProc]) => charProcs.get(name) === charProc
    )
    if (own === resources && isSame) return ref
    return file.add(new Map(dict).set('Resources', own).set('CharProcs', charProcs))
  }

  /** A shading, a shading pattern or an image: whatever has a ColorSpace entry. */
  private shading(dict: PdfDict): PdfDict {
    if (dict.has('Shading')) {
      const shading = this.resource(dict.get('Shading')!)
      return shading === dict.get('Shading') ? dict : new Map(dict).set('Shading', shading)
    }
    const space = grayColorSpace(this.file, dict.get('ColorSpace'))
    return space ? new Map(dict).set('ColorSpace', space) : dict
  }

  /** A content stream with grey colour operators, and the colour spaces that these name. */
  private content(ref: PdfValue, resources: PdfDict) {
    const stream = this.file.stream(ref)
    if (!stream) return null
    const text = toText(this.file.decoded(stream))
    const spaces: PdfDict = new Map()
    const scanner = new ContentScanner(text)
    let content = ''
    let at = 0
    const put = (operation: string) => {
      content += text.slice(at, scanner.start) + operation
      at = scanner.end
    }
    while (scanner.next()) {
      const { op } = scanner
      if (op === 'rg' || op === 'k') put(`${grayOf(scanner.numbers(op === 'k' ? 4 : 3))} g`)
      else if (op === 'RG' || op === 'K') put(`${grayOf(scanner.numbers(op === 'K' ? 4 : 3))} G`)
      else if (op === 'cs' || op === 'CS') {
        const deviceSpace = scanner.operand()
        const name = DEVICE_SPACES[deviceSpace]
        // A form XObject without resources uses those of the page.
        const space = name && resources.size ? grayColorSpace(this.file, deviceSpace) : null
        if (!space) continue
        spaces.set(name, space)
        put(`/${name} ${op}`)
      }
    }
    return { content: content + text.slice(at), spaces, isSame: !at }
  }
}
