// Office documents turned into PDFs by the office programs that are installed.
import { existsSync } from 'node:fs'
import { mkdtemp, readdir, rename, rm } from 'node:fs/promises'
import { delimiter, extname, isAbsolute, join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { OfficeConversion } from '../contract'
import { type Handlers, stoppable } from '../handlers'
import { tempFolder } from '../this-run'
import { ps, psq, runTool, type ToolError } from './tools'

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

let lastRun: Promise<unknown> = Promise.resolve()

/**
 * A second LibreOffice with the same profile only hands its work to the first. So the profile is this
 * process's own, and runs take turns with it: making one takes longer than most conversions.
 */
function runSoffice(soffice: string, source: string, folder: string, signal: AbortSignal) {
  const profile = pathToFileURL(join(tempFolder(), `office-profile-${process.pid}`))
  const args = [`-env:UserInstallation=${profile}`, '--headless', '--convert-to', 'pdf']
  const run = lastRun.then(() =>
    runTool(soffice, [...args, '--outdir', folder, source], { timeoutMs: SOFFICE_LIMIT_MS, signal })
  )
  lastRun = run.catch(() => {})
  return run.catch((failure: ToolError & { killed?: boolean }) => {
    signal.throwIfAborted()
    if (failure.killed) throw new Error('LibreOffice took too long.')
    throw new Error(String(failure.stderr).trim().split('\n').at(-1) || failure.message)
  })
}

async function convert(source: string, signal: AbortSignal): Promise<OfficeConversion | null> {
  const folder = await mkdtemp(join(tempFolder(), 'office-'))
  const path = `${folder}.pdf`
  try {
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
  officeAvailable: () => ({ windows: process.platform === 'win32', libreoffice: !!findSoffice() }),
  officeToPdf: source => stoppable('office', signal => convert(resolve(source), signal))
} satisfies Partial<Handlers>
