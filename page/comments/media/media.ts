// Sound, video and files that comments carry.
import type { Annot, Rect } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'

export interface PlayingClip {
  /** Document id. */
  doc: string
  page: number
  /** The comment. */
  id: string
  /** The address of the clip's bytes. */
  url: string
  kind: 'video' | 'sound'
  /** In page points. */
  rect: Rect
  name: string
}

/** Movie, screen and rich media comments. */
export const MEDIA_TYPES: ReadonlySet<number> = new Set([19, 21, 26])

/** The clip that plays, or null. */
export let playing: PlayingClip | null = null

export async function playMedia(_doc: Doc, _page: number, _annot: Annot): Promise<void> {
  app.toast('This version of Vellumora does not play clips yet.')
}

export function stopMedia(): void {
  if (!playing) return
  URL.revokeObjectURL(playing.url)
  playing = null
  for (const doc of app.docs) doc.touch()
}

export async function playSound(_doc: Doc, _page: number, _annot: Annot): Promise<void> {
  app.toast('This version of Vellumora does not play sounds yet.')
}

export async function openAttachmentAnnot(_doc: Doc, _page: number, _annot: Annot): Promise<void> {
  app.toast('This version of Vellumora does not open attached files yet.')
}
