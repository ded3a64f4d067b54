// The page's side of an engine worker: numbered requests, progress reports, and what happens when
// the engine dies or never comes back from a damaged file.
import type { FilePlace } from '../../../common/file-place'
import {
  type ArrayInParts,
  exchange,
  isInParts,
  isTooLarge,
  MESSAGE
} from '../../../common/large-arrays'
import { withUnpackedPages } from '../../../common/page-records'
import type { EngineOps, OpFacts } from '../../../engine/ops'
import type {
  EngineProgress,
  EngineReply,
  EngineRequest,
  RenderOptions
} from '../../../engine/types'
import { freeBytes } from '../free-bytes'
import { uid } from '../util'
import { appUrl } from '../velm'

export type OpName = keyof EngineOps
export type OpArgs<Name extends OpName> = Parameters<EngineOps[Name]>
export type OpResult<Name extends OpName> = Awaited<ReturnType<EngineOps[Name]>>

/** "crash" and "closed" are the page's own codes; the others come from the worker. */
export class EngineError extends Error {
  constructor(
    message: string,
    readonly code?: string
  ) {
    super(message)
    this.name = 'EngineError'
  }
}

type ReportProgress = (done: number, total: number) => void

/** The part of a worker that an `Engine` uses, so that tests can run one in process. */
export interface EngineWorker {
  postMessage(request: EngineRequest, transfer: Transferable[]): void
  terminate(): void
  onmessage: ((event: { data: EngineReply | EngineProgress }) => void) | null
  onerror: ((event: { message?: string }) => void) | null
}

interface Waiting {
  request: EngineRequest
  resolve: (result: never) => void
  reject: (error: EngineError) => void
}

const ABORTED = /RuntimeError|unreachable|memory access out of bounds|Aborted\(/i
/** A sound page can have too much on it. */
const OUT_OF_MEMORY = /Aborted\(/i
const DEAD = 'The PDF engine stopped working on this document. Close it and open it again.'

/** What each operation is like. The first engine tells it when it starts. */
let facts: OpFacts = {}

/** A long document on a busy computer isn't damaged, and whoever waits for it has a Cancel button. */
const OPENING_LIMIT_SECONDS = 60

/** What a request does to a page, as `Engine.refused` lists it; null for requests without a page. */
function pageWork({ op, args = [] }: EngineRequest): string | null {
  const page = args[1]
  if (!facts[op]?.includes('endsSoon') || typeof page !== 'number') return null
  // When one request that draws a page stops the engine, the others would too.
  return `${facts[op].includes('draws') ? 'draw' : op} ${page}`
}

/** Changes may take their time, but not for ever: the document could be neither saved nor closed. */
const CHANGE_LIMIT_SECONDS = 300

function limitOf(
  { op, args: [, pages] = [] }: EngineRequest,
  hasEnded: boolean,
  seconds: number
): number {
  if (hasEnded || !facts[op]?.includes('endsSoon')) return CHANGE_LIMIT_SECONDS
  if (op === 'open') return OPENING_LIMIT_SECONDS
  return seconds * (Array.isArray(pages) ? pages.length : 1)
}

/** Gives the arguments with which the operation is sent. */
type Preparation<Name extends OpName> = (
  engine: Engine,
  ...args: OpArgs<Name>
) => Promise<OpArgs<Name>>
type Preparations = { [Name in OpName]?: Preparation<Name> }

const preparations: Preparations = {}

/** Registers what operations need from the page before they are sent, such as fonts for their text. */
export function prepareOps(rows: Preparations): void {
  Object.assign(preparations, rows)
}

/** Who searches or scrolls asks for the next page sooner after the last. */
const REST_MS = 100
/** The pages in view should have been drawn by then. */
const FIRST_PAGES_MS = 2000

let pdfium: Promise<WebAssembly.Module> | undefined

/** The PDF engine's module, loaded and compiled once for all engines of the page. */
function loadPdfium(): Promise<WebAssembly.Module> {
  pdfium ??= WebAssembly.compileStreaming(fetch(appUrl('bundle', 'pdfium.wasm')))
  return pdfium
}

export class Engine {
  /** Starts the worker of a new engine; tests put theirs here. */
  static startWorker = (): EngineWorker =>
    new Worker(appUrl('bundle', 'engine.js'), { type: 'module' }) as EngineWorker
  static loadModule = loadPdfium

  readonly worker: EngineWorker
  seq = 0
  readonly pending = new Map<number, Waiting>()
  readonly progress = new Map<number, ReportProgress>()
  readonly ready: Promise<void>
  dead = false
  /** Called once when the engine has died, with the reason. */
  onCrash: ((reason: string) => void) | null = null
  /** Work on single pages that ended this engine or one before it ("draw 3"): it fails at once. */
  refused = new Map<string, 'damaged' | 'slow'>()
  /** Whether it has work that is nowhere else. That is worth a longer wait than a page's picture. */
  hasUnsaved: (() => boolean) | null = null
  /**
   * Work on single pages that has come to its end before. It takes long only where the computer is busy, and
   * stopping the engine would cost what isn't saved.
   */
  readonly #ended = new Set<string | null>()
  /** Called ahead of work on a page that never came to its end: it may be the last that this engine does. */
  beforeNewWork: (() => void) | null = null
  /** Draws pages that would keep this engine busy for too long. */
  drawHeavy: ((request: EngineRequest) => Promise<unknown>) | null = null
  /** Damaged files can keep the engine busy for ever, so it is stopped after this much work on one page. */
  limitSeconds = 20
  /** While the rest of a large file arrives: whatever may need all of it waits for this. */
  arrival: Promise<void> | null = null

  #watch: ReturnType<typeof setInterval> | undefined
  /** Since the engine has begun the oldest request, or last said how far it is. */
  #silentSeconds = 0

  /** `idPrefix` begins the ids of annotations that have no names. */
  constructor(readonly idPrefix = uid().slice(0, 18)) {
    this.worker = Engine.startWorker()
    this.worker.onmessage = ({ data }) => this.#receive(data)
    this.worker.onerror = ({ message }) => this.crashed(message || 'The PDF engine stopped.')
    this.ready = this.#start()
    // Whoever waits for `ready` hears of a failure; an engine that nobody used yet fails silently.
    this.ready.catch(() => {})
  }

  async #start(): Promise<void> {
    const module = await Engine.loadModule()
    facts = await this.call('init', module, appUrl('bundle', ''), appUrl('data', ''), this.idPrefix)
  }

  call<Name extends OpName>(op: Name, ...args: OpArgs<Name>): Promise<OpResult<Name>> {
    const prepare: Preparation<Name> | undefined = preparations[op]
    if (prepare && !this.dead) return this.#prepared(prepare, op, args)
    return this.callT(op, [], ...args)
  }

  /** As `call`, and moves the buffers in `transfer` to the worker instead of copying them. */
  callT<Name extends OpName>(
    op: Name,
    transfer: Transferable[],
    ...args: OpArgs<Name>
  ): Promise<OpResult<Name>> {
    if (this.dead) return Promise.reject(new EngineError(DEAD, 'crash'))
    if (this.arrival && !facts[op]?.includes('early'))
      return this.arrival.then(() => this.callT(op, transfer, ...args))
    const { large, hasParts } = largeIn(args)
    if (large.size) return this.#callInParts(op, transfer, args, large)
    const request: EngineRequest = {
      id: ++this.seq,
      op,
      args,
      ...(hasParts && { isInParts: true })
    }
    const work = pageWork(request)
    // A page that can't be drawn is left alone altogether.
    const isSlow = this.drawHeavy && work?.startsWith('draw ') && this.refused.get(work) === 'slow'
    // The picture of its content comes from another engine.
    if (isSlow && !(args[2] as RenderOptions).inPlace)
      return this.drawHeavy!(request) as Promise<OpResult<Name>>
    if (work && !isSlow && (this.refused.has(work) || this.refused.has(`draw ${args[1]}`)))
      return Promise.reject(new EngineError('This page is damaged and cannot be drawn.', 'refused'))
    if (work && !this.#ended.has(work)) this.beforeNewWork?.()
    return new Promise((resolve, reject) => {
      this.worker.postMessage(request, transfer)
      this.pending.set(request.id, { request, resolve, reject })
      this.#watchWork()
    })
  }

  /** For a request with arrays that are too large for a message. */
  async #callInParts<Name extends OpName>(
    op: Name,
    transfer: Transferable[],
    args: OpArgs<Name>,
    large: Set<Uint8Array>
  ): Promise<OpResult<Name>> {
    const sent = new Map<object, ArrayInParts>()
    for (const array of large) {
      sent.set(array, await this.#sendInParts(array))
      if (transfer.includes(array.buffer as ArrayBuffer)) freeBytes(array)
    }
    const moved = transfer.filter(item => !(item instanceof ArrayBuffer) || item.byteLength)
    return this.callT(op, moved, ...(exchange(args, part => sent.get(part)) as OpArgs<Name>))
  }

  async #sendInParts(array: Uint8Array): Promise<ArrayInParts> {
    const stand: ArrayInParts = { arrayInParts: ++lastArray, size: array.length }
    for (let from = 0; from < array.length; from += MESSAGE.partBytes) {
      const part = array.slice(from, from + MESSAGE.partBytes)
      await this.callT('takePart', [part.buffer], stand.arrayInParts, array.length, from, part)
    }
    return stand
  }

  /** Has the engine fetch the whole of a file that the host keeps open, for a request that takes its bytes. */
  async fetchFile(place: FilePlace): Promise<Uint8Array> {
    const stand: ArrayInParts = { arrayInParts: ++lastArray, size: place.size }
    while (await this.callT('fetchMore', [], stand.arrayInParts, place));
    return stand as unknown as Uint8Array
  }

  /** Takes an array out of the engine that is too large for a message. */
  async #takeInParts({ arrayInParts: number, size }: ArrayInParts): Promise<Uint8Array> {
    try {
      const array = new Uint8Array(size)
      for (let from = 0; from < size; from += MESSAGE.partBytes) {
        const part = await this.callT('keptPart', [], number, from, from + MESSAGE.partBytes)
        array.set(part, from)
        freeBytes(part)
      }
      return array
    } finally {
      this.callT('dropKept', [], number).catch(() => {})
    }
  }

  async #wholeAnswer(answer: unknown): Promise<unknown> {
    const taken = new Map<object, Uint8Array>()
    const parts: ArrayInParts[] = []
    exchange(answer, part => void (isInParts(part) && parts.push(part)))
    for (const part of parts) taken.set(part, await this.#takeInParts(part))
    return exchange(answer, part => taken.get(part))
  }

  /** As `call`, for operations whose last argument is a progress id; it is added here. */
  async withProgress<Name extends OpName>(
    op: Name,
    report: ReportProgress,
    ...args: OpArgs<Name>
  ): Promise<OpResult<Name>> {
    const id = ++this.seq + 1_000_000
    this.progress.set(id, report)
    try {
      return await this.call(op, ...([...args, id] as unknown[] as OpArgs<Name>))
    } finally {
      this.progress.delete(id)
    }
  }

  /** Resolves once nobody has asked for anything for a moment, or after `mostMs`. */
  async rested(mostMs = Number.POSITIVE_INFINITY): Promise<void> {
    let seen = Number.NaN
    for (let ms = 0; ms < mostMs && (this.pending.size || this.seq !== seen); ms += REST_MS) {
      seen = this.seq
      await new Promise(done => setTimeout(done, REST_MS))
    }
  }

  /** Repeats a short request until it answers false. All others go first: they would have to wait for it. */
  async inSpareTime(ask: () => Promise<boolean>): Promise<void> {
    let known = Number.NaN
    for (let goesOn = true; goesOn; known++) {
      if (this.pending.size || this.seq !== known) await this.rested()
      known = this.seq
      goesOn = await ask()
    }
  }

  /** Has a document fetch the rest of its file, once the pages in view are drawn. */
  completeFile(id: string): Promise<void> {
    const fetchRest = async () => {
      await this.rested(FIRST_PAGES_MS)
      while (await this.callT('takeMore', [], id));
    }
    this.arrival = fetchRest().finally(() => {
      this.arrival = null
    })
    // Whoever waits for it hears of a failure.
    this.arrival.catch(() => {})
    return this.arrival
  }

  /** Other pages may stand now where work has ended, or never did. */
  forgetPages(): void {
    this.refused.clear()
    this.#ended.clear()
  }

  /** Stops the worker for good. */
  terminate(): void {
    this.dead = true
    this.worker.terminate()
    // Whoever closes a document needn't be told that the work on it has ended.
    this.#failAll(Object.assign(new EngineError('Closed', 'closed'), { quiet: true }))
  }

  crashed(reason: string): void {
    if (this.dead) return
    this.dead = true
    this.#failAll(
      new EngineError(`The PDF engine stopped working on this document: ${reason}`, 'crash')
    )
    this.onCrash?.(reason)
  }

  async #prepared<Name extends OpName>(
    prepare: Preparation<Name>,
    op: Name,
    args: OpArgs<Name>
  ): Promise<OpResult<Name>> {
    // Without the fonts that this would have found, the engine still sets what it can, or says why not.
    const ready = await prepare(this, ...args).catch(() => args)
    return this.callT(op, [], ...ready)
  }

  #receive(message: EngineReply | EngineProgress): void {
    if ('progress' in message) {
      this.#silentSeconds = 0
      this.progress.get(message.progress)?.(message.done, message.total)
      return
    }
    const waiting = this.pending.get(message.id)
    if (!waiting) return
    this.pending.delete(message.id)
    if (!this.pending.size) this.#stopWatch()
    if (message.ok) {
      this.#ended.add(pageWork(waiting.request))
      if (message.isInParts)
        this.#wholeAnswer(message.r).then(waiting.resolve as () => void, waiting.reject)
      else waiting.resolve(withUnpackedPages(message.r) as never)
      return
    }
    if (message.code === 'heavy') {
      this.#drawHeavy(waiting.request).then(waiting.resolve as () => void, waiting.reject)
      return
    }
    const how = OUT_OF_MEMORY.test(message.error) ? 'slow' : 'damaged'
    if (ABORTED.test(message.error)) this.#endedBy(waiting.request, message.error, how)
    waiting.reject(new EngineError(message.error, message.code))
  }

  async #drawHeavy(request: EngineRequest): Promise<unknown> {
    if (this.drawHeavy) return this.drawHeavy(request)
    const [id, page, options, ...more] = request.args as [string, number, RenderOptions, ...never[]]
    // The buffer that `renderInto` came with is gone.
    const rest = request.op === 'renderInto' ? [] : more
    const inPlace = [id, page, { ...options, inPlace: true }, ...rest]
    return this.callT(request.op as OpName, [], ...(inPlace as never))
  }

  #limitOf(request: EngineRequest): number {
    if (this.hasUnsaved?.()) return CHANGE_LIMIT_SECONDS
    const work = pageWork(request)
    return limitOf(request, work !== null && this.#ended.has(work), this.limitSeconds)
  }

  #endedBy(request: EngineRequest, reason: string, how: 'damaged' | 'slow'): void {
    const work = pageWork(request)
    // PDFium also stops where the rest of a file doesn't arrive, which is no damage of the page.
    if (work && !this.arrival) this.refused.set(work, how)
    this.crashed(reason)
  }

  #failAll(error: EngineError): void {
    this.#stopWatch()
    const waiting = [...this.pending.values()]
    this.pending.clear()
    for (const { reject } of waiting) reject(error)
  }

  #stopWatch(): void {
    clearInterval(this.#watch)
    this.#watch = undefined
  }

  /**
   * The worker takes requests in order, so the oldest is the one it works on. Counting ticks instead
   * of reading the clock leaves out the time that the computer slept.
   */
  #watchWork(): void {
    if (this.#watch !== undefined) return
    let oldest = 0
    this.#watch = setInterval(() => {
      const waiting: Waiting = this.pending.values().next().value!
      if (waiting.request.id !== oldest) {
        oldest = waiting.request.id
        this.#silentSeconds = 0
      } else if (++this.#silentSeconds >= this.#limitOf(waiting.request)) {
        this.worker.terminate()
        const reason = `it did not finish within ${this.#silentSeconds} seconds`
        this.#endedBy(waiting.request, reason, 'slow')
      }
    }, 1000)
  }
}

/** The arrays that went to engines in parts are numbered. */
let lastArray = 0

/** The arrays among the arguments that are too large for a message, and whether some have gone ahead in parts. */
function largeIn(args: unknown[]): { large: Set<Uint8Array>; hasParts: boolean } {
  const large = new Set<Uint8Array>()
  let hasParts = false
  exchange(args, part => {
    if (part instanceof Uint8Array && isTooLarge(part)) large.add(part)
    hasParts ||= isInParts(part)
  })
  return { large, hasParts }
}

let warm: Engine | null = null
let cooling: ReturnType<typeof setTimeout> | undefined
/** An engine that waits for a document takes memory. Who opens several does so one soon after another. */
const WARM_MS = 10_000

/** Starts an engine ahead of the document that will need one. */
export function warmEngine(): void {
  keepWarm(warm ?? new Engine())
}

function keepWarm(engine: Engine): void {
  warm = engine
  clearTimeout(cooling)
  cooling = setTimeout(() => {
    warm?.terminate()
    warm = null
  }, WARM_MS)
}

/** The engine that was started ahead, or a new one. Whoever takes it ends it. */
export function takeEngine(): Engine {
  const engine = warm && !warm.dead ? warm : new Engine()
  warm = null
  return engine
}

/** Keeps the engine of a document that is done for the next one: a used one works several times as fast. */
export function passOn(engine: Engine, id: string): void {
  if (warm || engine.dead || engine.pending.size) {
    engine.terminate()
    return
  }
  engine.forgetPages()
  engine.drawHeavy = engine.hasUnsaved = engine.beforeNewWork = null
  // It comes before whatever the next document asks.
  engine.call('close', id).catch(() => engine.terminate())
  keepWarm(engine)
}

/** Runs work with an engine of its own, which ends with the work, or at once when `signal` calls it off. */
export async function withEngine<Result>(
  work: (engine: Engine) => Promise<Result>,
  signal?: AbortSignal
): Promise<Result> {
  signal?.throwIfAborted()
  const engine = new Engine()
  const stop = () => engine.terminate()
  signal?.addEventListener('abort', stop)
  try {
    await engine.ready
    return await work(engine)
  } finally {
    stop()
    signal?.removeEventListener('abort', stop)
    signal?.throwIfAborted()
  }
}
