// Printing through CUPS, with its commands lpstat, lpoptions and lp.
import { join } from 'node:path'
import type { PrinterInfo, PrinterPaper, PrinterPapers } from '../contract'
import { runTool, type ToolError } from '../system/tools'
import { mediaFor, papersOf } from './media'
import { fetchPpd, readPpdPapers } from './ppd'
import { writeSheetsPdf } from './sheets-pdf'
import {
  LIST_LIMIT_MS,
  linesOf,
  NO_PRINTER,
  NO_SUCH_PRINTER,
  PRINT_LIMIT_MS,
  type SpoolJob,
  type SpoolSheet
} from './spool-job'

const SIDES = {
  simplex: 'one-sided',
  longEdge: 'two-sided-long-edge',
  shortEdge: 'two-sided-short-edge'
}

const COMPLAINTS: [words: RegExp, sentence: string][] = [
  [/does not exist|unknown (printer|destination)|no such file/i, NO_SUCH_PRINTER],
  [/not accepting/i, 'The printer is not accepting jobs at the moment.'],
  [
    /forbidden|not allowed|unauthorized|not authorized/i,
    'You are not allowed to use that printer.'
  ],
  [/scheduler|connect|bad file descriptor/i, "This computer's print service (CUPS) is not running."]
]

async function cups(command: string, args: string[], timeoutMs = LIST_LIMIT_MS): Promise<string> {
  try {
    // What the commands print is read here, so it must not be translated.
    return String(await runTool(command, args, { timeoutMs, env: { LC_ALL: 'C.UTF-8' } }))
  } catch (failure) {
    const { code, stderr } = failure as ToolError
    if (code === 'ENOENT')
      throw new Error(`Printing needs the program "${command}". Install the package cups-client.`)
    const complaint = String(stderr)
      .replace(/^\w+: (Error - )?/, '')
      .trim()
    const sentence = COMPLAINTS.find(([words]) => words.test(complaint))?.[1]
    throw new Error(sentence ?? (complaint || 'The printer did not answer.'))
  }
}

export async function listPrinters(): Promise<PrinterInfo[]> {
  const [names, usual, details] = await Promise.all([
    cups('lpstat', ['-e']),
    cups('lpstat', ['-d']).catch(() => ''),
    // It fails where all printers are found on the network, and none has a queue of its own.
    cups('lpstat', ['-l', '-p']).catch(() => '')
  ])
  const queues = details.split(/^printer /m)
  const descriptions = new Map(
    queues.map(text => [text.split(' ')[0], /^\tDescription: (.*)/m.exec(text)?.[1].trim()])
  )
  const stopped = queues.filter(text => /^\S+ disabled /.test(text)).map(text => text.split(' ')[0])
  const defaultName = /destination: (\S+)/.exec(usual)?.[1]
  const texts = [...descriptions.values()]
  return linesOf(names).map(name => {
    const description = descriptions.get(name)
    // Two printers of one model often have the same one.
    const tellsApart = texts.indexOf(description) === texts.lastIndexOf(description)
    const displayName = (tellsApart && description) || name
    const isStopped = stopped.includes(name)
    return { name, displayName, isDefault: name === defaultName, ...(isStopped && { isStopped }) }
  })
}

interface Choices {
  offered: string[]
  usual?: string
}

/** Reads lines such as "InputSlot/Media Source: *Auto Upper Lower". */
async function choicesOf(printer: string): Promise<(keyword: string) => Choices> {
  // A raw queue has no options, and one that isn't there is told by lp.
  const lines = linesOf(await cups('lpoptions', ['-p', printer, '-l']).catch(() => ''))
  return keyword => {
    const line = lines.find(text => text.startsWith(`${keyword}/`))
    const words = line?.slice(line.lastIndexOf(': ') + 2).split(' ') ?? []
    const usual = words.find(word => word.startsWith('*'))?.slice(1)
    return { offered: words.map(word => word.replace('*', '')), usual }
  }
}

export async function listTrays(printer: string): Promise<string[]> {
  return (await choicesOf(printer))('InputSlot').offered
}

async function papersAmong({ offered, usual }: Choices, printer: string): Promise<PrinterPapers> {
  const [queue] = printer.split('/')
  const ppd = cups('lpstat', ['-H']).then(server => fetchPpd(server.trim(), queue, LIST_LIMIT_MS))
  // Printers on the network may have no such file here. Then the names tell the usual sizes.
  return papersOf(offered, usual, await ppd.then(readPpdPapers).catch(() => undefined))
}

export async function listPapers(printer: string): Promise<PrinterPapers> {
  // Where there is no printer at all, sending the job tells why.
  if (!printer && !(await listPrinters().catch(() => [])).length) return papersOf([])
  const queue = printer || (await defaultPrinter())
  return papersAmong((await choicesOf(queue))('PageSize'), queue)
}

/** Sheets in a row that come from one tray on one paper. CUPS takes both for a whole job only. */
interface Run {
  media: PrinterPaper
  tray: string
  sheets: SpoolSheet[]
}

function runsOf(sheets: SpoolSheet[], papers: PrinterPapers): Run[] {
  const runs: Run[] = []
  for (const sheet of sheets) {
    const media = mediaFor(sheet, papers)
    const last = runs.at(-1)
    if (last?.media.name === media.name && last.tray === sheet.tray) last.sheets.push(sheet)
    else runs.push({ media, tray: sheet.tray, sheets: [sheet] })
  }
  return runs
}

async function defaultPrinter(): Promise<string> {
  const printers = await listPrinters()
  if (!printers.length) throw new Error(NO_PRINTER)
  const usual = printers.find(({ isDefault }) => isDefault)
  if (usual) return usual.name
  const names = printers.map(({ name }) => name).join(', ')
  throw new Error(`No printer is set as the default one. Choose one of these: ${names}.`)
}

export async function spool(job: SpoolJob, folder: string): Promise<boolean> {
  const printer = job.printer || (await defaultPrinter())
  const choices = await choicesOf(printer)
  const runs = runsOf(job.sheets, await papersAmong(choices('PageSize'), printer))
  const fileOf = (run: number) => join(folder, `${run}.pdf`)
  for (const [i, run] of runs.entries()) await writeSheetsPdf(fileOf(i), run.sheets, run.media)
  // Collated copies of several runs come out in order only when all runs are sent for each copy.
  const rounds = job.collate && runs.length > 1 ? job.copies : 1
  const resolution = choices('Resolution').offered.find(name => name === `${job.dpi}dpi`)
  for (let round = 0; round < rounds; round++)
    for (const [i, { media, tray }] of runs.entries()) {
      const options = {
        media: media.name,
        // Only the printer's own keywords: lp would read a space as the start of another option.
        InputSlot: choices('InputSlot').offered.find(name => name === tray),
        Resolution: resolution,
        sides: SIDES[job.duplex],
        collate: String(job.collate),
        'print-color-mode': job.color ? 'color' : 'monochrome',
        'print-scaling': 'none'
      }
      const args = Object.entries(options).flatMap(([name, value]) =>
        value ? ['-o', `${name}=${value}`] : []
      )
      args.push('-d', printer, '-t', job.title, '-n', String(job.copies / rounds), '--', fileOf(i))
      await cups('lp', args, PRINT_LIMIT_MS)
    }
  return true
}
