// The remembered colour choices, and the CMYK profile that they name.
import { type IccProfile, type Intent, readCmykProfile } from '../../../common/icc/profile'
import type { ColorOptions } from '../../../engine/colour/converter'
import { appUrl } from '../../core/addresses'
import { app } from '../../core/app'
import { velm } from '../../core/velm'

export interface ColorSettings {
  /** Null for the built-in profile. */
  profilePath: string | null
  intent: Intent
  keepBlack: boolean
  /** Note the profile in the file. */
  outputIntent: boolean
  /** Convert to RGB through the file's own output intent when it has one. */
  useOwn: boolean
  /** Newest first. */
  recentProfiles: string[]
}

const DEFAULTS: ColorSettings = {
  profilePath: null,
  intent: 1,
  keepBlack: true,
  outputIntent: true,
  useOwn: true,
  recentProfiles: []
}

const MAX_RECENT = 6

export const colorSettings = (): ColorSettings => app.toolProps('colors', DEFAULTS)

export const rememberColors = (choices: Partial<ColorSettings>) =>
  app.setToolProps('colors', choices)

export function rememberProfile(path: string): Promise<void> {
  const others = colorSettings().recentProfiles.filter(one => one !== path)
  return rememberColors({ recentProfiles: [path, ...others].slice(0, MAX_RECENT) })
}

let builtIn: Promise<IccProfile> | undefined

function coated(): Promise<IccProfile> {
  builtIn ??= fetchCoated()
  return builtIn
}

async function fetchCoated(): Promise<IccProfile> {
  const answer = await fetch(appUrl('bundle', 'icc/Tindlecraft-Coated.icc')).catch(() => null)
  if (!answer?.ok) throw new Error('The built-in CMYK profile is missing.')
  return readCmykProfile(new Uint8Array(await answer.arrayBuffer()))
}

/** The profile in this file; without a path, the built-in one. */
export async function cmykProfile(path?: string | null): Promise<IccProfile> {
  return path ? readCmykProfile(await velm.readFile(path)) : coated()
}

/** What the engine's colour operations take: these choices over the remembered ones. */
export async function colorOptions(choices: Partial<ColorSettings> = {}): Promise<ColorOptions> {
  const { profilePath, intent, keepBlack } = { ...colorSettings(), ...choices }
  const { bytes } = await cmykProfile(profilePath)
  // A copy, because requests may move their buffers to the worker.
  return { profile: new Uint8Array(bytes), intent, keepBlack }
}
