// Which stored or imported values the program can work with. Anybody may have written the file.
import { defaultSettings, type Settings } from './settings'

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
const isText = (value: unknown) => typeof value === 'string'
const isOneOf =
  (...choices: string[]) =>
  (value: unknown) =>
    choices.includes(value as string)
const isListOf = (isItem: (value: unknown) => boolean) => (value: unknown) =>
  Array.isArray(value) && value.every(isItem)
export const isRecordOf = (isItem: (value: unknown) => boolean) => (value: unknown) =>
  isRecord(value) && Object.values(value).every(isItem)
/** Stamps and signatures are pictures; anything else under their address could be fetched from outside. */
const isPicture = (value: unknown) =>
  isRecord(value) &&
  isText(value.id) &&
  /^data:image\//.test(String(value.data)) &&
  [value.w, value.h].every(Number.isFinite)

const isMode = isOneOf('continuous', 'single', 'two-continuous', 'two')
const isBetween = (least: number, most: number) => (value: unknown) =>
  typeof value === 'number' && value >= least && value <= most

/** For settings whose default doesn't tell all: a value of another kind would break what reads it. */
const CHECKS: Partial<Record<keyof Settings, (value: unknown) => boolean>> = {
  nameSet: value => typeof value === 'boolean',
  defaultZoom: value => isText(value) && /^(width|page|\d+)$/.test(String(value)),
  theme: isOneOf('light', 'dark', 'contrast', 'system'),
  pageTheme: isOneOf('normal', 'dark', 'sepia', 'custom'),
  pageColors: isRecordOf(isText),
  defaultMode: isMode,
  units: isOneOf('in', 'mm', 'cm', 'pt'),
  tools: isRecordOf(isRecord),
  stamps: isListOf(isPicture),
  signatures: isListOf(isPicture),
  ocrLangs: isListOf(isText),
  quickAccess: isListOf(isText),
  leftPane: value => value === null || isText(value),
  trusted: isListOf(isText),
  trustedCertificates: isListOf(isText),
  dontAsk: isRecordOf(value => typeof value === 'boolean'),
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
  answers: isRecordOf(isListOf(isText)),
  session: isListOf(isText),
  views: isRecordOf(
    value =>
      isRecord(value) && isMode(value.mode) && [value.page, value.zoom].every(Number.isFinite)
  ),
  keys: isRecordOf(isText),
  welcomed: value => typeof value === 'boolean',
  scanPresets: isRecordOf(isRecord),
  scanPreset: isText,
  scanLast: isRecord,
  recipes: isListOf(value => isRecord(value) && isText(value.name) && Array.isArray(value.steps)),
  shapeText: value => typeof value === 'boolean'
}

/** The record without what this program doesn't know or couldn't use. */
export function usableSettings(record: Record<string, unknown>): Partial<Settings> {
  const usable = Object.entries(record).filter(([name, value]) => {
    const key = name as keyof Settings
    if (Object.hasOwn(CHECKS, key)) return CHECKS[key]!(value)
    if (!Object.hasOwn(defaultSettings, key)) return false
    const usual = defaultSettings[key]
    return isRecord(usual) ? isRecord(value) : typeof value === typeof usual
  })
  return Object.fromEntries(usable)
}
