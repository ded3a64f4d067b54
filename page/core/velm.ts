// The bridge to the host as the page sees it, and the addresses of the program's own files.
import { putBackBytes } from '../../common/byte-slots'
import type { Bridge, Failure, HostMessages, PageNotes } from '../../host/contract'
import { HostError } from './errors'
import { freeBytes } from './free-bytes'
import { spellAdd, spellReady, spellSuggest, spellWrong } from './spelling'

export { appUrl } from './addresses'

type Listener = (message: never) => void

interface Reply extends Partial<Failure> {
  result?: unknown
  /** The names under which the result's byte arrays wait to be fetched. */
  kept?: string[]
}

const isPage = typeof document !== 'undefined'
const inWindow = isPage ? new URLSearchParams(location.search).get('window') : null

const waiting = new Map<number, (reply: Reply) => void>()
const listeners = new Map<string, Set<Listener>>()
let lastId = 0

// Connected at once, so that the first request needn't wait. Outside a window there is no host.
const socket = inWindow
  ? new WebSocket(`${location.origin.replace('http', 'ws')}/socket?window=${inWindow}`)
  : null
const connected = new Promise<void>(resolve => {
  if (socket) socket.onopen = () => resolve()
})
if (socket) {
  socket.onmessage = ({ data }) => take(JSON.parse(data))
  watchWindow()
}

function take({ id, message, value, ...reply }: Reply & Record<string, unknown>): void {
  if (typeof message === 'string') hear(message, value)
  waiting.get(id as number)?.(reply)
  waiting.delete(id as number)
}

function hear(message: string, value: unknown): void {
  const heard = listeners.get(message) ?? []
  for (const listener of heard) listener(value as never)
  // A page that couldn't start has nothing to lose and nobody to ask.
  if (message === 'onCloseRequest' && !listeners.get(message)?.size) void velm.closeNow()
}

/** Sends a request to the host and waits for its result. */
async function ask(name: string, args: unknown[]): Promise<unknown> {
  const bytes: Uint8Array<ArrayBuffer>[] = []
  const text = JSON.stringify(args, (_, part) =>
    part instanceof Uint8Array ? { $bytes: bytes.push(part as Uint8Array<ArrayBuffer>) - 1 } : part
  )
  const sent = bytes.map(part => ({
    name: crypto.randomUUID(),
    size: inParts.get(part)?.size ?? part.length
  }))
  const reply = say(`"name":"${name}","args":${text},"bytes":${JSON.stringify(sent)}`)
  for (const [i, part] of bytes.entries()) await sendBytes(sent[i].name, part)
  const { result, error, code, kept } = await reply
  if (error !== undefined) throw new HostError(error, code)
  return kept ? putBackBytes(result, await Promise.all(kept.map(fetchBytes))) : result
}

async function say(question: string): Promise<Reply> {
  if (!socket) throw new Error('This page runs outside Vellumora.')
  await connected
  const id = ++lastId
  return new Promise(resolve => {
    waiting.set(id, resolve)
    socket.send(`{"id":${id},${question}}`)
  })
}

/** The browser keeps what is sent for a while, and has no room for several large files in one piece. */
const PIECE = 2 ** 24

const proofs = new WeakMap<Uint8Array, Promise<unknown>>()

/**
 * Lets the host write an array while it is still being proven: a file is only replaced once its end has come,
 * and that is sent when the promise has succeeded.
 */
export function provenBy<Bytes extends Uint8Array>(bytes: Bytes, proof: Promise<unknown>): Bytes {
  proofs.set(bytes, proof)
  return bytes
}

interface Parts {
  size: number
  part(from: number, to: number): Promise<Uint8Array>
}

const inParts = new WeakMap<Uint8Array, Parts>()

/** Stands for an array in a request that is fetched part by part while it is sent, and never lies here whole. */
export function sentInParts(parts: Parts): Uint8Array {
  const array = new Uint8Array()
  inParts.set(array, parts)
  return array
}

/** How the host answers a piece of an array that it wants more of. */
const GOES_ON = 204

/** Sends an array beside its request. When the host wants no more of it, its answer says why. */
async function sendBytes(name: string, bytes: Uint8Array<ArrayBuffer>): Promise<void> {
  const send = (end: string, body?: Blob) =>
    fetch(`/bytes/${name}?window=${inWindow}${end}`, { method: 'POST', body })
  const proof = proofs.get(bytes)
  const parts = inParts.get(bytes)
  const size = parts?.size ?? bytes.length
  const partAt = (from: number) => {
    const to = Math.min(from + PIECE, size)
    const part = parts?.part(from, to)
    // It fails when its turn has come.
    part?.catch(() => {})
    return part ?? bytes.subarray(from, to)
  }
  try {
    let next = partAt(0)
    for (let from = 0, last = false; !last; from += PIECE) {
      const part = await next
      last = from + PIECE >= size
      // It is fetched while this one is sent.
      if (!last) next = partAt(from + PIECE)
      // As a Blob, bytes travel ten times as fast.
      const piece = new Blob([part as Uint8Array<ArrayBuffer>])
      if (parts) freeBytes(part)
      const { status } = await send(last && !proof ? '&last' : '', piece)
      if (status !== GOES_ON) return
    }
    if (!proof) return
    await proof
    await send('&last')
  } catch {
    // The request fails over there, and whatever it has begun is undone.
    await send('&broken')
  }
}

async function fetchBytes(name: string): Promise<Uint8Array> {
  const answer = await fetch(`/bytes/${name}`)
  if (!answer.ok) throw new Error('Vellumora could not read the file.')
  const size = Number(answer.headers.get('content-length'))
  if (size <= PIECE) return new Uint8Array(await answer.arrayBuffer())
  // The browser would put a large file together in one go, and the window would stand still.
  const bytes = new Uint8Array(size)
  const reader = answer.body!.getReader()
  for (let at = 0; ; ) {
    const { value } = await reader.read()
    if (!value) return bytes
    bytes.set(value, at)
    at += value.length
  }
}

function listen(message: keyof HostMessages, listener: Listener): () => void {
  const heard = listeners.get(message) ?? new Set()
  listeners.set(message, heard.add(listener))
  return () => heard.delete(listener)
}

/** Tells the host which window is in front and where it is, and keeps the page in its window. */
function watchWindow(): void {
  const note = (name: keyof PageNotes) => void ask(name, [])
  addEventListener('focus', () => note('focused'))
  let settled: ReturnType<typeof setTimeout>
  addEventListener('resize', () => {
    clearTimeout(settled)
    settled = setTimeout(note, 300, 'moved')
  })
  addEventListener('blur', () => note('moved'))
  const full = matchMedia('(display-mode: fullscreen)')
  full.addEventListener('change', () => hear('onFullscreen', full.matches))
  // The host hears the browser's question whether the page may go, and answers it.
  addEventListener('beforeunload', event => event.preventDefault())
}

declare global {
  interface Window {
    velm: Bridge
    /** Operations that an automation driver puts in the place of the bridge's own. */
    __velmTest?: Partial<Bridge>
    /** Files whose paths the host looks up. */
    __velmFiles?: Map<number, File>
  }
}

/** The path of a dropped or chosen file: only the browser knows it, and only the host may ask for it. */
async function pathForFile(file: File): Promise<string> {
  const files = (window.__velmFiles ??= new Map())
  const held = ++lastId
  files.set(held, file)
  try {
    return String(await ask('filePath', [held]))
  } catch {
    return ''
  } finally {
    files.delete(held)
  }
}

const own: Record<string, unknown> = { pathForFile, spellAdd, spellReady, spellSuggest, spellWrong }

/** Every operation of the host, with the same names and arguments as there. */
export const velm = new Proxy({} as Bridge, {
  get(_, name) {
    // A promise that ends with the bridge asks whether it is one itself.
    if (typeof name === 'symbol' || name === 'then') return undefined
    const replaced = globalThis.window?.__velmTest?.[name as keyof Bridge]
    if (replaced) return replaced
    own[name] ??= /^on[A-Z]/.test(name)
      ? (listener: Listener) => listen(name as keyof HostMessages, listener)
      : (...args: unknown[]) => ask(name, args)
    return own[name]
  }
})

// For automation drivers.
if (isPage) Object.assign(window, { velm })
