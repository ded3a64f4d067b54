// Which stored or imported values the program can work with. Anybody may have written the file.
import { defaultSettings, type Settings } from './settings'

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
const isText = (value: unknown) => typeof value === 'string'
const isOneOf =
  (...choices: string[]) =>
  (value: unknown) =>
    choices.includes(value as string)
const isColor = (value: unknown) => /^#[\da-f]{6}$/i.test(String(value))
/** Stamps and signatures are pictures; anything else under their address could be fetched from outside. */
const isPicture = (value: unknown) =>
  isRecord(value) &&
  isText(value.id) &&
  /^data:image\//.test(String(value.data)) &&
  [value.w, value.h].every(Number.isFinite)

const isMode = isOneOf('continuous', 'single', 'two-continuous', 'two')
const isBetween = (least: number, most: number) => (value: unknown) =>
  typeof value === 'number' && value >= least && value <= most

type Check = (value: unknown) => boolean

/** For settings whose default doesn't tell all: a value of another kind would break what reads it. */
const CHECKS: Partial<Record<keyof Settings, Check>> = {
  nameSet: value => typeof value === 'boolean',
  defaultZoom: value => isText(value) && /^(width|page|\d+)$/.test(String(value)),
  theme: isOneOf('light', 'dark', 'contrast', 'system'),
  pageTheme: isOneOf('normal', 'dark', 'sepia', 'custom'),
  pageColors: value => isRecord(value) && [value.paper, value.ink].every(isColor),
  defaultMode: isMode,
  units: isOneOf('in', 'mm', 'cm', 'pt'),
  leftPane: value => value === null || isText(value),
  uiScale: isBetween(0.5, 3),
  leftWidth: isBetween(160, 560),
  readRate: isBetween(0.5, 2),
  gridStep: value => value === 0 || isBetween(1, 720)(value),
  measureScale: value =>
    isRecord(value) &&
    [value.paper, value.real].every(isBetween(Number.MIN_VALUE, Number.MAX_VALUE)) &&
    isText(value.unit),
  ai: value =>
    isRecord(value) &&
    [value.preset, value.provider, value.base, value.model].every(isText) &&
    [value.maxChars ?? 0, value.lang ?? '', value.ask ?? true].map(it => typeof it).join() ===
      'number,string,boolean',
  uiLang: isText,
  touch: isOneOf('auto', 'on', 'off'),
  welcomed: value => typeof value === 'boolean',
  scanPreset: isText,
  scanLast: isRecord,
  shapeText: value => typeof value === 'boolean'
}

const listOf = (isUsable: Check) => (value: unknown) =>
  Array.isArray(value) ? value.filter(isUsable) : undefined
const recordOf = (isUsable: Check) => (value: unknown) =>
  isRecord(value)
    ? Object.fromEntries(Object.entries(value).filter(([, entry]) => isUsable(entry)))
    : undefined

/**
 * What the user has collected, without the entries that can't be used. These mustn't take the others with
 * them: the next stamp would then replace all that were saved.
 */
const COLLECTIONS: Partial<Record<keyof Settings, (value: unknown) => unknown>> = {
  tools: recordOf(isRecord),
  stamps: listOf(isPicture),
  signatures: listOf(isPicture),
  ocrLangs: listOf(isText),
  quickAccess: listOf(isText),
  trusted: listOf(isText),
  trustedCertificates: listOf(isText),
  dontAsk: recordOf(value => typeof value === 'boolean'),
  answers: recordOf(value => Array.isArray(value) && value.every(isText)),
  session: listOf(isText),
  views: recordOf(
    value =>
      isRecord(value) && isMode(value.mode) && [value.page, value.zoom].every(Number.isFinite)
  ),
  keys: recordOf(isText),
  scanPresets: recordOf(isRecord),
  recipes: listOf(value => isRecord(value) && isText(value.name) && Array.isArray(value.steps))
}

function isUsable(key: keyof Settings, value: unknown): boolean {
  if (Object.hasOwn(CHECKS, key)) return CHECKS[key]!(value)
  if (!Object.hasOwn(defaultSettings, key)) return false
  const usual = defaultSettings[key]
  return isRecord(usual) ? isRecord(value) : typeof value === typeof usual
}

/** The record without what this program doesn't know or couldn't use. */
export function usableSettings(record: Record<string, unknown>): Partial<Settings> {
  const usable = Object.entries(record).flatMap(([name, value]) => {
    const key = name as keyof Settings
    if (!Object.hasOwn(COLLECTIONS, key)) return isUsable(key, value) ? [[name, value]] : []
    const entries = COLLECTIONS[key]!(value)
    const isSpoilt = !Object.keys(entries ?? {}).length && Object.keys(value ?? {}).length > 0
    return entries && !isSpoilt ? [[name, entries]] : []
  })
  return Object.fromEntries(usable)
}
