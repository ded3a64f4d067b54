// Faults that readers pass over and the standards don't: missing entries, crooked page trees, unknown
// operators. None of the repairs changes how a page looks.
import { ContentEdits } from '../content/content-edits'
import { ContentWalker } from '../content/content-walker'
import type { EditedFile } from '../file/edited-file'
import { pagesOf, setPages } from '../file/page-tree'
import { eachRef, type PdfDict, Ref } from '../file/pdf-syntax'
import { boxEntry } from '../pages/page-boxes'
import { mediaBoxOf } from './boxes'
import { allDicts, type Copy, nameOf, noteCount, type Pace } from './copy'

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
  const damaged = await removeUnknownOperators(copy, pace)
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
}

/** ISO 19005-2, 6.2.2. Answers the pages whose content is beyond repair. */
async function removeUnknownOperators(copy: Copy, pace: Pace): Promise<Set<number>> {
  const { file, pages } = copy
  const edits = new ContentEdits(file)
  const damaged = new Set<number>()
  let index = 0
  const walker = new ContentWalker(file, {
    operation(scanner, _, content) {
      if (OPERATORS.has(scanner.op)) return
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
  noteCount(
    copy,
    edits.write(),
    'Took out instructions that no PDF program knows from # drawing(s)'
  )
  return damaged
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
