// Embedded files and their file specifications (ISO 32000-1, 7.11).
import { unzlibSync } from 'fflate'
import { codedError } from '../coded-error'
import { dictionary, type EditedFile } from './edited-file'
import {
  hexString,
  type PdfValue,
  type Ref,
  textIfString,
  textString,
  utf16Bytes
} from './pdf-syntax'

interface FileToEmbed {
  name: string
  mime: string
  data: Uint8Array
  description: string
  /** A PDF date. */
  modified: string
}

/** For the entries that older readers take as bytes. */
export const asciiName = (name: string) => textString(name.replace(/[^ -~]/gu, '_'))

/** Adds the file and answers its file specification. Clips are compressed already, and stay as they are. */
export function embedFile(file: EditedFile, embedded: FileToEmbed, compress: boolean): Ref {
  const { name, mime, data } = embedded
  const date = textString(embedded.modified)
  const size = String(data.length)
  const entries = dictionary({
    Type: '/EmbeddedFile',
    Subtype: `/${mime.replace(/[^\w.+-]/g, char => `#${hexString(char).slice(1, 3).toUpperCase()}`)}`,
    Params: dictionary({ Size: size, CreationDate: date, ModDate: date }),
    Length: size
  })
  // PDFium takes a filter that yields nothing for a failure, and hands out the encoded bytes.
  const stream =
    compress && data.length ? file.addCompressed(entries, data) : file.add(entries, data)
  return file.add(
    dictionary({
      Type: '/Filespec',
      F: asciiName(name),
      UF: hexString(utf16Bytes(name)),
      EF: dictionary({ F: stream, UF: stream }),
      Desc: textString(embedded.description)
    })
  )
}

/** Where a specification may name its file and hold its streams: the newest way first. */
const WAYS = ['UF', 'F', 'Unix', 'Mac', 'DOS']

/** The file's name; "" when the specification has none. */
export function fileNameIn(file: EditedFile, specification: PdfValue | undefined): string {
  const spec = file.resolve(specification)
  if (!(spec instanceof Map)) return textIfString(spec)
  const names = WAYS.map(way => textIfString(file.resolve(spec.get(way))))
  return names.find(Boolean) ?? ''
}

/** The embedded file's streams. There may be one for each kind of system. */
export function embeddedStreams(file: EditedFile, specification: PdfValue | undefined): PdfValue[] {
  const streams = file.dict(file.dict(specification).get('EF'))
  const found = WAYS.flatMap(way => streams.get(way) ?? []).filter(value => file.stream(value))
  return found.filter(
    (value, i) => found.findIndex(other => (other as Ref).num === (value as Ref).num) === i
  )
}

/** The bytes of a specification's embedded file. */
export function embeddedData(file: EditedFile, specification: PdfValue | undefined): Uint8Array {
  const streams = embeddedStreams(file, specification)
  if (!streams.length) throw codedError('That attachment has no file in it.', 'unreadable')
  for (const stream of streams) {
    const data = intactData(file, stream)
    if (data) return data.slice()
  }
  throw codedError('The attached file is damaged and cannot be read.', 'unreadable')
}

/** Null for a damaged stream, of which PDFium hands out the noise. */
function intactData(file: EditedFile, stream: PdfValue): Uint8Array | null {
  // In some files only the attachments are encrypted.
  const decrypted = file.underCryptFilter(stream)
  if (decrypted) return decrypted
  const saved = file.stream(stream)!
  const dict = file.dict(stream)
  const data = file.decoded(saved)
  const isDeflated = String(file.resolve(dict.get('Filter'))) === '/FlateDecode'
  const size = Number(file.resolve(file.dict(dict.get('Params')).get('Size')))
  if (!saved.data?.length || !isDeflated || size === data.length) return data
  try {
    unzlibSync(saved.data)
    return data
  } catch {
    return null
  }
}
