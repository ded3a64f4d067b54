// The AI helper's settings.
import { app } from '../core/app'
import { type AiSettings, defaultSettings } from '../core/settings'

/** The file may have been written by hand: what isn't of its kind counts as missing, so that "ask" stays on. */
export function aiSettings(): Required<AiSettings> {
  const stored = Object(app.settings.ai)
  const sound = Object.entries(stored).filter(
    ([key, value]) => typeof value === typeof defaultSettings.ai[key as keyof AiSettings]
  )
  return { ...defaultSettings.ai, ...Object.fromEntries(sound) } as Required<AiSettings>
}

export const saveAi = (patch: Partial<AiSettings>): Promise<void> =>
  app.saveSettings({ ai: { ...aiSettings(), ...patch } })
