// The worker that parses a spreadsheet: a large workbook takes seconds.
import { decodeText } from '../../convert/create/text-decoding'
import { parseCsv, type Table, withoutFormulaGuard } from '../../core/tables/csv'
import { parseXlsx } from '../../core/tables/xlsx-reader'

export type SheetRequest = { bytes: Uint8Array; isWorkbook: boolean }
export type SheetReply = { table: Table } | { error: string }

addEventListener('message', ({ data: { bytes, isWorkbook } }: MessageEvent<SheetRequest>) => {
  try {
    const table = isWorkbook
      ? parseXlsx(bytes)
      : parseCsv(decodeText(bytes)).map(row => row.map(withoutFormulaGuard))
    postMessage({ table } satisfies SheetReply)
  } catch (failure) {
    postMessage({ error: (failure as Error).message } satisfies SheetReply)
  }
})
