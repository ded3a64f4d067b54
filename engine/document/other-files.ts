// Links and bookmarks that lead into another file. PDFium gives the place that they name there as if it were
// one in this file.
import { lookInto } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import { Ref, textOfString } from '../file/pdf-syntax'
import type { EngineHost } from '../host'
import type { LinkTarget } from '../types'

const REMOTE = 2
const EMBEDDED = 5

/** `owner` gives the object number of the link or bookmark that has the action. */
export function otherFile(
  host: EngineHost,
  action: number,
  owner: () => number | undefined
): LinkTarget | undefined {
  const { m, mem } = host
  const type = action ? m.FPDFAction_GetType(action) : 0
  if (type !== REMOTE && type !== EMBEDDED) return undefined
  const path = mem.readUtf8((ptr, size) => m.FPDFAction_GetFilePath(action, ptr, size))
  return { type: 'action', action: { type, path: path || attachmentOf(host, owner()) } }
}

/** The attached file that an embedded go-to action names (ISO 32000-1, 12.6.4.4). */
function attachmentOf(host: EngineHost, owner: number | undefined): string {
  const open = Array.from(host.docs.values()).find(({ loaded }) => loaded === host.inUse)
  if (!owner || !open) return ''
  const read = (file: EditedFile) => {
    const target = file.dict(file.dict(file.dict(new Ref(owner)).get('A')).get('T'))
    const name = file.resolve(target.get('N'))
    return typeof name === 'string' ? textOfString(name) : ''
  }
  return lookInto(host, open.id, read, true)
}
