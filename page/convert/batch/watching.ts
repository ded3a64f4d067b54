// The window's watched folder: every PDF that arrives there gets the steps of a recipe.
import type { FileStat } from '../../../host/contract'
import { app } from '../../core/app'
import { cancelled } from '../../core/errors'
import { basename, fileBytes } from '../../core/util'
import { velm } from '../../core/velm'
import { newTally, type Recipe, runRecipe, type Tally } from './recipe'

interface Arrival extends FileStat {
  /** Since when the file has had this size and time. */
  since: number
}

interface Watch {
  folder: string
  recipe: Recipe
  outDir: string
  tally: Tally
  /** Files that were there before, were handled already, or are results. */
  known: Set<string>
  arriving: Map<string, Arrival>
  control: AbortController
  timer?: ReturnType<typeof setTimeout>
}

const FIRST_LOOK_MS = 2000
const NEXT_LOOK_MS = 4000
/** A file that keeps its size and time for so long is whole, if it also ends like a PDF. */
const QUIET_MS = 1500
/** One that doesn't may still be on its way over a slow network; after this long it is taken as it is. */
const LONG_QUIET_MS = 30_000

let current: Watch | null = null

export function watchState(): { folder: string; recipe: string; outDir: string } | null {
  return current && { folder: current.folder, recipe: current.recipe.name, outDir: current.outDir }
}

export function stopWatching(): void {
  clearTimeout(current?.timer)
  current?.control.abort(cancelled())
  current = null
}

/** The files that are in the folder now stay as they are. */
export async function startWatching(folder: string, recipe: Recipe, outDir: string): Promise<void> {
  stopWatching()
  const watch: Watch = {
    folder,
    recipe,
    outDir,
    tally: newTally(recipe),
    known: new Set(),
    arriving: new Map(),
    control: new AbortController()
  }
  current = watch
  for (const path of await pdfsIn(folder)) watch.known.add(path)
  if (current === watch) lookIn(watch, FIRST_LOOK_MS)
}

const pdfsIn = (folder: string) => velm.findFiles(folder, ['.pdf']).catch((): string[] => [])

function lookIn(watch: Watch, delayMs: number): void {
  watch.timer = setTimeout(async () => {
    // A folder that can't be read now may be there again next time.
    await look(watch).catch(() => {})
    if (current === watch) lookIn(watch, watch.arriving.size ? QUIET_MS : NEXT_LOOK_MS)
  }, delayMs)
}

async function look(watch: Watch): Promise<void> {
  const { folder, known, arriving } = watch
  const paths = await pdfsIn(folder)
  for (const path of arriving.keys()) if (!paths.includes(path)) arriving.delete(path)
  for (const path of paths) {
    if (known.has(path) || !(await isWhole(path, arriving))) continue
    if (current !== watch) return
    arriving.delete(path)
    known.add(path)
    await handle(watch, path)
  }
}

async function isWhole(path: string, arriving: Map<string, Arrival>): Promise<boolean> {
  const facts = await velm.stat(path)
  const before = arriving.get(path)
  if (!facts) return false
  if (facts.size !== before?.size || facts.mtimeMs !== before.mtimeMs) {
    arriving.set(path, { ...facts, since: Date.now() })
    return false
  }
  const quietMs = Date.now() - before.since
  if (quietMs >= LONG_QUIET_MS) return true
  // Some programs give a file its full size before they fill it.
  return quietMs >= QUIET_MS && (await endsLikePdf(path))
}

async function endsLikePdf(path: string): Promise<boolean> {
  // A file that is still being written can't always be read.
  const bytes = await fileBytes(path).catch(() => new Uint8Array())
  return new TextDecoder('latin1').decode(bytes.subarray(-1024)).includes('%%EOF')
}

async function handle(watch: Watch, path: string): Promise<void> {
  const { recipe, outDir, known, tally } = watch
  const { signal } = watch.control
  const job = { signal, step: () => signal.throwIfAborted() }
  const [result] = await runRecipe({ ...recipe, files: [path], outDir, tally }, job)
  for (const output of result?.outputs ?? []) known.add(output)
  if (!result || signal.aborted) return
  if (result.ok) app.toast(`Watched folder: ${basename(path)} done (${recipe.name}).`, 'ok')
  else app.toast(`Watched folder: ${basename(path)} failed: ${result.note}`, 'error')
}
