// The package of a Word document: its parts, and how they name one another (ECMA-376, part 2).
import { byName } from '../../../common/by-name'
import { TooLarge, unzip } from '../../../common/unzip'
import { readXml, type XmlElement } from '../../../common/xml-reader'
import { StoredPictures } from './stored-pictures'
import type { HeaderPart } from './word-sections'
import { all, first, withUsualPrefixes } from './word-xml'

const MOST_BYTES = 400_000_000
/** As a tree, a part takes some fifty times as much memory. Long books have less than ten million. */
const LARGEST_PART = 40_000_000

const PICTURE_TYPES = byName<string>({
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  bmp: 'image/bmp',
  webp: 'image/webp',
  svg: 'image/svg+xml'
})

const DAMAGED = 'It may be damaged or need a password.'

interface Relation {
  type: string
  target: string
  isOutside: boolean
}

/** By id. */
type Relations = Map<string, Relation>

const folderOf = (path: string) => path.slice(0, path.lastIndexOf('/') + 1)

function unpacked(bytes: Uint8Array): Map<string, Uint8Array> {
  try {
    return unzip(bytes, name => !/(^|\/)(embeddings|fonts)\//.test(name), MOST_BYTES)
  } catch (failure) {
    throw failure instanceof TooLarge ? failure : new Error(DAMAGED)
  }
}

/** Its ids are those of the main part, which holds the text. */
export class WordPackage {
  readonly #files: Map<string, Uint8Array>
  readonly #main: string
  readonly #relations: Relations
  /** By type. */
  readonly #parts = new Map<string, XmlElement | null>()
  readonly #pictures = new StoredPictures()

  constructor(bytes: Uint8Array) {
    this.#files = unpacked(bytes)
    const main = [...this.#relationsOf('').values()].find(({ type }) =>
      type.endsWith('/officeDocument')
    )
    this.#main = main?.target.replace(/^\//, '') ?? 'word/document.xml'
    this.#relations = this.#relationsOf(this.#main)
  }

  /** Fails for what is no Word document. */
  body(): XmlElement {
    const body = first(this.#read(this.#main), 'body')
    if (!body) throw new Error(DAMAGED)
    return body
  }

  /** The part that the document names as its styles, its numbering and so on. */
  part(type: string): XmlElement | null {
    const known = this.#parts.get(type)
    if (known !== undefined) return known
    const relation = [...this.#relations.values()].find(it => it.type.endsWith(`/${type}`))
    const part = relation ? this.#read(this.#resolve(relation.target)) : null
    this.#parts.set(type, part)
    return part
  }

  /** The part that the document's text refers to, such as a header or a chart. */
  linked(id: string): HeaderPart | null {
    const relation = this.#relations.get(id)
    const path = relation && this.#resolve(relation.target)
    const root = path && this.#read(path)
    if (!root) return null
    const relations = this.#relationsOf(path)
    return { root, picture: picture => this.picture(picture, relations) }
  }

  /** Where a link leads. */
  target(id: string): string | undefined {
    return this.#relations.get(id)?.target
  }

  /** The address of a picture for a page of markup; null for one that isn't stored, or in no format of the web. */
  picture(id: string, relations = this.#relations): string | null {
    const { target, isOutside } = relations.get(id) ?? { target: '', isOutside: true }
    const bytes = isOutside ? undefined : this.#files.get(this.#resolve(target))
    const type = PICTURE_TYPES.get(/\w*$/.exec(target)![0].toLowerCase())
    return bytes && type ? this.#pictures.add(type, bytes) : null
  }

  #resolve(target: string): string {
    const steps: string[] = []
    const path = target.startsWith('/') ? target : folderOf(this.#main) + target
    for (const step of path.split('/'))
      if (step === '..') steps.pop()
      else if (step && step !== '.') steps.push(step)
    return steps.join('/')
  }

  #read(path: string): XmlElement | null {
    const part = this.#files.get(path)
    if (part && part.length > LARGEST_PART) throw new TooLarge()
    return part ? withUsualPrefixes(readXml(part)) : null
  }

  #relationsOf(path: string): Relations {
    const name = path.slice(folderOf(path).length)
    const list = this.#read(`${folderOf(path)}_rels/${name}.rels`)
    return new Map(
      all(list, 'Relationship').map(({ attributes }) => [
        attributes.get('Id') ?? '',
        {
          type: attributes.get('Type') ?? '',
          target: attributes.get('Target') ?? '',
          isOutside: attributes.get('TargetMode') === 'External'
        }
      ])
    )
  }
}
