// How large a page may be drawn as one picture.

/** What the engine's memory and a canvas hold. */
const MOST_PIXELS = 100_000_000
const LONGEST_PX = 16_000

/** Pixels per point at this resolution; posters and plans get fewer dots per inch. */
export function scaleFor(
  { w, h }: { w: number; h: number },
  dpi: number,
  mostPixels = MOST_PIXELS
): number {
  return Math.min(dpi / 72, Math.sqrt(mostPixels / (w * h)), LONGEST_PX / Math.max(w, h))
}
