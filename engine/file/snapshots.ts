// The versions of a document that undo or redo can bring back.
import type { FileVersion } from './file-version'
import type { Origin } from './origin'

export interface Snapshot {
  file: FileVersion
  /** The document may have been given another one since. */
  password: string
  /** What it is appended to, so that signatures outlive an undone full rewrite. */
  origin: Origin
}

/** For what they take beside the open document. */
const BUDGET = 600_000_000

export class Snapshots {
  /** The oldest first. */
  private readonly all = new Map<number, Snapshot>()
  private last = 0

  /** Keeps one of the document as it is now. The answer names it. */
  add(snapshot: Snapshot): number {
    const { all } = this
    all.set(++this.last, snapshot)
    const taken = () => snapshot.file.sizeOfOthers(this.files)
    for (const old of all.keys()) {
      if (all.size <= 2 || taken() <= BUDGET) break
      all.delete(old)
    }
    return this.last
  }

  get(snap: number): Snapshot {
    const snapshot = this.all.get(snap)
    if (!snapshot) throw new Error('That change can no longer be undone.')
    return snapshot
  }

  has(snap: number): boolean {
    return this.all.has(snap)
  }

  drop(snap: number): void {
    this.all.delete(snap)
  }

  get entries(): [id: number, Snapshot][] {
    return [...this.all]
  }

  /** Takes those of a document that was open in another engine. */
  takeOver(snapshots: Map<number, Snapshot>): void {
    for (const [id, snapshot] of snapshots) {
      this.all.set(id, snapshot)
      this.last = Math.max(this.last, id)
    }
  }

  get files(): FileVersion[] {
    return Array.from(this.all.values(), ({ file }) => file)
  }
}
