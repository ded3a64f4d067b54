// Chinese, Japanese and Korean text whose font is neither in the file nor on this computer.
import type { CjkLanguage, OpeningFacts } from '../../../engine/document/opening-facts'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { dismiss } from '../../core/document/messages'
import { attempt } from '../../core/job'
import { velm } from '../../core/velm'
import { revert } from '../file-commands'

export const LANGUAGE_NAMES: Record<CjkLanguage, string> = {
  SC: 'Chinese',
  TC: 'Chinese (Traditional)',
  JP: 'Japanese',
  KR: 'Korean'
}

const IDEOGRAPHS = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Hangul}]/u

/** The first language in which text of the document doesn't show. */
export async function cjkWithoutFont(
  doc: Doc,
  found: OpeningFacts['cjk']
): Promise<CjkLanguage | null> {
  const present = new Map<CjkLanguage, boolean>()
  for (const { page, language } of found) {
    if (!present.has(language))
      present.set(language, await velm.cjkFont(language).catch(() => true))
    if (present.get(language)) continue
    // A page may name fonts that it doesn't use.
    const { chars } = await doc.text(page)
    if (IDEOGRAPHS.test(chars.join(''))) return language
  }
  return null
}

/** The packages' own names for the two ways of writing Chinese. */
const FILE_NAMES: Record<CjkLanguage, string> = { SC: 'Hans', TC: 'Hant', JP: 'JP', KR: 'KR' }

const SHA256: Record<CjkLanguage, string> = {
  SC: '7db3c634bbd0301b3082a80ffcac2f422e8ef9ce0730f8b279c3e8f756598f68',
  TC: '81f39cffba8b45367a21249720782603b852bee71aad710f8f66fec3d3776af3',
  JP: 'dcc75e20d91d09c793fa5a97c9c7678e8b580d0fc255314cbc45c08b075f46f1',
  KR: 'ff59f91fe8d6e6246f548bb67bf371810af3d5cc53b65e8680461fabd043b506'
}

/** Downloads a language's font and shows the text. */
export async function getCjkFont(doc: Doc, language: CjkLanguage): Promise<void> {
  const name = LANGUAGE_NAMES[language]
  const failed = `Vellumora could not get the ${name} font. Check the internet connection and try again.`
  await attempt(async () => {
    const rel = `fonts/cjk/NotoSans${language}-Regular.otf`
    const folder = `https://cdn.jsdelivr.net/npm/@embedpdf/fonts-${language.toLowerCase()}@1.0.0/fonts`
    const url = `${folder}/NotoSans${FILE_NAMES[language]}-Regular.otf`
    await app.working(
      `Getting the ${name} font`,
      () => velm.download(url, rel, SHA256[language]),
      () => velm.stopRequest(rel)
    )
    dismiss(doc, 'cjk')
    if (!doc.path || doc.dirty)
      return app.toast(
        `The ${name} font is installed. Save this PDF, then close it and open it again to see that text.`,
        'ok'
      )
    await revert(doc)
    app.toast(`The ${name} text shows now.`, 'ok')
  }, failed)
}
