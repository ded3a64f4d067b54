// The document's bookmark tree.
import type { EngineHost } from './host'
import { layerError } from './layer'
import type { BookmarkNode, Destination, LinkAction, LinkTarget } from './types'

/** Damaged files may lead in circles, so no bookmark is read twice. */
export function bookmarks(host: EngineHost, id: string): BookmarkNode[] {
  const { m, mem } = host
  const docPtr = host.docPtr(id)
  const seen = new Set<number>()
  const children = (parent: number): BookmarkNode[] => {
    const list: BookmarkNode[] = []
    for (
      let bookmark = m.FPDFBookmark_GetFirstChild(docPtr, parent);
      bookmark && !seen.has(bookmark);
      bookmark = m.FPDFBookmark_GetNextSibling(docPtr, bookmark)
    ) {
      seen.add(bookmark)
      const current = bookmark
      const title = mem.readUtf16((ptr, size) => m.FPDFBookmark_GetTitle(current, ptr, size))
      const target = host.e.readPdfBookmarkTarget(
        docPtr,
        () => m.FPDFBookmark_GetAction(current),
        () => m.FPDFBookmark_GetDest(docPtr, current)
      )
      list.push({ title, target, children: children(current) })
    }
    return list
  }
  return children(0)
}

/** Puts this tree in the place of all bookmarks. */
export function setBookmarks(host: EngineHost, id: string, tree: BookmarkNode[]): true {
  const { m, mem } = host
  const docPtr = host.docPtr(id)
  const pages = host.st(id).pages.length
  // A target that can't be written must not cost the bookmarks that there are.
  if (!tree.every(node => isWritable(node, pages)) || !m.EPDFBookmark_Clear(docPtr)) throw refusal()
  const loaded = new LastPage(host, docPtr)
  const append = (parent: number, nodes: BookmarkNode[] = []) => {
    for (const { title, target, children } of nodes) {
      const bookmark = mem.withUtf16(title ?? '', ptr =>
        m.EPDFBookmark_AppendChild(docPtr, parent, ptr)
      )
      if (!bookmark || !setTarget(host, docPtr, bookmark, target, loaded)) throw refusal()
      append(bookmark, children)
    }
  }
  try {
    append(0, tree)
  } finally {
    loaded.close()
  }
  return true
}

const refusal = () => layerError('Unknown', 'failed to build bookmark tree')

function isWritable({ target, children = [] }: BookmarkNode, pages: number): boolean {
  const reachable = ({ pageIndex, zoom }: Destination) =>
    pageIndex >= 0 && pageIndex < pages && zoom.mode >= XYZ && zoom.mode <= FIT_RECTANGLE
  const writable =
    !target ||
    (target.type === 'destination'
      ? reachable(target.destination)
      : target.action.type === GO_TO
        ? reachable(target.action.destination)
        : target.action.type !== 0)
  return writable && children.every(child => isWritable(child, pages))
}

const GO_TO = 1
const WEB = 3

/** PDFium's numbers for how a page is shown, and how many numbers each takes. */
const XYZ = 1
const FIT_RECTANGLE = 5
const VIEW_LENGTHS: Record<number, number> = { 2: 0, 3: 1, 4: 1, [FIT_RECTANGLE]: 4 }

function setTarget(
  host: EngineHost,
  docPtr: number,
  bookmark: number,
  target: LinkTarget | undefined,
  loaded: LastPage
): boolean {
  const { m } = host
  if (!target) return true
  if (target.type === 'destination') {
    const dest = makeDest(host, target.destination, loaded)
    return dest !== 0 && m.EPDFBookmark_SetDest(docPtr, bookmark, dest)
  }
  const action = makeAction(host, docPtr, target.action, loaded)
  return action !== 0 && m.EPDFBookmark_SetAction(docPtr, bookmark, action)
}

function makeAction(
  host: EngineHost,
  docPtr: number,
  action: LinkAction,
  loaded: LastPage
): number {
  const { m, mem } = host
  if (action.type === 0) return 0
  if (action.type === WEB) return m.EPDFAction_CreateURI(docPtr, action.uri)
  if (action.type !== GO_TO)
    return mem.withUtf16(action.path, ptr => m.EPDFAction_CreateLaunch(docPtr, ptr))
  const dest = makeDest(host, action.destination, loaded)
  return dest && m.EPDFAction_CreateGoTo(docPtr, dest)
}

function makeDest({ m, mem }: EngineHost, dest: Destination, loaded: LastPage): number {
  const page = loaded.get(dest.pageIndex)
  const { mode, params } = dest.zoom
  if (!page) return 0
  if (mode === XYZ) {
    const { x = 0, y = 0, zoom = 0 } = params ?? {}
    return m.EPDFDest_CreateXYZ(page, true, x, true, y, true, zoom)
  }
  const view = Array.from({ length: VIEW_LENGTHS[mode] }, (_, i) => dest.view?.[i] ?? 0)
  return mem.withF32(view, ptr => m.EPDFDest_CreateView(page, mode, ptr, view.length))
}

/** Neighbouring bookmarks often lead to the same page, and loading one takes long. */
class LastPage {
  private index = -1
  private page = 0

  constructor(
    private readonly host: EngineHost,
    private readonly docPtr: number
  ) {}

  get(index: number): number {
    if (index !== this.index) {
      this.close()
      this.page = this.host.m.FPDF_LoadPage(this.docPtr, index)
      this.index = index
    }
    return this.page
  }

  close(): void {
    if (this.page) this.host.m.FPDF_ClosePage(this.page)
    this.page = 0
    this.index = -1
  }
}
