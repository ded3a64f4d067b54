// The operations that draw sheets for a printer.
import { sheetPixels, sheetPng } from '../printing/sheet-pictures'
import { reads } from './table'

export const enginePrintingOps = {
  ...reads({ sheetPixels }, 'endsSoon'),
  ...reads({ sheetPng })
}
