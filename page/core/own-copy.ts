// What was copied in one of the program's windows and only they can paste. The host keeps it for all of them.
import type { CopiedComment } from '../../engine/comment-exchange/comment-clipboard'
import type { Rect } from '../../engine/types'
import type { ClipboardContent } from '../../host/contract'
import { velm } from './velm'

/** Comments, or the id of a document whose window has copied text, pictures or shapes of a page. */
export type OwnCopy = { copy: CopiedComment; rect: Rect }[] | string

interface Kept {
  copied: OwnCopy
  /** What the system's clipboard held then. When it holds something else, that is the newer copy. */
  over: string
}

const readClipboard = () => velm.readClipboard().catch((): ClipboardContent => ({}))
const summaryOf = ({ text, image }: ClipboardContent) => `${image?.length} ${text}`

let keeping: Promise<unknown> = Promise.resolve()

/** Null: the newest copy is on the system's clipboard, even when that held the same before. */
export async function keepCopy(take: () => Promise<OwnCopy> | null): Promise<void> {
  const keep = async () => {
    // What was copied before must not be pasted in its place if it can't be taken.
    await velm.keepCopied(null)
    const copied = await take()
    if (copied) await velm.keepCopied({ copied, over: summaryOf(await readClipboard()) })
  }
  // A paste that follows at once waits for it.
  const kept = keep()
  keeping = kept.catch(() => {})
  await kept
}

/** What was copied last, here or in another program. */
export async function newestCopy(): Promise<{ own?: OwnCopy; content: ClipboardContent }> {
  await keeping
  const [kept, content] = await Promise.all([
    velm.keptCopy() as Promise<Kept | null>,
    readClipboard()
  ])
  return { own: kept?.over === summaryOf(content) ? kept.copied : undefined, content }
}
