// Positions in pixels as the `style` of an element.

export function place(
  left: number,
  top: number,
  width?: number,
  height?: number
): Record<string, string> {
  const px = (value: number) => `${value}px`
  return {
    left: px(left),
    top: px(top),
    ...(width !== undefined && { width: px(width) }),
    ...(height !== undefined && { height: px(height) })
  }
}
