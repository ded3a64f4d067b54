// Links and bookmarks that lead into another file. PDFium gives the place that they name there as if it were
// one in this file.
import { ACTION } from '../../common/actions'
import { Ref, textOfString } from '../file/pdf-syntax'
import type { PdfEngine } from '../pdf-engine'
import type { LinkTarget } from '../types'

/** `owner` gives the object number of the link or bookmark that has the action. */
export function otherFile(
  engine: PdfEngine,
  action: number,
  owner: () => number | undefined
): LinkTarget | undefined {
  const { m, mem } = engine
  const type = action ? m.FPDFAction_GetType(action) : 0
  if (type !== ACTION.otherFile && type !== ACTION.attachedFile) return undefined
  const path = mem.readUtf8((ptr, size) => m.FPDFAction_GetFilePath(action, ptr, size))
  return { type: 'action', action: { type, path: path || attachmentOf(engine, owner()) } }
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
