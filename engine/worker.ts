// The engine worker: takes a page's requests, runs them on its open documents and sends the answers back.
import { noteFault } from '../common/faults'
import { withPackedPages } from '../common/page-records'
import { setIdPrefix } from './annots/annot-ids'
import { CUT_SHORT, type FileSource } from './file/arriving-file'
import { OpenDocuments } from './open-documents'
import { OP_FACTS, OPS, type OpFacts } from './ops'
import { PdfEngine } from './pdf-engine'
import { setGlyphlessFont } from './text/text-layer'
import { release, replyOf } from './transfer'
import type { EngineReply, EngineRequest } from './types'

let docs: OpenDocuments | undefined

/** A synchronous GET, because PDFium waits for fonts and files in the middle of its work. */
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

const sourceAt = (address: string): FileSource => ({
  parts(ranges) {
    const parts = syncFetch(
      `${address}?${ranges.map(([from, to]) => `from=${from}&to=${to}`).join('&')}`
    )
    const size = ranges.reduce((sum, [from, to]) => sum + to - from, 0)
    if (parts?.length !== size) throw new Error(CUT_SHORT)
    return parts
  },
  async *stream() {
    const { ok, body } = await fetch(address)
    if (!ok) throw new Error(CUT_SHORT)
    const reader = body!.getReader()
    for (;;) {
      const { value } = await reader.read()
      if (!value) return
      yield value
    }
  }
})

async function start(
  wasm: WebAssembly.Module,
  bundleBase: string,
  dataBase: string,
  idPrefix: string
): Promise<OpFacts> {
  setIdPrefix(idPrefix)
  const loadFont = (name: string) =>
    syncFetch(`${name.startsWith('cjk/') ? dataBase : bundleBase}fonts/${name}`)
  const engine = await PdfEngine.create(wasm, loadFont)
  engine.onProgress = progress => postMessage(progress)
  engine.sourceAt = sourceAt
  const glyphless = loadFont('GlyphLess.ttf')
  if (glyphless) setGlyphlessFont(glyphless)
  docs = new OpenDocuments(engine)
  return OP_FACTS
}

const table = new Map(Object.entries(OPS)) as unknown as Map<
  string,
  (docs: OpenDocuments, ...args: unknown[]) => unknown
>

function handle(op: string, args: unknown[]): unknown {
  if (op === 'init') return start(...(args as Parameters<typeof start>))
  const run = table.get(op)
  if (!run) throw new Error(`Unknown engine operation ${op}`)
  if (!docs) throw new Error('The PDF engine has not been started.')
  return run(docs, ...args)
}

async function answer({ id, op, args: sent = [], isInParts }: EngineRequest): Promise<void> {
  const args = isInParts ? docs!.engine.largeArrays.putBack(sent) : sent
  const [doc, file] = args
  // A large one ends with its document.
  const closed = op === 'close' ? docs?.filesOf(String(doc)) : undefined
  try {
    const r = withPackedPages(await handle(op, args))
    const { reply, transfer } = replyOf(docs!.engine, id, r)
    postMessage(reply, { transfer })
  } catch (failure) {
    // The page gets its text only.
    noteFault(failure)
    postMessage({ id, ok: false, ...describe(failure) } satisfies EngineReply)
    if (OP_FACTS[op]?.includes('keepsFile') && file instanceof Uint8Array) release(file.buffer)
  }
  for (const { parts } of closed ?? []) for (const { buffer } of parts) release(buffer)
}

function describe(failure: unknown): { error: string; code?: string } {
  const { message, code } = failure as { message?: string; code?: unknown }
  return { error: message || String(failure), ...(typeof code === 'string' && { code }) }
}

addEventListener('message', (event: MessageEvent<EngineRequest>) => answer(event.data))
