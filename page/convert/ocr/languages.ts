// The languages that text recognition reads, and where their trained data lies.
import { appUrl, velm } from '../../core/velm'

/** Tesseract's language codes, which name the data files. */
export const OCR_LANGS: readonly (readonly [code: string, name: string])[] = [
  ['eng', 'English'],
  ['spa', 'Spanish'],
  ['fra', 'French'],
  ['deu', 'German'],
  ['ita', 'Italian'],
  ['por', 'Portuguese'],
  ['nld', 'Dutch'],
  ['pol', 'Polish'],
  ['rus', 'Russian'],
  ['ukr', 'Ukrainian'],
  ['ces', 'Czech'],
  ['swe', 'Swedish'],
  ['nor', 'Norwegian'],
  ['dan', 'Danish'],
  ['fin', 'Finnish'],
  ['tur', 'Turkish'],
  ['ell', 'Greek'],
  ['heb', 'Hebrew'],
  ['ara', 'Arabic'],
  ['hin', 'Hindi'],
  ['vie', 'Vietnamese'],
  ['tha', 'Thai'],
  ['ind', 'Indonesian'],
  ['tgl', 'Tagalog'],
  ['kor', 'Korean'],
  ['jpn', 'Japanese'],
  ['chi_sim', 'Chinese (Simplified)'],
  ['chi_tra', 'Chinese (Traditional)'],
  ['lat', 'Latin'],
  ['grc', 'Ancient Greek'],
  ['hun', 'Hungarian'],
  ['ron', 'Romanian'],
  ['srp', 'Serbian'],
  ['hrv', 'Croatian']
]

export const SHIPPED_OCR_LANGS = ['eng']

/** The digests of the data files that are known; a download that differs isn't kept. */
const SHA256: Record<string, string> = {
  fra: 'd611139672b3752c7097e671e4a1d9209dfd37f2aeb081ef6487fba3351e9255'
}

const FOLDER = ['ocr', 'lang']
const fileOf = (code: string) => `${code}.traineddata.gz`

/** The data file's path below the program's files or the user-data folder. */
export const langPath = (code: string): string => [...FOLDER, fileOf(code)].join('/')

export function langUrl(code: string): string {
  return appUrl(SHIPPED_OCR_LANGS.includes(code) ? 'bundle' : 'data', langPath(code))
}

/** Downloads a language's data unless it is on this computer. */
export async function ensureLang(code: string): Promise<void> {
  if (SHIPPED_OCR_LANGS.includes(code)) return
  // The code comes from the settings, and becomes part of a path and an address.
  if (!OCR_LANGS.some(([known]) => known === code))
    throw new Error('Vellumora cannot recognize text in that language.')
  if (await velm.exists(await velm.userPath(...FOLDER, fileOf(code)))) return
  const folder = `https://cdn.jsdelivr.net/npm/@tesseract.js-data/${code}@1.0.0/4.0.0_best_int`
  await velm.download(`${folder}/${fileOf(code)}`, langPath(code), SHA256[code])
}
