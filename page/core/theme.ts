// How the window looks, from the settings: marks on the page's root that the style sheets read, and
// what the host does for it.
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
  const { touch = 'auto', uiScale = 1, pageColors } = settings
  const root = document.documentElement
  root.dataset.scheme = scheme
  root.dataset.pageTheme = settings.pageTheme
  root.toggleAttribute('data-calm', settings.calm === true)
  root.toggleAttribute(
    'data-touch',
    touch === 'on' || (touch === 'auto' && matchMedia('(pointer: coarse)').matches)
  )
  root.style.setProperty('--page-paper', pageColors?.paper ?? '#000000')
  root.style.setProperty('--page-ink', pageColors?.ink ?? '#ffffff')

  // The window stays usable when the host can't do one of these.
  for (const asked of [
    velm.win('zoom', uiScale),
    velm.win('spell', settings.spelling),
    velm.win('overlay', { ...TITLE_BAR[scheme], height: 36 })
  ])
    asked.catch(() => {})
}
