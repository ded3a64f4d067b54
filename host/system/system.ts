// What the system knows about this computer and its user, and its ways to open things.
import { existsSync } from 'node:fs'
import { release, type as systemType, totalmem, userInfo } from 'node:os'
import { dirname } from 'node:path'
import { pathToFileURL } from 'node:url'
import { homepage, version } from '../../package.json'
import type { AppInfo } from '../contract'
import type { Handlers } from '../handlers'
import { webEngineVersion } from '../runtime'
import { thisRun } from '../this-run'
import { becomeDefault } from './default-app'
import { ps, psq, runTool, startTool } from './tools'
import { userFolders } from './user-folders'

const { platform } = process
// Asked for while the browser starts: the first answer takes a while.
const { locale } = Intl.DateTimeFormat().resolvedOptions()

async function info(): Promise<AppInfo> {
  const { packaged, portable, test, userData } = thisRun()
  return {
    version,
    platform,
    arch: process.arch,
    runtimeVersion: process.versions.node,
    webEngineVersion: await webEngineVersion(),
    userData,
    locale,
    username: loginName(),
    ...userFolders(),
    test,
    website: homepage,
    store: packaged && /[\\/]WindowsApps[\\/]/.test(process.execPath),
    portable,
    os: `${systemType()} ${release()}`,
    memory: Math.round(totalmem() / 1_048_576)
  }
}

function loginName(): string {
  try {
    return userInfo().username
  } catch {
    return ''
  }
}

let name: Promise<string> | undefined

/** The account's full name, looked up once. */
function fullName(): Promise<string> {
  name ??= lookUpName(loginName()).then(
    found => found.trim().slice(0, 80),
    () => ''
  )
  return name
}

async function lookUpName(login: string): Promise<string> {
  if (platform === 'win32') {
    const script = `(Get-LocalUser -Name ${psq(login)} -ErrorAction Stop).FullName`
    return (await ps(script, 6000)).split(/\r?\n/)[0]
  }
  if (platform === 'darwin') return String(await runTool('id', ['-F', login], { timeoutMs: 2000 }))
  const entry = await runTool('getent', ['passwd', login], { timeoutMs: 2000 })
  return String(entry).split(':')[4].split(',')[0]
}

/** Hands an address or a path to its default program. */
function openByDefault(what: string): Promise<boolean> {
  if (platform === 'win32') return startTool('rundll32.exe', ['url.dll,FileProtocolHandler', what])
  return startTool(platform === 'darwin' ? 'open' : 'xdg-open', [what])
}

async function openExternal(address: string): Promise<boolean> {
  return /^(https?|mailto):/i.test(address) && openByDefault(address)
}

/** Opens a file or folder in its default program. The answer is what went wrong, or "". */
export async function openPath(path: string): Promise<string> {
  if (!existsSync(path)) return `ENOENT: no such file or directory, open '${path}'`
  if (platform !== 'win32')
    return (await openByDefault(path)) ? '' : 'No program on this computer opens such files.'
  return ps(`Invoke-Item -LiteralPath ${psq(path)} -ErrorAction Stop`).then(
    () => '',
    error => error.message
  )
}

async function showInFolder(path: string): Promise<void> {
  if (platform === 'win32') {
    // The Explorer reads its command line by rules of its own. No path holds a quotation mark.
    await startTool('explorer.exe', [`/select,"${path.replaceAll('"', '')}"`], true)
  } else if (platform === 'darwin') {
    await startTool('open', ['-R', path])
  } else {
    // The comma would begin a second address.
    const address = pathToFileURL(path).href.replaceAll(',', '%2C')
    const manager = 'org.freedesktop.FileManager1'
    const ask = ['--session', '--print-reply', `--dest=${manager}`, '/org/freedesktop/FileManager1']
    const show = [`${manager}.ShowItems`, `array:string:${address}`, 'string:']
    const isShown = await runTool('dbus-send', [...ask, ...show], { timeoutMs: 3000 }).then(
      () => true,
      () => openByDefault(dirname(path))
    )
    if (!isShown)
      throw new Error(`No program on this computer shows folders. This one is ${dirname(path)}.`)
  }
}

export const systemHandlers = {
  info,
  fullName,
  openExternal,
  showInFolder,
  openPath,
  defaultApps: becomeDefault
} satisfies Partial<Handlers>
