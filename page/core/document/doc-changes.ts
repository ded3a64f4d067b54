// How a document is changed: every change is one undo step, made between copies of the document that
// the engine keeps, or by an edit small enough to be replayed backwards.

import {
  CARET,
  CIRCLE,
  FREE_TEXT,
  INK,
  LINE,
  NOTE,
  POLYGON,
  POLYLINE,
  REDACTION,
  SQUARE,
  TEXT_MARKUP
} from '../../../common/annot-subtypes'
import type { FillResult } from '../../../common/forms/form-types'
import { withThreads } from '../../../common/threads'
import type { Annot, DocInfo, StampSource } from '../../../engine/types'
import { signal } from '../hook'
import type { EngineError, OpArgs } from './engine-client'
import type { KeptState } from './kept-state'
import type { ChangeAct } from './permissions'
import { type CertLock, DocProtection, hidesMore, type Protection } from './protection'
import type { RenderQueue } from './render-queue'

/** The pages that a change touches; "structure" when pages come, go, move or turn. */
export type ChangeScope = 'structure' | 'all' | number[]

/** An annotation to be added; the engine names it when it has no id. */
export type NewAnnot = OpArgs<'createAnnot'>[2]

/** Between two copies of the document; `after` is taken when the step is first undone. */
interface SnapStep {
  type: 'snap'
  label: string
  before: number
  after?: number
  /** That of the copy which undoing or redoing the step goes to next. */
  protection: Protection
  /** Once it is saved, there is no way back. */
  isFinal?: boolean
}

/** An added annotation has no `before`. */
interface AnnotStep {
  type: 'annot'
  label: string
  page: number
  before: Annot | null
  after: Annot
}

/** The values of form fields, those that were calculated from the answers included. */
interface FieldStep extends Pick<FillResult, 'before' | 'after' | 'richTexts'> {
  type: 'field'
  label: string
}

interface OpStep {
  type: 'op'
  label: string
  /** The only pages that look different; all when it is missing. */
  pages?: number[]
  undo: () => Promise<unknown>
  redo: () => Promise<unknown>
}

/** Only the file will be another one. */
interface ProtectionStep {
  type: 'protection'
  label: string
  /** What undoing or redoing the step goes to next. */
  protection: Protection
}

/** Done and undone by small edits that say all about it. */
type SmallStep = AnnotStep | FieldStep

/** Such a step as it was taken, or taken back. */
export interface SmallEdit {
  step: SmallStep
  isBack: boolean
}

type UndoRecord = SnapStep | SmallStep | OpStep | ProtectionStep

/** What to read again after an edit. */
interface OutOfDate {
  pages: number[]
  scope?: { annots: boolean }
}

const isSmall = (step: UndoRecord): step is SmallStep =>
  step.type === 'annot' || step.type === 'field'

/** Told when a step was undone or redone: what was said of the document before may not hold any more. */
export const stepTaken = signal<[docId: string]>()

/**
 * Comments whose making undoes by replaying the opposite edit: notes, free text, lines, shapes, text markup,
 * carets, ink and redaction marks. The others need a copy of the document.
 */
const LIGHT_ANNOT_TYPES: ReadonlySet<number> = new Set([
  ...TEXT_MARKUP,
  ...[NOTE, FREE_TEXT, LINE, SQUARE, CIRCLE, POLYGON, POLYLINE, CARET, INK, REDACTION]
])

const MAX_STEPS = 200

export abstract class DocChanges extends DocProtection {
  undoStack: UndoRecord[] = []
  redoStack: UndoRecord[] = []
  /** Raised by whatever may change a form in other ways than by filling it in; comments can't. */
  logicVer = 0
  /** The names of the form fields that were filled in. */
  readonly filled = new Set<string>()
  abstract readonly queue: RenderQueue
  abstract readonly kept: KeptState
  abstract sel: unknown
  abstract touch(): void
  abstract annots(page: number): Promise<Annot[]>
  abstract invalidate(
    pages: number[] | 'all',
    scope?: { content?: boolean; annots?: boolean }
  ): void
  abstract structureChanged(info?: DocInfo, pages?: number[]): Promise<void>
  /** Fails when the file forbids the change, or the user wants it to stay read-only or certified. */
  abstract mustEdit(act: ChangeAct): Promise<void>
  /** Fails when what was done costs a signature that the user wants to keep. */
  protected abstract mustKeepSignatures(): Promise<void>
  /** Rids what the program itself keeps of the document of what was removed from it or locked away. */
  protected abstract dropTraces(): Promise<void>

  #lastTurn: Promise<unknown> = Promise.resolve()
  /** Whatever has its turn now, or had it last. */
  #task: Promise<unknown> = Promise.resolve()
  /** Another engine takes the place of one that has stopped. The answer: whether it goes on just there. */
  #restart: Promise<boolean> | undefined
  /** Says that the task under way has done nothing yet, and waits for that. */
  #wait = () => {}
  #turns = 0
  /** Changes that take their turn as soon as `mustEdit` allows them. */
  readonly #asking = new Set<Promise<void>>()
  /**
   * The comments that were made from a record, which therefore says all about them. Those of other
   * programs hold more (appearance stream, rich text, popup), and only a copy of the document has that.
   */
  readonly #madeFromRecord = new Set<string>()
  /** Said by the work of the change that is under way. */
  #isFinal = false
  /** A change is under way that takes several steps. */
  isHalfChanged = false

  /**
   * Runs a task once nothing else changes, undoes or saves the document, so that two quick clicks
   * make two steps and no half-done change is saved. The work of a change calls the engine: it must
   * not wait for another change, undo or save of the same document, which would wait for it.
   */
  inTurn<Result>(task: () => Promise<Result>): Promise<Result> {
    // Before a signed file changes, the engine looks at its signatures. A save must not overtake the change.
    if (!this.#asking.size) return this.takeTurn(task)
    return Promise.allSettled(this.#asking).then(() => this.takeTurn(task))
  }

  /** For whatever the file or its user may forbid. */
  async #changeInTurn<Result>(act: ChangeAct, task: () => Promise<Result>): Promise<Result> {
    const allowed = this.mustEdit(act)
    this.#asking.add(allowed)
    try {
      await allowed
    } finally {
      this.#asking.delete(allowed)
    }
    const change = () => {
      this.kept.begin()
      return task()
    }
    return this.#takeStep(change, step => this.takeTurn(step))
  }

  /** In turn: a step, or the way back from one. When it is done, nothing that it has hidden is kept any more. */
  async #takeStep<Result>(
    task: () => Promise<Result>,
    take: typeof this.takeTurn<Result> = step => this.inTurn(step)
  ): Promise<Result> {
    let traces: Promise<void> | undefined
    const result = await take(async () => {
      const { protection } = this
      const result = await task()
      if (hidesMore(this.protection, protection)) traces = this.dropTraces()
      return result
    })
    // Only now: this may need a turn of its own.
    await traces
    return result
  }

  /** The same without waiting for changes that the user is still asked about. */
  takeTurn<Result>(task: () => Promise<Result>): Promise<Result> {
    this.#turns++
    const run = async () => {
      await this.#restart
      const release = this.queue.hold()
      const done = task().finally(release)
      this.#task = done.catch(() => {})
      return done
    }
    const turn = this.#lastTurn.then(run).finally(() => this.#turns--)
    this.#lastTurn = turn.catch(() => {})
    return turn
  }

  /**
   * Has `reopen` put another engine in the place of one that has stopped. What was half done must not go on in
   * that, so it ends first. What follows waits, and so do changes that hadn't begun yet.
   */
  async restart(reopen: () => Promise<boolean>): Promise<boolean> {
    const waits = new Promise<void>(resolve => {
      this.#wait = resolve
    })
    this.#turns++
    const restarted = Promise.race([this.#task, waits]).then(reopen)
    this.#restart = restarted.catch(() => false)
    this.#lastTurn = Promise.all([this.#lastTurn, this.#restart])
    return restarted.finally(() => this.#turns--)
  }

  /** For the first request of a change: when the engine stops on what it was asked before, the next one gets it. */
  async #begin<Result>(ask: () => Promise<Result>): Promise<Result> {
    try {
      return await ask()
    } catch (failure) {
      this.#wait()
      if ((failure as EngineError).code !== 'crash' || !(await this.#restart)) throw failure
      return ask()
    }
  }

  /** Waits for changes and saves under way. False when they take longer. */
  async settled(waitMs: number): Promise<boolean> {
    const isSettled = () => !this.#turns && !this.#asking.size
    if (isSettled()) return true
    const tooLong = new Promise(resolve => setTimeout(resolve, waitMs))
    await Promise.race([Promise.allSettled(this.#asking).then(() => this.#lastTurn), tooLong])
    return isSettled()
  }

  /** Runs the work as one undo step. When it fails, the document is as it was before. */
  async change<Result>(
    label: string,
    work: () => Promise<Result>,
    scope: ChangeScope = 'structure',
    act: ChangeAct = 'modify'
  ): Promise<Result> {
    return this.#changeInTurn(act, async () => {
      const before = await this.#begin(() => this.engine.call('snapshot', this.id))
      const step: SnapStep = { type: 'snap', label, before, protection: this.protection }
      let result: Result
      this.#isFinal = false
      this.isHalfChanged = true
      try {
        result = await work()
        await this.mustKeepSignatures()
      } catch (failure) {
        await this.#takeBack(step)
        throw failure
      } finally {
        this.isHalfChanged = false
      }
      step.isFinal = this.#isFinal
      this.pushUndo(step)
      if (scope === 'structure') await this.structureChanged()
      else this.invalidate(scope)
      return result
    })
  }

  /** Runs `redo` now, as an undo step that knows its own reverse. */
  async changeOp(
    label: string,
    redo: () => Promise<unknown>,
    undo: () => Promise<unknown>,
    pages?: number[]
  ): Promise<void> {
    await this.#changeInTurn('assemble', async () => {
      this.isHalfChanged = true
      await redo().finally(() => {
        this.isHalfChanged = false
      })
      this.pushUndo({ type: 'op', label, pages, undo, redo })
      await this.structureChanged(undefined, pages)
    })
  }

  /** Encrypts the file for the holders of certificates, or no longer for anybody, from the next save on. */
  changeLock(label: string, lock?: CertLock): Promise<void> {
    return this.#takeStep(async () => {
      const { protection } = this
      this.setLock(lock)
      await this.refreshInfo()
      this.pushUndo({ type: 'protection', label, protection })
      this.touch()
    })
  }

  async addAnnot(
    page: number,
    annot: NewAnnot,
    picture?: StampSource | null,
    label = 'Add comment'
  ): Promise<Annot> {
    const create = async (): Promise<Annot> => {
      const id = await this.engine.call('createAnnot', this.id, page, annot, picture)
      return { ...annot, id, pageIndex: page }
    }
    if (picture || !LIGHT_ANNOT_TYPES.has(annot.type))
      return this.change(label, create, [page], 'annotate')
    return this.#changeInTurn('annotate', async () => {
      const after = await this.#begin(create)
      this.#madeFromRecord.add(after.id)
      this.#recordAnnot({ type: 'annot', label, page, before: null, after })
      return after
    })
  }

  /** A record that is still being worked out holds its turn, so a save that comes next includes it. */
  async updateAnnot(
    page: number,
    before: Annot,
    after: Annot | Promise<Annot>,
    label = 'Change comment'
  ): Promise<void> {
    const update = async () => this.engine.call('updateAnnot', this.id, page, await after)
    if (!this.#madeFromRecord.has(before.id)) {
      await this.change(label, update, [page], 'annotate')
      return
    }
    await this.#changeInTurn('annotate', async () => {
      await this.#begin(update)
      this.#recordAnnot({ type: 'annot', label, page, before, after: await after })
    })
  }

  /** Their replies, review states and ticks go with them. */
  async deleteAnnots(page: number, chosen: Annot[], label = 'Delete comment'): Promise<void> {
    const annots = withThreads(await this.annots(page), chosen)
    if (!annots.length) return
    const remove = () => this.engine.call('removeAnnots', this.id, page, annots)
    await this.change(label, remove, [page], 'annotate')
  }

  /** Runs an engine operation that fills in fields, as an undo step if it changes any. */
  async fillIn(label: string, fill: () => Promise<FillResult>): Promise<FillResult> {
    return this.#changeInTurn('fill', async () => {
      const result = await this.#begin(fill)
      const { before, after, richTexts, pages } = result
      if (!after.size) return result
      this.pushUndo({ type: 'field', label, before, after, richTexts })
      for (const name of after.keys()) this.filled.add(name)
      this.invalidate(pages)
      return result
    })
  }

  pushUndo(step: UndoRecord): void {
    // Reading a long form again would hold up the next comment.
    if (isSmall(step)) this.kept.note({ step, isBack: false })
    else this.logicVer++
    this.undoStack.push(step)
    while (this.undoStack.length > MAX_STEPS) this.#forget([this.undoStack.shift()!])
    this.#forget(this.redoStack.splice(0))
    this.dirty = true
  }

  /** Joins the two newest steps into one; false when they can't be joined. */
  mergeLastSteps(label?: string): boolean {
    const [older, newest] = this.undoStack.slice(-2)
    if (older?.type !== 'snap' || newest?.type !== 'snap') return false
    this.undoStack.pop()
    this.#dropSnapshot(newest.before)
    if (label) older.label = label
    older.isFinal ||= newest.isFinal
    return true
  }

  /** For the work of a change: what it removes must not come back after a save. */
  makeStepFinal(): void {
    this.#isFinal = true
  }

  /** For a document that was just saved. Later steps go too: they may have cleaned up after that one. */
  forgetStepsIfFinal(): void {
    if (this.undoStack.some(step => step.type === 'snap' && step.isFinal)) this.forgetSteps()
  }

  /** Nothing that was done so far can be undone or redone any more. */
  forgetSteps(): void {
    this.#forget([...this.undoStack.splice(0), ...this.redoStack.splice(0)])
  }

  get canUndo(): boolean {
    return this.undoStack.length > 0
  }
  get canRedo(): boolean {
    return this.redoStack.length > 0
  }
  get undoLabel(): string {
    return this.undoStack.at(-1)?.label ?? ''
  }
  get redoLabel(): string {
    return this.redoStack.at(-1)?.label ?? ''
  }

  undo(): Promise<void> {
    return this.#takeStep(async () => {
      const step = this.undoStack.pop()
      if (!step) return
      if (step.type === 'snap')
        await this.#begin(() => this.#reachable(step, step.before, this.undoStack))
      try {
        if (step.type === 'snap') {
          step.after ??= await this.engine.call('snapshot', this.id)
          await this.#restore(step, step.before)
        } else if (isSmall(step)) await this.#begin(() => this.#takeSmall({ step, isBack: true }))
        else if (step.type === 'protection') {
          this.#exchangeProtection(step)
          await this.refreshInfo()
        } else {
          await step.undo()
          await this.structureChanged(undefined, step.pages)
        }
      } catch (failure) {
        // Nothing was restored, so the step can be tried again. A small edit that can't be reversed
        // would only block the steps behind it.
        if (step.type === 'snap') this.undoStack.push(step)
        throw failure
      }
      this.#moved(step, this.redoStack)
    })
  }

  redo(): Promise<void> {
    return this.#takeStep(async () => {
      const step = this.redoStack.pop()
      if (!step) return
      if (step.type === 'snap')
        await this.#begin(() => this.#reachable(step, step.after!, this.redoStack))
      try {
        if (step.type === 'snap') await this.#restore(step, step.after!)
        else if (isSmall(step)) await this.#begin(() => this.#takeSmall({ step, isBack: false }))
        else if (step.type === 'protection') {
          this.#exchangeProtection(step)
          await this.refreshInfo()
        } else {
          await step.redo()
          await this.structureChanged(undefined, step.pages)
        }
      } catch (failure) {
        // What was undone exists only here: it stays, to be tried again.
        this.redoStack.push(step)
        throw failure
      }
      this.#moved(step, this.undoStack)
    })
  }

  async #takeSmall(edit: SmallEdit): Promise<void> {
    const { pages, scope } = await this.redoSmall(edit)
    this.invalidate(pages, scope)
  }

  /**
   * Takes a small step, or takes it back, and answers what is out of date then. Nobody else may change the
   * document meanwhile.
   */
  protected async redoSmall({ step, isBack }: SmallEdit): Promise<OutOfDate> {
    if (step.type === 'field') {
      const values = isBack ? step.before : step.after
      const richTexts = isBack ? step.richTexts : undefined
      return this.engine.call('restoreFields', this.id, values, richTexts)
    }
    const [from, to] = isBack ? [step.after, step.before] : [step.before, step.after]
    await this.#setAnnot(step.page, from, to)
    return { pages: [step.page], scope: { annots: true } }
  }

  #moved(step: UndoRecord, to: UndoRecord[]): void {
    to.push(step)
    if (isSmall(step)) this.kept.note({ step, isBack: to === this.redoStack })
    this.sel = null
    this.dirty = true
    stepTaken(this.id)
    this.touch()
  }

  /**
   * Fails when the engine has given up this copy of the document to save memory. The steps behind it
   * are given up too: they would be applied to a document that they weren't made for.
   */
  async #reachable(step: SnapStep, snapshot: number, behind: UndoRecord[]): Promise<void> {
    if (await this.engine.call('hasSnapshot', this.id, snapshot)) return
    this.#forget([step, ...behind.splice(0)])
    this.touch()
    throw new Error('That change can no longer be undone.')
  }

  async #restore(step: SnapStep, snapshot: number): Promise<void> {
    const info = await this.engine.call('restore', this.id, snapshot)
    this.#exchangeProtection(step)
    await this.structureChanged(info)
  }

  /** The step keeps the one that was there, for the way back. */
  #exchangeProtection(step: SnapStep | ProtectionStep): void {
    const { protection } = this
    this.restoreProtection(step.protection)
    step.protection = protection
  }

  /** After failed work: what it did is undone, or can be undone when even that fails now. */
  async #takeBack(step: SnapStep): Promise<void> {
    if (this.engine.dead) return
    try {
      await this.#restore(step, step.before)
      this.#dropSnapshot(step.before)
    } catch {
      this.pushUndo(step)
      this.invalidate('all')
    }
  }

  #recordAnnot(step: AnnotStep): void {
    this.pushUndo(step)
    this.invalidate([step.page], { annots: true })
  }

  async #setAnnot(page: number, from: Annot | null, to: Annot | null): Promise<void> {
    if (!to) await this.engine.call('removeAnnot', this.id, page, from!)
    else if (from) await this.engine.call('updateAnnot', this.id, page, to)
    else await this.engine.call('createAnnot', this.id, page, to)
  }

  #forget(steps: UndoRecord[]): void {
    for (const step of steps) {
      if (step.type !== 'snap') continue
      this.#dropSnapshot(step.before)
      if (step.after !== undefined) this.#dropSnapshot(step.after)
    }
  }

  #dropSnapshot(snapshot: number): void {
    // It only frees memory; an engine that has ended has none to free.
    this.engine.call('dropSnapshot', this.id, snapshot).catch(() => {})
  }
}
