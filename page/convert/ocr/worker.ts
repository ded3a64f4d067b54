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
    if (percent !== reported && isAsked) postMessage({ progress: percent / 100 } satisfies OcrReply)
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

/** The browser compiles quick code for what has run: without this, the first page would take longer than others. */
async function warmUp(read: ReadPicture): Promise<void> {
  const canvas = new OffscreenCanvas(1200, 300)
  const pen = canvas.getContext('2d')!
  pen.fillStyle = 'white'
  pen.fillRect(0, 0, canvas.width, canvas.height)
  pen.fillStyle = 'black'
  pen.font = '40px serif'
  for (let y = 60; y < canvas.height; y += 65)
    pen.fillText('Nobody reads the 4 lines of this page, or its 1,234.56', 40, y)
  const png = await canvas.convertToBlob()
  const data = new Uint8Array(await png.arrayBuffer())
  if (!isAsked) read(data)
}

let started: Promise<ReadPicture>
let isAsked = false

addEventListener('message', async ({ data }: MessageEvent<OcrRequest>) => {
  if ('langs' in data) {
    started = start(data.langs)
    // The first picture is answered with the failure.
    started.then(warmUp).catch(() => {})
    return
  }
  isAsked = true
  let reply: OcrReply
  try {
    reply = { result: (await started)(data.png, data.how) }
  } catch (failure) {
    noteFault(failure)
    reply = { error: failure instanceof Error ? failure.message : String(failure) }
  }
  postMessage(reply)
})
