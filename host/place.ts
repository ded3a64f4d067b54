// Where a new window goes.
import type { Place } from './runtime/view'

const SMALLEST = { width: 760, height: 520 }
const FIRST = { width: 1320, height: 880 }

/** Room for the system's title bar, which lies above what counts as the window. */
const TITLE_BAR = 40

/**
 * `at` is the screen point where a document's tab was dropped, `before` the front window's place. A further
 * window lies wholly in the area.
 */
export function newPlace(
  stored: Partial<Place>,
  area: Place,
  at?: { x: number; y: number },
  before?: Place
): Partial<Place> {
  const top = area.y + TITLE_BAR
  const right = area.x + area.width
  const bottom = area.y + area.height
  const side = (name: 'width' | 'height', room: number) =>
    Math.max(SMALLEST[name], Math.min(stored[name] || FIRST[name], room))
  if (!at && !before) {
    const { x, y } = stored
    return { x, y, width: side('width', area.width), height: side('height', area.height) }
  }
  const corner = at
    ? { x: Math.round(at.x - 120), y: Math.round(at.y - 20) }
    : { x: (before?.x ?? 0) + 32, y: (before?.y ?? 0) + 32 }
  // Behind one that fills the screen, it is smaller.
  const width = side('width', at ? area.width : right - corner.x)
  const height = side('height', bottom - (at ? top : Math.max(top, corner.y)))
  return {
    x: Math.max(area.x, Math.min(corner.x, right - width)),
    y: Math.max(top, Math.min(corner.y, bottom - height)),
    width,
    height
  }
}

/** Where a window goes that is larger than its screen; null for one that fits. */
export function fittingPlace({ width, height }: Place, area: Place): Place | null {
  const room = { width: area.width, height: area.height - TITLE_BAR }
  if (width <= room.width && height <= room.height) return null
  return {
    x: area.x,
    y: area.y + TITLE_BAR,
    width: Math.min(width, room.width),
    height: Math.min(height, room.height)
  }
}
