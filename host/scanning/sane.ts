// Scanning through SANE's `scanimage`. Every backend names its options in its own way, and refuses a
// scan with one that it lacks: so they are asked for first.
import { join } from 'node:path'
import { runTool, type ToolError } from '../system/tools'
import {
  FEEDER_EMPTY,
  LIST_LIMIT_MS,
  NO_SCANNER,
  SCAN_LIMIT_MS,
  type ScanOutcome,
  type ScanRequest
} from './options'

const NOT_CONNECTED = `${NO_SCANNER}.`

/** SANE_STATUS_NO_DOCS */
const NO_DOCS = 7
/** By SANE status, which is scanimage's exit code. */
const PROBLEMS: Record<number | string, string> = {
  3: 'The scanner is busy.',
  6: 'The paper is jammed.',
  [NO_DOCS]: FEEDER_EMPTY,
  8: "The scanner's cover is open.",
  9: 'The connection to the scanner broke.',
  11: 'This account may not use the scanner.',
  ENOENT: 'Scanning needs the program scanimage (package sane-utils).'
}
const MODES = {
  color: /colou?r/i,
  gray: /^(?!.*diffusion).*gr[ae]y/i,
  bw: /lineart|binary|black.*white|^mono/i
}
const FEEDER = /adf|feeder/i
const DUPLEX = /duplex/i
const MM_IN_INCH = 25.4

/** What an option takes: one of some choices, or a number in a range. */
type Constraint = { choices: string[]; range?: [least: number, most: number] }
type DeviceOptions = Map<string, Constraint>

function scanimage(args: string[], timeoutMs: number, signal?: AbortSignal): Promise<string> {
  return runTool('scanimage', args, { timeoutMs, signal }).then(String, (failure: ToolError) => {
    signal?.throwIfAborted()
    const said = String(failure.stderr)
    const last = said.match(/(?<=^scanimage: ).*/gm)?.at(-1)
    const known = /open of device.*Invalid/.test(said)
      ? NOT_CONNECTED
      : PROBLEMS[failure.code ?? '']
    throw new Error(known ?? last ?? 'The scanner stopped answering.', { cause: failure })
  })
}

/** A line for each scanner: its identifier, a tab and its name. */
export function listScanners(signal?: AbortSignal): Promise<string> {
  return scanimage(['--formatted-device-list=%d\t%v %m%n'], LIST_LIMIT_MS, signal)
}

/** The active options in what `scanimage -A` prints, by their flags. */
export function readOptions(listing: string): DeviceOptions {
  const options: DeviceOptions = new Map()
  const lines = listing.matchAll(/^ {4}(--?[\w-]+)(?:\[=\((.*?)\)\]| (.*?))( \[.*)$/gm)
  for (const [, flag, switches, values = '', state] of lines) {
    if (/\[(inactive|read-only|hardware)\]/.test(state)) continue
    const range = /(-?[\d.]+)\.\.(-?[\d.]+)/.exec(values)
    options.set(flag, {
      choices: (switches ?? values).split('|'),
      range: range ? [Number(range[1]), Number(range[2])] : undefined
    })
  }
  return options
}

function choice(options: DeviceOptions, flag: string, wanted: RegExp): string[] {
  const found = options.get(flag)?.choices.find(text => wanted.test(text))
  return found ? [`${flag}=${found}`] : []
}

function nearest({ choices, range }: Constraint, wanted: number): number {
  if (range) return Math.min(Math.max(wanted, range[0]), range[1])
  const numbers = choices.map(text => Number.parseFloat(text)).filter(Number.isFinite)
  return numbers.sort((a, b) => Math.abs(a - wanted) - Math.abs(b - wanted))[0] ?? wanted
}

/** The source and the mode, which decide what the other options may be. */
export function firstArguments(options: DeviceOptions, { source, color }: ScanRequest): string[] {
  const pick = (flag: string, wanted: RegExp) => choice(options, flag, wanted)
  const [mode] = [...pick('--mode', MODES[color]), ...pick('--mode', MODES.gray)]
  const isSimplex = (text: string) => !DUPLEX.test(text) && !/back/i.test(text)
  const feeders = options.get('--source')?.choices.filter(text => FEEDER.test(text)) ?? []
  const feeder =
    (source === 'duplex' && feeders.find(text => DUPLEX.test(text))) || feeders.find(isSimplex)
  if (source !== 'flatbed' && !feeder)
    throw new Error('This scanner has no feeder. Choose the glass instead.')
  const from = source === 'flatbed' ? pick('--source', /flatbed|table/i) : [`--source=${feeder}`]
  return mode ? [...from, mode] : from
}

export function otherArguments(options: DeviceOptions, request: ScanRequest, first: string[]) {
  const { color, source, inches, brightness, contrast } = request
  const args: string[] = []
  const set = (flag: string, wanted: number) => {
    const value = options.has(flag) ? nearest(options.get(flag)!, wanted) : undefined
    if (value !== undefined)
      args.push(...(flag.length > 2 ? [`${flag}=${value}`] : [flag, `${value}`]))
    return value
  }
  if (source === 'duplex' && !first.some(arg => DUPLEX.test(arg))) {
    const [both] = [...choice(options, '--adf-mode', DUPLEX), ...choice(options, '--duplex', /yes/)]
    if (!both) throw new Error('This scanner cannot scan both sides. Choose the feeder instead.')
    args.push(both)
  }
  const isLineArt = first.some(arg => MODES.bw.test(arg.replace('--mode=', '')))
  if (!isLineArt)
    args.push(...choice(options, '--depth', color === 'bw' ? /^1(bit)?$/ : /^8(bit)?$/))
  const dpi = set('--resolution', request.dpi)
  // Without a paper size, the whole glass.
  const [width, height] = inches?.map(side => Math.round(side * MM_IN_INCH * 10) / 10) ?? []
  if (width) {
    set('--page-width', width)
    set('--page-height', height)
  }
  for (const [flag, length] of [
    ['-x', width],
    ['-y', height]
  ] as const) {
    const most = options.get(flag)?.range?.[1]
    if (most) set(flag, length ?? most)
  }
  if (brightness) set('--brightness', brightness)
  if (contrast) set('--contrast', contrast)
  return { args, dpi }
}

export async function scanPages(
  request: ScanRequest,
  folder: string,
  signal: AbortSignal
): Promise<ScanOutcome> {
  const id = request.device || (await listScanners(signal)).split('\t')[0].trim()
  if (!id) throw new Error(NOT_CONNECTED)
  const device = `--device-name=${id}`
  const optionsAfter = async (args: string[]) =>
    readOptions(await scanimage([device, ...args, '--all-options'], LIST_LIMIT_MS, signal))
  const first = firstArguments(await optionsAfter([]), request)
  const { args, dpi } = otherArguments(await optionsAfter(first), request, first)
  const batch = [`--batch=${join(folder.replaceAll('%', '%%'), 'page-%03d.png')}`, '--format=png']
  if (request.source === 'flatbed') batch.push('--batch-count=1')
  try {
    await scanimage([device, ...first, ...args, ...batch], SCAN_LIMIT_MS, signal)
    return { dpi }
  } catch (failure) {
    signal.throwIfAborted()
    const { message, cause } = failure as Error
    // That is how every stack ends.
    const isOut = (cause as ToolError).code === NO_DOCS
    return { dpi, problem: isOut ? undefined : message }
  }
}
