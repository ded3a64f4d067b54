// Chinese, Japanese and Korean text whose font is neither in the file nor on this computer.
import type { CjkLanguage, OpeningFacts } from '../../../engine/document/opening-facts'
import { app } from '../../core/app'
import { CJK_FONTS, downloadCjkFont, stopCjkDownload } from '../../core/cjk-fonts'
import type { Doc } from '../../core/document/doc'
import { dismiss } from '../../core/document/messages'
import { attempt } from '../../core/job'
import { velm } from '../../core/velm'
import { revert } from '../file-commands'

/** Where there is nothing to choose, plain Chinese is the simplified one. */
export const languageName = (language: CjkLanguage) =>
  CJK_FONTS[language].name.replace(' (Simplified)', '')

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

/** Downloads a language's font and shows the text. */
export async function getCjkFont(doc: Doc, language: CjkLanguage): Promise<void> {
  const name = languageName(language)
  const failed = `Vellumora could not get the ${name} font. Check the internet connection and try again.`
  await attempt(async () => {
    await app.working(
      `Getting the ${name} font`,
      () => downloadCjkFont(language),
      () => void stopCjkDownload(language)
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
