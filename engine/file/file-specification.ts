// Embedded files and their file specifications (ISO 32000-1, 7.11).
import { unzlibSync } from 'fflate'
import { codedError } from '../layer'
import { dictionary, type EditedFile } from './edited-file'
import { hexString, type PdfValue, type Ref, textString, utf16Bytes } from './pdf-syntax'

export interface FileToEmbed {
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

/**
 * The bytes of a specification's embedded file, given what PDFium `read`. It hands out the noise of a
 * damaged stream, and the ciphertext where only attachments are encrypted.
 */
export function intactFile(
  file: EditedFile,
  specification: PdfValue | undefined,
  read: Uint8Array
): Uint8Array {
  const streams = file.dict(file.dict(specification).get('EF'))
  const embedded = streams.get('UF') ?? streams.get('F')
  const decrypted = file.underCryptFilter(embedded)
  if (decrypted) return decrypted.slice()
  const dict = file.dict(embedded)
  const data = file.stream(embedded)?.data
  const isDeflated = String(file.resolve(dict.get('Filter'))) === '/FlateDecode'
  const size = Number(file.resolve(file.dict(dict.get('Params')).get('Size')))
  if (!data?.length || !isDeflated || size === read.length) return read
  try {
    unzlibSync(data)
    return read
  } catch {
    throw codedError('The attached file is damaged and cannot be read.', 'unreadable')
  }
}
