// Another PDF of the user's, opened beside the document for as long as something is taken from it.
import { equal } from '../common/crypto/bytes'
import { codedError } from './coded-error'
import { openFile } from './file/file-opening'
import { FileVersion } from './file/file-version'
import { OpenDocument, openDocument } from './open-document'
import { noPages } from './pages/page-reading'
import type { PdfEngine } from './pdf-engine'

/**
 * It opens in the way in which one with a tab does: what can be opened can also be inserted, combined or
 * laid over pages, with the same pages.
 */
export function withOtherPdf<T>(
  engine: PdfEngine,
  data: Uint8Array | ArrayBuffer,
  password: string,
  use: (other: OpenDocument) => T
): T {
  const other = open(engine, data, password)
  try {
    return use(other)
  } finally {
    other.close()
  }
}

const ID = 'other PDF'

interface Known {
  given: FileVersion
  password: string
  /** What PDFium gets: the file itself, or its repair. */
  opened: FileVersion
}

/** The last file, for as long as memory lasts: whoever asks about one takes its pages next. */
let last: WeakRef<Known> | undefined

function open(engine: PdfEngine, data: Uint8Array | ArrayBuffer, password: string): OpenDocument {
  const given = FileVersion.of(data)
  const known = last?.deref()
  if (known?.password === password && equal(known.given.whole(), given.whole())) {
    const again = openFile(engine, known.opened, password, noPages(), 1)
    return new OpenDocument(engine, ID, { ...again, isUnproven: true })
  }
  try {
    const other = openDocument(engine, ID, data, password, 1)
    last = new WeakRef({ given, password, opened: other.files[0] })
    return other
  } catch (error) {
    const { code } = error as { code?: string }
    if (code === 'password') throw codedError('That PDF is protected by a password.', code)
    if (code === 'format') throw codedError('That file is not a PDF Vellumora can read.', code)
    throw error
  }
}
