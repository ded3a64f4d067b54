// PDFium's form-fill environment, opened once for all that an operation does. Opening one reads the
// document's whole form.
import type { EngineHost } from './host'

export interface FormSession {
  /** PDFium's handle of the environment. */
  form: number
  /** Runs `use` with a loaded page whose fields can be filled in. */
  onPage<T>(page: number, use: (pagePtr: number) => T): T
}

export function withForm<T>(host: EngineHost, id: string, use: (session: FormSession) => T): T {
  const { m } = host
  const ctx = host.ctx(id)
  const info = m.PDFiumExt_OpenFormFillInfo()
  const form = m.PDFiumExt_InitFormFillEnvironment(ctx.docPtr, info)
  const onPage = <R>(page: number, visit: (pagePtr: number) => R): R =>
    ctx.borrowPage(page, ({ pagePtr }) => {
      m.FORM_OnAfterLoadPage(pagePtr, form)
      try {
        return visit(pagePtr)
      } finally {
        m.FORM_OnBeforeClosePage(pagePtr, form)
      }
    })
  try {
    return use({ form, onPage })
  } finally {
    m.PDFiumExt_ExitFormFillEnvironment(form)
    m.PDFiumExt_CloseFormFillInfo(info)
  }
}
