// How a document is changed: every change is one undo step, made between copies of the document that
// the engine keeps, or by an edit small enough to be replayed backwards.
import type { Annot, DocInfo, FieldWidget, StampSource } from '../../engine/types'
import type { Engine, OpArgs } from './engine-client'

/** The pages that a change touches; "structure" when pages come, go, move or turn. */
export type ChangeScope = 'structure' | 'all' | number[]

/** A field's value as the engine takes it, or the button that is on of a radio group. */
export type FieldValue = OpArgs<'setField'>[3] | { radio: string; value: string }

export type UndoRecord =
  | { type: 'snap'; label: string; before: number; after?: number }
  | { type: 'annot'; label: string; page: number; before: Annot | null; after: Annot | null }
  | {
      type: 'field'
      label: string
      page: number
      id: string
      before: FieldValue
      after: FieldValue
    }
  | { type: 'op'; label: string; undo: () => Promise<unknown>; redo: () => Promise<unknown> }

/**
 * Comments that undo by replaying the opposite edit: notes, free text, lines, shapes, text markup,
 * carets, ink and redaction marks. The others need a copy of the document.
 */
export const LIGHT_ANNOT_TYPES: ReadonlySet<number> = new Set([
  1, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 14, 15, 28
])

export abstract class DocChanges {
  undoStack: UndoRecord[] = []
  redoStack: UndoRecord[] = []
  abstract readonly id: string
  abstract engine: Engine
  abstract sel: unknown
  abstract dirty: boolean
  abstract touch(): void
  abstract setInfo(info: DocInfo): void
  abstract invalidate(
    pages: number[] | 'all',
    scope?: { content?: boolean; annots?: boolean }
  ): void
  abstract structureChanged(): Promise<void>
  abstract mustEdit(): Promise<void>

  /**
   * Runs a task once nothing else changes or saves the document. Every change, undo and save does:
   * a task must not start another change of the same document and wait for it.
   */
  inTurn<Result>(_task: () => Promise<Result>): Promise<Result> {
    throw new Error('TODO')
  }

  /** Runs the work as one undo step. When it fails, the document is as it was before. */
  change<Result>(
    _label: string,
    _work: () => Promise<Result>,
    _scope: ChangeScope = 'structure'
  ): Promise<Result> {
    throw new Error('TODO')
  }

  /** Runs `redo` now, as an undo step that knows its own reverse. */
  changeOp(
    _label: string,
    _redo: () => Promise<unknown>,
    _undo: () => Promise<unknown>
  ): Promise<void> {
    throw new Error('TODO')
  }

  addAnnot(
    _page: number,
    _annot: Annot,
    _picture?: StampSource,
    _label = 'Add comment'
  ): Promise<Annot> {
    throw new Error('TODO')
  }

  updateAnnot(
    _page: number,
    _before: Annot,
    _after: Annot,
    _label = 'Change comment'
  ): Promise<void> {
    throw new Error('TODO')
  }

  deleteAnnots(_page: number, _annots: Annot[], _label = 'Delete comment'): Promise<void> {
    throw new Error('TODO')
  }

  /** Records a form answer that is already in the engine. */
  pushFieldUndo(
    _page: number,
    _widget: FieldWidget,
    _before: FieldValue | string | null | undefined,
    _after: FieldValue
  ): void {
    throw new Error('TODO')
  }

  pushUndo(_step: UndoRecord): void {
    throw new Error('TODO')
  }

  /** Joins the two newest steps into one; false when they can't be joined. */
  mergeLastSteps(_label?: string): boolean {
    throw new Error('TODO')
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
    throw new Error('TODO')
  }

  redo(): Promise<void> {
    throw new Error('TODO')
  }
}
