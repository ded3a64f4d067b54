// A document as it is now, once more: for what a file must have before the document does. Nobody sees it.
import { Doc } from './doc'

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
