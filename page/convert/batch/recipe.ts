// Running a recipe over many files. Each is opened as a document that never shows, and whatever happens to
// one, the next has its turn.
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { LOSSES } from '../../core/document/losses'
import { codeOf, Refusal } from '../../core/errors'
import { backUp, backupWarning } from '../../core/files/backup'
import { forgetFileText } from '../../core/files/hooks'
import { renewThumbnail } from '../../core/files/recent'
import { pdfFileName, writeNew } from '../../core/files/results'
import { mustBeFree } from '../../core/files/saving'
import { sealed } from '../../core/files/sealing'
import { reasonOf, withFile } from '../../core/files/unattended'
import { freeBytes } from '../../core/free-bytes'
import type { Job } from '../../core/job'
import { toCsv } from '../../core/tables/csv'
import { basename, dirname, joinPath } from '../../core/util'
import { velm } from '../../core/velm'
import { placesOfMentions, sealedText } from '../../protect/sanitizing/sanitize'
import { nameFrom } from './names'
import { kindOf, type RecipeStep, type StepChoices } from './step-kinds'
import { runStep, type StepContext } from './steps'

/** As it is kept in the settings, without the passwords of its steps. */
export interface Recipe {
  name: string
  steps: RecipeStep[]
  /** For the names of the results; "{name}" unless given. */
  pattern?: string
  /** Save the changed PDF; unless it is false. */
  savePdf?: boolean
}

export interface RecipeJob extends Omit<Recipe, 'name'> {
  files: string[]
  /** For the results; each file's own folder unless given. */
  outDir?: string
  /** Opens the files that need one. */
  password?: string
  /** The user has agreed that results take the places of their originals. */
  replaces?: boolean
  /** Goes on with the numbers of an earlier run. */
  tally?: Tally
}

export interface Tally {
  /** So many had their turn. */
  files: number
  /** The next Bates number. */
  bates: number
}

export interface RecipeResult {
  file: string
  ok: boolean
  /** What the steps did, or why the file failed. */
  note: string
  /** Sentences about what somebody should look at, though all steps were done. */
  doubts: string[]
  /** The paths that were written, before a failure too. */
  outputs: string[]
}

/** Compressing can sit in one picture for as long as it likes, and nobody watches who would cancel it. */
const MOST_SECONDS_WITHOUT_PROGRESS = 300

function targetOf({ outDir, pattern = '' }: RecipeJob, path: string, n: number): string {
  const own = basename(path)
  const name = pdfFileName(`${nameFrom(pattern, own, n)}.pdf`)
  // "SCAN.PDF" keeps its ending along with its name.
  const isOwn = name.toLowerCase() === own.toLowerCase()
  return joinPath(outDir ?? dirname(path), isOwn ? own : name)
}

/** The files in whose place their results would go, whichever way the folders are spelt. */
export async function replacedFiles(run: RecipeJob): Promise<string[]> {
  if (run.savePdf === false) return []
  const replaced = await Promise.all(
    run.files.map((path, i) => velm.isSameFile(path, targetOf(run, path, i + 1)))
  )
  return run.files.filter((_, i) => replaced[i])
}

export function newTally({ steps }: Pick<Recipe, 'steps'>): Tally {
  const bates = steps.find(({ action }) => action === 'bates')?.o as Partial<StepChoices['bates']>
  return { files: 0, bates: bates?.start ?? 1 }
}

/** `onFile` hears of each file, by its index, before its turn. */
export async function runRecipe(
  run: RecipeJob,
  job: Job,
  onFile?: (index: number, path: string) => void
): Promise<RecipeResult[]> {
  const { files, tally = newTally(run) } = run
  const results: RecipeResult[] = []
  for (const [i, path] of files.entries()) {
    if (job.signal.aborted) break
    onFile?.(i, path)
    const context: StepContext = {
      name: basename(path),
      n: ++tally.files,
      outDir: run.outDir ?? dirname(path),
      pattern: run.pattern ?? '',
      written: [],
      redacted: [],
      doubts: [],
      nextBates: tally.bates
    }
    const result = await resultOf(run, path, context, {
      signal: job.signal,
      step: (done, total) => job.step(i + done / Math.max(total, 1), files.length)
    })
    results.push(result)
    // Numbers that nobody got to see are given to the next file.
    if (result.ok || context.written.length || context.printed) tally.bates = context.nextBates
  }
  return results
}

async function resultOf(run: RecipeJob, path: string, context: StepContext, job: Job) {
  const control = new AbortController()
  const signal = AbortSignal.any([job.signal, control.signal])
  let quietSeconds = 0
  const watch = setInterval(() => {
    if (++quietSeconds < MOST_SECONDS_WITHOUT_PROGRESS) return
    control.abort(new Refusal('It took too long, so Vellumora gave up.'))
  }, 1000)
  const ofFile: Job = {
    signal,
    step(done, total) {
      signal.throwIfAborted()
      quietSeconds = 0
      job.step(done, total)
    }
  }
  const { doubts } = context
  const result = { file: context.name, outputs: context.written, doubts }
  try {
    const notes = await workOn(run, path, context, ofFile)
    return { ...result, ok: true, note: notes.join('; ') }
  } catch (failure) {
    const reason = control.signal.aborted ? control.signal.reason : failure
    const note = job.signal.aborted ? 'stopped' : reasonAt(reason)
    return { ...result, ok: false, note }
  } finally {
    clearInterval(watch)
  }
}

function reasonAt(failure: unknown): string {
  return codeOf(failure) === 'NO_FOLDER'
    ? 'The folder for the results could not be found.'
    : reasonOf(failure)
}

/** Answers what each step did. */
function workOn(run: RecipeJob, path: string, context: StepContext, job: Job): Promise<string[]> {
  const { steps } = run
  return withFile(path, run.password, job.signal, async doc => {
    const { loss } = await doc.engine.call('openingFacts', doc.id)
    const notes: string[] = loss ? [LOSSES[loss].replace(/\.$/, '')] : []
    for (const [i, step] of steps.entries()) {
      job.step(i, steps.length)
      // Files that have been written can't be taken back.
      if (kindOf(step.action)?.makesFiles)
        await mustBeRedacted(doc, steps.slice(0, i), context, job)
      const note = await runStep(doc, step, context, {
        signal: job.signal,
        step: (done, total) => job.step(i + done / Math.max(total, 1), steps.length)
      })
      notes.push(`${kindOf(step.action)?.label ?? step.action}: ${note}`)
    }
    job.step(steps.length, steps.length)
    await mustBeRedacted(doc, steps, context, job)
    if (run.savePdf === false) return notes
    const saved = await save(doc, run, path, context, job)
    context.written.push(saved)
    const warning = saved === path && doc.hasSecretsOnDisk && (await backupWarning(path))
    return warning ? [...notes, warning] : notes
  })
}

/** Steps after the redaction may have removed what it left in the document's properties, say. */
async function mustBeRedacted(
  doc: Doc,
  done: RecipeStep[],
  { redacted }: StepContext,
  job: Job
): Promise<void> {
  const isCleaned = done.some(({ action }) => action === 'sanitize')
  const advice = isCleaned ? '' : ' The step “Remove hidden information” may help.'
  for (const words of redacted) {
    const mentions = await placesOfMentions(doc, words, job)
    const places = mentions.places.join('; ')
    if (places)
      throw new Refusal(`The redacted text would still be in the file: ${places}.${advice}`)
    const unsearched = sealedText(mentions)
    if (unsearched) throw new Refusal(unsearched + advice)
  }
}

/** Answers the path of the changed PDF. */
async function save(doc: Doc, run: RecipeJob, path: string, { n, outDir }: StepContext, job: Job) {
  const bytes = await sealed(doc, await doc.inTurn(() => doc.saveBytes(new Date())))
  job.signal.throwIfAborted()
  const target = targetOf(run, path, n)
  try {
    if (!run.replaces || !(await velm.isSameFile(path, target)))
      return await writeNew(outDir, basename(target), bytes)
    await mustBeFree(path)
    await backUp(path)
    await velm.writeFile(path, bytes)
    doc.path = path
    // Neither its picture in the recent list nor the index of its folder may tell what has been removed.
    if (doc.hasSecretsOnDisk) {
      if (app.recent.some(entry => entry.path === path)) await renewThumbnail(doc)
      await forgetFileText(path)
    }
    return path
  } finally {
    freeBytes(bytes)
  }
}

export function reportCsv(results: RecipeResult[]): string {
  const rows = results.map(({ file, ok, note, doubts, outputs }) => {
    const outcome = !ok ? 'failed' : doubts.length ? 'look at it' : 'done'
    return [file, outcome, [note, ...doubts].join('; '), outputs.join('; ')]
  })
  return toCsv([['File', 'Result', 'Details', 'Saved as'], ...rows])
}
