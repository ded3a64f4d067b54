// The one way into text recognition. It owns the page's one OCR worker, which is slow to start and
// therefore stays for as long as the languages do.
import { cancelled } from '../../core/errors'
import { appUrl, velm } from '../../core/velm'
import { ensureLang, langPath, langUrl } from './languages'
import type { OcrResult } from './ocr-result'
import type { OcrReply, OcrRequest } from './worker'

interface Slot {
  langs: string[]
  /** There once the languages are. */
  worker?: Worker
  ready: Promise<void>
  /** The worker answers in the order in which it is asked. */
  waiting: Waiting[]
}

interface Waiting extends Pick<RecognizeOptions, 'progress'> {
  resolve: (result: OcrResult) => void
  reject: (failure: unknown) => void
}

interface RecognizeOptions {
  /** Also read a picture that lies on its side or upside down. */
  anyWayUp?: boolean
  /** Told the share of the picture that has been read. */
  progress?: (share: number) => void
}

let slot: Slot | null = null

/** Reads the words of a PNG picture. A call with other languages ends the calls under way. */
export function recognize(
  png: Uint8Array,
  langs: string[],
  { anyWayUp = false, progress }: RecognizeOptions = {}
): Promise<OcrResult> {
  const own = slotFor(langs)
  const request: OcrRequest = { png, anyWayUp }
  return new Promise((resolve, reject) => {
    own.waiting.push({ resolve, reject, progress })
    own.ready.then(() => own.worker?.postMessage(request), reject)
  })
}

/** Starts the worker ahead of the first picture. */
export function prepareOcr(langs: string[]): void {
  slotFor(langs)
}

/** Ends the worker; what it was asked fails quietly. */
export function stopOcr(): void {
  if (!slot) return
  // A download that has ended meanwhile needn't be stopped.
  if (!slot.worker) for (const code of slot.langs) velm.stopRequest(langPath(code)).catch(() => {})
  end(slot, cancelled())
}

function slotFor(langs: string[]): Slot {
  if (slot?.langs.join('+') !== langs.join('+')) stopOcr()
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
      if ('progress' in data) own.waiting[0]?.progress?.(data.progress)
      else if ('result' in data) own.waiting.shift()?.resolve(data.result)
      // The core can't be trusted after a failure: the next call gets a new one.
      else end(own, new Error(data.error))
    }
  }
  const ready = Promise.resolve()
    .then(start)
    .catch(failure => end(own, failure))
  const own: Slot = { langs, ready, waiting: [] }
  return own
}

function end(ended: Slot, failure: unknown): void {
  if (slot === ended) slot = null
  ended.worker?.terminate()
  for (const { reject } of ended.waiting.splice(0)) reject(failure)
}
