// What the worker reads that strangers write: spreadsheets, and files of form data.
import { decodeText } from '../../../common/text-decoding'
import { parseCsv, withoutFormulaGuard } from '../../core/tables/csv'
import { parseXlsx } from '../../core/tables/xlsx-reader'
import { parseFormData } from './data-files'

export const TASKS = {
  workbook: (bytes: Uint8Array) => parseXlsx(bytes),
  csv: (bytes: Uint8Array) => parseCsv(decodeText(bytes)).map(row => row.map(withoutFormulaGuard)),
  formData: (bytes: Uint8Array, extension: string) => parseFormData(bytes, extension)
}

export type Tasks = typeof TASKS
