// Faults that readers pass over and the standards don't: missing entries, crooked page trees, unknown
// operators. None of the repairs changes how a page looks.
import { ContentEdits } from '../content/content-edits'
import type { ContentScanner } from '../content/content-scanner'
import { ContentWalker } from '../content/content-walker'
import { hexInlineOperation, inlineImage, inlineOperation } from '../content/inline-images'
import type { EditedFile } from '../file/edited-file'
import { pagesOf, setPages } from '../file/page-tree'
import { eachRef, type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'
import { boxEntry } from '../pages/page-boxes'
import { mediaBoxOf } from './boxes'
import { allDicts, type Copy, nameOf, noteCount, type Pace } from './copy'
import { LZW_PROBLEM, usesLzw, withFlate } from './lzw'

/** ISO 32000-1, annex A. The scanner reads a whole inline image as BI. */
const OPERATORS = new Set(
  `b B b* B* BDC BI BMC BT BX c cm CS cs d d0 d1 Do DP EMC ET EX f F f* G g gs h i j J K k l m M MP n
  q Q re RG rg ri s S SC sc SCN scn sh T* Tc Td TD Tf Tj TJ TL Tm Tr Ts Tw Tz v w W W* y ' "`.split(
    /\s+/
  )
)

/** Without `mayLackContent`, a content stream that isn't there counts as lost rather than deleted. */
export async function repair(copy: Copy, mayLackContent: boolean, pace: Pace): Promise<void> {
  const { file, pages, report } = copy
  const numbers = pages.map(({ num }) => num)
  setPages(file, pagesOf(file, numbers))
  file.dict(file.catalog.get('Pages')).set('Type', '/Pages')
  const damaged = await repairContent(copy, pace)
  for (const [index, ref] of pages.entries()) {
    const page = file
      .dict(ref)
      .set('Type', '/Page')
      .set('MediaBox', boxEntry(mediaBoxOf(file, file.dict(ref))))
    if (!(file.resolve(file.inherited(page, 'Resources')) instanceof Map))
      page.set('Resources', new Map())
    const contents = file.items(page.get('Contents'))
    const streams = contents.filter(part => file.stream(part))
    if (streams.length < contents.length) page.set('Contents', streams)
    if (damaged.has(index) || (streams.length < contents.length && !mayLackContent))
      report.problems.push(`Page ${index + 1} is damaged: part of what it shows cannot be read.`)
  }
  for (const dict of allDicts(file)) completeEntries(file, dict)
  listAllLayers(file)
  relinkOutline(file)
}

/** ISO 19005-2, 6.2.2. Answers the pages whose content is beyond repair. */
async function repairContent(copy: Copy, pace: Pace): Promise<Set<number>> {
  const { file, pages } = copy
  const edits = new ContentEdits(file)
  const damaged = new Set<number>()
  let index = 0
  /** The drawings with unknown operators. */
  const cleaned = new Set<PdfDict>()
  const walker = new ContentWalker(file, {
    operation(scanner, _, content) {
      const image = scanner.op === 'BI' && allowedInlineImage(copy, scanner)
      if (image) edits.put(content, scanner, image)
      if (OPERATORS.has(scanner.op)) return
      cleaned.add(content.owner)
      // Binary data, or the inside of a string that has lost its start.
      if (/[^\w*]/.test(scanner.op) || scanner.operand() === ')') damaged.add(index)
      edits.put(content, scanner, '')
    },
    done: content => edits.done(content),
    unreadable: () => damaged.add(index)
  })
  for (const page of pages) {
    walker.page(page)
    await pace(++index, pages.length)
  }
  edits.write()
  noteCount(copy, cleaned.size, 'Took out instructions that no PDF program knows from # drawing(s)')
  return damaged
}

/** The operation without LZW and interpolation (ISO 19005-2, 6.1.10 and 6.2.8); null when it stays. */
function allowedInlineImage({ file, report }: Copy, scanner: ContentScanner): string | null {
  if (!/LZW|true/.test(scanner.inlineImage.entries)) return null
  const image = inlineImage(file, scanner.inlineImage, new Map())
  const dict = file.dict(image.value)
  const interpolates = dict.get('Interpolate') === 'true'
  dict.delete('Interpolate')
  if (!usesLzw(file, dict))
    return interpolates ? inlineOperation(dict, scanner.inlineImage.data) : null
  const made = withFlate(file, image)
  if (!made) report.problems.push(LZW_PROBLEM)
  return made && hexInlineOperation(file.dict(made.value), made.data)
}

/** Links the bookmarks as readers find them: each once, however the file's links circle (12.3.3). */
function relinkOutline(file: EditedFile): void {
  const root = file.catalog.get('Outlines')
  if (!(root instanceof Ref)) return
  const seen = new Set([root.num])
  // The loop also reaches the items that it adds.
  const parents = [root]
  for (const parent of parents) {
    const items: Ref[] = []
    let item = file.dict(parent).get('First')
    while (item instanceof Ref && !seen.has(item.num) && file.dict(item).size) {
      seen.add(item.num)
      items.push(item)
      parents.push(item)
      item = file.dict(item).get('Next')
    }
    const link = (ref: Ref, entries: Record<string, PdfValue | undefined>) => {
      for (const [key, value] of Object.entries(entries))
        if (value) file.dict(ref).set(key, value)
        else file.dict(ref).delete(key)
    }
    link(parent, { First: items[0], Last: items.at(-1) })
    if (!items.length) file.dict(parent).delete('Count')
    for (const [i, ref] of items.entries()) {
      // Some checkers don't follow a reference to a destination.
      const Dest = file.resolve(file.dict(ref).get('Dest'))
      link(ref, { Parent: parent, Prev: items[i - 1], Next: items[i + 1], Dest })
    }
  }
}

function completeEntries(file: EditedFile, dict: PdfDict): void {
  const complete = (owner: PdfDict, key: string, value: string) => {
    if (owner.size && !owner.has(key)) owner.set(key, value)
  }
  if (dict.has('BaseFont'))
    complete(file.dict(dict.get('FontDescriptor')), 'Type', '/FontDescriptor')
  // ISO 19005-2, 6.2.11.3.2.
  if (nameOf(file, dict.get('Subtype')) === 'CIDFontType2')
    complete(dict, 'CIDToGIDMap', '/Identity')
  const group = file.dict(dict.get('Group'))
  if (nameOf(file, group.get('S')) === 'Transparency') group.set('Type', '/Group')
}

/** A configuration that has an /Order must name every layer in it (ISO 19005-2, 6.9). */
function listAllLayers(file: EditedFile): void {
  const properties = file.dict(file.catalog.get('OCProperties'))
  for (const value of [properties.get('D'), ...file.list(properties.get('Configs'))]) {
    const configuration = file.dict(value)
    const order = file.list(configuration.get('Order'))
    const listed = new Set<number>()
    const visit = (ref: Ref) => {
      if (listed.has(ref.num)) return
      listed.add(ref.num)
      eachRef(file.list(ref), visit)
    }
    eachRef(order, visit)
    const others = file
      .list(properties.get('OCGs'))
      .filter(layer => layer instanceof Ref && !listed.has(layer.num))
    if (order.length) configuration.set('Order', [...order, ...others])
    else configuration.delete('Order')
  }
}
