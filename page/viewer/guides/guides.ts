// The lines that users drag out of the rulers. They are on every page, and go with the open document.
import type { Doc } from '../../core/document/doc'

/** Points within which a new guide takes an old one's place. */
const SAME_PLACE = 0.5

export function addGuide(doc: Doc, axis: 'x' | 'y', value: number): void {
  const guides = (doc.guides ??= { x: [], y: [] })
  const others = guides[axis].filter(old => Math.abs(old - value) > SAME_PLACE)
  guides[axis] = [...others, Math.round(value * 100) / 100]
  doc.touch()
}

export function clearGuides(doc: Doc): void {
  doc.guides = { x: [], y: [] }
  doc.touch()
}

export const hasGuides = ({ guides }: Doc): boolean =>
  !!guides && guides.x.length + guides.y.length > 0
