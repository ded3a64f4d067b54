// Scanners and their pages, which arrive as picture files in the temporary folder.
import { existsSync } from 'node:fs'
import { mkdtemp, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { Scanned, ScannerInfo, ScanOptions } from '../contract'
import type { Handlers } from '../handlers'
import { stoppable } from '../requests'
import { tempFolder } from '../run-folders'
import { FEEDER_EMPTY, readScanOptions } from './options'
import * as sane from './sane'
import * as wia from './wia'

const route = () => (process.platform === 'win32' ? wia : sane)
const newFolder = () => mkdtemp(join(tempFolder(), 'scan-'))

async function scanDevices(): Promise<ScannerInfo[]> {
  const listing = await route()
    .listScanners()
    .catch(() => '')
  const lines = listing.split('\n').map(line => line.trim())
  return lines.filter(Boolean).map(line => {
    const [id, name] = line.split('\t')
    return { id, name: name || id }
  })
}

async function scanWith(options: ScanOptions): Promise<Scanned> {
  const folder = await newFolder()
  const { dpi, problem } = await stoppable('scan', signal =>
    route().scanPages(readScanOptions(options), folder, signal)
  )
  const pages = (await readdir(folder))
    .filter(name => name.endsWith('.png'))
    .sort((a, b) => a.localeCompare(b, 'en', { numeric: true }))
    .map(name => join(folder, name))
  if (!pages.length) throw new Error(problem ?? FEEDER_EMPTY)
  return { pages, dpi, problem }
}

async function scan(): Promise<string[]> {
  // SANE has no window of its own.
  if (route() === sane) return (await scanWith({})).pages
  const file = join(await newFolder(), 'page.png')
  const isScanned = await stoppable('scan', signal => wia.scanInWindow(file, signal))
  return isScanned && existsSync(file) ? [file] : []
}

export const scanHandlers = { scanDevices, scan, scanWith } satisfies Partial<Handlers>
