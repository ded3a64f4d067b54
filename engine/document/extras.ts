// What a document says about itself beyond title and author: custom Info entries, its language, its
// reading direction and its XMP packet.

import { customInfoKey, STANDARD_INFO_KEYS } from '../../common/info-keys'
import { changeCatalog, changeDict, editDocument, readableFile } from '../file/document-edit'
import { type EditedFile, textOfName } from '../file/edited-file'
import {
  encodeName,
  hexString,
  isStringToken,
  type PdfValue,
  textOfString,
  textString,
  utf16Bytes
} from '../file/pdf-syntax'
import type { OpenDocument } from '../open-document'
import { ensureInfo } from './metadata'

export interface DocExtras {
  /** The Info entries that aren't standard and hold text, in the file's order. */
  custom: Map<string, string>
  lang: string
  direction: 'L2R' | 'R2L'
  /** Empty when there is no packet. */
  xmp: string
}

/** What is missing stays as it is; `custom` is the whole new list. */
export type ExtrasChange = Partial<Omit<DocExtras, 'xmp'>>

export function extras(doc: OpenDocument): DocExtras {
  const file = readableFile(doc)
  const preferences = file.dict(file.catalog.get('ViewerPreferences'))
  return {
    custom: customTexts(file),
    lang: textOf(file, file.catalog.get('Lang')) ?? '',
    direction: file.resolve(preferences.get('Direction')) === '/R2L' ? 'R2L' : 'L2R',
    xmp: xmpPacket(file)
  }
}

export function setExtras(doc: OpenDocument, change: ExtrasChange): void {
  const { custom, lang, direction } = change
  if (custom) ensureInfo(doc)
  const write = (file: EditedFile) => {
    if (custom) setCustom(file, custom)
    if (lang !== undefined)
      changeCatalog(file, [], catalog => {
        if (lang.trim()) catalog.set('Lang', textString(lang.trim()))
        else catalog.delete('Lang')
      })
    if (direction === 'R2L')
      changeCatalog(file, ['ViewerPreferences'], dict => dict.set('Direction', '/R2L'))
    else if (direction && file.catalog.has('ViewerPreferences'))
      changeCatalog(file, ['ViewerPreferences'], dict => dict.delete('Direction'))
  }
  editDocument(doc, write, true)
}

/** Entries whose text stays, and those that hold something else than text, aren't touched. */
function setCustom(file: EditedFile, typed: Map<string, string>): void {
  const before = customTexts(file)
  const wanted = new Map<string, string>()
  for (const [typedName, text] of typed) {
    // Other programs look for their entries by name, blanks included.
    const name = before.has(typedName) ? typedName : customInfoKey(typedName)
    if (before.has(name) || (name && !STANDARD_INFO_KEYS.has(name))) wanted.set(name, text)
  }
  changeDict(file, file.trailer.get('Info'), [], info => {
    const keys = new Map<string, string>()
    for (const key of [...info.keys()]) {
      const name = textOfName(key)
      keys.set(name, key)
      if (before.has(name) && !wanted.has(name)) info.delete(key)
    }
    for (const [name, text] of wanted) {
      if (before.get(name) === text) continue
      if (keys.has(name) && !before.has(name))
        throw new Error(`The file already uses the name "${name}" for other data. Choose another.`)
      info.set(keys.get(name) ?? encodeName(name), hexString(utf16Bytes(text)))
    }
  })
}

function customTexts(file: EditedFile): Map<string, string> {
  const texts = new Map<string, string>()
  for (const [key, value] of file.dict(file.trailer.get('Info'))) {
    const name = textOfName(key)
    const text = textOf(file, value)
    if (text !== null && !STANDARD_INFO_KEYS.has(name)) texts.set(name, text)
  }
  return texts
}

function textOf(file: EditedFile, value: PdfValue | undefined): string | null {
  const token = file.resolve(value)
  return typeof token === 'string' && isStringToken(token) ? textOfString(token) : null
}

/** Empty when there is none. */
export function xmpPacket(file: EditedFile): string {
  const ref = file.catalog.get('Metadata')
  const stream = file.stream(ref)
  if (!stream) return ''
  // The file may lie in PDFium's memory, which moves when PDFium decodes.
  const plain = stream.data?.slice()
  const decoded = file.underCryptFilter(ref) ?? file.decoded(stream)
  // Some files name a filter for a packet that is stored plain.
  return new TextDecoder().decode(decoded.length ? decoded : plain)
}
