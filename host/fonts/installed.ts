// The fonts that are installed on this computer.
import { readdirSync, readFileSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { SystemFontFace } from '../contract'
import type { Handlers } from '../handlers'
import { advancesIn, coveredBy, readFaces } from './font-file'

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
  const usual = [
    '/usr/share/fonts',
    '/usr/local/share/fonts',
    join(home, '.fonts'),
    join(home, '.local', 'share', 'fonts')
  ]
  return [...usual, ...configuredDirs().filter(dir => !usual.some(one => isWithin(dir, one)))]
}

const isWithin = (dir: string, other: string) => `${dir}/`.startsWith(`${other}/`)

/** Where packages have put fonts that fontconfig shows to all programs, such as those of TeX. */
export function configuredDirs(folder = '/etc/fonts/conf.d'): string[] {
  try {
    const files = readdirSync(folder).filter(name => name.endsWith('.conf'))
    const texts = files.map(name => readFileSync(join(folder, name), 'utf8'))
    const all = texts.flatMap(text => [...text.matchAll(/<dir>\s*(\/[^<]*?)\s*<\/dir>/g)])
    return [...new Set(all.map(([, dir]) => dir!))]
  } catch {
    // Not every system has it.
    return []
  }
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

/** By how many ems the advances of one design may differ on average: files round them. */
const SAME_ADVANCES = 0.006

/** Those of the faces whose characters are as wide as these, the most alike first. */
export async function fontsAsWide(
  advances: [char: string, ems: number][],
  faces: SystemFontFace[]
): Promise<SystemFontFace[]> {
  const chars = advances.map(([char]) => char)
  const found: { face: SystemFontFace; difference: number }[] = []
  for (let at = 0; at < faces.length; at += BATCH)
    await Promise.all(
      faces.slice(at, at + BATCH).map(async face => {
        const own = await advancesIn(face, chars)
        if (!own.length) return
        const differences = advances.map(([, ems], i) => Math.abs(own[i]! - ems))
        const difference = differences.reduce((a, b) => a + b, 0) / chars.length
        if (difference < SAME_ADVANCES) found.push({ face, difference })
      })
    )
  return found.sort((a, b) => a.difference - b.difference).map(({ face }) => face)
}

let installed: Promise<SystemFontFace[]> | undefined

export const fontHandlers = {
  fonts: () => (installed ??= listFonts()),
  fontsCovering,
  fontsAsWide
} satisfies Partial<Handlers>
