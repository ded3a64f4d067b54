// What Linux knows of the program's processes: their memory and the processor time of their threads.
import { readdirSync, readFileSync } from 'node:fs'
import type { Program } from '../tests/program'

export const HAS_PROC = process.platform === 'linux'

/** Empty for a process that has just ended. */
function read(path: string): string {
  try {
    return readFileSync(`/proc/${path}`, 'utf8')
  } catch {
    return ''
  }
}

/** The fields of proc_pid_stat(5), by their numbers there. */
function statField(pid: number | 'self', field: number): number {
  const stat = read(`${pid}/stat`)
  return Number(stat.slice(stat.lastIndexOf(')')).split(' ')[field - 2])
}

/** The host and all the browser's processes. */
function processesOf({ host }: Pick<Program, 'host'>): number[] {
  const pids = readdirSync('/proc').map(Number).filter(Boolean)
  const parents = new Map(pids.map(pid => [pid, statField(pid, 4)]))
  const isOurs = (pid: number): boolean =>
    pid === host.pid || (parents.has(pid) && isOurs(parents.get(pid)!))
  return pids.filter(isOurs)
}

const sum = (values: number[]) => values.reduce((all, one) => all + one, 0)

/** Heaps, and what the processes share among themselves; not the files that they have mapped. */
export function privateMemoryMb(program: Pick<Program, 'host'>): number {
  const lines = processesOf(program).flatMap(pid => [
    ...read(`${pid}/smaps_rollup`).matchAll(/^Pss_(?:Anon|Shmem):\s+(\d+)/gm)
  ])
  return sum(lines.map(([, kb]) => Number(kb))) / 1024
}

/** Processor time so far: of the engine workers, of the page's thread, and of everything. */
export function processorMs(program: Pick<Program, 'host'>): {
  worker: number
  page: number
  all: number
} {
  const used = { worker: 0, page: 0, all: 0 }
  for (const pid of processesOf(program)) {
    const command = read(`${pid}/cmdline`)
    if (!command) continue
    for (const thread of readdirSync(`/proc/${pid}/task`)) {
      const time = (Number.parseFloat(read(`${pid}/task/${thread}/schedstat`)) || 0) / 1e6
      used.all += time
      if (!command.includes('--type=renderer')) continue
      if (Number(thread) === pid) used.page += time
      else if (read(`${pid}/task/${thread}/comm`).startsWith('DedicatedWorker')) used.worker += time
    }
  }
  return used
}

/** Processor time of the programs that this process has run to their end. */
export function childrenMs(): number {
  return 10 * (statField('self', 16) + statField('self', 17))
}
