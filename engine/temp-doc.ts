// Another PDF, opened beside the document for as long as something is taken from it.

import { codedError } from './coded-error'
import { FileVersion } from './file/file-version'
import type { PdfEngine } from './pdf-engine'

const WRONG_PASSWORD = 4

export function withTempDoc<T>(
  { m, files }: PdfEngine,
  data: Uint8Array | ArrayBuffer | FileVersion,
  password: string,
  use: (docPtr: number) => T
): T {
  const docPtr = files.open(FileVersion.of(data), password)
  if (!docPtr)
    throw m.FPDF_GetLastError() === WRONG_PASSWORD
      ? codedError('That PDF is protected by a password.', 'password')
      : new Error('That file is not a PDF Vellumora can read.')
  try {
    return use(docPtr)
  } finally {
    m.FPDF_CloseDocument(docPtr)
  }
}
