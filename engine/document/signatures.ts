// Digital signatures as the file has them. Whether they are valid is found out elsewhere.
import type { EngineHost } from '../host'
import type { SignatureInfo } from '../types'

export function signatures(host: EngineHost, id: string): SignatureInfo[] {
  const { m, mem } = host
  const docPtr = host.docPtr(id)
  const bytesOf = (read: (buffer: number, size: number) => number) => {
    const size = read(0, 0)
    return mem.with(size, ptr => mem.read(ptr, size && read(ptr, size)))
  }
  const count = Math.max(0, m.FPDF_GetSignatureCount(docPtr))
  return Array.from({ length: count }, (_, index) => {
    const signature = m.FPDF_GetSignatureObject(docPtr, index)
    const reason = mem.readUtf16((ptr, size) => m.FPDFSignatureObj_GetReason(signature, ptr, size))
    const time = mem.readUtf8((ptr, size) => m.FPDFSignatureObj_GetTime(signature, ptr, size))
    const ranges = m.FPDFSignatureObj_GetByteRange(signature, 0, 0)
    return {
      contents: bytesOf((ptr, size) => m.FPDFSignatureObj_GetContents(signature, ptr, size)),
      byteRange: mem.with(ranges * 4, ptr => {
        m.FPDFSignatureObj_GetByteRange(signature, ptr, ranges)
        return Array.from({ length: ranges }, (_, i) => mem.i32(ptr, i))
      }),
      subFilter: mem.readUtf8((ptr, size) => m.FPDFSignatureObj_GetSubFilter(signature, ptr, size)),
      ...(reason && { reason }),
      ...(time && { time }),
      docMDP: m.FPDFSignatureObj_GetDocMDPPermission(signature)
    }
  }).filter(({ contents }) => contents.length)
}
