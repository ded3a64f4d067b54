// Embedded files of the document's /EmbeddedFiles name tree.
import { pdfDateToDate } from '@embedpdf/models'
import { embeddedFile } from '../annots/file-attachment-annots'
import { readableFile } from '../file/document-edit'
import { intactFile } from '../file/file-specification'
import type { EngineHost } from '../host'
import { codedError, layerError } from '../layer'
import type { AttachmentInfo } from '../types'
import { embeddedFiles, forgetFiles } from './associated-files'

export function attachments(host: EngineHost, id: string): AttachmentInfo[] {
  const { m, mem } = host
  const docPtr = host.docPtr(id)
  return Array.from({ length: countOf(host, id) }, (_, index) => {
    const file = m.FPDFDoc_GetAttachment(docPtr, index)
    const text = (key: string) =>
      mem.readUtf16((ptr, size) => m.FPDFAttachment_GetStringValue(file, key, ptr, size))
    // A file needn't say how large it is; PDFium finds out by decoding its stream.
    const size = mem.with(4, ptr =>
      m.EPDFAttachment_GetIntegerValue(file, 'Size', ptr) ||
      m.FPDFAttachment_GetFile(file, 0, 0, ptr)
        ? mem.u32(ptr)
        : 0
    )
    const created = text('CreationDate')
    return {
      index,
      name: mem.readUtf16((ptr, length) => m.FPDFAttachment_GetName(file, ptr, length)),
      description: mem.readUtf16((ptr, length) =>
        m.EPDFAttachment_GetDescription(file, ptr, length)
      ),
      mimeType: mem.readUtf16((ptr, length) => m.FPDFAttachment_GetSubtype(file, ptr, length)),
      size,
      creationDate: created ? pdfDateToDate(created) : undefined,
      // PDFium gives it in hexadecimal digits.
      checksum: text('CheckSum').replace(/[<>]/g, '')
    }
  })
}

function countOf(host: EngineHost, id: string): number {
  return Math.max(0, host.m.FPDFDoc_GetAttachmentCount(host.docPtr(id)))
}

export function addAttachment(
  host: EngineHost,
  id: string,
  name: string,
  data: Uint8Array | ArrayBuffer,
  description = '',
  mimeType = ''
): true {
  const { m, mem } = host
  const docPtr = host.docPtr(id)
  const bytes = new Uint8Array(data)
  if (!name) throw layerError('NotFound', 'attachment name is required')
  if (!bytes.length) throw layerError('NotFound', 'attachment data is empty')
  const file = mem.withUtf16(name, ptr => m.FPDFDoc_AddAttachment(docPtr, ptr))
  if (!file) throw layerError('Unknown', `An attachment named "${name}" already exists`)
  if (!mem.withBytes(bytes, ptr => m.FPDFAttachment_SetFile(file, docPtr, ptr, bytes.length))) {
    removeNamed(host, id, name)
    throw layerError('Unknown', 'failed to write attachment bytes')
  }
  if (description) mem.withUtf16(description, ptr => m.EPDFAttachment_SetDescription(file, ptr))
  // The MIME type is an entry of the embedded file stream, which must exist first.
  if (mimeType) m.EPDFAttachment_SetSubtype(file, mimeType)
  return true
}

function removeNamed(host: EngineHost, id: string, name: string): void {
  const index = attachments(host, id).findIndex(file => file.name === name)
  if (index >= 0) host.m.FPDFDoc_DeleteAttachment(host.docPtr(id), index)
}

export function removeAttachment(host: EngineHost, id: string, file: { index: number }): true {
  const index = checked(host, id, file)
  const files = embeddedFiles(host, id)
  if (!host.m.FPDFDoc_DeleteAttachment(host.docPtr(id), index))
    throw layerError('Unknown', 'failed to delete attachment')
  forgetFiles(host, id, [files[index]])
  return true
}

function checked(host: EngineHost, id: string, { index }: { index: number }): number {
  if (index >= 0 && index < countOf(host, id)) return index
  throw layerError('Unknown', `attachment index ${index} out of range`)
}

export function attachmentData(host: EngineHost, id: string, file: { index: number }): Uint8Array {
  const ptr = host.m.FPDFDoc_GetAttachment(host.docPtr(id), checked(host, id, file))
  const content = ptr && embeddedFile(host, ptr)
  if (!content) throw codedError('That attachment has no file in it.', 'unreadable')
  const objects = readableFile(host, id)
  return intactFile(objects, embeddedFiles(host, id)[file.index], content.data)
}

/** Answers how many there were. */
export function removeAllAttachments(host: EngineHost, id: string): number {
  const count = countOf(host, id)
  if (!count) return 0
  const files = embeddedFiles(host, id)
  const docPtr = host.docPtr(id)
  let removed = 0
  while (removed < count && host.m.FPDFDoc_DeleteAttachment(docPtr, 0)) removed++
  forgetFiles(host, id, files.slice(0, removed))
  return removed
}
