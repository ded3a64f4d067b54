// The engine worker: takes a page's requests, runs them on its one host and sends the answers back.
import { EngineHost } from './host'
import { OPS } from './ops'
import { setGlyphlessFont } from './text/text-layer'
import { collectTransferables, release } from './transfer'
import type { EngineReply, EngineRequest } from './types'

let host: EngineHost | undefined

/** A synchronous GET, because PDFium waits for a font in the middle of its work. */
function syncFetch(address: string): Uint8Array | null {
  try {
    const request = new XMLHttpRequest()
    request.open('GET', address, false)
    request.responseType = 'arraybuffer'
    request.send()
    const body = request.response as ArrayBuffer | null
    if ((request.status !== 200 && request.status !== 0) || !body?.byteLength) return null
    return new Uint8Array(body)
  } catch {
    return null
  }
}

async function start(
  wasm: WebAssembly.Module,
  bundleBase: string,
  dataBase: string
): Promise<true> {
  const loadFont = (name: string) =>
    syncFetch(`${name.startsWith('cjk/') ? dataBase : bundleBase}fonts/${name}`)
  host = await EngineHost.create(wasm, loadFont)
  host.onProgress = progress => postMessage(progress)
  const glyphless = loadFont('GlyphLess.ttf')
  if (glyphless) setGlyphlessFont(glyphless)
  return true
}

const table = new Map(Object.entries(OPS)) as unknown as Map<
  string,
  (host: EngineHost, ...args: unknown[]) => unknown
>

function handle(op: string, args: unknown[]): unknown {
  if (op === 'init') return start(...(args as Parameters<typeof start>))
  const run = table.get(op)
  if (!run) throw new Error(`Unknown engine operation ${op}`)
  if (!host) throw new Error('The PDF engine has not been started.')
  return run(host, ...args)
}

/** Operations that keep the file that came with the request, unless they fail. */
const TAKE_FILES = ['open', 'replace']

async function answer({ id, op, args = [] }: EngineRequest): Promise<void> {
  const [doc, file] = args
  // A large one ends with its document.
  const closed = op === 'close' ? host?.filesOf(String(doc)) : undefined
  try {
    const r = await handle(op, args)
    postMessage({ id, ok: true, r } satisfies EngineReply, { transfer: collectTransferables(r) })
  } catch (failure) {
    postMessage({ id, ok: false, ...describe(failure) } satisfies EngineReply)
    if (TAKE_FILES.includes(op) && file instanceof Uint8Array) release(file.buffer)
  }
  for (const { parts } of closed ?? []) for (const { buffer } of parts) release(buffer)
}

function describe(failure: unknown): { error: string; code?: string | number } {
  const { message, code, reason } = (failure ?? {}) as {
    message?: string
    code?: string | number
    reason?: { message?: string; code?: string | number }
  }
  return { error: message || reason?.message || String(failure), code: code ?? reason?.code }
}

addEventListener('message', (event: MessageEvent<EngineRequest>) => answer(event.data))
