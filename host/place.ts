// Where a new window goes.
import type { Place } from './runtime/view'

const SMALLEST = { width: 760, height: 520 }
const FIRST = { width: 1320, height: 880 }

/** `at` is the screen point where a document's tab was dropped, `before` the front window's place. */
export function newPlace(
  stored: Partial<Place>,
  area: Place,
  at?: { x: number; y: number },
  before?: Place
): Partial<Place> {
  const corner = at
    ? { x: Math.round(at.x - 120), y: Math.round(at.y - 20) }
    : before
      ? { x: before.x + 32, y: before.y + 32 }
      : { x: stored.x, y: stored.y }
  // Behind one that fills the screen, its buttons would lie outside.
  const room =
    before && !at
      ? { width: area.x + area.width - before.x - 32, height: area.y + area.height - before.y - 32 }
      : area
  const side = (name: 'width' | 'height') =>
    Math.max(SMALLEST[name], Math.min(stored[name] || FIRST[name], room[name]))
  return { ...corner, width: side('width'), height: side('height') }
}
