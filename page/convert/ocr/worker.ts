// The OCR worker: it loads Tesseract with the languages of its first request, and reads pictures in turn.
import type { OcrResult } from './ocr-result'
import { type CoreModule, type ReadPicture, startTesseract } from './tesseract'

export interface OcrRequest {
  png: Uint8Array
  anyWayUp: boolean
  langs: [code: string, url: string][]
}

export type OcrReply = { result: OcrResult } | { error: string }

declare function importScripts(url: string): void
declare const TesseractCore: (options: object) => Promise<CoreModule>

async function loadCore(variant: string): Promise<CoreModule> {
  importScripts(`core/tesseract-core-${variant}.js`)
  const locateFile = (name: string) => new URL(`core/${name}`, location.href).href
  return TesseractCore({ locateFile, printErr() {} })
}

async function loadLang([code, url]: [string, string]): Promise<[string, Uint8Array]> {
  const { ok, body } = await fetch(url)
  if (!ok || !body) throw new Error('The data of that language is missing.')
  const unpacked = new Response(body.pipeThrough(new DecompressionStream('gzip')))
  const data = await unpacked.arrayBuffer().catch(() => {
    throw new Error('The data of that language could not be read.')
  })
  return [code, new Uint8Array(data)]
}

async function start(langs: OcrRequest['langs']): Promise<ReadPicture> {
  const [core, data] = await Promise.all([
    // The quick core doesn't compile on a processor without SIMD.
    loadCore('relaxedsimd-lstm').catch(() => loadCore('lstm')),
    Promise.all(langs.map(loadLang))
  ])
  return startTesseract(core, new Map(data))
}

let started: Promise<ReadPicture> | undefined

addEventListener('message', async ({ data }: MessageEvent<OcrRequest>) => {
  let reply: OcrReply
  try {
    started ??= start(data.langs)
    reply = { result: (await started)(data.png, data.anyWayUp) }
  } catch (failure) {
    reply = { error: failure instanceof Error ? failure.message : String(failure) }
  }
  postMessage(reply)
})
