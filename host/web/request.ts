// The host's one way to the network: every request has a limit on time and size, and each address
// that a redirect leads to is checked like the first.
import { homepage, version } from '../../package.json'

export interface WebRequest {
  /** With a body the request is a POST. */
  body?: Uint8Array | string
  headers?: Record<string, string>
  /** For the whole request, redirects and body included. */
  timeoutMs: number
  /** A connection that stays silent this long is dead, however much time is left; a minute unless given. */
  silenceMs?: number
  maxBytes: number
  /** Narrows the addresses that may be asked, which are otherwise all of http and https. */
  allowed?(url: URL): boolean
  /** Fail instead of following a redirect: no other server may get the headers. */
  noRedirects?: boolean
  /** Gets a successful answer's body as it arrives, in place of `data`. */
  receive?(piece: Uint8Array): void
  /** Read the body of an unsuccessful answer too. */
  readFailure?: boolean
  /** `total` is 0 when the server announced no size. */
  progress?(got: number, total: number): void
  signal?: AbortSignal
}

export interface WebAnswer {
  /** Whether the status is a success. The body of any other answer is read only on request. */
  ok: boolean
  status: number
  /** The address after all redirects. */
  url: string
  headers: Headers
  data: Uint8Array
}

/** A request that broke one of its own limits. */
export class WebLimit extends Error {
  constructor(
    readonly code: 'address' | 'size' | 'time',
    message: string
  ) {
    super(message)
  }
}

/** The server couldn't be reached, or the connection to it broke. */
export class ConnectionFailure extends Error {
  readonly code = 'ENETDOWN'
}

const USER_AGENT = `Vellumora/${version} (Tindlecraft; ${homepage})`
const MOST_REDIRECTS = 10
const REDIRECTS = [301, 302, 303, 307, 308]
const SILENCE_MS = 60_000

export function mustBeWebAddress(address: string): void {
  if (!/^https?:\/\//i.test(address) || !URL.canParse(address))
    throw new Error('Type a web address that starts with http:// or https://')
}

export async function webRequest(address: string, request: WebRequest): Promise<WebAnswer> {
  const control = new AbortController()
  const giveUp = () => control.abort(new WebLimit('time', 'The request timed out.'))
  const callOff = () => control.abort(request.signal?.reason)
  request.signal?.throwIfAborted()
  request.signal?.addEventListener('abort', callOff)
  const whole = setTimeout(giveUp, request.timeoutMs)
  const silence = setTimeout(giveUp, request.silenceMs ?? SILENCE_MS)
  try {
    const response = await follow(address, request, control.signal)
    const { ok, status, url, headers } = response
    const isRead = ok || request.readFailure
    const data = isRead ? await readBody(response, request, silence) : new Uint8Array()
    return { ok, status, url, headers, data }
  } catch (failure) {
    throw control.signal.aborted ? control.signal.reason : withCause(failure)
  } finally {
    clearTimeout(whole)
    clearTimeout(silence)
    request.signal?.removeEventListener('abort', callOff)
    // Closes a connection whose body wasn't read to its end.
    control.abort()
  }
}

async function follow(address: string, request: WebRequest, signal: AbortSignal) {
  let { body } = request
  let url = checked(address, request)
  const headers = new Headers({ 'user-agent': USER_AGENT, ...request.headers })
  for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects++) {
    const response = await fetch(url, {
      method: body === undefined ? 'GET' : 'POST',
      body: body as BodyInit | undefined,
      headers,
      redirect: 'manual',
      signal
    })
    const location = response.headers.get('location')
    if (!location || !REDIRECTS.includes(response.status)) return response
    await response.body?.cancel()
    if (request.noRedirects)
      throw new WebLimit('address', 'That address leads to another one, which was not followed.')
    const next = checked(location, request, url)
    if (next.origin !== url.origin) headers.delete('authorization')
    // RFC 9110, 15.4.4: "See Other" names where to GET the result.
    if (response.status === 303) {
      body = undefined
      headers.delete('content-type')
    }
    url = next
  }
  throw new WebLimit('address', 'That address redirects in a circle.')
}

function checked(address: string, { allowed }: WebRequest, base?: URL): URL {
  const url = URL.canParse(address, base?.href) ? new URL(address, base) : null
  if (!url || !/^https?:$/.test(url.protocol) || (allowed && !allowed(url)))
    throw new WebLimit('address', 'That address is not allowed.')
  return url
}

async function readBody(response: Response, request: WebRequest, silence: NodeJS.Timeout) {
  const { maxBytes, progress } = request
  const receive = response.ok && request.receive
  const tooLarge = () =>
    new WebLimit('size', `That file is larger than ${Math.round(maxBytes / 2 ** 20)} MB.`)
  const announced = Number(response.headers.get('content-length')) || 0
  if (announced > maxBytes) throw tooLarge()
  // The length of a compressed body says nothing about what arrives here.
  const total = response.headers.has('content-encoding') ? 0 : announced
  const pieces: Uint8Array[] = []
  let got = 0
  for await (const piece of (response.body ?? []) as AsyncIterable<Uint8Array>) {
    silence.refresh()
    got += piece.length
    if (got > maxBytes) throw tooLarge()
    if (receive) receive(piece)
    else pieces.push(piece)
    progress?.(got, total)
  }
  return Buffer.concat(pieces)
}

/** `fetch` only says "fetch failed"; what happened is in its cause. */
function withCause(failure: unknown): unknown {
  const cause = (failure as Error).cause as NodeJS.ErrnoException | undefined
  if (!cause) return failure
  // OpenSSL's own words for these are addresses and file names of its source.
  if (cause.code?.startsWith('ERR_SSL_'))
    return new Error(
      'That server offers no secure connection. If you trust it, put http:// in front of the address.'
    )
  if (/CERT|SSL|TLS|SIGNATURE/.test(cause.code ?? ''))
    return new Error(`That server's identity could not be confirmed (${cause.message}).`)
  return new ConnectionFailure(`Failed to fetch: ${cause.message || cause.code}`)
}
