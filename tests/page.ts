// A page without a browser: the real engine runs in process, and the host keeps its files in memory.
import { parse } from 'node:path'
import { after } from 'node:test'
import { format } from 'node:util'
import { noteFault } from '../common/faults'
import { exchange, isTooLarge } from '../common/large-arrays'
import { OP_FACTS, OPS } from '../engine/ops'
import { startDocuments } from '../engine/testing'
import { replyOf } from '../engine/transfer'
import type { EngineReply, EngineRequest } from '../engine/types'
import type { Bridge, HostRequests } from '../host/contract'
import { Engine, type EngineWorker } from '../page/core/document/engine-client'
import { HostError } from '../page/core/errors'
// Documents open and close by it.
import '../page/core/files/files'
import type { TaskReply, TaskRequest, TaskTable } from '../page/core/task-server'
import { taskWorkers } from '../page/core/task-worker'
import { Errors } from './errors'

const EMPTY_WASM = new Uint8Array([0, 0x61, 0x73, 0x6d, 1, 0, 0, 0])

type AnyOp = (...args: unknown[]) => unknown

/** Chromium refuses such a message. */
function mustFit(message: unknown): void {
  exchange(message, part => {
    if (part instanceof Uint8Array && isTooLarge(part)) throw new Error('The array is too large.')
  })
}

/** An engine worker in process. */
export class LocalWorker implements EngineWorker {
  static running = new Set<LocalWorker>()
  /** Operations that fail on one page, in every engine: "pageText 1". */
  static readonly failingOn = new Set<string>()
  onmessage: EngineWorker['onmessage'] = null
  onerror: EngineWorker['onerror'] = null
  /** Operations that end the engine, as a damaged file does. */
  readonly deadly = new Set<string>()
  /** Operations that fail. Those that draw do: there is no canvas here. */
  readonly failing = new Set(['bitmap', 'renderInto'])
  readonly asked: string[] = []
  readonly #docs = startDocuments()
  #last: Promise<unknown> = this.#docs

  constructor() {
    LocalWorker.running.add(this)
  }

  postMessage(request: EngineRequest, transfer: Transferable[]): void {
    mustFit(request.args)
    // Moves and copies as the way to a real worker does.
    const message = structuredClone(request, { transfer })
    this.asked.push(message.op)
    this.#last = this.#last.then(() => this.#answer(message))
  }

  terminate(): void {
    LocalWorker.running.delete(this)
  }

  async #answer({ id, op, args: sent = [], isInParts }: EngineRequest): Promise<void> {
    const { engine } = await this.#docs
    const args = isInParts ? engine.largeArrays.putBack(sent) : sent
    let reply: EngineReply
    try {
      if (this.deadly.has(op)) throw new Error('RuntimeError: memory access out of bounds')
      if (this.failing.has(op) || LocalWorker.failingOn.has(`${op} ${args[1]}`))
        throw new Error(`${op} failed`)
      const run = (OPS as unknown as Record<string, AnyOp>)[op]
      const r = op === 'init' ? OP_FACTS : await run!(await this.#docs, ...args)
      const answer = replyOf(engine, id, r)
      mustFit(answer.reply)
      reply = structuredClone(answer.reply, { transfer: answer.transfer })
    } catch (failure) {
      noteFault(failure)
      const { message, code } = failure as { message: string; code?: string }
      reply = { id, ok: false, error: message, code }
    }
    if (LocalWorker.running.has(this)) this.onmessage?.({ data: reply })
  }
}

/** The tasks of workers that pages start for a single job, by their scripts. */
const TASKS: Record<string, () => Promise<TaskTable>> = {
  'foreign-files.js': async () => (await import('../page/convert/create/readers')).TASKS,
  'find-redact.js': async () => (await import('../page/protect/redaction/finding-tasks')).TASKS,
  'sheet.js': async () => (await import('../page/forms/data/sheet-tasks')).TASKS
}

/** Such a worker in process. */
class LocalTasks {
  onmessage?: (message: { data: TaskReply }) => void
  readonly #tasks: Promise<TaskTable>

  constructor(script: string) {
    this.#tasks = TASKS[script]!()
  }

  async postMessage({ task, args }: TaskRequest): Promise<void> {
    try {
      const result = await (await this.#tasks)[task]!(...(structuredClone(args) as never[]))
      this.onmessage?.({ data: { result: structuredClone(result) } })
    } catch (failure) {
      noteFault(failure)
      this.onmessage?.({ data: { error: (failure as Error).message } })
    }
  }

  terminate(): void {}
}

/** What the window showed and asked, and the files that the page sees. */
interface TestHost {
  files: Map<string, Uint8Array>
  settings: Record<string, unknown>
  recent: string[]
  title: string
  closed: boolean
  /** The locks that windows hold: this one, and others that a test speaks of. */
  locks: Set<string>
  /** Replaces single operations. */
  bridge: Partial<Bridge>
  /** The test provokes an error of this kind: at least one must come before its file ends. */
  expectError(kind: RegExp): void
}

/**
 * Gives the page its surroundings. Call it before the first use of `app`. The test file fails if the page
 * has logged an error that nobody expected.
 */
export function startPage(): TestHost {
  const errors = new Errors()
  after(() => errors.check())
  console.warn = console.error = (...facts) => errors.add(format(...facts))
  const host: TestHost = {
    files: new Map(),
    settings: {},
    recent: [],
    title: '',
    closed: false,
    locks: new Set(),
    bridge: {},
    expectError: kind => errors.expect(kind)
  }
  const { files } = host
  let copied: unknown = null
  const requests: Partial<HostRequests> = {
    keepCopied: content => {
      copied = content
      return true
    },
    keptCopy: () => copied,
    info: () =>
      ({ platform: 'linux', username: 'jane_doe', locale: 'en-US' }) as ReturnType<
        HostRequests['info']
      >,
    settings: () => host.settings,
    setSettings: patch => Object.assign(host.settings, patch),
    fullName: () => '',
    log(kind, text) {
      errors.add(`[${kind}] ${text}`)
      return true
    },
    win: (command, argument) => {
      if (command === 'title') host.title = argument as string
      return true
    },
    recent: () => [],
    addRecent: path => {
      host.recent.push(path)
      return true
    },
    updateRecent: () => true,
    readFile: path => {
      const bytes = files.get(path)
      if (!bytes) throw new HostError(`ENOENT: no such file or directory, open '${path}'`, 'ENOENT')
      return bytes.slice()
    },
    openParts: () => null,
    writeFile: (path, bytes) => {
      files.set(path, bytes.slice())
      return true
    },
    copyFile: (from, to) => {
      files.set(to, files.get(from)!.slice())
      return true
    },
    writeNewFile: (folder, name, bytes) => {
      const { name: stem, ext } = parse(name)
      let path = `${folder}/${name}`
      for (let n = 2; files.has(path); n++) path = `${folder}/${stem} (${n})${ext}`
      files.set(path, bytes.slice())
      return path
    },
    writeNewFiles: (folder, parts, bytes) =>
      parts.map(({ name, ranges }) => {
        const pieces = ranges.map(range => bytes.subarray(...range))
        return requests.writeNewFile!(folder, name, new Uint8Array(Buffer.concat(pieces)))
      }),
    isSameFile: (one, other) => one === other && files.has(one),
    deleteFile: path => {
      files.delete(path)
      return true
    },
    exists: path => files.has(path),
    stat: path => {
      const size = files.get(path)?.length
      return size === undefined ? null : { size, mtimeMs: 0, dir: false }
    },
    mkdir: () => true,
    lendFile: () => true,
    dropMailCopies: () => true,
    userPath: (...parts) => ['/user', ...parts].join('/'),
    listDir: (folder, endings = ['']) =>
      [...files.keys()].filter(
        path => path.startsWith(`${folder}/`) && endings.some(ending => path.endsWith(ending))
      ),
    windowCount: () => 1,
    stopRequest: () => {},
    closeNow: () => {
      host.closed = true
      return true
    }
  }
  for (const [name, answer] of Object.entries(requests))
    (host.bridge as Record<string, unknown>)[name] = async (...args: never[]) =>
      (answer as (...args: never[]) => unknown)(...args)

  const locks = {
    async request(name: string, _: LockOptions, hold: (lock: unknown) => Promise<unknown> | null) {
      const isFree = !host.locks.has(name)
      host.locks.add(name)
      await hold(isFree ? {} : null)
      if (isFree) host.locks.delete(name)
    },
    query: async () => ({ held: [...host.locks].map(name => ({ name })) })
  }
  // Later versions of Node have one of their own, which can't be assigned to.
  Object.defineProperty(globalThis, 'navigator', { value: { locks }, configurable: true })
  const noMedia = () => ({ matches: false })
  const root = { dataset: {}, toggleAttribute() {}, style: { setProperty() {} } }
  Object.assign(globalThis, {
    window: globalThis,
    document: {
      documentElement: root,
      addEventListener() {},
      removeEventListener() {}
    },
    matchMedia: noMedia,
    requestAnimationFrame: (redraw: () => void) => setImmediate(redraw),
    __velmTest: host.bridge
  })
  // Notices that still show don't keep the tests waiting.
  const timers: NodeJS.Timeout[] = []
  const { setTimeout } = globalThis
  globalThis.setTimeout = ((...args: Parameters<typeof setTimeout>) => {
    const timer = setTimeout(...args)
    timers.push(timer)
    return timer
  }) as typeof setTimeout
  after(() => timers.forEach(clearTimeout))
  Engine.startWorker = () => new LocalWorker()
  taskWorkers.start = script => new LocalTasks(script) as unknown as Worker
  // The workers here have a module of their own.
  Engine.loadModule = async () => new WebAssembly.Module(EMPTY_WASM)
  return host
}
