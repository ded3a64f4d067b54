// A page without a browser for the tests of protection, with a user who gives prepared answers.
import { startPage } from '../../tests/page'
import { app } from '../core/app'
import type { Doc } from '../core/document/doc'
import * as hooks from '../core/files/hooks'
import { saveDoc } from '../core/files/saving'
import { isCertLocked, lockForCerts, openForMe } from './recipients/cert-lock'

export const host = startPage()
hooks.isCertLocked.answer(isCertLocked)
hooks.lockForCerts.answer(lockForCerts)
hooks.openForMe.answer(openForMe)
hooks.drawEarly.answer(() => {})
hooks.forgetFileText.answer(async () => {})
await app.init()

/** Has the next dialogs answered with these, in order. Gives the list of their titles as they come. */
export function answering(...answers: unknown[]): string[] {
  const asked: string[] = []
  app.dialog = async <Result>(name: string, props: Record<string, unknown> = {}) => {
    asked.push(String(props.title ?? name))
    return (answers.shift() ?? null) as Result | null
  }
  return asked
}

export const lastNotice = () => app.toasts.at(-1)?.text

let files = 0

/** Opens the bytes as a file of their own. */
export function openFile(bytes: Uint8Array, password?: string): Promise<Doc | null> {
  const path = `/files/${++files}.pdf`
  host.files.set(path, bytes)
  return app.openPath(path, { password })
}

export async function savedFile(doc: Doc): Promise<Uint8Array> {
  if (!(await saveDoc(doc))) throw new Error(lastNotice())
  return host.files.get(doc.path!)!
}

export const recoveryCopy = (doc: Doc) => host.files.get(`/user/recovery/${doc.id}.pdf`)!
