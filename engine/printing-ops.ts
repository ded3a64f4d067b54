// The operations that draw sheets for a printer.
import { sheetPixels, sheetPng } from './printing/sheet-pictures'
import type { OpTable } from './table'

export const enginePrintingOps = { sheetPixels, sheetPng } satisfies OpTable
