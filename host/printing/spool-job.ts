// A print job as both systems' routes take it, and the sentences that they share.
import type { DuplexMode, PrinterInfo, PrinterPapers } from '../contract'

export const NO_SUCH_PRINTER = 'That printer could not be found.'
export const NO_PRINTER = "No printer is set up on this computer. Add one in the system's settings."
export const LIST_LIMIT_MS = 30_000
export const PRINT_LIMIT_MS = 30 * 60_000
/** By how many inches a sheet's sides may differ from those of a paper size that is its own. */
export const PAPER_TOLERANCE = 0.08

export interface SpoolSheet {
  /** A PNG in the temporary folder. */
  file: string
  /** Inches. */
  w: number
  h: number
  /** "" leaves the choice to the printer. */
  tray: string
  /** It must not shrink on paper of another size. */
  exact: boolean
}

export interface SpoolJob {
  sheets: SpoolSheet[]
  /** "" for the default printer. */
  printer: string
  title: string
  copies: number
  collate: boolean
  duplex: DuplexMode
  color: boolean
  dpi?: number
  /** The system's own print window shows first, where there is one. */
  dialog: boolean
}

export interface PrintRoute {
  listPrinters(): Promise<PrinterInfo[]>
  listTrays(printer: string): Promise<string[]>
  listPapers(printer: string): Promise<PrinterPapers>
  /** False when the user cancelled the system's print window. `folder` takes its files meanwhile. */
  spool(job: SpoolJob, folder: string): Promise<boolean>
}

export const linesOf = (text: string): string[] =>
  text
    .split('\n')
    .map(line => line.trim())
    .filter(Boolean)
