// Objects that own a content stream and resources: pages, form XObjects, tiling patterns, Type 3 fonts.
import type { EditedFile } from './edited-file'
import { type PdfDict, toText } from './pdf-syntax'
import type { SavedObject } from './saved-file'

interface OwnContent {
  resources: PdfDict
  text(): string
}

/** Null for objects without content. */
export function ownContent(file: EditedFile, { value, data }: SavedObject): OwnContent | null {
  if (!(value instanceof Map)) return null
  // Some pages don't say that they are one.
  const isPage = (value.get('Type') ?? '/Page') === '/Page'
  const resources = isPage ? file.inherited(value, 'Resources') : value.get('Resources')
  if (resources === undefined || value.get('Type') === '/Pages') return null
  const text = () => {
    if (data) return toText(file.decoded({ value, data }))
    const charProcs = file.dict(value.get('CharProcs'))
    return file.joined(charProcs.size ? [...charProcs.values()] : value.get('Contents'))
  }
  return { resources: file.dict(resources), text }
}

export function* eachContent(file: EditedFile): Generator<OwnContent> {
  for (let num = 1; num < file.end; num++) {
    const object = file.object(num)
    const content = object && ownContent(file, object)
    if (content) yield content
  }
}
