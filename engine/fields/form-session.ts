// PDFium's form-fill environment, opened once for all that an operation does. Opening one reads the
// document's whole form.

import type { PageContext } from '../layer'
import type { OpenDocument } from '../open-document'

export interface FormSession {
  /** PDFium's handle of the environment. */
  form: number
  /** Runs `use` with a loaded page whose fields can be filled in. */
  onPage<T>(page: number, use: (pagePtr: number) => T): T
}

export function withForm<T>(doc: OpenDocument, use: (session: FormSession) => T): T {
  const { m } = doc.engine
  const ctx = doc.settle().context
  // A change gets one of its own: whatever it asks of the document ends the shared one.
  const info = doc.engine.isReading ? 0 : m.PDFiumExt_OpenFormFillInfo()
  const form = info ? m.PDFiumExt_InitFormFillEnvironment(ctx.docPtr, info) : doc.form()
  /** Loading a page takes longer than filling in a field, so the last one stays loaded. */
  let last: PageContext | undefined
  let busy = false
  const close = () => {
    if (last) m.FORM_OnBeforeClosePage(last.pagePtr, form)
    last?.release()
    last = undefined
  }
  const onPage = <R>(page: number, visit: (pagePtr: number) => R): R => {
    if (busy) throw new Error('Only one page of a form is filled in at a time.')
    if (last?.pageIdx !== page) {
      close()
      last = ctx.acquirePage(page)
      m.FORM_OnAfterLoadPage(last.pagePtr, form)
    }
    busy = true
    try {
      return visit(last.pagePtr)
    } finally {
      busy = false
    }
  }
  try {
    return use({ form, onPage })
  } finally {
    close()
    if (info) {
      m.PDFiumExt_ExitFormFillEnvironment(form)
      m.PDFiumExt_CloseFormFillInfo(info)
    }
  }
}
