// Files from the network: the program's own additions (fonts, recognition languages) from a few known
// hosts, and a file from an address that the user typed.
import { createHash } from 'node:crypto'
import { mkdir } from 'node:fs/promises'
import { dirname } from 'node:path'
import { safeJoin } from '../addresses'
import { saveFile } from '../files/save-file'
import type { Handlers } from '../handlers'
import { askingWindow, stoppable } from '../requests'
import { thisRun, userPath } from '../this-run'
import { send } from '../windows'
import { mustBeWebAddress, type WebAnswer, WebLimit, webRequest } from './request'
import { siteError } from './site-error'

const DOWNLOAD_ORIGINS = [
  'https://cdn.jsdelivr.net',
  'https://github.com',
  'https://raw.githubusercontent.com',
  'https://objects.githubusercontent.com'
]
const NOT_ALLOWED = 'That download address is not allowed.'
const LARGEST_DOWNLOAD = 100 * 2 ** 20
const LARGEST_FETCH = 400 * 2 ** 20
const TIMEOUT_MS = 60 * 60_000
const REPORT_MS = 200

function reporter(rel: string) {
  const window = askingWindow()
  let reported = Date.now()
  return (got: number, total: number) => {
    if (!window || Date.now() - reported <= REPORT_MS) return
    reported = Date.now()
    send(window, 'onDownloadProgress', { rel, got, total })
  }
}

async function download(address: string, rel: string, sha256?: string) {
  if (!DOWNLOAD_ORIGINS.some(origin => address.startsWith(`${origin}/`)))
    throw new Error(NOT_ALLOWED)
  const path = safeJoin(userPath(), rel)
  if (!path) throw new Error('Bad download location.')
  // In automation mode, a server at this origin answers in the place of all those hosts.
  const mirror = thisRun().test ? process.env.VELLUMORA_DOWNLOAD_FROM : undefined
  const { ok, status, data } = await stoppable(rel, signal =>
    webRequest(mirror ? mirror + new URL(address).pathname : address, {
      allowed: ({ origin }) => (mirror ? origin === mirror : DOWNLOAD_ORIGINS.includes(origin)),
      maxBytes: LARGEST_DOWNLOAD,
      timeoutMs: TIMEOUT_MS,
      progress: reporter(rel),
      signal
    })
  ).catch(failure => {
    const isRefused = failure instanceof WebLimit && failure.code === 'address'
    throw isRefused ? new Error(NOT_ALLOWED) : failure
  })
  if (!ok)
    throw new Error(
      `The download failed (${status}). Check your internet connection and try again.`
    )
  if (sha256 && createHash('sha256').update(data).digest('hex') !== sha256)
    throw new Error('The downloaded file is not the one Vellumora expected, so it was not kept.')
  await mkdir(dirname(path), { recursive: true })
  await saveFile(path, data)
  return { path, size: data.length }
}

export async function fetchFile(address: string, signal: AbortSignal) {
  mustBeWebAddress(address)
  const answer = await webRequest(address, {
    headers: { accept: 'application/pdf,*/*;q=0.8' },
    maxBytes: LARGEST_FETCH,
    timeoutMs: TIMEOUT_MS,
    progress: reporter(address),
    signal
  })
  const error = siteError(answer.status)
  if (error) throw error
  const { data, url, headers } = answer
  return { data, name: fileName(answer), type: headers.get('content-type') ?? '', url }
}

/** RFC 6266: the name that the server suggests, else the last part of the address. */
function fileName({ headers, url }: WebAnswer): string {
  const disposition = headers.get('content-disposition') ?? ''
  const suggested = /filename\*?=\s*(?:UTF-8'')?"?([^";]+)/i.exec(disposition)?.[1].trim()
  const name = suggested
    ? (decoded(suggested) ?? suggested)
    : (decoded(new URL(url).pathname.split('/').at(-1) ?? '') ?? '')
  return name.replace(/[\\/:*?"<>|\p{Cc}]/gu, '_')
}

function decoded(text: string): string | null {
  try {
    return decodeURIComponent(text)
  } catch {
    return null
  }
}

export const downloadHandlers = {
  download,
  fetchUrl: address => stoppable(address, signal => fetchFile(address, signal))
} satisfies Partial<Handlers>
