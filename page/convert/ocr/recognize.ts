// The one way into text recognition. It owns the page's OCR workers, which are slow to start: one stays for as
// long as the languages do, and long documents get more.
import { cancelled } from '../../core/errors'
import { appUrl, velm } from '../../core/velm'
import { ensureLang, langPath, langUrl } from './languages'
import type { OcrResult } from './ocr-result'
import type { ReadOptions } from './tesseract'
import type { OcrReply, OcrRequest } from './worker'

interface Reader {
  langs: string[]
  /** There once the languages are. */
  worker?: Worker
  ready: Promise<void>
  /** The picture that is being read. */
  call?: Call
}

interface Call extends Pick<RecognizeOptions, 'progress'> {
  resolve: (result: OcrResult) => void
  reject: (failure: unknown) => void
}

interface RecognizeOptions extends ReadOptions {
  /** Told the share of the picture that has been read. */
  progress?: (share: number) => void
  /** Calls the reading off at once. */
  signal?: AbortSignal
}

const MOST_READERS = 4

let readers: Reader[] = []
/** How many pictures are being read. */
let taken = 0
/** Lets the next pictures be read. */
const waiting: (() => void)[] = []

/** The window and its engine need a half of the cores, and a reader some hundred megabytes. */
export function mostReaders(): number {
  const { hardwareConcurrency = 1, deviceMemory = 1 } = navigator as Navigator & {
    /** In GiB, and 8 for more. */
    deviceMemory?: number
  }
  return Math.max(1, Math.min(MOST_READERS, hardwareConcurrency >> 1, deviceMemory >> 1))
}

/** Reads the words of a PNG or Netpbm picture, which it takes. Others that were asked for before come first. */
export async function recognize(
  png: Uint8Array,
  langs: string[],
  options: RecognizeOptions = {}
): Promise<OcrResult> {
  await turn(options.signal)
  try {
    return await read(png, langs, options)
  } finally {
    const next = waiting.shift()
    if (next) next()
    else taken--
  }
}

/** Whoever cancels doesn't wait for another's picture. */
async function turn(signal?: AbortSignal): Promise<void> {
  signal?.throwIfAborted()
  if (taken < mostReaders()) {
    taken++
    return
  }
  await new Promise<void>((resolve, reject) => {
    const begin = () => {
      signal?.removeEventListener('abort', cancel)
      resolve()
    }
    const cancel = () => {
      waiting.splice(waiting.indexOf(begin), 1)
      reject(signal!.reason)
    }
    signal?.addEventListener('abort', cancel)
    waiting.push(begin)
  })
}

async function read(
  png: Uint8Array,
  langs: string[],
  { progress, signal, ...how }: RecognizeOptions
): Promise<OcrResult> {
  signal?.throwIfAborted()
  const own = readerFor(langs)
  const stop = () => end(own, signal?.reason)
  signal?.addEventListener('abort', stop)
  const request: OcrRequest = { png, how }
  try {
    return await new Promise((resolve, reject) => {
      own.call = { resolve, reject, progress }
      own.ready.then(() => own.worker?.postMessage(request, [png.buffer]), reject)
    })
  } finally {
    own.call = undefined
    signal?.removeEventListener('abort', stop)
  }
}

/** Starts a worker ahead of the next picture, unless that has to wait for another. */
export function prepareOcr(langs: string[]): void {
  if (taken < mostReaders()) readerFor(langs)
}

/** Ends the workers that a long document needed besides the one that stays. */
export function endSpareReaders(): void {
  const idle = readers.filter(({ call }) => !call)
  for (const reader of idle.slice(1)) end(reader, cancelled())
}

/** One that reads nothing. Those for other languages go. */
function readerFor(langs: string[]): Reader {
  const isFor = (reader: Reader) => reader.langs.join('+') === langs.join('+')
  const idle = readers.filter(({ call }) => !call)
  for (const other of idle) if (!isFor(other)) end(other, cancelled())
  return idle.find(isFor) ?? newReader(langs, readers.find(isFor))
}

/** `first` is one that may still download the languages. */
function newReader(langs: string[], first?: Reader): Reader {
  const start = async () => {
    await first?.ready
    for (const code of langs) if (readers.includes(own)) await ensureLang(code)
    if (!readers.includes(own)) return
    own.worker = new Worker(appUrl('bundle', 'ocr/worker.js'))
    own.worker.postMessage({ langs: langs.map(code => [code, langUrl(code)]) } satisfies OcrRequest)
    own.worker.onerror = ({ message }) => end(own, new Error(message || 'Its worker stopped.'))
    own.worker.onmessage = ({ data }: MessageEvent<OcrReply>) => {
      if ('progress' in data) own.call?.progress?.(data.progress)
      else if ('result' in data) own.call?.resolve(data.result)
      // The core can't be trusted after a failure: the next call gets a new one.
      else end(own, new Error(data.error))
    }
  }
  const ready = Promise.resolve()
    .then(start)
    .catch(failure => end(own, failure))
  const own: Reader = { langs, ready }
  readers.push(own)
  return own
}

function end(ended: Reader, failure: unknown): void {
  readers = readers.filter(reader => reader !== ended)
  // A download that has ended meanwhile needn't be stopped.
  const awaited = readers.flatMap(({ worker, langs }) => (worker ? [] : langs))
  if (!ended.worker)
    for (const code of ended.langs)
      if (!awaited.includes(code)) velm.stopRequest(langPath(code)).catch(() => {})
  ended.worker?.terminate()
  ended.call?.reject(failure)
}
