// What a control says about itself on its element: tooltip, F1 help, key tips, the ribbon's context
// menu and the translation of the interface read these marks.

export interface Marked {
  /** Text of the tooltip; the label when there is none. */
  tip?: string
  /** Shortcut, as shown. */
  keys?: string
  /** Id of the command that the control runs. */
  id?: string
}

export function marks(label: string, { tip, keys, id }: Marked) {
  return { 'data-tip': tip || label, 'data-tipt': label, 'data-keys': keys, 'data-cmd': id }
}
