// Shows the interface in the chosen language, at the start and whenever another one is chosen.
import { app, type Settings } from '../../core/app'

/** English needs no table. One that can't be read leaves the interface in English. */
export async function showLanguage({ uiLang }: Partial<Settings>): Promise<void> {
  if (uiLang === undefined) return
  const { loadStrings } = await import('./strings')
  await loadStrings(uiLang).catch(() => {})
}

app.settingsChanged.listen(showLanguage)
