// Disks and servers that may stop answering. A file call that waits for one holds a thread, of which Node
// has four for all its file calls, and which keeps even `process.exit` from ending the program.
import { lstatSync, readFileSync, readlinkSync, statSync } from 'node:fs'
import { join, parse, sep } from 'node:path'
import { userPath } from '../this-run'

/** Servers, and disks that people plug in. */
const MAY_HANG = /^(nfs|cifs|smb|9p|afs|ceph|coda|fuse|gluster|lustre|davfs|autofs|vfat|exfat|ntfs)/
/** More links than that lead in a circle. */
const MOST_LINKS = 40

const KNOWN_MS = 1000
let known: string[] = []
let knownSince = Number.NEGATIVE_INFINITY

/** The mount points of such file systems, inner ones first. */
function mountPoints(): string[] {
  // Many files may be asked about in a row.
  if (performance.now() - knownSince > KNOWN_MS) {
    known = process.platform === 'linux' ? readMountPoints() : []
    knownSince = performance.now()
  }
  return known
}

function readMountPoints(): string[] {
  const points = readFileSync('/proc/self/mountinfo', 'utf8')
    .split('\n')
    .flatMap(line => {
      const [mount = '', type = ''] = line.split(' - ')
      const octal = (_: string, digits: string) => String.fromCharCode(Number.parseInt(digits, 8))
      const point = Buffer.from(
        mount.split(' ')[4]?.replace(/\\(\d{3})/g, octal) ?? '',
        'latin1'
      ).toString()
      return MAY_HANG.test(type) ? point : []
    })
  return points.sort((a, b) => b.length - a.length)
}

/**
 * The disk or server that a path leads to, when it may stop answering; else null. Nothing on it is looked
 * at for the answer.
 */
export function placeOf(path: string, points = mountPoints()): string | null {
  const { root } = parse(path)
  if (process.platform === 'win32')
    return root.toUpperCase() === parse(process.env.SystemRoot ?? 'C:\\').root ? null : root
  if (process.platform === 'darwin') return /^\/Volumes\/[^/]+/.exec(path)?.[0] ?? null
  if (!points.length) return null
  let links = 0
  let here = root
  const steps = path.split(sep).filter(Boolean)
  for (let step = steps.shift(); step !== undefined; step = steps.shift()) {
    const next = join(here, step)
    const place = points.find(point => next === point)
    if (place) return place
    const isLink = lstatSync(next, { throwIfNoEntry: false })?.isSymbolicLink()
    if (isLink && ++links > MOST_LINKS) return null
    const target = isLink ? readlinkSync(next) : ''
    if (isLink) steps.unshift(...target.split(sep).filter(Boolean))
    here = !isLink ? next : target.startsWith(sep) ? root : here
  }
  return null
}

/** The same, but null for the place of the user-data folder: without that, nothing works anyway. */
export function farPlaceOf(path: string): string | null {
  const place = placeOf(path)
  return place && place !== placeOf(userPath()) ? place : null
}

/** Whether writing the file may take for ever. A named pipe waits until somebody reads from it. */
export function mayHang(path: string): boolean {
  return farPlaceOf(path) !== null || !!statSync(path, { throwIfNoEntry: false })?.isFIFO()
}

/** The last call for each place. */
const waiting = new Map<string, Promise<unknown>>()

/**
 * Runs a short file call. A place that may stop answering gets one at a time, so that it never holds more
 * than one thread.
 */
export function askDisk<Result>(path: string, call: () => Promise<Result>): Promise<Result> {
  const place = farPlaceOf(path)
  if (!place) return call()
  const answer = (waiting.get(place) ?? Promise.resolve()).then(() => watched(call()))
  waiting.set(
    place,
    answer.catch(() => {})
  )
  return answer
}

const PATIENCE_MS = 1000

/** Sees to it that the program can end while the call hangs. */
async function watched<Result>(answer: Promise<Result>): Promise<Result> {
  const endForCertain = () => process.kill(process.pid, 'SIGKILL')
  // After the others, which tidy up.
  const timer = setTimeout(() => process.on('exit', endForCertain), PATIENCE_MS).unref()
  try {
    return await answer
  } finally {
    clearTimeout(timer)
    process.off('exit', endForCertain)
  }
}
