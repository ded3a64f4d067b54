// The window's watched folder: every PDF that arrives there gets the steps of a recipe.
import { noteFault } from '../../../common/faults'
import { app } from '../../core/app'
import { cancelled, Refusal } from '../../core/errors'
import { listed } from '../../core/listed'
import { basename } from '../../core/util'
import { velm } from '../../core/velm'
import { Arrivals, QUIET_MS } from './arrivals'
import { newTally, type Recipe, type RecipeResult, runRecipe, type Tally } from './recipe'

interface Watch {
  folder: string
  recipe: Recipe
  outDir: string
  tally: Tally
  results: RecipeResult[]
  arrivals: Arrivals
  control: AbortController
  timer?: ReturnType<typeof setTimeout>
  /** The look into the folder that is under way, or was the last. */
  looking?: Promise<void>
  /** Ends when other windows may watch the folder again. */
  lock: Promise<unknown>
}

const FIRST_LOOK_MS = 2000
const NEXT_LOOK_MS = 4000

let current: Watch | null = null
/** The end of what the earlier watch still had under way. */
let ended: Promise<unknown> = Promise.resolve()

export function watchState(): { folder: string; recipe: string; outDir: string } | null {
  return current && { folder: current.folder, recipe: current.recipe.name, outDir: current.outDir }
}

/** What came of the files so far. Notices are gone by the time somebody comes back to the screen. */
export const watchResults = (): RecipeResult[] => current?.results ?? []

export function stopWatching(): void {
  if (!current) return
  clearTimeout(current.timer)
  current.control.abort(cancelled())
  ended = Promise.all([current.looking, current.lock])
  current = null
}

/** The files that are in the folder now stay as they are. */
export async function startWatching(folder: string, recipe: Recipe, outDir: string): Promise<void> {
  stopWatching()
  // What is still written must not count as new.
  await ended
  await mustBeUnwatched(folder)
  const control = new AbortController()
  const watch: Watch = {
    folder,
    recipe,
    // By another path to the same folder, results would look like new files.
    outDir: (await velm.isSameFile(outDir, folder)) ? folder : outDir,
    tally: newTally(recipe),
    results: [],
    arrivals: new Arrivals(folder),
    control,
    lock: lock(folder, control.signal)
  }
  current = watch
  await watch.arrivals.skipPresent()
  if (current === watch) lookIn(watch, FIRST_LOOK_MS)
}

const LOCK = 'watched folder '

/** Two windows would take each other's results for new files, and never come to an end. */
async function mustBeUnwatched(folder: string): Promise<void> {
  const { held = [] } = await navigator.locks.query()
  for (const { name = '' } of held)
    if (name.startsWith(LOCK) && (await velm.isSameFile(name.slice(LOCK.length), folder)))
      throw new Refusal(
        `Another window watches ${basename(folder)} already. Stop watching there first.`
      )
}

/** Holds the folder until the signal, or until the window ends. */
function lock(folder: string, signal: AbortSignal): Promise<unknown> {
  const stopped = new Promise(resolve => signal.addEventListener('abort', resolve))
  return navigator.locks.request(LOCK + folder, {}, () => stopped)
}

function lookIn(watch: Watch, delayMs: number): void {
  watch.timer = setTimeout(async () => {
    // A folder that can't be read now may be there again next time.
    watch.looking = look(watch).catch(noteFault)
    await watch.looking
    if (current === watch) lookIn(watch, watch.arrivals.areComing ? QUIET_MS : NEXT_LOOK_MS)
  }, delayMs)
}

async function look(watch: Watch): Promise<void> {
  for await (const path of watch.arrivals.next()) {
    if (current !== watch) return
    await handle(watch, path)
  }
}

async function handle(watch: Watch, path: string): Promise<void> {
  const { recipe, outDir, tally, arrivals } = watch
  const { signal } = watch.control
  const job = { signal, step: () => signal.throwIfAborted() }
  const [result] = await runRecipe({ ...recipe, files: [path], outDir, tally }, job)
  await arrivals.skip(result?.outputs ?? [])
  if (!result || signal.aborted) return
  watch.results.push(result)
  const done = `Watched folder: ${basename(path)} done (${recipe.name}).`
  if (result.ok && result.doubts.length) app.toast(listed([done, ...result.doubts], ' '), 'error')
  else if (result.ok) app.toast(done, 'ok')
  else app.toast(`Watched folder: ${basename(path)} failed: ${listed([result.note])}`, 'error')
}
