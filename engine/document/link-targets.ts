// Where links and bookmarks lead.
import { ACTION } from '../../common/actions'
import { Ref, textOfString } from '../file/pdf-syntax'
import type { PdfEngine } from '../pdf-engine'
import type { Destination, LinkTarget } from '../types'

/** PDFium's handles; 0 for what there is none of. */
interface Lead {
  action: number
  /** That of the action, if the link or bookmark has none of its own. */
  dest: number
  /** The object number of the link or bookmark. */
  owner: () => number | undefined
}

export function targetOf(
  engine: PdfEngine,
  docPtr: number,
  { action, dest, owner }: Lead
): LinkTarget | undefined {
  const { m, mem } = engine
  const type = action && m.FPDFAction_GetType(action)
  const path = () => mem.readUtf8((ptr, size) => m.FPDFAction_GetFilePath(action, ptr, size))
  // Of a place in another file, PDFium speaks as if it were one in this file.
  if (type === ACTION.otherFile || type === ACTION.attachedFile)
    return { type: 'action', action: { type, path: path() || attachmentOf(engine, owner()) } }
  if (dest) return { type: 'destination', destination: destinationAt(engine, docPtr, dest) }
  if (type === ACTION.web) {
    const uri = mem.readUtf8((ptr, size) => m.FPDFAction_GetURIPath(docPtr, action, ptr, size))
    return { type: 'action', action: { type, uri } }
  }
  if (type === ACTION.launch) return { type: 'action', action: { type, path: path() } }
  return action ? { type: 'action', action: { type: 0 } } : undefined
}

/** The attached file that an embedded go-to action names (ISO 32000-1, 12.6.4.4). */
function attachmentOf({ inUse }: PdfEngine, owner: number | undefined): string {
  if (!owner || !inUse) return ''
  return inUse.read(file => {
    const target = file.dict(file.dict(file.dict(new Ref(owner)).get('A')).get('T'))
    const name = file.resolve(target.get('N'))
    return typeof name === 'string' ? textOfString(name) : ''
  })
}

/** PDFium's number for a place with its own zoom (ISO 32000-1, table 151). */
const XYZ = 1

function destinationAt({ m, mem }: PdfEngine, docPtr: number, dest: number): Destination {
  const { scratch } = mem
  const mode = m.FPDFDest_GetView(dest, scratch, scratch + 4)
  const view = Array.from({ length: mem.u32(scratch) }, (_, i) => mem.f32(scratch, i + 1))
  const pageIndex = m.FPDFDest_GetDestPageIndex(docPtr, dest)
  if (mode !== XYZ) return { pageIndex, zoom: { mode }, view }
  // Three numbers, after three words that say whether they are given.
  const words = Array.from({ length: 6 }, (_, i) => scratch + 4 * i)
  const [hasX, hasY, hasZoom, x, y, factor] = words
  const isRead = m.FPDFDest_GetLocationInPage(dest, hasX, hasY, hasZoom, x, y, factor)
  const [left, top, zoom] = [0, 1, 2].map(i =>
    isRead && mem.u32(scratch, i) ? mem.f32(scratch, i + 3) : 0
  )
  return { pageIndex, zoom: { mode, params: { x: left, y: top, zoom } }, view }
}

/** Gives a link annotation another target. */
export function setTarget(
  engine: PdfEngine,
  docPtr: number,
  link: number,
  target: LinkTarget
): void {
  const action = actionFor(engine, docPtr, target)
  if (!action || !engine.m.EPDFAnnot_SetAction(link, action))
    throw new Error('Vellumora could not write where that link leads.')
}

function actionFor(engine: PdfEngine, docPtr: number, target: LinkTarget): number {
  const { m, mem } = engine
  if (target.type === 'destination') {
    const dest = createDestination(engine, docPtr, target.destination)
    return dest && m.EPDFAction_CreateGoTo(docPtr, dest)
  }
  const { action } = target
  if (action.type === ACTION.web) return m.EPDFAction_CreateURI(docPtr, action.uri)
  if (action.type === ACTION.launch)
    return mem.withUtf16(action.path, ptr => m.EPDFAction_CreateLaunch(docPtr, ptr))
  return 0
}

function createDestination(
  { m, mem }: PdfEngine,
  docPtr: number,
  { pageIndex, zoom, view }: Destination
): number {
  const page = m.FPDF_LoadPage(docPtr, pageIndex)
  if (!page) return 0
  try {
    const { mode, params: { x, y, zoom: factor } = { x: 0, y: 0, zoom: 0 } } = zoom
    if (mode === XYZ) return m.EPDFDest_CreateXYZ(page, true, x, true, y, true, factor)
    return mem.withF32(view, ptr => m.EPDFDest_CreateView(page, mode, ptr, view.length))
  } finally {
    m.FPDF_ClosePage(page)
  }
}
