// Reading the fields of a document, with PDFium's form-fill environment.

import type { OpenDocument } from '../open-document'
import type { CachedPage } from '../pages/page-cache'

export interface FormSession {
  /** PDFium's handle of the environment. */
  form: number
  /** Runs `use` with a loaded page whose fields the environment knows. */
  onPage<T>(page: number, use: (pagePtr: number) => T): T
}

export function withForm<T>(doc: OpenDocument, use: (session: FormSession) => T): T {
  const { m } = doc.engine
  const form = doc.form()
  const { pageCache } = doc
  /** Loading a page takes longer than reading a field, so the last one stays loaded. */
  let last: CachedPage | undefined
  let busy = false
  const close = () => {
    if (last) m.FORM_OnBeforeClosePage(last.pagePtr, form)
    last?.release()
    last = undefined
  }
  const onPage = <R>(page: number, visit: (pagePtr: number) => R): R => {
    if (busy) throw new Error('Only one page of a form is read at a time.')
    if (last?.pageIdx !== page) {
      close()
      last = pageCache.acquire(page)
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
  }
}
