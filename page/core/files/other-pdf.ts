// PDFs that are read without a tab of their own: to insert, combine, overlay or compare.
import { app } from '../app'
import { type Engine, EngineError } from '../document/engine-client'
import { type Act, mustAllowFile, rightsUnder } from '../document/permissions'
import { cancelled, Refusal } from '../errors'
import { isCertLocked, openForMe } from './hooks'

export interface OtherPdf {
  name: string
  bytes: Uint8Array
  /** The password that opens `bytes`; "" for none. */
  password: string
  pageCount: number
  /** What is taken from it loses that protection. */
  encrypted: boolean
  formType: number
}

/**
 * Runs `use` until its password is right, asking for one after each failure with the code "password".
 * Fails quietly when the user gives up.
 */
export async function withPassword<Result>(
  name: string,
  use: (password: string) => Promise<Result>,
  first = ''
): Promise<Result> {
  for (let password: string | null = first; password !== null; ) {
    try {
      return await use(password)
    } catch (failure) {
      if (!(failure instanceof EngineError) || failure.code !== 'password') throw failure
      password = await app.dialog<string>('password', { name, wrong: password !== '' })
    }
  }
  throw cancelled()
}

/** Unlocks a PDF, asking for its password, and fails unless its permissions allow the act. */
export async function openOtherPdf(
  engine: Engine,
  file: Uint8Array,
  name: string,
  act: Act = 'copy',
  knownPassword = ''
): Promise<OtherPdf> {
  const sealed = isCertLocked(file) ? await openForMe(file, name) : undefined
  if (sealed === null) throw cancelled()
  const bytes = sealed?.bytes ?? file
  const open = async (password: string) => {
    const info = await engine.call('sourceInfo', bytes, password)
    if (sealed?.lock) Object.assign(info, rightsUnder(sealed.lock))
    mustAllowFile(info, name, act)
    const { pageCount, encrypted, formType } = info
    return { name, bytes, password, pageCount, encrypted, formType }
  }
  try {
    return await withPassword(name, open, knownPassword)
  } catch (failure) {
    if (!(failure instanceof EngineError) || failure.code === 'closed') throw failure
    throw new Refusal(`${name} is damaged or is not really a PDF.`)
  }
}
