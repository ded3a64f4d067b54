// Printers, and the jobs of sheet pictures that pages leave for them in the temporary folder.
import { existsSync } from 'node:fs'
import { copyFile, mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isTemp } from '../addresses'
import type { Printed, PrinterPapers, PrintJob, TrayPrintJob } from '../contract'
import { fileHandlers } from '../files/files'
import type { Handlers } from '../handlers'
import { tempFolder } from '../run-folders'
import { startTool } from '../system/tools'
import { thisRun } from '../this-run'
import * as cups from './cups'
import type { PrintRoute, SpoolJob } from './spool-job'
import * as windows from './windows-printing'

const TITLE = 'Vellumora'
/** The longest name in IPP (RFC 8011, 5.1.3). */
const MOST_TITLE_BYTES = 255

/** A document's name may hold anything. */
function jobName(title = ''): string {
  const bytes = new TextEncoder().encode(title.replace(/\p{Cc}+/gu, ' ').trim())
  // As a stream, so that a character that is cut in two is left out.
  return new TextDecoder().decode(bytes.subarray(0, MOST_TITLE_BYTES), { stream: true }) || TITLE
}

const route = (): PrintRoute => (process.platform === 'win32' ? windows : cups)
const isSheetFile = (file: unknown) => typeof file === 'string' && isTemp(file)

/** Prints the sheets that lie in the temporary folder, and deletes them whatever comes of it. */
async function send(asked: SpoolJob): Promise<Printed> {
  const sheets = asked.sheets.filter(({ file }) => isSheetFile(file))
  if (!sheets.length) return { ok: false, reason: 'nothing' }
  // These become words of a script or a command.
  const job: SpoolJob = {
    ...asked,
    sheets,
    copies: Math.min(999, Math.max(1, Math.round(asked.copies) || 1)),
    collate: asked.collate !== false,
    color: asked.color !== false,
    duplex: asked.duplex === 'longEdge' || asked.duplex === 'shortEdge' ? asked.duplex : 'simplex',
    dpi: Math.round(Number(asked.dpi)) || undefined
  }
  const folder = await mkdtemp(join(tempFolder(), 'print-'))
  try {
    const ok = await route().spool(job, folder)
    return { ok, reason: ok ? '' : 'cancelled' }
  } finally {
    for (const path of new Set([folder, ...sheets.map(({ file }) => file)]))
      await rm(path, { recursive: path === folder, force: true }).catch(() => {})
  }
}

const captureFolder = () => thisRun().test && process.env.VELLUMORA_PRINT_TO

async function print(job: PrintJob): Promise<Printed> {
  const folder = captureFolder()
  if (folder) return capture(job, folder)
  const { deviceName, duplexMode, silent, ...options } = job.options
  const sheets = job.pages.map(({ file, cssW, cssH, exact = false }) => {
    const [w, h] = [cssW, cssH].map(Number.parseFloat)
    return { file, w, h, exact, tray: '' }
  })
  const printer = deviceName ?? ''
  return send({
    ...options,
    sheets,
    printer,
    title: jobName(job.title),
    duplex: duplexMode,
    dialog: !silent
  }).catch((failure: Error) => ({ ok: false, reason: failure.message }))
}

function printTray({ pages, title, ...options }: TrayPrintJob): Promise<Printed> {
  const sheets = pages.map(sheet => ({ ...sheet, exact: sheet.exact ?? false }))
  return send({ ...options, sheets, title: jobName(title), dialog: false })
}

/** Automation mode: the job goes into a folder, not on paper. */
async function capture({ pages, paper, options }: PrintJob, folder: string): Promise<Printed> {
  await mkdir(folder, { recursive: true })
  const earlier = (await readdir(folder)).filter(name => name.endsWith('.json'))
  const stem = join(folder, `job${earlier.length + 1}`)
  for (const [i, { file }] of pages.entries())
    if (isSheetFile(file) && existsSync(file)) await copyFile(file, `${stem}-sheet${i + 1}.png`)
  const sizes = pages.map(({ cssW, cssH, rotate }) => ({ cssW, cssH, rotate }))
  await writeFile(`${stem}.json`, JSON.stringify({ paper, options, pages: sizes }))
  return { ok: true, reason: '' }
}

const printers = () =>
  route()
    .listPrinters()
    .catch(() => [])

async function printerTrays(printer: string): Promise<string[]> {
  if (!printer) return []
  const trays = route().listTrays(printer)
  return [...new Set(await trays.catch(() => []))]
}

/** In automation mode nothing is fed, so every sheet has the size that was asked for. */
async function printerPapers(printer: string): Promise<PrinterPapers> {
  if (captureFolder()) return { papers: [], takesOthers: true }
  return route().listPapers(printer)
}

async function printerProps(printer: string): Promise<boolean> {
  // printui.dll reads its command line by itself, and knows no way to escape a quotation mark.
  if (process.platform !== 'win32' || !printer || printer.includes('"')) return false
  return startTool('rundll32.exe', ['printui.dll,PrintUIEntry', '/e', '/n', `"${printer}"`], true)
}

export const printHandlers = {
  printers,
  printerTrays,
  printerPapers,
  printerProps,
  keepSheet: png => fileHandlers.tempFile('print.png', Buffer.from(png, 'base64')),
  print,
  printTray
} satisfies Partial<Handlers>
