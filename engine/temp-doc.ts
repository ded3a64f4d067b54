// Another PDF, opened beside the document for as long as something is taken from it.
import type { EngineHost } from './host'
import { codedError } from './layer'

export interface TempDoc {
  docPtr: number
  close(): void
}

const WRONG_PASSWORD = 4

export function tempDoc(
  { m, mem }: EngineHost,
  data: Uint8Array | ArrayBuffer,
  password = ''
): TempDoc {
  const bytes = new Uint8Array(data)
  const file = mem.alloc(bytes.length)
  mem.write(file, bytes)
  const docPtr = m.FPDF_LoadMemDocument(file, bytes.length, password)
  if (!docPtr) {
    const reason = m.FPDF_GetLastError()
    mem.free(file)
    throw reason === WRONG_PASSWORD
      ? codedError('That PDF is protected by a password.', 'password')
      : new Error('That file is not a PDF Vellumora can read.')
  }
  return {
    docPtr,
    close() {
      m.FPDF_CloseDocument(docPtr)
      mem.free(file)
    }
  }
}
