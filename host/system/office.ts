// Office documents turned into PDFs by the office programs that are installed.
import { existsSync } from 'node:fs'
import { copyFile, mkdir, mkdtemp, readdir, rename, rm, writeFile } from 'node:fs/promises'
import { basename, delimiter, dirname, extname, isAbsolute, join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { OfficeConversion } from '../contract'
import type { Handlers } from '../handlers'
import { stoppable } from '../requests'
import { tempFolder } from '../run-folders'
import { sandboxed } from './sandbox'
import { ps, psq, runTool, type ToolError, type ToolOptions } from './tools'

const SOFFICE_LIMIT_MS = 4 * 60_000
const WINDOWS_PLACES = ['C:\\Program Files', 'C:\\Program Files (x86)'].map(
  folder => `${folder}\\LibreOffice\\program\\soffice.exe`
)
const OTHER_PLACES = [
  '/usr/bin/soffice',
  '/usr/bin/libreoffice',
  '/opt/libreoffice/program/soffice',
  '/Applications/LibreOffice.app/Contents/MacOS/soffice'
]
const NOT_OPENED = 'The office program could not open it. It may be damaged or need a password.'

/** Each works on `$source` and `$output`, with the program in `$app`. */
const OFFICE_PROGRAMS = [
  {
    name: 'Word',
    endings: ['doc', 'docx', 'rtf', 'odt', 'txt'],
    convert: `$app.Visible = $false
  $app.DisplayAlerts = 0
  $file = $app.Documents.Open($source, $false, $true)
  $file.ExportAsFixedFormat($output, 17)
  $file.Close(0)`,
    quit: '$app.Quit()'
  },
  {
    name: 'Excel',
    endings: ['xls', 'xlsx', 'csv', 'ods'],
    convert: `$app.Visible = $false
  $app.DisplayAlerts = $false
  $file = $app.Workbooks.Open($source, 0, $true)
  $file.ExportAsFixedFormat(0, $output)
  $file.Close($false)`,
    quit: '$app.Quit()'
  },
  {
    name: 'PowerPoint',
    endings: ['ppt', 'pptx', 'odp'],
    convert: `$file = $app.Presentations.Open($source, -1, -1, 0)
  try { $file.SaveAs($output, 32) } finally { $file.Close() }`,
    // There is only ever one PowerPoint: it may be showing the user's own work.
    quit: 'if ($app.Presentations.Count -eq 0) { $app.Quit() }'
  }
]

function findSoffice(): string | undefined {
  if (process.platform === 'win32') return WINDOWS_PLACES.find(existsSync)
  const folders = (process.env.PATH ?? '').split(delimiter).filter(isAbsolute)
  return [...folders.map(folder => join(folder, 'soffice')), ...OTHER_PLACES].find(existsSync)
}

/** Whether Microsoft Office is there for this kind of file, whatever came of it. */
async function tryMicrosoftOffice(source: string, output: string, signal: AbortSignal) {
  const ending = extname(source).slice(1).toLowerCase()
  const program = OFFICE_PROGRAMS.find(({ endings }) => endings.includes(ending))
  if (process.platform !== 'win32' || !program) return false
  // Under automation a document's macros run unasked, unless AutomationSecurity forbids it.
  const script = `$ErrorActionPreference = 'Stop'
$source = ${psq(source)}
$output = ${psq(output)}
try { $app = New-Object -ComObject ${program.name}.Application } catch { 'missing'; exit }
try {
  $app.AutomationSecurity = 3
  ${program.convert}
} finally { ${program.quit} }`
  try {
    return !(await ps(script, undefined, signal)).includes('missing')
  } catch {
    await rm(output, { force: true })
    signal.throwIfAborted()
    return true
  }
}

/**
 * A document's links would tell its sender that it was opened. LibreOffice can be told not to follow
 * them, but does so all the same for the pictures of tables and slides; so nothing listens where it
 * looks for its proxies.
 */
const OFFLINE = [
  ['Office.Common/Security/Scripting', 'BlockUntrustedRefererLinks', 'true'],
  ['Inet/Settings', 'ooInetProxyType', '2'],
  ['Inet/Settings', 'ooInetNoProxy', ''],
  ...['HTTP', 'HTTPS', 'FTP'].flatMap(scheme => [
    ['Inet/Settings', `ooInet${scheme}ProxyName`, '127.0.0.1'],
    ['Inet/Settings', `ooInet${scheme}ProxyPort`, '9']
  ])
].map(
  ([path, name, value]) =>
    `<item oor:path="/org.openoffice.${path}"><prop oor:name="${name}" oor:op="fuse"><value>${value}</value></prop></item>`
)
const SETTINGS = `<?xml version="1.0" encoding="UTF-8"?>
<oor:items xmlns:oor="http://openoffice.org/2001/registry">
${OFFLINE.join('\n')}
</oor:items>`

/** The libraries that fetch its videos, and files of other computers, know nothing of those settings. */
const offlineLibraries = (profile: string) => ({
  GST_PLUGIN_SYSTEM_PATH_1_0: '',
  // What the user's own programs know of their plug-ins stays as it is.
  GST_REGISTRY_1_0: join(profile, 'gstreamer'),
  GIO_USE_VFS: 'local'
})

/** LibreOffice's settings and state, for this process alone. */
async function officeProfile(): Promise<string> {
  const profile = join(tempFolder(), `office-profile-${process.pid}`)
  const user = join(profile, 'user')
  const isNew = await mkdir(user, { recursive: true, mode: 0o700 })
  if (isNew) await writeFile(join(user, 'registrymodifications.xcu'), SETTINGS)
  return profile
}

/** This process ends: a conversion would go on, and write into folders that go with it. */
const ended = new AbortController()
process.prependListener('exit', () => ended.abort())

/** LibreOffice sees these folders alone, unless the system forbids that or it lies where it isn't seen. */
async function runAlone(
  soffice: string,
  args: string[],
  folders: string[],
  options: ToolOptions & { signal: AbortSignal }
): Promise<Buffer> {
  const runFree = (args: string[]) => runTool(soffice, args, options)
  const run = (args: string[]) => {
    const alone = sandboxed(soffice, args, folders)
    return alone ? runTool(alone.command, alone.args, options) : runFree(args)
  }
  try {
    return await run(args)
  } catch (failure) {
    // Only that it starts nowhere but outside decides. A file that makes it fail must not get out, and a computer that
    // is out of memory for a moment starts it nowhere.
    const starts = (run: typeof runFree) => run(['--version']).then(Boolean, () => false)
    if (options.signal.aborted || !(await starts(runFree)) || (await starts(run))) throw failure
    return runFree(args)
  }
}

let lastRun: Promise<unknown> = Promise.resolve()

/**
 * A second LibreOffice with the same profile only hands its work to the first. So the profile is this
 * process's own, and runs take turns with it: making one takes longer than most conversions.
 */
function runSoffice(soffice: string, source: string, folder: string, signal: AbortSignal) {
  const run = lastRun.then(async () => {
    const profile = await officeProfile()
    const installation = `-env:UserInstallation=${pathToFileURL(profile)}`
    const args = [installation, '--headless', '--convert-to', 'pdf', '--outdir', folder, source]
    return runAlone(soffice, args, [profile, folder], {
      timeoutMs: SOFFICE_LIMIT_MS,
      signal: AbortSignal.any([signal, ended.signal]),
      env: offlineLibraries(profile)
    })
  })
  lastRun = run.catch(() => {})
  return run.catch((failure: ToolError & { killed?: boolean }) => {
    signal.throwIfAborted()
    if (failure.killed) throw new Error('LibreOffice took too long.')
    throw new Error(String(failure.stderr).trim().split('\n').at(-1) || failure.message)
  })
}

async function convert(
  file: string,
  copy: Uint8Array | null | undefined,
  signal: AbortSignal
): Promise<OfficeConversion | null> {
  const folder = await mkdtemp(join(tempFolder(), 'office-'))
  const path = `${folder}.pdf`
  // Fields in the document may show its name. Beside it lies nothing that it could link.
  const source = join(folder, 'copy', basename(file))
  try {
    await mkdir(dirname(source))
    await (copy ? writeFile(source, copy) : copyFile(file, source))
    const hasOffice = await tryMicrosoftOffice(source, path, signal)
    if (existsSync(path)) return { path, via: 'Microsoft Office' }
    const soffice = findSoffice()
    if (!soffice && !hasOffice) return null
    if (soffice) await runSoffice(soffice, source, folder, signal)
    // For a file that it can't read, LibreOffice ends well and writes nothing.
    const made = (await readdir(folder)).find(name => /\.pdf$/i.test(name))
    if (!made) throw new Error(NOT_OPENED)
    await rename(join(folder, made), path)
    return { path, via: 'LibreOffice' }
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 3 })
  }
}

export const officeHandlers = {
  officeToPdf: (path, copy?) => stoppable('office', signal => convert(resolve(path), copy, signal))
} satisfies Partial<Handlers>
