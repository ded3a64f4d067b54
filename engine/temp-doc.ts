// Another PDF, opened beside the document for as long as something is taken from it.
import type { EngineHost } from './host'
import { codedError } from './layer'

const WRONG_PASSWORD = 4

export function withTempDoc<T>(
  { m, mem }: EngineHost,
  data: Uint8Array | ArrayBuffer,
  password: string,
  use: (docPtr: number) => T
): T {
  const bytes = data instanceof Uint8Array ? data : new Uint8Array(data)
  return mem.withBytes(bytes, file => {
    const docPtr = m.FPDF_LoadMemDocument(file, bytes.length, password)
    if (!docPtr)
      throw m.FPDF_GetLastError() === WRONG_PASSWORD
        ? codedError('That PDF is protected by a password.', 'password')
        : new Error('That file is not a PDF Vellumora can read.')
    try {
      return use(docPtr)
    } finally {
      m.FPDF_CloseDocument(docPtr)
    }
  })
}
