// Installed fonts that can stand in for a downloaded Chinese, Japanese or Korean one.
import { readdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import { fontDirs } from './installed'

export type CjkCode = 'SC' | 'TC' | 'JP' | 'KR'

/** The pan-CJK fonts of most systems; the engine takes the right face of a collection. */
const NOTO = ['NotoSansCJK-Regular.ttc', 'SourceHanSans.ttc', 'SourceHanSans-Regular.ttc']
const LAST = ['NotoSansCJK-VF.otf.ttc', 'NotoSansCJK-VF.ttc', 'DroidSansFallbackFull.ttf']

const own = (code: CjkCode) => [
  `NotoSansCJK${code.toLowerCase()}-Regular.otf`,
  `NotoSans${code}-Regular.otf`,
  `NotoSans${code}-Regular.ttf`,
  `SourceHanSans${code}-Regular.otf`
]

/** File names, best first: those of Windows, of macOS, and of Linux distributions. */
const NAMES: Record<CjkCode, string[]> = {
  SC: [
    ...['msyh.ttc', 'Deng.ttf', 'simsun.ttc', 'simhei.ttf'],
    ...['PingFang.ttc', 'Hiragino Sans GB.ttc', 'STHeiti Light.ttc'],
    ...[...NOTO, ...own('SC'), 'wqy-microhei.ttc', 'wqy-zenhei.ttc', 'uming.ttc', ...LAST]
  ],
  TC: [
    ...['msjh.ttc', 'mingliu.ttc', 'msyh.ttc'],
    ...['PingFang.ttc', 'STHeiti Light.ttc'],
    ...[...NOTO, ...own('TC'), 'uming.ttc', 'wqy-microhei.ttc', 'wqy-zenhei.ttc', ...LAST]
  ],
  JP: [
    ...['YuGothR.ttc', 'meiryo.ttc', 'msgothic.ttc', 'msmincho.ttc'],
    ...['ヒラギノ角ゴシック W3.ttc', 'Hiragino Sans W3.ttc'],
    ...[...NOTO, ...own('JP'), 'ipagp.ttf', 'ipag.ttf', 'TakaoPGothic.ttf'],
    ...['VL-PGothic-Regular.ttf', 'VL-Gothic-Regular.ttf', ...LAST]
  ],
  KR: [
    ...['malgun.ttf', 'gulim.ttc', 'batang.ttc'],
    ...['AppleSDGothicNeo.ttc'],
    ...[...NOTO, ...own('KR'), 'NanumGothic.ttf', 'UnDotum.ttf', ...LAST]
  ]
}

/** The path of the best one for a language. */
export function installedCjkFont(code: CjkCode, folders = fontDirs()): string | null {
  const paths = new Map<string, string>()
  for (const folder of folders)
    for (const path of filesIn(folder)) {
      const name = basename(path).normalize()
      if (!paths.has(name)) paths.set(name, join(folder, path))
    }
  const best = NAMES[code].find(name => paths.has(name.normalize()))
  return best ? paths.get(best.normalize())! : null
}

function filesIn(folder: string): string[] {
  try {
    return readdirSync(folder, { recursive: true }) as string[]
  } catch {
    return []
  }
}
