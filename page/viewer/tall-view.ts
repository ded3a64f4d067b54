// Browsers lay out some 33 million pixels at most, and place them exactly only far below that. A long
// document at a deep zoom is taller: its view then has a height of its own, and the scroll bar's
// position stands for a place in the document.

/** The tallest element that the pages stand in. */
export const TALLEST = 4_000_000
/** This near to the document's ends a pixel of the bar is a pixel of the document. */
export const ENDS = 200_000

/** Where the scroll bar stands for a scroll position in a layout of this height. */
export function barAt(top: number, height: number, viewHeight: number): number {
  if (height <= TALLEST) return top
  const last = height - viewHeight
  const lastBar = TALLEST - viewHeight
  if (top <= ENDS) return top
  if (top >= last - ENDS) return lastBar - (last - top)
  return ENDS + ((top - ENDS) * (lastBar - 2 * ENDS)) / (last - 2 * ENDS)
}

/** The scroll position in the layout that the scroll bar stands for. */
export function topAt(bar: number, height: number, viewHeight: number): number {
  if (height <= TALLEST) return bar
  const last = height - viewHeight
  const lastBar = TALLEST - viewHeight
  if (bar <= ENDS) return bar
  if (bar >= lastBar - ENDS) return last - (lastBar - bar)
  return ENDS + ((bar - ENDS) * (last - 2 * ENDS)) / (lastBar - 2 * ENDS)
}
