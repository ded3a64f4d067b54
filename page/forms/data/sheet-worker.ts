// The worker that parses a spreadsheet: a large workbook takes seconds.
import { decodeText } from '../../../common/text-decoding'
import { parseCsv, withoutFormulaGuard } from '../../core/tables/csv'
import { parseXlsx } from '../../core/tables/xlsx-reader'
import { serveTasks } from '../../core/task-server'

const TASKS = {
  workbook: (bytes: Uint8Array) => parseXlsx(bytes),
  csv: (bytes: Uint8Array) => parseCsv(decodeText(bytes)).map(row => row.map(withoutFormulaGuard))
}

export type Tasks = typeof TASKS

serveTasks(TASKS)
