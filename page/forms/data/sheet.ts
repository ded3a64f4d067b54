// Reading a workbook or separated text off the window's thread.
import { appUrl } from '../../core/addresses'
import type { Job } from '../../core/job'
import type { Table } from '../../core/tables/csv'
import type { SheetReply, SheetRequest } from './sheet-worker'

export function readSheet(bytes: Uint8Array, isWorkbook: boolean, { signal }: Job): Promise<Table> {
  const worker = new Worker(appUrl('bundle', 'sheet.js'), { type: 'module' })
  return new Promise<Table>((resolve, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason))
    worker.onerror = () => reject(new Error('Reading it stopped unexpectedly.'))
    worker.onmessage = ({ data }: MessageEvent<SheetReply>) =>
      'error' in data ? reject(new Error(data.error)) : resolve(data.table)
    worker.postMessage({ bytes, isWorkbook } satisfies SheetRequest)
  }).finally(() => worker.terminate())
}
