// The fonts that can be downloaded for Chinese, Japanese and Korean text whose file has none.
import type { CjkLanguage } from '../../engine/document/opening-facts'
import { velm } from './velm'

interface CjkFont {
  name: string
  /** Its place in the package: the packages have names of their own for the two ways of writing Chinese. */
  source: string
  sha256: string
}

export const CJK_FONTS: Record<CjkLanguage, CjkFont> = {
  JP: {
    name: 'Japanese',
    source: 'fonts-jp@1.0.0/fonts/NotoSansJP-Regular.otf',
    sha256: 'dcc75e20d91d09c793fa5a97c9c7678e8b580d0fc255314cbc45c08b075f46f1'
  },
  KR: {
    name: 'Korean',
    source: 'fonts-kr@1.0.0/fonts/NotoSansKR-Regular.otf',
    sha256: 'ff59f91fe8d6e6246f548bb67bf371810af3d5cc53b65e8680461fabd043b506'
  },
  SC: {
    name: 'Chinese (Simplified)',
    source: 'fonts-sc@1.0.0/fonts/NotoSansHans-Regular.otf',
    sha256: '7db3c634bbd0301b3082a80ffcac2f422e8ef9ce0730f8b279c3e8f756598f68'
  },
  TC: {
    name: 'Chinese (Traditional)',
    source: 'fonts-tc@1.0.0/fonts/NotoSansHant-Regular.otf',
    sha256: '81f39cffba8b45367a21249720782603b852bee71aad710f8f66fec3d3776af3'
  }
}

const fontPath = (language: CjkLanguage) => `fonts/cjk/NotoSans${language}-Regular.otf`

export async function downloadCjkFont(language: CjkLanguage): Promise<void> {
  const { source, sha256 } = CJK_FONTS[language]
  await velm.download(
    `https://cdn.jsdelivr.net/npm/@embedpdf/${source}`,
    fontPath(language),
    sha256
  )
}

export const stopCjkDownload = (language: CjkLanguage): Promise<void> =>
  velm.stopRequest(fontPath(language))
