// An e-mail message as a page: its header above its text. Nothing has to be cleaned out of it, since
// the host prints markup without scripts, network or files.
import PostalMime, { decodeWords } from 'postal-mime'
import { fromLatin1, toLatin1 } from '../../../common/crypto/bytes'
import { escapeXml as escapeHtml } from '../../../common/xml'
import { htmlPage } from './markup'
import { StoredPictures } from './stored-pictures'

interface Email {
  from: string
  to: string
  cc: string
  subject: string
  /** As it was written. */
  date: string
  text: string
  /** With the pictures that came with the message inside it. */
  html: string
  attachments: string[]
}

/** RFC 2392: "cid:" names another part of the message. */
const BY_ID = /cid:([^"'\s)>]+)/gi

/** `address` finds where the text names one of the message's other parts. */
export async function parseEml(message: Uint8Array, address = BY_ID): Promise<Email> {
  const {
    headers,
    text = '',
    html = '',
    attachments
  } = await PostalMime.parse(message, {
    attachmentEncoding: 'base64'
  })
  const header = (name: string) =>
    decodeWords(headers.findLast(({ key }) => key === name)?.value ?? '')
  const parts = new Map(
    attachments.toReversed().map(part => [part.contentId?.replace(/^<|>$/g, ''), part] as const)
  )
  const pictures = new StoredPictures()
  const withPictures = html.replace(address, (found, id) => {
    const part = parts.get(id)
    if (!part || !/^image\/[\w.+-]+$/.test(part.mimeType)) return found
    return pictures.address(part.mimeType, String(part.content))
  })
  return {
    from: header('from'),
    to: header('to'),
    cc: header('cc'),
    subject: header('subject'),
    date: header('date'),
    text,
    html: withPictures,
    attachments: attachments.flatMap(({ filename }) => filename || [])
  }
}

const FONT = 'Arial, "Segoe UI", sans-serif'
const STYLE = `
  body { margin: 0; font: 10.5pt ${FONT}; overflow-wrap: break-word }
  pre { white-space: pre-wrap; font: inherit }
  img { max-width: 100%; object-fit: contain }
  :is(img, iframe, video, audio):not([src^="data:" i]) { display: none !important }
  #mail-header { width: 100%; margin-bottom: 12pt; padding-bottom: 8pt; border: 0; border-bottom: 1px solid #ccc }
  #mail-header :is(th, td) { all: revert; font: 10pt ${FONT}; color: #000; text-align: left; vertical-align: top; overflow-wrap: anywhere }
  #mail-header th { width: 80pt; font-weight: bold; color: #666 }`

export async function emlToHtml(message: Uint8Array, title: string): Promise<string> {
  const { from, to, cc, date, subject, attachments, html, text } = await parseEml(message)
  const fields = {
    From: from,
    To: to,
    Cc: cc,
    Date: date,
    Subject: subject,
    Attachments: attachments.join(', ')
  }
  const rows = Object.entries(fields)
    .filter(([, value]) => value)
    .map(([label, value]) => `<tr><th>${label}</th><td>${escapeHtml(value)}</td></tr>`)
  const body = `<table id="mail-header">${rows.join('')}</table>${html || `<pre>${escapeHtml(text)}</pre>`}`
  return htmlPage(subject || title, body, STYLE)
}

/** RFC 2557: the parts of a web archive are named by where they were, and its page has their addresses. */
const LOCATION = /^Content-Location:[ \t]*(?:\S*[\\/])?([^\s\\/]+)/gim
const SOURCE = /(?<=\ssrc\s*=\s*["']?)(?:[^"'\s>]*[\\/])?([^"'\s>\\/]+)/gi

export async function archiveToHtml(archive: Uint8Array): Promise<string> {
  const named = toLatin1(archive).replace(LOCATION, 'Content-ID: <$1>')
  const { html, text } = await parseEml(fromLatin1(named), SOURCE)
  return html || `<pre>${escapeHtml(text)}</pre>`
}
