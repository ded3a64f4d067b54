// The operations that draw sheets for a printer.
import { sheetPixels, sheetPng } from '../printing/sheet-pictures'
import { atOnce, inSteps } from './table'

export const enginePrintingOps = {
  ...atOnce({ sheetPixels }, 'endsSoon'),
  ...inSteps({ sheetPng })
}
