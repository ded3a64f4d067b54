// The AI helper's way to the services: it lists their models, sends conversations, and passes each piece
// of an answer on as it arrives.
import { version } from '../../package.json'
import type { AiAnswer, AiChatRequest, AiModelInfo, AiServer } from '../contract'
import {
  ConnectionFailure,
  type WebAnswer,
  WebLimit,
  type WebRequest,
  webRequest
} from '../web/request'
import { eventReader } from './event-stream'
import { getKey } from './keys'
import { type Json, SERVICES } from './services'

const LIST_LIMITS = { timeoutMs: 60_000, maxBytes: 16 * 2 ** 20 }
/** A program on this computer may think for minutes before its first word. */
const CHAT_LIMITS = { timeoutMs: 60 * 60_000, silenceMs: 5 * 60_000, maxBytes: 64 * 2 ** 20 }

/** In characters. No model says as much in one answer; a broken one may repeat itself without end. */
const LONGEST_ANSWER = 2 ** 20
const LONGEST_DETAIL = 300

const NO_KEY = 'There is no key saved for this AI service. Add one in Options > AI helper.'

/** The answers on their way, by the id that the page gave them. */
const running = new Map<string, AbortController>()

export async function listModels(server: AiServer): Promise<AiModelInfo[]> {
  const { models, readModels } = SERVICES[server.provider]
  const { data } = await ask(server, models, LIST_LIMITS, 'Save the key first.')
  const answer = parsed(String(data))
  if (!answer) throw new Error(`${addressOf(server)} does not answer as an AI service does.`)
  return readModels(answer)
}

export async function chat(
  id: string,
  request: AiChatRequest,
  receive: (piece: string) => void
): Promise<AiAnswer> {
  const { name, chat, readEvent } = SERVICES[request.provider]
  const control = new AbortController()
  running.set(id, control)
  let whole = ''
  let ended: AiAnswer['cut'] | 'whole'
  const events = eventReader(data => {
    const event = data === '[DONE]' ? { end: 'whole' as const } : readEvent(parsed(data) ?? {})
    if (event.error) throw new Error(`${capital(name)} stopped with an error: ${tidy(event.error)}`)
    // The reason comes before the mere end.
    ended ??= event.end
    const piece = event.piece?.replace(CONTROLS, '')
    if (!piece) return
    whole += piece
    receive(piece)
    if (whole.length <= LONGEST_ANSWER) return
    ended = 'length'
    throw new WebLimit('size', 'The answer was too long.')
  })
  try {
    const { path, body } = chat(request)
    const web = { ...CHAT_LIMITS, body: JSON.stringify(body), signal: control.signal }
    await ask(request, path, { ...web, receive: events.push }, NO_KEY)
    events.end()
  } catch (failure) {
    if (control.signal.aborted) return { text: whole }
    // What has arrived was paid for.
    if (!(whole && failure instanceof BrokenOff)) throw failure
  } finally {
    running.delete(id)
  }
  if (ended === 'whole') return { text: whole }
  return { text: whole, cut: ended ?? 'connection' }
}

/** A note in a PDF would end at the first of them, and an override shows "gnp.exe" as "exe.png". */
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
const CONTROLS = /[\0-\x08\v\f\x0e-\x1f\x7f\u202d\u202e]/g

/** Ends an answer, which then is what has come so far. */
export function cancel(id: string): boolean {
  const control = running.get(id)
  control?.abort()
  return !!control
}

/** The connection failed, not the service. */
class BrokenOff extends Error {}

/** One request to a service; every failure becomes a sentence that doesn't hold the key. */
async function ask(
  server: AiServer,
  path: string,
  web: WebRequest,
  noKey: string
): Promise<WebAnswer> {
  const { headers, needsKey } = SERVICES[server.provider]
  const key = await Promise.race([getKey(server.provider, server.base), stopped(web.signal)])
  if (needsKey && !key) throw new Error(noKey)
  const address = addressOf(server)
  try {
    const answer = await webRequest(address + path, {
      ...web,
      headers: {
        'content-type': 'application/json',
        'user-agent': `Vellumora/${version}`,
        ...headers(key)
      },
      // The next server must not get the key.
      noRedirects: true,
      readFailure: true
    })
    if (answer.ok) return answer
    throw new Error(refusal(answer, server))
  } catch (failure) {
    if (web.signal?.aborted) throw failure
    if (failure instanceof ConnectionFailure) throw new BrokenOff(unreachable(address))
    const { message } = failure as Error
    if (failure instanceof WebLimit) throw new BrokenOff(LIMITS[failure.code](address))
    throw new Error(key ? message.replaceAll(key, '…') : message)
  }
}

/** The keyring may wait for its password, and Stop doesn't wait for the keyring. */
const stopped = (signal?: AbortSignal) =>
  new Promise<never>((_, reject) => {
    signal?.addEventListener('abort', () => reject(signal.reason))
  })

function addressOf({ provider, base }: AiServer): string {
  return (base.trim() || SERVICES[provider].base).replace(/\/+$/, '')
}

const LIMITS: Record<WebLimit['code'], (address: string) => string> = {
  address: address =>
    `Vellumora can't use ${address} as an AI service: it is not a web address, or it sends requests on to another one. Check the server address in Options > AI helper.`,
  time: address => `${address} did not answer in time. Try again, or send less text at once.`,
  size: address => `The answer from ${address} was too long.`
}

function unreachable(address: string): string {
  const isHere = /localhost|127\.0\.0\.1/.test(address)
  const advice = isHere ? ', or start the AI program on this computer' : ''
  return `Vellumora could not reach ${address}. Check the internet connection${advice}.`
}

/** The sentence for an unsuccessful answer, with what the service says about it. */
function refusal({ status, data }: WebAnswer, { provider }: AiServer): string {
  const name = capital(SERVICES[provider].name)
  const detail = detailOf(parsed(String(data)))
  const inBrackets = detail && ` (${detail})`
  switch (status) {
    case 401:
    case 403:
      return `${name} did not accept the key. Check it in Options > AI helper.${inBrackets}`
    case 404:
      return `${name} does not know that model, or the server address is wrong. Pick a model again in Options > AI helper.${inBrackets}`
    case 413:
      return 'The text was too large for the AI service. Ask about fewer pages, or lower "Most text to send" in Options.'
    case 429:
      return `${name} says there have been too many requests, or the account has run out of credit. Try again later.${inBrackets}`
    default:
      return `${name} answered with an error (${status})${detail ? `: ${detail}` : '.'}`
  }
}

function detailOf(answer: Json): string {
  const { error, message } = answer ?? {}
  return tidy([error?.message, error?.type, error, message].find(part => typeof part === 'string'))
}

/** What a service says of a failure, as part of a sentence: short, on one line, and in its own order. */
function tidy(detail = ''): string {
  const line = detail.replace(/[\s\p{Cc}\u202a-\u202e\u2066-\u2069]+/gu, ' ').trim()
  return line.length > LONGEST_DETAIL ? `${line.slice(0, LONGEST_DETAIL)}…` : line
}

/** Null for a text that is no JSON object. */
function parsed(text: string): Json {
  try {
    const value = JSON.parse(text)
    return typeof value === 'object' ? value : null
  } catch {
    return null
  }
}

const capital = (name: string) => name[0].toUpperCase() + name.slice(1)
