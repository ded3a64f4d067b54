// Positions in pixels as the `style` of an element.

export interface Place {
  left: string
  top: string
  width?: string
  height?: string
}

export function place(left: number, top: number, width?: number, height?: number): Place {
  const px = (value: number) => `${value}px`
  return {
    left: px(left),
    top: px(top),
    ...(width !== undefined && { width: px(width) }),
    ...(height !== undefined && { height: px(height) })
  }
}
