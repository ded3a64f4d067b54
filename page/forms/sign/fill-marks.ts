// The marks with which paper forms are filled in, and the one that the tool places.

/** `w` and `h` are the size at which a click places them. */
export const FILL_MARKS = {
  check: { w: 12, h: 12, label: 'Check mark', icon: 'check' },
  cross: { w: 11, h: 11, label: 'Cross', icon: 'x' },
  dot: { w: 7, h: 7, label: 'Dot', icon: 'circle-dot' },
  line: { w: 60, h: 2, label: 'Line', icon: 'minus' }
} as const

export type FillMark = keyof typeof FILL_MARKS

export const markPick: { mark: FillMark } = { mark: 'check' }
