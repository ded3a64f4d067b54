// Writing changed objects into an encrypted file. Only PDFium knows its keys, and it encrypts what it saves.
// So the objects travel through the open document as entries of a page that goes again afterwards.

import type { EngineHost } from '../host'
import { tempDoc } from '../temp-doc'
import { dictionary, type EditedFile } from './edited-file'
import { type PdfDict, type PdfValue, Ref } from './pdf-syntax'
import { SavedFile, type SavedObject } from './saved-file'

const LIST = 'VelmObjects'
/** PDFium copies no objects that call themselves a page. */
const TYPE = 'VelmType'
/** References travel as names, which aren't encrypted, so that nothing else is copied. */
const REFERENCE = /^\/VelmRef(\d+)$/

/** The document with these changes and without anything that nothing refers to. */
export function writeEncrypted(
  host: EngineHost,
  id: string,
  file: EditedFile
): Uint8Array<ArrayBuffer> {
  const { m } = host
  const docPtr = host.docPtr(id)
  const objects = packed(file)
  const last = m.FPDF_GetPageCount(docPtr)
  const add = (from: number) => m.FPDF_ImportPagesByIndex(docPtr, from, 0, 0, last)
  const list = (make: (value: PdfValue, data?: Uint8Array) => Ref) =>
    Array.from(objects.values(), ({ value, data }) => make(value, data))
  const added = file.asPdf(make => ({ page: dictionary({ [LIST]: list(make) }) }), add)
  if (!added) throw new Error('Vellumora could not write the PDF.')
  const page = m.EPDFDoc_GetPageObjectNumberByIndex(docPtr, last)
  const saved = new SavedFile(host.write(docPtr))
  m.FPDFPage_Delete(docPtr, last)
  const { docPtr: changed, close } = tempDoc(
    host,
    saved.with(unpacked(saved, page, [...objects.keys()], file.size)),
    host.peek(id).pw
  )
  try {
    m.FPDFPage_Delete(changed, last)
    return host.write(changed)
  } finally {
    close()
  }
}

/**
 * The changed objects as they can travel, by their numbers. What is encrypted belongs to its object's
 * number, so objects that keep theirs give away their strings, which get numbers of their own.
 */
function packed(file: EditedFile): Map<number, SavedObject> {
  const objects = new Map<number, SavedObject>()
  const pack = (value: PdfValue, takeString: (text: string) => PdfValue): PdfValue => {
    if (value instanceof Ref) return `/VelmRef${value.num}`
    if (Array.isArray(value)) return value.map(item => pack(item, takeString))
    if (value instanceof Map)
      return new Map(
        Array.from(value, ([key, item]) => [key === 'Type' ? TYPE : key, pack(item, takeString)])
      )
    return /^[(<]/.test(value) ? takeString(value) : value
  }
  const strings: string[] = []
  const firstString = file.size + file.changed.size
  for (const [num, { value, data }] of file.changed)
    objects.set(num, {
      value: pack(value, text =>
        num < file.size ? `/VelmRef${firstString + strings.push(text) - 1}` : text
      ),
      data
    })
  for (const [i, text] of strings.entries()) objects.set(firstString + i, { value: text })
  return objects
}

function unpacked(
  saved: SavedFile,
  page: number,
  numbers: number[],
  size: number
): Map<number, SavedObject> {
  const list = (saved.object(page)!.value as PdfDict).get(LIST) as Ref[]
  const places = new Map(numbers.map((num, i) => [num, num < size ? num : list[i].num]))
  const unpack = (value: PdfValue): PdfValue => {
    if (Array.isArray(value)) return value.map(unpack)
    if (value instanceof Map)
      return new Map(
        Array.from(value, ([key, item]) => [key === TYPE ? 'Type' : key, unpack(item)])
      )
    const num = typeof value === 'string' && REFERENCE.exec(value)?.[1]
    return num ? new Ref(places.get(Number(num)) ?? Number(num)) : value
  }
  return new Map(
    numbers.map((num, i) => {
      const { value, data } = saved.object(list[i].num)!
      return [places.get(num)!, { value: unpack(value), data }]
    })
  )
}
