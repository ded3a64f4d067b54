// Cuts pagination artifacts out of content streams without loading the page. That is safe for a
// marked-content sequence that leaves the graphics state as it found it, as our own do.
import { ContentScanner } from '../content/content-scanner'
import { usedNames } from '../content/resource-names'
import { decodeName, type EditedFile, named } from '../file/edited-file'
import {
  isStringToken,
  type PdfDict,
  type PdfValue,
  type Ref,
  readValue,
  textOfString
} from '../file/pdf-syntax'
import { type ResourceChanges, resourceChanger } from './shared-resources'

const PAINTING = new Set('Tj TJ \' " Do BI sh f F f* B B* b b* S s'.split(' '))
/** Operators that change no graphics state, even outside q and Q. */
const STATELESS = new Set(['q', 'Do', 'BMC', 'BDC', 'EMC'])
/** What `isolateState` puts around balanced content. */
const [SAVE, RESTORE] = ['q\n', '\nQ\n']

interface Cut {
  kept: string
  removed: string
  /** How many page objects were removed. */
  count: number
}

export class ArtifactCutter {
  private readonly changers = new Map<string, (page: PdfDict) => PdfValue>()

  constructor(
    private readonly file: EditedFile,
    private readonly subtypes: string[]
  ) {}

  /** Answers how many objects left the page; null, and no change, when some can't be cut out. */
  cutFrom(page: Ref): number | null {
    const { file } = this
    const dict = new Map(file.dict(page))
    const resources = file.dict(file.inherited(dict, 'Resources'))
    const streams: { ref: PdfValue; text: string }[] = []
    let removed = ''
    let count = 0
    const parts = file.items(dict.get('Contents')).map(ref => ({ ref, text: file.joined(ref) }))
    const cuts = parts.map(({ text }) => this.cut(text, resources))
    if (cuts.includes(null)) return null
    for (const [i, cut] of (cuts as Cut[]).entries()) {
      removed += cut.removed
      count += cut.count
      if (!cut.removed) streams.push(parts[i])
      else if (cut.kept.trim())
        streams.push({ ref: file.addCompressed(new Map(), cut.kept), text: cut.kept })
    }
    if (!removed) return 0
    // Nothing follows the page's own content any more, so it needs no isolation.
    while (streams[0]?.text === SAVE && streams.at(-1)!.text === RESTORE) {
      streams.shift()
      streams.pop()
    }
    const gone = this.orphans(removed, streams.map(({ text }) => text).join('\n'), resources)
    if (gone.length) dict.set('Resources', this.without(gone, resources)(dict))
    const contents = streams.map(({ ref }) => ref)
    file.set(page.num, dict.set('Contents', contents))
    return count
  }

  private cut(text: string, resources: PdfDict): Cut | null {
    if (!text.includes('/Artifact')) return { kept: text, removed: '', count: 0 }
    const cut: Cut = { kept: '', removed: '', count: 0 }
    const scan = new ContentScanner(text)
    let at = 0
    while (scan.next()) {
      if (scan.op !== 'BDC' || !this.isWanted(scan, resources)) continue
      const { start } = scan
      const count = skipSequence(scan)
      if (count === null) return null
      cut.kept += `${text.slice(at, start)}\n`
      cut.removed += `${text.slice(start, scan.end)}\n`
      cut.count += count
      at = scan.end
    }
    cut.kept += text.slice(at)
    // The operands of a BDC may stand at the end of one stream, and the operator in the next.
    return text.includes('/Artifact', scan.end) ? null : cut
  }

  private isWanted(scan: ContentScanner, resources: PdfDict): boolean {
    if (scan.operand(1) !== '/Artifact') return false
    const { file } = this
    const operand = scan.operand()
    const properties = operand.startsWith('/')
      ? named(file.dict(resources.get('Properties')), operand)
      : readValue(operand, 0)?.value
    const subtype = file.resolve(file.dict(properties).get('Subtype'))
    if (typeof subtype !== 'string') return false
    return this.subtypes.includes(
      isStringToken(subtype) ? textOfString(subtype) : decodeName(subtype.slice(1))
    )
  }

  /** The resources that only the removed content used, as "Kind/Name". */
  private orphans(removed: string, kept: string, resources: PdfDict): string[] {
    const names = [...usedNames(this.file, removed, resources)]
    // Our own names are written without escapes, which spares reading the page's operators.
    const isSurelyGone = (name: string) =>
      name.includes('/VelmMark') && !kept.includes(name.slice(name.indexOf('/')))
    if (names.every(isSurelyGone)) return names
    const used = usedNames(this.file, kept, resources)
    return names.filter(name => !used.has(name))
  }

  private without(gone: string[], resources: PdfDict): (page: PdfDict) => PdfValue {
    const key = gone.join(' ')
    if (!this.changers.has(key)) {
      const changes: ResourceChanges = new Map()
      for (const [kind, entries] of resources)
        for (const name of this.file.dict(entries).keys())
          if (gone.includes(`${kind}/${decodeName(name)}`))
            changes.set(kind, (changes.get(kind) ?? new Map()).set(name, null))
      this.changers.set(key, resourceChanger(this.file, changes))
    }
    return this.changers.get(key)!
  }
}

/**
 * Reads on to the EMC of the sequence that was just begun, and counts its objects. Null when it doesn't
 * end in this stream, or what follows may depend on its state.
 */
function skipSequence(scan: ContentScanner): number | null {
  let [marks, saved, count] = [1, 0, 0]
  while (scan.next()) {
    const { op } = scan
    if (!saved && !STATELESS.has(op)) return null
    if (op === 'q') saved++
    else if (op === 'Q') saved--
    else if (op === 'BMC' || op === 'BDC') marks++
    else if (op === 'EMC' && !--marks) return saved ? null : count
    else if (PAINTING.has(op)) count++
  }
  return null
}
