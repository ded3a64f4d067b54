// The user's Documents, Desktop and Downloads folders, as the system has them set.
import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { AppInfo } from '../contract'

type UserFolders = Pick<AppInfo, 'documents' | 'desktop' | 'downloads'>
let folders: UserFolders | undefined

/** The user's folders; many people have moved or translated them. */
export function userFolders(): UserFolders {
  folders ??= process.platform === 'win32' ? windowsFolders() : xdgFolders()
  return folders
}

function xdgFolders(): UserFolders {
  const config = process.env.XDG_CONFIG_HOME || join(homedir(), '.config')
  let table = ''
  try {
    table = readFileSync(join(config, 'user-dirs.dirs'), 'utf8')
  } catch {
    // The usual names hold.
  }
  const folder = (key: string, usual: string) =>
    new RegExp(`^XDG_${key}_DIR="(.+)"`, 'm').exec(table)?.[1].replace('$HOME', homedir()) ??
    join(homedir(), usual)
  return {
    documents: folder('DOCUMENTS', 'Documents'),
    desktop: folder('DESKTOP', 'Desktop'),
    downloads: folder('DOWNLOAD', 'Downloads')
  }
}

function windowsFolders(): UserFolders {
  const key = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders'
  let table = ''
  try {
    table = execFileSync('reg.exe', ['query', key], { encoding: 'utf8', windowsHide: true })
  } catch {
    // The usual names hold.
  }
  const folder = (name: string, usual: string) =>
    new RegExp(`^\\s*${name}\\s+REG_\\w+\\s+(.+?)\\s*$`, 'm')
      .exec(table)?.[1]
      .replace(/%(\w+)%/g, (all, variable) => process.env[variable] ?? all) ??
    join(homedir(), usual)
  return {
    documents: folder('Personal', 'Documents'),
    desktop: folder('Desktop', 'Desktop'),
    downloads: folder('\\{374DE290-123F-4565-9164-39C4925E467B\\}', 'Downloads')
  }
}
