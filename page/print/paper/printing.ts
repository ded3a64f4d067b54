// Printing: the engine draws each sheet into a picture file, and the host takes those to the printer.
import { toBase64 } from '../../../common/crypto/bytes'
import type { SheetLook } from '../../../engine/printing/sheet-types'
import type { PagePixels } from '../../../engine/types'
import type { Printed, PrinterPapers } from '../../../host/contract'
import type { Doc } from '../../core/document/doc'
import { withEngine } from '../../core/document/engine-client'
import { cancelled, Refusal, sentenceOf } from '../../core/errors'
import { freeBytes } from '../../core/free-bytes'
import { calledOffBy, type Job } from '../../core/job'
import { PAPER, type PaperName } from '../../core/util'
import { velm } from '../../core/velm'
import { layoutSheets, type PrintSheet, type PrintSource, paperName } from './layouts'
import {
  BY_SIZE,
  duplexOf,
  type PrintLayout,
  type PrintOptions,
  type PrintOutput,
  paperCount
} from './options'
import { docSrc, fileSrc, summarySrc } from './sources'

const MOST_PIXELS = 120_000_000

/** The arguments with which the sheet's engine draws it. */
function drawing({ src, ...sheet }: PrintSheet, { dpi, what, color }: SheetLook) {
  const damaged = sheet.places.find(({ page }) => src.engine.refused.has(`draw ${page}`))
  if (damaged) throw new Error(`Page ${damaged.page + 1} is damaged and cannot be drawn.`)
  return [src.id, sheet, { dpi, what: src.what ?? what, color }] as const
}

/** A small picture of the sheet as it will print. */
export async function drawSheet(sheet: PrintSheet, look: SheetLook): Promise<PagePixels> {
  return sheet.src.engine.call('sheetPixels', ...drawing(sheet, look))
}

/** Answers the path of the sheet's picture. */
async function writeSheet(sheet: PrintSheet, look: SheetLook, job?: Job): Promise<string> {
  const { engine, id, mostDpi = look.dpi } = sheet.src
  const affordable = Math.floor(Math.sqrt(MOST_PIXELS / Math.max(1, sheet.w * sheet.h)))
  const dpi = Math.min(look.dpi, mostDpi, affordable)
  const png = await calledOffBy(
    job,
    () => engine.call('stopWork', id).catch(() => {}),
    () => engine.call('sheetPng', ...drawing(sheet, { ...look, dpi }))
  )
  return velm.keepSheet(toBase64(png)).finally(() => freeBytes(png))
}

/** Draws the sheets and hands them to the printer. Fails with a sentence when they don't get there. */
async function sendSheets(sheets: PrintSheet[], output: PrintOutput, job?: Job): Promise<void> {
  if (!sheets.length) return
  const files: string[] = []
  let printed: Printed
  try {
    for (const [i, sheet] of sheets.entries()) {
      job?.step(i, sheets.length)
      files.push(await writeSheet(sheet, output, job))
    }
    job?.step(sheets.length, sheets.length)
    printed = await (output.tray ? sendToTrays : sendPlainly)(sheets, files, output)
  } catch (failure) {
    await Promise.allSettled(files.map(file => velm.deleteFile(file)))
    throw failure
  }
  if (printed.reason === 'cancelled') throw cancelled()
  if (!printed.ok) throw new Refusal(`Printing did not work: ${printed.reason}`)
}

const titleOf = ([first]: PrintSheet[]) => first.src.name

function sendToTrays(sheets: PrintSheet[], files: string[], output: PrintOutput): Promise<Printed> {
  const { printer, copies, collate, duplex, color, tray = '', trays = {} } = output
  const pages = sheets.map(({ w, h, exact }, i) => ({
    file: files[i],
    w,
    h,
    exact,
    tray: tray === BY_SIZE ? (trays[paperName(w, h)] ?? '') : tray
  }))
  return velm.printTray({ pages, printer, copies, collate, duplex, color, title: titleOf(sheets) })
}

function sendPlainly(sheets: PrintSheet[], files: string[], output: PrintOutput): Promise<Printed> {
  const { printer, copies, collate, duplex, color, dpi, dialog } = output
  const [first] = sheets
  // Repeated in a two-sided job, a sheet would be printed on its own back.
  const repeats = collate || duplex !== 'simplex' ? 1 : copies
  const pages = sheets.flatMap(({ w, h, exact }, i) => {
    const rotate = w > h === first.w > first.h ? 0 : 90
    const page = { file: files[i], cssW: `${w}in`, cssH: `${h}in`, rotate, exact }
    return Array.from({ length: repeats }, () => page)
  })
  return velm.print({
    title: titleOf(sheets),
    pages,
    paper: { w: first.w, h: first.h },
    options: {
      deviceName: printer,
      copies: copies / repeats,
      collate,
      color,
      duplexMode: duplex,
      dpi,
      silent: !dialog
    }
  })
}

const allPages = (src: PrintSource) => src.pages.map((_, page) => page)

/** The summary follows on the document's paper, so that the printer needn't wait for another size. */
function summarySheets(
  src: PrintSource,
  before: PrintSheet,
  layout: PrintLayout,
  papers: PrinterPapers
): PrintSheet[] {
  const name = paperName(before.w, before.h)
  const paper = Object.hasOwn(PAPER, name) ? (name as PaperName) : layout.paper
  // The scale that was chosen for the document's pages would cut its lines off.
  const fit = layout.fit === 'fit' ? 'fit' : 'shrink'
  const plain = { ...layout, layout: 'normal', view: null, paper, fit } as const
  return layoutSheets(src, allPages(src), plain, papers)
}

export interface DocPrintOptions extends PrintOptions {
  /** In the order of printing; all unless given. */
  pages?: number[]
  /** The summary of its comments follows. */
  summary?: boolean
  /** The printer's, when the caller has asked for them already. */
  papers?: PrinterPapers
}

/** Prints an open document and answers the number of sheets in one copy. */
export async function printDoc(doc: Doc, options: DocPrintOptions, job?: Job): Promise<number> {
  const src = docSrc(doc, await doc.engine.call('userUnits', doc.id))
  const papers = options.papers ?? (await velm.printerPapers(options.printer))
  const sheets = layoutSheets(src, options.pages ?? allPages(src), options, papers)
  const send = async (all: PrintSheet[]) => {
    await sendSheets(all, { ...options, duplex: duplexOf(options) }, job)
    return paperCount(all, options)
  }
  if (!options.summary || !sheets.length) return send(sheets)
  return withEngine(async engine => {
    const summary = await summarySrc(doc, engine, job)
    return send(
      summary ? [...sheets, ...summarySheets(summary, sheets[0], options, papers)] : sheets
    )
  })
}

/** The notice of a job that the printer has taken. */
export async function sentTo(
  what: string,
  printer: string,
  to = printer || 'the printer'
): Promise<string> {
  const sent = `Sent ${what} to ${to}.`
  if (!(await isStopped(printer))) return sent
  return `${sent} The printer is stopped, so the job waits until somebody starts it again.`
}

/** It takes jobs, but prints none at the moment. */
export async function isStopped(printer: string): Promise<boolean> {
  const used = (await velm.printers()).find(one => (printer ? one.name === printer : one.isDefault))
  return !!used?.isStopped
}

interface PrintedFiles {
  done: string[]
  failed: { path: string; reason: string }[]
}

/** Prints files without opening them. After Cancel, the files that are left are in neither list. */
export async function printFiles(
  paths: string[],
  options: PrintOptions,
  job?: Job
): Promise<PrintedFiles> {
  const result: PrintedFiles = { done: [], failed: [] }
  const output = { ...options, duplex: duplexOf(options), dialog: false }
  for (const [i, path] of paths.entries()) {
    const ofFile = job && { signal: job.signal, step: () => job.step(i, paths.length) }
    try {
      ofFile?.step()
      // An engine for each, so that a file that ends its engine doesn't take the others with it.
      await withEngine(async engine => {
        const src = await fileSrc(engine, path)
        const papers = await velm.printerPapers(options.printer)
        const sheets = layoutSheets(src, allPages(src), { ...options, view: null }, papers)
        await sendSheets(sheets, output, ofFile)
      })
      result.done.push(path)
    } catch (failure) {
      if (job?.signal.aborted) break
      result.failed.push({ path, reason: sentenceOf(failure) })
    }
  }
  return result
}
