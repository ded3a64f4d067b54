// Whether the pages still look as they were signed, without what the rule lists as added. A comparison of objects
// proves nothing where it reads a value in another way than PDFium, which draws the pages. So those that changed
// objects can reach are drawn, as they were and as they are.
import { equal } from '../../common/crypto/bytes'
import { withAnnots, withHidden } from '../annots/layered-annots'
import { decodeName, type EditedFile } from '../file/edited-file'
import { eachRef, type PdfDict, type PdfValue, Ref, writeValue } from '../file/pdf-syntax'
import { openSaved } from '../file/saved-file'
import type { OpenDocument } from '../open-document'
import { render } from '../reading/rendering'
import type { PagePixels } from '../types'
import { annotsOf, type Difference, namesOn, pageTree, type TreeNode } from './changes'
import { DEFAULT_SPACE, type UsedNames } from './resources'
import type { Change } from './rule'

/** A revision, as PDFium has written its objects. */
export class WrittenRevision {
  private treeNow?: TreeNode[]
  private namedNow?: Set<number>
  private places?: Map<number, [start: number, end: number]>

  constructor(
    readonly file: EditedFile,
    readonly bytes: Uint8Array
  ) {}

  get tree(): TreeNode[] {
    this.treeNow ??= pageTree(this.file)
    return this.treeNow
  }

  /** The numbers in all references, be there an object or not. */
  get named(): Set<number> {
    this.namedNow ??= this.namedBeside([])
    return this.namedNow
  }

  /** Those in all objects but these. */
  namedBeside(objects: number[]): Set<number> {
    const [named, passed] = [new Set<number>(), new Set(objects)]
    for (let num = 1; num < this.file.size; num++)
      if (!passed.has(num))
        eachRef(this.file.object(num)?.value ?? 'null', ref => named.add(ref.num))
    return named
  }

  /** The object of this number in the words of PDFium, which spells equal ones alike. */
  source(num: number): Uint8Array {
    this.places ??= this.findPlaces()
    return this.bytes.subarray(...(this.places.get(num) ?? [0, 0]))
  }

  private findPlaces(): Map<number, [start: number, end: number]> {
    const saved = openSaved(this.bytes)
    const starts: [start: number, num: number][] = []
    for (let num = 1; num < saved.size; num++) {
      const entry = saved.entryOf(num)
      if (entry && 'at' in entry) starts.push([entry.at, num])
    }
    starts.sort(([a], [b]) => a - b)
    const end = (i: number) => starts[i + 1]?.[0] ?? saved.startxref
    return new Map(starts.map(([start, num], i) => [num, [start, end(i)]]))
  }
}

/** The entries of a page that PDFium draws by, beside its resources and annotations. */
const PAINTED = ['Type', 'Contents', 'Group', 'UserUnit', 'MediaBox', 'CropBox', 'Rotate']
/** By these it finds the pages. */
const TREE = ['Type', 'Count', 'Kids', 'Parent']
/** These lead from an annotation to others, and to the pages. */
const LEADING_AWAY = ['Parent', 'P', 'Popup', 'IRT', 'A', 'AA', 'Dest', 'Kids']
/** What a field without an appearance is drawn from: its own entries or those above it, and the form's. */
const FIELD_LOOKS = ['FT', 'Ff', 'V', 'DA', 'Q', 'Opt', 'MaxLen', 'MK']
const MOST_LEVELS = 50
const FORM_LOOKS = ['DA', 'DR', 'NeedAppearances']

/** What shows on a page because it was added. */
const ADDED: Change[] = [
  'answers',
  'ticks',
  'calculated',
  'changedAnswers',
  'signatures',
  'emptySignatureFields',
  'comments'
]

/** Whether the pages look the same in both revisions, without what these differences list. */
export function looksAsSigned(
  old: WrittenRevision,
  now: WrittenRevision,
  differences: Difference[],
  open: () => [signed: OpenDocument, now: OpenDocument]
): boolean {
  const listed = new Set(
    differences.flatMap(({ change, annot }) => (annot && ADDED.includes(change) ? annot : []))
  )
  const isListed = (annot: PdfValue) =>
    listed.has(annot instanceof Ref ? annot.num : (annot as PdfDict))
  const pages = pagesToDraw(old, now, isListed)
  if (!pages.length) return true
  const [signed, current] = open()
  const hidden = ({ file, tree }: WrittenRevision, page: number) => {
    const annots = annotsOf(file, tree.find(node => node.isPage && node.page === page)!)
    return [...annots.keys()].filter(at => isListed(annots[at]))
  }
  return pages.every(page => {
    const scale = Math.sqrt(PIXELS / (signed.geo(page).w * signed.geo(page).h))
    const before = pictureOf(signed, page, hidden(old, page), scale)
    const after = pictureOf(current, page, hidden(now, page), scale)
    return before.w === after.w && before.h === after.h && equal(before.data, after.data)
  })
}

/** The pages that PDFium may draw otherwise than before, because it reads another object on the way. */
function pagesToDraw(
  old: WrittenRevision,
  now: WrittenRevision,
  isListed: (annot: PdfValue) => boolean
): number[] {
  const isReached = reachOf(now.file, num => !equal(old.source(num), now.source(num)))
  const nodes = [old, now].map(({ file, tree }) =>
    tree.flatMap(({ ref, isPage }) => {
      const node = found(file, ref)
      return node instanceof Map && !isPage ? TREE.map(key => node.get(key) ?? 'null') : []
    })
  )
  const isTreeChanged = writeValue(nodes[0]) !== writeValue(nodes[1])
  return now.tree.flatMap((node, i) => {
    if (!node.isPage) return []
    const signed = old.tree[i]
    const before = drawnFrom(old.file, signed, isListed, () => true)
    const after = drawnFrom(now.file, node, isListed, usedOn(old.file, signed))
    const isSame = writeValue(before) === writeValue(after) && !isReached(after)
    return isTreeChanged || !isSame ? node.page : []
  })
}

/** What PDFium finds behind a reference: nothing, where that only leads to another one. */
function found(file: EditedFile, value: PdfValue | undefined): PdfValue | undefined {
  const held = value instanceof Ref ? file.object(value.num)?.value : value
  return held instanceof Ref ? undefined : held
}

/** All that a page is drawn from, up to the first references. */
function drawnFrom(
  file: EditedFile,
  { ref, dict }: TreeNode,
  isListed: (annot: PdfValue) => boolean,
  isUsed: IsUsed
): PdfValue[] {
  const [page, annotations, form] = [
    found(file, ref) instanceof Map ? dict : new Map(),
    found(file, dict.get('Annots')),
    found(file, file.catalog.get('AcroForm'))
  ]
  const taken = (from: PdfValue | undefined, keys: string[]) =>
    keys.map(key => (from instanceof Map && file.inherited(from, key)) || 'null')
  const shown = (Array.isArray(annotations) ? annotations : []).filter(annot => !isListed(annot))
  const annots = shown.map(annot => file.dict(annot))
  const isBare = (annot: PdfDict) => !file.dict(annot.get('AP')).has('N')
  const [isRedrawn] = taken(form, ['NeedAppearances']).map(value => file.resolve(value))
  const hasForm = annots.some(annot => isRedrawn === 'true' || isBare(annot))
  return [
    file.catalog.get('OCProperties') ?? 'null',
    ...taken(page, PAINTED),
    ...resourcesFrom(file, file.inherited(page, 'Resources'), isUsed),
    ...shown.flatMap(annot => [annot, ...fieldsAbove(file, annot)]),
    ...annots.flatMap(annot => taken(annot, FIELD_LOOKS)),
    ...(hasForm ? taken(form, FORM_LOOKS) : [])
  ]
}

type IsUsed = (category: string, name: string) => boolean

/** Programs put the fonts of their additions among a page's resources. They paint nothing under a new name. */
function usedOn(file: EditedFile, page: TreeNode): IsUsed {
  const resources = file.dict(file.inherited(page.dict, 'Resources'))
  let used: UsedNames[] | undefined
  return (category, name) => {
    if (file.dict(resources.get(category)).has(name) || DEFAULT_SPACE.test(name)) return true
    used ??= namesOn(file, page)
    return used.some(({ names }) => !names || names.has(decodeName(name)))
  }
}

const resourcesFrom = (file: EditedFile, value: PdfValue | undefined, isUsed: IsUsed) =>
  [...asDict(found(file, value))].flatMap(([category, entries]) =>
    [...asDict(found(file, entries))].flatMap(([name, item]) =>
      isUsed(category, name) ? [`/${category}`, `/${name}`, item] : []
    )
  )

const asDict = (value: PdfValue | undefined): PdfDict => (value instanceof Map ? value : new Map())

function fieldsAbove(file: EditedFile, annot: PdfValue): Ref[] {
  const above: Ref[] = []
  for (
    let next = file.dict(annot).get('Parent');
    next instanceof Ref && above.length < MOST_LEVELS;
    next = file.dict(next).get('Parent')
  )
    above.push(next)
  return above
}

/** Whether a value leads to any changed object. What was found not to isn't searched again. */
function reachOf(
  file: EditedFile,
  isChanged: (num: number) => boolean
): (from: PdfValue) => boolean {
  const searched = new Set<number>()
  return from => {
    const met = new Set<number>()
    const meet = ({ num }: Ref) => void (searched.has(num) || met.add(num))
    eachRef(from, meet)
    for (const num of met) {
      if (isChanged(num)) return true
      const value = file.object(num)?.value ?? 'null'
      if (!(value instanceof Map)) eachRef(value, meet)
      else if (value.get('Type') !== '/Page')
        for (const [key, item] of value) if (!LEADING_AWAY.includes(key)) eachRef(item, meet)
    }
    for (const num of met) searched.add(num)
    return false
  }
}

/** Enough for a full stop to leave its trace on a large page. */
const PIXELS = 600_000

/** Without the annotations at these places in the page's /Annots. */
function pictureOf(doc: OpenDocument, page: number, hidden: number[], scale: number): PagePixels {
  let picture: PagePixels | undefined
  doc.forReading().pageCache.borrow(page, ({ pagePtr }) =>
    withAnnots(doc.engine, pagePtr, annots =>
      withHidden(
        doc.engine,
        hidden.flatMap(at => annots[at] || []),
        () => {
          // Onto nothing, which also passes over pictures that were kept with all annotations.
          picture = render(doc, page, { scale, annots: true, transparent: true })
        }
      )
    )
  )
  return picture!
}
