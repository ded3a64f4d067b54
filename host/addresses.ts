// The program's own addresses: "bundle" for its files, "data" for the user-data folder, "temp" for
// temporary files. Whatever text a path is made of, it never leaves its folder.

import { statSync } from 'node:fs'
import { dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'
import { fileURLToPath } from 'node:url'
import { byName } from '../common/by-name'
import { type CjkCode, installedCjkFont } from './fonts/cjk-fonts'
import type { Handlers } from './handlers'
import { tempFolder } from './run-folders'
import { userPath } from './this-run'

const FOLDERS = byName<() => string>({
  bundle: () => join(dirname(fileURLToPath(import.meta.url)), '..', 'bundle'),
  data: () => userPath(),
  temp: tempFolder
})

/** Whether a path lies inside a folder. A sibling folder whose name begins alike is outside. */
function isInside(folder: string, path: string): boolean {
  const steps = relative(resolve(folder), resolve(path))
  return steps !== '' && steps.split(sep)[0] !== '..' && !isAbsolute(steps)
}

/** The file that a percent-encoded path names inside a folder, or null when it leads out of it. */
export function safeJoin(folder: string, path: string): string | null {
  const file = join(folder, decode(path))
  return !file.includes('\0') && isInside(folder, file) ? file : null
}

export const isTemp = (path: string): boolean => isInside(tempFolder(), path)

/** The file behind an address, or null when there is none. */
export function addressedFile(host: string, path: string): string | null {
  const folder = FOLDERS.get(host)?.()
  const file = folder && safeJoin(folder, path)
  if (!file) return null
  if (isFile(file)) return file
  return host === 'data' ? systemCjkFont(decode(path)) : null
}

/** An installed font that can stand in for a downloaded Chinese, Japanese or Korean one. */
function systemCjkFont(path: string): string | null {
  if (process.env.VELLUMORA_NO_SYSTEM_CJK) return null
  const code = /^[\\/]?fonts[\\/]cjk[\\/]NotoSans(SC|TC|JP|KR)-Regular\.otf$/i.exec(path)?.[1]
  if (!code) return null
  return installedCjkFont(code.toUpperCase() as CjkCode)
}

export const addressHandlers = {
  cjkFont(code) {
    return addressedFile('data', `fonts/cjk/NotoSans${code.toUpperCase()}-Regular.otf`) !== null
  }
} satisfies Partial<Handlers>

function isFile(path: string): boolean {
  try {
    return statSync(path).isFile()
  } catch {
    return false
  }
}

function decode(path: string): string {
  try {
    return decodeURIComponent(path)
  } catch {
    return path
  }
}
