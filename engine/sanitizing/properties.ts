// Removing what a document says about itself: the information dictionary, XMP metadata on any object,
// the metadata inside images, and the private data of the programs that made it.
import type { EditedFile } from '../file/edited-file'
import { type PdfDict, Ref, textIfString, toText } from '../file/pdf-syntax'
import { changeEveryDict } from './dictionaries'
import { removePictureMetadata } from './picture-metadata'
import { cutFromXfa } from './xfa-packets'

/** The XMP property that says the same as each entry of the information dictionary. */
const XMP_NAMES: Record<string, string> = {
  Title: 'dc:title',
  Author: 'dc:creator',
  Subject: 'dc:description',
  Keywords: 'pdf:Keywords',
  Creator: 'x[am]p:CreatorTool',
  Producer: 'pdf:Producer'
}

/** What describes any object. */
const DESCRIBING = ['Metadata', 'PieceInfo', 'SpiderInfo']

const UNCOUNTED = ['CreationDate', 'ModDate', 'Trapped']

/** Answers how many properties there were; dates, XMP and private data alone count as one. */
export function removeProperties(file: EditedFile): number {
  const info = file.trailer.get('Info')
  const stated = [...file.dict(info)]
    .filter(([, value]) => textIfString(file.resolve(value)).trim())
    .map(([key]) => key)
  const names = new Set([...stated.filter(key => !UNCOUNTED.includes(key)), ...namesInXmp(file)])
  let others = stated.length + cutFromXfa(file, 'x:xmpmeta') + removePictureMetadata(file)
  // Some files name their page tree, or another object that is needed, as their /Info.
  const isNeeded = ['Kids', 'Pages', 'Parent', 'Length'].some(key => file.dict(info).has(key))
  if (info instanceof Ref && stated.length && !isNeeded) file.set(info.num, new Map())
  const remove = (dict: PdfDict) => {
    for (const key of DESCRIBING) if (dict.delete(key)) others++
  }
  changeEveryDict(file, remove, DESCRIBING)
  return names.size || Math.min(others, 1)
}

function namesInXmp(file: EditedFile): string[] {
  const packet = file.stream(file.catalog.get('Metadata'))
  const xmp = packet ? toText(file.decoded(packet)) : ''
  return Object.keys(XMP_NAMES).filter(key => {
    const name = XMP_NAMES[key]
    const [, attribute, content = ''] =
      new RegExp(`${name}=["']([^"'])|<${name}[^>/]*>([\\s\\S]*?)</${name}`).exec(xmp) ?? []
    return attribute || content.replace(/<[^>]*>/g, '').trim()
  })
}
