// The fonts that are installed on this computer.
import { readdir } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { SystemFontFace } from '../contract'
import type { Handlers } from '../handlers'
import { coveredBy, readFaces } from './font-file'

const MAX_DEPTH = 5
/** How many files are open at once. */
const BATCH = 32

export function fontDirs(): string[] {
  const { env, platform } = process
  const home = homedir()
  if (platform === 'win32')
    return [
      join(env.WINDIR || 'C:\\Windows', 'Fonts'),
      join(env.LOCALAPPDATA || join(home, 'AppData', 'Local'), 'Microsoft', 'Windows', 'Fonts')
    ]
  if (platform === 'darwin')
    return ['/System/Library/Fonts', '/Library/Fonts', join(home, 'Library', 'Fonts')]
  return [
    '/usr/share/fonts',
    '/usr/local/share/fonts',
    join(home, '.fonts'),
    join(home, '.local', 'share', 'fonts')
  ]
}

async function walk(folder: string, depth: number): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  const found = entries.map(entry => {
    const path = join(folder, entry.name)
    if (entry.isDirectory()) return depth < MAX_DEPTH ? walk(path, depth + 1) : []
    return /\.(ttf|otf|ttc|otc)$/i.test(entry.name) ? [path] : []
  })
  return (await Promise.all(found)).flat()
}

export async function listFonts(folders = fontDirs()): Promise<SystemFontFace[]> {
  const files = (await Promise.all(folders.map(folder => walk(folder, 0)))).flat()
  const faces: SystemFontFace[] = []
  while (files.length)
    faces.push(...(await Promise.all(files.splice(0, BATCH).map(readFaces))).flat())
  return faces
}

export async function fontsCovering(
  characters: string,
  faces: SystemFontFace[]
): Promise<SystemFontFace[]> {
  let missing = [...new Set(characters)]
  const chosen: SystemFontFace[] = []
  for (const face of faces) {
    if (!missing.length) break
    const covered = new Set(await coveredBy(face, missing))
    if (covered.size) chosen.push(face)
    missing = missing.filter(char => !covered.has(char))
  }
  return chosen
}

let installed: Promise<SystemFontFace[]> | undefined

export const fontHandlers = {
  fonts: () => (installed ??= listFonts()),
  fontsCovering
} satisfies Partial<Handlers>
