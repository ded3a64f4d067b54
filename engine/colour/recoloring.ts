// Brings every colour that some objects lead to into a target space: content streams first, then the
// dictionaries, then the images. Objects change in place, so all who share one see the same.
import { byName } from '../../common/by-name'
import { ContentEdits } from '../content/content-edits'
import type { ContentScanner } from '../content/content-scanner'
import {
  type Content,
  ContentWalker,
  remappedSpace,
  resourceOf,
  type WalkState
} from '../content/content-walker'
import type { EditedFile } from '../file/edited-file'
import { decimal, eachRef, type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'
import type { SavedObject } from '../file/saved-file'
import type { PdfEngine } from '../pdf-engine'
import {
  COLOR_OPERATORS,
  convertInlineImage,
  convertOperation,
  initialColors
} from './color-operators'
import { SpaceConverter, type Target } from './color-spaces'
import type { Image } from './image-samples'
import { convertImage, type Pace, spaceOfImage } from './images'
import { convertShading } from './shadings'

type Kind = 'drawing' | 'picture' | 'shading' | 'spot' | 'group'

export interface Tally {
  changed: Record<Kind, number>
  failed: Record<Kind, number>
}

export interface Targets {
  main: Target
  /** For what only soft masks paint: a mask is made of luminosity, which must not change. */
  mask: Target
}

/** Entries whose objects are never painted as colours, by the Type or Subtype of their dictionary. */
const UNPAINTED = byName<string[]>({
  '/Catalog': ['StructTreeRoot', 'Outlines'],
  '/Page': ['Thumb'],
  '/Image': ['SMask', 'Mask']
})

/** Progress is counted in percent; the images take what the pages leave. */
const PAGES_SHARE = 40
const ALL = 100

const noCounts = () => ({ drawing: 0, picture: 0, shading: 0, spot: 0, group: 0 })

interface Route {
  spaces: SpaceConverter
  edits: ContentEdits
}

export class Recoloring {
  private readonly tally: Tally = { changed: noCounts(), failed: noCounts() }
  private readonly main: Route
  private readonly mask: Route
  private readonly walker: ContentWalker
  /** The images, shadings and groups that are painted: true for those that only masks paint. */
  private readonly painted = new Map<PdfDict, boolean>()
  /** The colour spaces that take the place of the device space which an image or shading names. */
  private readonly remapped = new Map<PdfDict, PdfValue>()
  private readonly begun = new WeakSet<Content>()
  /** Held back until the end: what is converted later must still find the old colour spaces. */
  private readonly changes = new Map<number, SavedObject>()

  constructor(
    private readonly engine: PdfEngine,
    private readonly file: EditedFile,
    targets: Targets,
    private readonly pace: Pace = async () => {},
    /** The numbers of the pages whose content stays as it is. No other object may lead to that. */
    private readonly staying = new Set<number>()
  ) {
    const route = (target: Target) => ({
      spaces: new SpaceConverter(file, target),
      edits: new ContentEdits(file, !targets.main.plate)
    })
    this.main = route(targets.main)
    this.mask = route(targets.mask)
    this.walker = new ContentWalker(file, {
      operation: (scanner, state, content) => this.operation(scanner, state, content),
      done: content => {
        this.notePainted(content.owner.get('Group'), content)
        this.routeOf(content).edits.done(content)
      },
      unreadable: () => this.tally.failed.drawing++,
      annots: () => true
    })
  }

  /** When all is converted, `isWanted` may still say no: then the file stays as it is. */
  async run(pages: PdfValue[], root: PdfValue, isWanted = () => true): Promise<Tally> {
    const { changed, failed } = this.tally
    for (const [i, page] of pages.entries()) {
      await this.pace(Math.floor((i / pages.length) * PAGES_SHARE), ALL)
      if (!this.stays(page)) this.walker.page(page)
    }
    const images = await this.convertDictionaries(root)
    for (const [i, num] of images.entries()) {
      const done = PAGES_SHARE + Math.floor((i / images.length) * (ALL - PAGES_SHARE))
      await this.convertImage(num, () => this.pace(done, ALL))
    }
    if (!isWanted()) return this.tally
    for (const [num, { value, data }] of this.changes) this.file.set(num, value, data)
    // A form that both a mask and a page paint gets the page's colours, which are written last.
    for (const { spaces, edits } of [this.mask, this.main]) {
      for (const _ of edits.writing()) {
        changed.drawing++
        await this.pace(ALL, ALL)
      }
      changed.spot += spaces.spotCount
      failed.drawing += Number(edits.hasConflict)
      failed.spot += Number(spaces.hasFailed)
    }
    return this.tally
  }

  private stays(page: PdfValue): boolean {
    return page instanceof Ref && this.staying.has(page.num)
  }

  private routeOf(content: Content): Route {
    return content.inMask ? this.mask : this.main
  }

  private spacesFor(dict: PdfDict): SpaceConverter {
    return (this.painted.get(dict) ? this.mask : this.main).spaces
  }

  private notePainted(value: PdfValue | undefined, content: Content): void {
    const dict = this.file.dict(value)
    if (!dict.size) return
    this.painted.set(dict, content.inMask && this.painted.get(dict) !== false)
    const space = dict.get('ColorSpace')
    const remapped = space && remappedSpace(this.file, content, space)
    if (remapped && remapped !== space) this.remapped.set(dict, remapped)
  }

  private operation(scanner: ContentScanner, state: WalkState, content: Content): void {
    const { file } = this
    const { spaces, edits } = this.routeOf(content)
    const { op } = scanner
    if (spaces.target.plate && !this.begun.has(content)) {
      this.begun.add(content)
      const initial = initialColors(spaces, content)
      if (initial) edits.put(content, { start: scanner.start, end: scanner.start }, initial)
    }
    const resource = (category: string) => resourceOf(file, content, category, scanner.operand())
    if (op === 'Do') this.notePainted(resource('XObject'), content)
    else if (op === 'sh') this.notePainted(resource('Shading'), content)
    else if (op === 'BI') {
      const text = convertInlineImage(this.engine, spaces, scanner, content)
      if (text) edits.put(content, scanner, text)
      if (text !== null) this.tally[text ? 'changed' : 'failed'].picture++
    } else if (COLOR_OPERATORS.has(op)) {
      if (op.length === 3) this.notePainted(file.dict(resource('Pattern')).get('Shading'), content)
      const text = convertOperation(spaces, scanner, state, content)
      if (text) edits.put(content, scanner, text)
    }
  }

  /** Answers the numbers of the images that it has met. */
  private async convertDictionaries(root: PdfValue): Promise<number[]> {
    const { file } = this
    const images: number[] = []
    // The loop also reaches what it adds.
    const numbers = new Set<number>()
    const follow = (value: PdfValue) => eachRef(value, ref => numbers.add(ref.num))
    follow(root)
    for (const num of numbers) {
      await this.pace(PAGES_SHARE, ALL)
      const object = file.object(num)
      if (!object) continue
      const dict = file.dict(object.value)
      if (this.staying.has(num)) {
        follow(dict.get('Annots') ?? [])
        continue
      }
      // Only the glyphs of a Type 3 font can have colours.
      if (dict.get('Type') === '/Font' && dict.get('Subtype') !== '/Type3') continue
      const isImage = dict.get('Subtype') === '/Image' && !!object.data
      const isXObject = isImage || dict.get('Subtype') === '/Form'
      // Pages may share their resources, and a plate shows one page.
      if (this.main.spaces.target.plate && isImage && !this.painted.has(dict)) continue
      if (isImage) images.push(num)
      else if (!this.main.spaces.target.plate) this.walker.unvisited(new Ref(num))
      const made = dict.has('ShadingType') ? this.shading(dict, object.data) : null
      const value = made?.value ?? this.converted(object.value)
      if (value !== object.value) this.changes.set(num, { value, data: made?.data ?? object.data })
      const skipped = UNPAINTED.get(String(dict.get(isXObject ? 'Subtype' : 'Type')))
      if (!skipped) follow(value)
      else for (const [key, item] of file.dict(value)) if (!skipped.includes(key)) follow(item)
    }
    return images
  }

  /** The value with all that lies directly in it converted; the same one when nothing changes. */
  private converted(value: PdfValue): PdfValue {
    if (Array.isArray(value)) {
      const list = typeof value[0] === 'string' && value[0][0] === '/' ? this.special(value) : value
      const items = list.map(item => this.converted(item))
      return items.every((item, i) => item === list[i]) ? list : items
    }
    if (!(value instanceof Map)) return value
    const shading = value.has('ShadingType') && this.shading(value)
    if (shading) return shading.value
    let dict = value
    for (const [key, item] of value) {
      const made = this.converted(this.entry(value, key, item))
      if (made !== item) dict = new Map(dict).set(key, made)
    }
    return dict
  }

  private special(space: PdfValue[]): PdfValue[] {
    return this.main.spaces.special(space)
  }

  /** The entries that name a colour space, or hold a colour of a group's. */
  private entry(dict: PdfDict, key: string, value: PdfValue): PdfValue {
    const { file } = this
    if (key === 'ColorSpace') {
      const found = file.resolve(value)
      if (found instanceof Map) return this.namedSpaces(found) ?? value
      const spaces = this.spacesFor(dict)
      return spaces !== this.main.spaces && spaces.changes(value)
        ? spaces.special(file.list(value))
        : value
    }
    if (key === 'CS' && dict.get('S') === '/Transparency') {
      const spaces = this.spacesFor(dict)
      if (!spaces.conversionOf(value)) return value
      this.tally.changed.group++
      return spaces.device.name
    }
    if (key === 'BC' && dict.has('G')) {
      const group = file.dict(file.dict(dict.get('G')).get('Group'))
      const conversion = this.spacesFor(group).conversionOf(group.get('CS'))
      return conversion?.solid(file.numbers(value)).map(decimal) ?? value
    }
    return value
  }

  /** The ColorSpace resources without the spaces that converted content no longer names. */
  private namedSpaces(old: PdfDict): PdfDict | null {
    const { spaces, edits } = this.main
    const { failed } = this.tally
    // What could not be converted may still name them.
    if (failed.drawing || failed.picture || edits.hasConflict) return null
    const gone = [...old].filter(([, space]) => spaces.conversionOf(space))
    if (!gone.length) return null
    const dict = new Map(old)
    for (const [name] of gone)
      if (/^Default(Gray|RGB|CMYK)$/.test(name)) dict.delete(name)
      else dict.set(name, spaces.device.name)
    return dict
  }

  /** Null when its own colours stay. */
  private shading(value: PdfDict, data?: Uint8Array): SavedObject | null {
    const spaces = this.spacesFor(value)
    const conversion = spaces.conversionOf(this.remapped.get(value) ?? value.get('ColorSpace'))
    if (!conversion) return null
    try {
      const made = convertShading(spaces, conversion, { value, data })
      this.tally.changed.shading++
      return made
    } catch {
      this.tally.failed.shading++
      return { value, data }
    }
  }

  private async convertImage(num: number, pause: () => Promise<void>): Promise<void> {
    await pause()
    const image = this.file.object(num) as Image
    const spaces = this.spacesFor(image.value)
    const space = this.remapped.get(image.value) ?? spaceOfImage(this.file, image)
    const conversion = spaces.conversionOf(space)
    if (!conversion) {
      if (spaces.changes(space)) this.tally.changed.picture++
      return
    }
    const made = await convertImage(this.engine, spaces, conversion, image, pause)
    if (made) this.changes.set(num, made)
    // Left on a plate, its colours would be read as inks.
    else if (spaces.target.plate) this.changes.set(num, { value: 'null' })
    this.tally[made ? 'changed' : 'failed'].picture++
  }
}
