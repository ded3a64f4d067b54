// A document as it is now, once more: for what a file must have before the document does. Nobody sees it.
import { sentInParts } from '../velm'
import { Doc, type SavedParts } from './doc'

/** Up to this size, handing a file over in one piece is quicker. */
export const LARGE_BYTES = 40_000_000

const partsOf = new WeakMap<Uint8Array, SavedParts>()

/** What lies in the engine of a copy's file that only goes to the disk; nothing for a small one. */
export const partsOfFile = (file: Uint8Array): SavedParts | undefined => partsOf.get(file)

class DocCopy extends Doc {
  constructor(original: Doc) {
    super(original.engine)
    this.restoreProtection(original.protection)
    this.setInfo(original.info!)
    this.unattended = true
  }

  // The original may be changed, or nobody could have typed anything.
  override async mustEdit(): Promise<void> {}
  protected override async mustKeepSignatures(): Promise<void> {}

  /** That of a large document stays in the engine, also when the copy has closed. */
  override async saveBytes(date?: Date): Promise<Uint8Array> {
    const { incremental, lock } = this.protection
    if (this.info!.fileSize <= LARGE_BYTES || incremental || lock) return super.saveBytes(date)
    const parts = await this.saveInParts(date)
    const file = sentInParts(parts)
    partsOf.set(file, parts)
    return file
  }
}

/** Runs work on a copy of the document, which has to stay as it is meanwhile. */
export async function withCopy<Result>(
  doc: Doc,
  work: (copy: Doc) => Promise<Result>
): Promise<Result> {
  await doc.syncXfa()
  const copy = new DocCopy(doc)
  await doc.engine.call('copy', doc.id, copy.id)
  try {
    return await work(copy)
  } finally {
    copy.closed = true
    doc.engine.call('close', copy.id).catch(() => {})
  }
}
