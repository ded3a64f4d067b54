// How the window looks, from the settings: marks on the page's root that the style sheets read, and
// what the host does for it.
import type { WindowCommands } from '../../host/contract'
import { isDark, pageFilter } from './page-filter'
import type { Settings } from './settings'
import { velm } from './velm'

type Scheme = 'light' | 'dark' | 'contrast'

const TITLE_BAR: Record<Scheme, { color: string; symbolColor: string }> = {
  light: { color: '#ffffff', symbolColor: '#1f1f1f' },
  dark: { color: '#2b2b2b', symbolColor: '#f2f2f2' },
  contrast: { color: '#000000', symbolColor: '#ffffff' }
}

function schemeOf({ theme }: Settings): Scheme {
  if (theme !== 'system') return theme
  return matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light'
}

export function applyTheme(settings: Settings): void {
  const scheme = schemeOf(settings)
  const { touch, uiScale, pageColors } = settings
  const root = document.documentElement
  root.dataset.scheme = scheme
  root.dataset.pageTheme = settings.pageTheme
  root.toggleAttribute('data-calm', settings.calm)
  root.toggleAttribute(
    'data-touch',
    touch === 'on' || (touch === 'auto' && matchMedia('(pointer: coarse)').matches)
  )
  root.style.setProperty('--ui-scale', String(uiScale))
  const { paper, ink } = pageColors ?? { paper: '#000000', ink: '#ffffff' }
  const { pageTheme } = settings
  root.toggleAttribute(
    'data-dark-paper',
    pageTheme === 'dark' || (pageTheme === 'custom' && isDark(paper))
  )
  root.style.setProperty('--page-paper', paper)
  root.style.setProperty('--page-filter', pageFilter(paper, ink))

  tellHost('zoom', uiScale)
  tellHost('spell', settings.spelling)
  tellHost('overlay', { ...TITLE_BAR[scheme], height: 36 })
}

/** What the host was told last. Other windows share some of it, and may have changed it since. */
const told = new Map<string, string>()

function tellHost<Name extends keyof WindowCommands>(
  name: Name,
  value: WindowCommands[Name]
): void {
  const text = JSON.stringify(value)
  if (told.get(name) === text) return
  told.set(name, text)
  // The window stays usable when the host can't do it.
  velm.win(name, value).catch(() => told.delete(name))
}

/** Whether the user asked the program or the system for less motion. */
export function wantsCalm(): boolean {
  return (
    'calm' in document.documentElement.dataset ||
    matchMedia('(prefers-reduced-motion: reduce)').matches
  )
}
