// The voices of this computer, and which of them reads a document.
import { app } from '../../core/app'
import { velm } from '../../core/velm'

export interface Voice {
  name: string
  /** Such as "en-GB". */
  lang: string
  isDefault?: boolean
  /** A voice of the host's; without it, one of the browser's. */
  file?: string
}

/** Browsers list their voices some time after they are first asked. */
const LISTING_MS = 2000

let known: Promise<Voice[]> | undefined

/** None when the computer can't speak. Voices that are installed later are found at the next try. */
export async function voices(): Promise<Voice[]> {
  const found = await (known ??= findVoices())
  if (!found.length) known = undefined
  return found
}

async function findVoices(): Promise<Voice[]> {
  const own = browserVoices()
  if (own.length) return own
  if (app.info.platform === 'linux') return velm.speechVoices()
  await new Promise(resolve => {
    speechSynthesis.addEventListener('voiceschanged', resolve, { once: true })
    setTimeout(resolve, LISTING_MS)
  })
  return browserVoices()
}

/** The others would send the document's text to their maker. */
const browserVoices = () =>
  speechSynthesis
    .getVoices()
    .filter(({ localService }) => localService)
    .map(({ name, lang, default: isDefault }): Voice => ({ name, lang, isDefault }))

/**
 * The voice with the chosen name, else the best one for the document's language, else the system's
 * usual one.
 */
export function chooseVoice(
  all: Voice[],
  name: string,
  docLang: string | null | undefined,
  locale: string
): Voice | undefined {
  const best = (wantedLang: string | null | undefined) => {
    // With the region where most people speak it, unless it names one.
    const wanted = localeOf(wantedLang)?.maximize()
    const speaks = all.filter(({ lang }) => wanted && localeOf(lang)?.language === wanted.language)
    return (
      speaks.find(({ isDefault }) => isDefault) ??
      speaks.find(({ lang }) => localeOf(lang)?.region === wanted?.region) ??
      speaks[0]
    )
  }
  return (
    all.find(voice => voice.name === name) ??
    best(docLang) ??
    all.find(({ isDefault }) => isDefault) ??
    best(locale) ??
    best('en') ??
    all[0]
  )
}

/** Null for what is no language. */
function localeOf(lang: string | null | undefined): Intl.Locale | null {
  try {
    return lang ? new Intl.Locale(lang.replaceAll('_', '-')) : null
  } catch {
    return null
  }
}
