// Removing what makes a file larger than it has to be. Unlike sanitizing, each choice takes away just its
// own kind.
import { removeFromPages } from '../annots/annot-removal'
import { putChanges, readableFile } from '../file/document-edit'
import type { EditedFile } from '../file/edited-file'
import type { PdfDict } from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { pacer } from '../pacing'
import { removeJavaScript } from './actions'
import { changeEveryDict } from './dictionaries'
import { removeEmbeddedFiles } from './embedded-files'
import { removePictureMetadata } from './picture-metadata'
import { removeOutline } from './sanitizing'

export interface SlimChoices {
  /** Objects that nothing leads to any more. */
  unused: boolean
  /** The pictures of the pages that some programs store for their overview. */
  thumbs: boolean
  scripts: boolean
  metadata: boolean
  bookmarks: boolean
  links: boolean
  attachments: boolean
}

const STEPS: [keyof SlimChoices, remove: (file: EditedFile) => number][] = [
  ['bookmarks', removeBookmarks],
  ['attachments', removeEmbeddedFiles],
  ['scripts', removeJavaScript],
  ['thumbs', file => removeEntries(file, ['Thumb'])],
  ['metadata', removePictureMetadata],
  ['metadata', file => removeEntries(file, ['Metadata', 'PieceInfo', 'SpiderInfo'])]
]

/** Answers whether there was anything of the chosen kinds, unused objects aside. */
export async function slimDown(
  doc: OpenDocument,
  chosen: SlimChoices,
  progress?: number
): Promise<boolean> {
  const pace = pacer(doc, progress)
  const subtypes = [chosen.links && '/Link', chosen.attachments && '/FileAttachment']
  let count = 0
  if (subtypes.some(Boolean))
    removeFromPages(doc, doc.pages.keys(), (file, { annots }) => {
      const gone = annots.filter(annot =>
        subtypes.includes(String(file.dict(annot).get('Subtype')))
      )
      count += gone.length
      return gone
    })
  const file = readableFile(doc)
  const steps = STEPS.filter(([kind]) => chosen[kind])
  for (const [done, [, remove]] of steps.entries()) {
    await pace(done, steps.length)
    count += remove(file)
  }
  putChanges(doc, file)
  if (chosen.unused) doc.compact()
  return count > 0
}

function removeBookmarks(file: EditedFile): number {
  const count = Number(file.catalog.has('Outlines'))
  removeOutline(file)
  return count
}

/** Removes these entries from every dictionary, and answers how many there were. */
function removeEntries(file: EditedFile, keys: string[]): number {
  let count = 0
  const remove = (dict: PdfDict) => {
    for (const key of keys) if (dict.delete(key)) count++
  }
  changeEveryDict(file, remove, keys)
  return count
}
