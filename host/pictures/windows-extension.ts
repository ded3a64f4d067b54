// The library by which File Explorer reaches the picture service, and its registration for this user.
import { readdirSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { runTool } from '../system/tools'
import { thisRun } from '../this-run'

const CLASS_KEY = 'HKCU\\Software\\Classes\\CLSID\\{4EE74690-6417-4E46-94D0-D4C4B977062D}'
/** The form of the entries that this version's library writes. */
const ENTRIES = '2'

/** Its name holds its version: an update never replaces a library that File Explorer has loaded. */
function library(): string | undefined {
  const folder = join(dirname(process.execPath), 'resources', 'shell')
  try {
    const names = readdirSync(folder).filter(name => /^VellumoraShell-.*\.dll$/i.test(name))
    const last = names.toSorted().at(-1)
    return last && join(folder, last)
  } catch {
    return undefined
  }
}

/** A value of the registry, the key's default one without a name; "" when there is none. */
async function registryValue(key: string, name?: string): Promise<string> {
  try {
    const output = await runTool('reg.exe', ['query', key, ...(name ? ['/v', name] : ['/ve'])])
    return /\sREG_(?:EXPAND_)?SZ\s+(.*?)\r?$/m.exec(String(output))?.[1] ?? ''
  } catch {
    return ''
  }
}

export const available = (): boolean => thisRun().packaged && library() !== undefined

export async function isOn(): Promise<boolean> {
  const [registered, entries] = await Promise.all([
    registryValue(`${CLASS_KEY}\\InprocServer32`),
    registryValue(CLASS_KEY, 'VellumoraEntries')
  ])
  const same = (path: string) => resolve(path).toLowerCase()
  return registered !== '' && same(registered) === same(library()!) && entries === ENTRIES
}

/** The library writes and removes its own entries. */
export async function set(on: boolean): Promise<void> {
  const program = join(process.env.SystemRoot || 'C:\\Windows', 'System32', 'regsvr32.exe')
  await runTool(program, ['/s', ...(on ? [] : ['/u']), library()!])
}
