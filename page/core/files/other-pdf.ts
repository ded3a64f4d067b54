// PDFs that are read without a tab of their own: to insert, combine, overlay or compare.
import type { SourceInfo } from '../../../engine/types'
import { app } from '../app'
import { type Engine, EngineError } from '../document/engine-client'
import { type Act, mustAllowFile, rightsUnder } from '../document/permissions'
import { cancelled, Refusal } from '../errors'
import { isCertLocked, openForMe } from './hooks'

/** Where it is `encrypted`, what is taken from it loses that protection. */
export interface OtherPdf extends SourceInfo {
  name: string
  bytes: Uint8Array
  /** The password that opens `bytes`; "" for none. */
  password: string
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

/** A file that can't be read, whoever asks. Work on many files goes on with the others. */
export class Unreadable extends Refusal {}

/** Unlocks a PDF, asking for its password, and fails unless its permissions allow the act. */
export async function openOtherPdf(
  engine: Engine,
  file: Uint8Array,
  name: string,
  act: Act = 'copy',
  knownPassword = '',
  isSealed = isCertLocked(file)
): Promise<OtherPdf> {
  const sealed = isSealed ? await openForMe(file, name) : undefined
  if (sealed === null) throw cancelled()
  const bytes = sealed?.bytes ?? file
  const open = async (password: string) => {
    const info = await engine.call('sourceInfo', bytes, password)
    if (sealed?.lock) Object.assign(info, rightsUnder(sealed.lock))
    mustAllowFile(info, name, act)
    return { ...info, name, bytes, password }
  }
  try {
    return await withPassword(name, open, knownPassword)
  } catch (failure) {
    if (!(failure instanceof EngineError) || failure.code === 'closed') throw failure
    // The quick look misses an encryption dictionary in the middle of a large file.
    if (failure.code === 'security' && !isSealed)
      return openOtherPdf(engine, file, name, act, knownPassword, true)
    if (failure.code === 'security') throw new Unreadable(`${name}: ${failure.message}`)
    throw new Unreadable(`${name} is damaged or is not really a PDF.`)
  }
}
