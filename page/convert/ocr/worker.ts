// The OCR worker: it loads Tesseract for a set of languages, and reads pictures in turn.
import { noteFault } from '../../../common/faults'
import type { OcrResult } from './ocr-result'
import { type CoreModule, type ReadOptions, type ReadPicture, startTesseract } from './tesseract'

type Lang = [code: string, url: string]

/** The languages come first, and get no reply. */
export type OcrRequest = { langs: Lang[] } | { png: Uint8Array; how: ReadOptions }

/** `progress` is the share of the picture that has been read. */
export type OcrReply = { result: OcrResult } | { error: string } | { progress: number }

declare function importScripts(url: string): void
declare const TesseractCore: (options: object) => Promise<CoreModule>

async function loadCore(variant: string): Promise<CoreModule> {
  importScripts(`core/tesseract-core-${variant}.js`)
  const locateFile = (name: string) => new URL(`core/${name}`, location.href).href
  let reported = 0
  const TesseractProgress = (percent: number) => {
    if (percent !== reported) postMessage({ progress: percent / 100 } satisfies OcrReply)
    reported = percent
  }
  return TesseractCore({ locateFile, TesseractProgress, printErr() {} })
}

async function loadLang([code, url]: Lang): Promise<[string, Uint8Array]> {
  const { ok, body } = await fetch(url)
  if (!ok || !body) throw new Error('The data of that language is missing.')
  const unpacked = new Response(body.pipeThrough(new DecompressionStream('gzip')))
  const data = await unpacked.arrayBuffer().catch(() => {
    throw new Error('The data of that language could not be read.')
  })
  return [code, new Uint8Array(data)]
}

async function start(langs: Lang[]): Promise<ReadPicture> {
  const [core, data] = await Promise.all([
    // The quick core doesn't compile on a processor without SIMD.
    loadCore('relaxedsimd-lstm').catch(() => loadCore('lstm')),
    Promise.all(langs.map(loadLang))
  ])
  return startTesseract(core, new Map(data))
}

let started: Promise<ReadPicture>

addEventListener('message', async ({ data }: MessageEvent<OcrRequest>) => {
  if ('langs' in data) {
    started = start(data.langs)
    // The first picture is answered with the failure.
    started.catch(() => {})
    return
  }
  let reply: OcrReply
  try {
    reply = { result: (await started)(data.png, data.how) }
  } catch (failure) {
    noteFault(failure)
    reply = { error: failure instanceof Error ? failure.message : String(failure) }
  }
  postMessage(reply)
})
