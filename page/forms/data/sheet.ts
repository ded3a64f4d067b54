// Reading a workbook, separated text or form data off the window's thread.
import type { Job } from '../../core/job'
import type { Table } from '../../core/tables/csv'
import { type Ask, withWorker } from '../../core/task-worker'
import type { Values } from './data-files'
import type { Tasks } from './sheet-tasks'

const WORKER = { script: 'sheet.js', crashed: 'Reading it stopped unexpectedly.' }

export function readSheet(bytes: Uint8Array, isWorkbook: boolean, job: Job): Promise<Table> {
  return withWorker(WORKER, job, (ask: Ask<Tasks>) => ask(isWorkbook ? 'workbook' : 'csv', [bytes]))
}

export function readFormData(bytes: Uint8Array, extension: string, job: Job): Promise<Values> {
  return withWorker(WORKER, job, (ask: Ask<Tasks>) => ask('formData', [bytes, extension]))
}
