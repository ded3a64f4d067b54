// The one way into text recognition. It owns the page's one OCR worker, which is slow to start and
// therefore stays for as long as the languages do.
import { cancelled } from '../../core/errors'
import { appUrl, velm } from '../../core/velm'
import { ensureLang, langPath, langUrl } from './languages'
import type { OcrResult } from './ocr-result'
import type { ReadOptions } from './tesseract'
import type { OcrReply, OcrRequest } from './worker'

interface Slot {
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

let slot: Slot | null = null
let lastTurn: Promise<unknown> = Promise.resolve()

/** Reads the words of a PNG or Netpbm picture, after those that were asked for before. */
export function recognize(
  png: Uint8Array,
  langs: string[],
  options: RecognizeOptions = {}
): Promise<OcrResult> {
  const { signal } = options
  const turn = lastTurn.then(() => {
    signal?.throwIfAborted()
    return read(png, langs, options)
  })
  lastTurn = turn.catch(() => {})
  if (!signal) return turn
  // Whoever cancels doesn't wait for another's picture.
  return new Promise((resolve, reject) => {
    const cancel = () => reject(signal.reason)
    signal.addEventListener('abort', cancel)
    turn.then(resolve, reject).finally(() => signal.removeEventListener('abort', cancel))
  })
}

function read(png: Uint8Array, langs: string[], options: RecognizeOptions): Promise<OcrResult> {
  const { progress, signal, ...how } = options
  const own = slotFor(langs)
  const stop = () => end(own, signal?.reason)
  signal?.addEventListener('abort', stop)
  const request: OcrRequest = { png, how }
  return new Promise<OcrResult>((resolve, reject) => {
    own.call = { resolve, reject, progress }
    own.ready.then(() => own.worker?.postMessage(request), reject)
  }).finally(() => {
    own.call = undefined
    signal?.removeEventListener('abort', stop)
  })
}

/** Starts the worker ahead of the first picture, unless it is reading another. */
export function prepareOcr(langs: string[]): void {
  if (!slot?.call) slotFor(langs)
}

function slotFor(langs: string[]): Slot {
  if (slot && slot.langs.join('+') !== langs.join('+')) end(slot, cancelled())
  slot ??= newSlot(langs)
  return slot
}

function newSlot(langs: string[]): Slot {
  const start = async () => {
    for (const code of langs) await ensureLang(code)
    if (slot !== own) return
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
  const own: Slot = { langs, ready }
  return own
}

function end(ended: Slot, failure: unknown): void {
  if (slot === ended) slot = null
  // A download that has ended meanwhile needn't be stopped.
  if (!ended.worker)
    for (const code of ended.langs) velm.stopRequest(langPath(code)).catch(() => {})
  ended.worker?.terminate()
  ended.call?.reject(failure)
}
