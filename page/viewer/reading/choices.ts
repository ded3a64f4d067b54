// How the text of the reading view looks. Zooming in and out changes it, too, while that view is open.
import { app } from '../../core/app'
import { clamp } from '../../core/util'

export const READING_THEMES = [
  ['light', 'White'],
  ['sepia', 'Warm'],
  ['dark', 'Dark']
] as const
export const [SMALLEST, LARGEST] = [12, 48]

interface Choices {
  /** Of the text, in pixels. */
  size: number
  /** Of the column at most, in em. */
  width: number
  theme: (typeof READING_THEMES)[number][0]
}

export function choices(): Choices {
  const theme = app.settings.theme === 'dark' ? 'dark' : 'light'
  return app.toolProps<Choices>('reflow', { size: 19, width: 38, theme })
}

export function choose(choice: Partial<Choices>): Promise<void> {
  return app.setToolProps('reflow', choice)
}

export function stepTextSize(direction: 1 | -1): Promise<void> {
  return choose({ size: clamp(choices().size + 2 * direction, SMALLEST, LARGEST) })
}
