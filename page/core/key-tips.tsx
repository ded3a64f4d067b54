// Letters over the ribbon that run its commands from the keyboard.

export function KeyTipLayer() {
  return null
}
