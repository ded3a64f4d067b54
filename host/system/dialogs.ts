// The system's own dialogs for choosing files: by zenity or kdialog, the system's scripting elsewhere.
import { existsSync } from 'node:fs'
import { basename, dirname, resolve } from 'node:path'
import type { FileDialogOptions } from '../contract'
import type { Handlers } from '../handlers'
import { logLine } from '../log'
import { askingWindow } from '../requests'
import { isFolder, thisRun } from '../this-run'
import { DialogWindow } from './dialog-window'
import { ps, psq, runTool, type ToolError } from './tools'
import { userFolders } from './user-folders'

type Filters = NonNullable<FileDialogOptions['filters']>

interface Dialog extends FileDialogOptions {
  title: string
  save: boolean
  /** Where it starts: a file, or a folder. */
  start: string
  inFolder: boolean
  filters: Filters
  shown: Shown
}

/** A dialog that waits for the user. */
interface Shown {
  toFront?: () => void
}

/** Where the user last chose something. */
let lastFolder: string | undefined

/** The chosen paths; none when the user cancels, and in automation mode, where nobody could answer. */
async function ask(options: FileDialogOptions, save: boolean, shown: Shown): Promise<string[]> {
  if (thisRun().test) return []
  const start = resolve(lastFolder ?? userFolders().documents, options.defaultPath ?? '')
  const dialog: Dialog = {
    ...options,
    title: options.title ?? (save ? 'Save as' : 'Open'),
    save,
    start,
    inFolder: !options.defaultPath || isFolder(start),
    filters: options.filters ?? [],
    shown
  }
  const { platform } = process
  const show = platform === 'win32' ? byForms : platform === 'darwin' ? byScript : byDesktop
  const said = (await show(dialog)).replace(/\r?\n$/, '')
  // A line that doesn't begin like a path belongs to the name before it.
  const paths = said ? said.split(/\r?\n(?=[\\/]|\w:)/) : []
  if (paths.length) lastFolder = options.folder ? paths[0] : dirname(paths[0])
  return paths
}

const patterns = (extensions: string[]) =>
  extensions.flatMap(ending =>
    ending === '*' ? '*' : [`*.${ending.toLowerCase()}`, `*.${ending.toUpperCase()}`]
  )

/** A dialog that outlived the program would take a name, and nothing would be saved. */
const ending = new AbortController()
process.once('exit', () => ending.abort())

/** Linux: whichever of the two desktops' tools is there, its own desktop's first. */
async function byDesktop(dialog: Dialog): Promise<string> {
  const window = await DialogWindow.open()
  if (window) dialog.shown.toFront = () => void window.toFront()
  return byTool(dialog, window).finally(() => window?.end())
}

async function byTool(dialog: Dialog, window: DialogWindow | null): Promise<string> {
  const owner = window?.owner ? String(window.owner) : ''
  const onStart = (pid: number) => void window?.attach(pid)
  // Under Wayland, a dialog can only belong to this window if it goes the same way as that.
  const env: Record<string, string> = owner ? { GDK_BACKEND: 'x11,*' } : {}
  const tools: [string, string[]][] = [
    ['zenity', zenityArguments(dialog, owner)],
    ['kdialog', kdialogArguments(dialog, owner)]
  ]
  if (/kde/i.test(process.env.XDG_CURRENT_DESKTOP ?? '')) tools.reverse()
  for (const [tool, args] of tools) {
    try {
      return String(await runTool(tool, args, { signal: ending.signal, env, onStart }))
    } catch (error) {
      const { code, stderr } = error as ToolError
      if (code === 'ENOENT') continue
      // Both end with 1 when the user cancels, and with nothing when somebody ends them.
      if (code === 1 || !code) return ''
      logLine('main', `${tool} ended with ${code}.\n${stderr}`)
      throw new Error("The system's dialog for choosing files did not open.")
    }
  }
  throw new Error('To choose files, Vellumora needs the program zenity or kdialog. Install one.')
}

function zenityArguments(dialog: Dialog, owner: string): string[] {
  const { title, save, folder, multi, start, inFolder, filters } = dialog
  const args = ['--file-selection', `--title=${title}`, '--separator=\n']
  args.push(`--filename=${start}${inFolder ? '/' : ''}`)
  if (owner) args.push('--modal', `--attach=${owner}`)
  if (save) args.push('--save', '--confirm-overwrite')
  if (folder) args.push('--directory')
  if (multi) args.push('--multiple')
  for (const { name, extensions } of folder ? [] : filters)
    args.push(`--file-filter=${name} | ${patterns(extensions).join(' ')}`)
  return args
}

function kdialogArguments(dialog: Dialog, owner: string): string[] {
  const { title, save, folder, multi, start, filters } = dialog
  const args = ['--title', title]
  if (owner) args.push('--attach', owner)
  if (folder) return [...args, '--getexistingdirectory', start]
  if (multi) args.push('--multiple', '--separate-output')
  const names = filters.map(({ name, extensions }) => `${name} (${patterns(extensions).join(' ')})`)
  return [...args, save ? '--getsavefilename' : '--getopenfilename', start, names.join('\n')]
}

/** Windows: a window that is always in front owns the dialog, so that it opens before all others. */
function byForms(dialog: Dialog): Promise<string> {
  const { title, save, folder, multi, start, inFolder, filters } = dialog
  const kind = folder ? 'FolderBrowserDialog' : save ? 'SaveFileDialog' : 'OpenFileDialog'
  const names = filters.map(
    ({ name, extensions }) => `${name}|${extensions.map(ending => `*.${ending}`).join(';')}`
  )
  const settings = folder
    ? [`$dialog.Description = ${psq(title)}`, `$dialog.SelectedPath = ${psq(start)}`]
    : [
        `$dialog.Title = ${psq(title)}`,
        `$dialog.InitialDirectory = ${psq(inFolder ? start : dirname(start))}`,
        `$dialog.FileName = ${psq(inFolder ? '' : basename(start))}`,
        `$dialog.Filter = ${psq(names.join('|'))}`
      ]
  if (multi && !folder) settings.push('$dialog.Multiselect = $true')
  return ps(
    [
      'Add-Type -AssemblyName System.Windows.Forms',
      '[Windows.Forms.Application]::EnableVisualStyles()',
      '$owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true }',
      `$dialog = New-Object Windows.Forms.${kind}`,
      ...settings,
      `if ($dialog.ShowDialog($owner) -eq 'OK') { $dialog.${folder ? 'SelectedPath' : 'FileNames'} }`
    ].join('\n'),
    0
  )
}

/** macOS: the options travel as an argument, never as part of the script. */
async function byScript(dialog: Dialog): Promise<string> {
  const { save, folder, inFolder, start, filters } = dialog
  const endings = filters.flatMap(({ extensions }) => extensions)
  const choice = {
    ...dialog,
    place: inFolder ? start : dirname(start),
    name: inFolder ? '' : basename(start),
    // Without a list, every file can be chosen.
    types: endings.includes('*') ? [] : endings,
    command: folder ? 'chooseFolder' : save ? 'chooseFileName' : 'chooseFile'
  }
  const script = `function run([text]) {
    const choice = JSON.parse(text)
    const app = Application.currentApplication()
    app.includeStandardAdditions = true
    app.activate()
    const options = { withPrompt: choice.title, defaultLocation: Path(choice.place) }
    if (choice.save) options.defaultName = choice.name
    else options.multipleSelectionsAllowed = Boolean(choice.multi)
    if (choice.command === 'chooseFile' && choice.types.length) options.ofType = choice.types
    return [].concat(app[choice.command](options)).join('\\n')
  }`
  try {
    return String(
      await runTool('osascript', ['-l', 'JavaScript', '-e', script, JSON.stringify(choice)])
    )
  } catch (error) {
    const text = String((error as ToolError).stderr)
    if (text.includes('-128')) return ''
    throw new Error(text.trim())
  }
}

/** Some dialogs leave the ending to the user: a name without an offered one gets the first. */
function withEnding(path: string, filters: Filters = []): string {
  const offered = filters.flatMap(({ extensions }) => extensions)
  const isOffered = offered.some(ending => path.toLowerCase().endsWith(`.${ending.toLowerCase()}`))
  return isOffered || !offered.length || offered[0] === '*' ? path : `${path}.${offered[0]}`
}

/** `choose` shows the system's dialog, which asks before it answers the name of a file that exists. */
export async function savePath(
  options: FileDialogOptions,
  choose: (options: FileDialogOptions) => Promise<string[]>
): Promise<string | null> {
  const [typed] = await choose(options)
  if (!typed) return null
  const path = withEnding(typed, options.filters)
  if (path === typed || !existsSync(path)) return path
  // The dialog has only seen the name without its ending, so nobody has agreed to replace this file.
  const title = `${basename(path)} already exists. Replace it, or choose another name`
  return savePath({ ...options, title, defaultPath: path }, choose)
}

const allShown = new Map<string, Shown>()

/**
 * A double click on a button asks for its dialog twice: the second one counts as cancelled. Whoever has lost sight
 * of the first gets it back in front.
 */
export async function showOnce(
  options: FileDialogOptions,
  show: (shown: Shown) => Promise<string[]>
): Promise<string[]> {
  const key = JSON.stringify([askingWindow()?.id, options])
  const other = allShown.get(key)
  if (other) {
    other.toFront?.()
    return []
  }
  const shown: Shown = {}
  allShown.set(key, shown)
  try {
    return await show(shown)
  } finally {
    allShown.delete(key)
  }
}

export const dialogHandlers = {
  openDialog: options => showOnce(options, shown => ask(options, false, shown)),
  saveDialog: options =>
    savePath(options, asked => showOnce(asked, shown => ask(asked, true, shown)))
} satisfies Partial<Handlers>
