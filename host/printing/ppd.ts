// The papers of a CUPS printer, as its PPD file describes them (PPD specification 4.3, 5.13 to 5.16).
import { get } from 'node:http'
import type { PrinterPaper } from '../contract'

export interface PpdPapers {
  /** By their PageSize keywords. */
  papers: Map<string, Omit<PrinterPaper, 'name'>>
  /** The largest paper of another size. */
  largest?: { w: number; h: number }
}

const inches = (points: string) =>
  points
    .trim()
    .split(/\s+/)
    .map(length => Number(length) / 72)

export function readPpdPapers(ppd: string): PpdPapers {
  /** Lines such as `*PaperDimension A4/A4 210x297mm: "595 842"`. */
  const entries = (keyword: string) =>
    [...ppd.matchAll(RegExp(`^\\*${keyword} ([^\\s/:]+)[^:\\n]*: *"([^"]+)"`, 'gm'))].map(
      ([, name, lengths]) => [name!, inches(lengths!)] as const
    )
  const areas = new Map(entries('ImageableArea'))
  const papers: PpdPapers['papers'] = new Map()
  for (const [name, [w, h]] of entries('PaperDimension')) {
    if (!w || !h) continue
    const [left, bottom, right, top] = areas.get(name) ?? [0, 0, w, h]
    const hardMargin = { w: Math.max(0, left!, w - right!), h: Math.max(0, bottom!, h - top!) }
    papers.set(name, { w, h, hardMargin })
  }
  const limit = (side: string) =>
    inches(RegExp(`^\\*MaxMedia${side}: *"([^"]+)"`, 'm').exec(ppd)?.[1] ?? '')[0]
  const [w, h] = [limit('Width'), limit('Height')]
  return { papers, largest: w && h ? { w, h } : undefined }
}

/** Asks the print server for a printer's file. `server` is a socket's path or a host with its port. */
export function fetchPpd(server: string, printer: string, timeoutMs: number): Promise<string> {
  const [, host, port] = /^\[?(.*?)\]?:(\d+)$/.exec(server) ?? []
  const place = server.startsWith('/') ? { socketPath: server } : { host, port }
  const path = `/printers/${encodeURIComponent(printer)}.ppd`
  return new Promise((resolve, reject) => {
    const request = get({ ...place, path, signal: AbortSignal.timeout(timeoutMs) }, answer => {
      if (answer.statusCode !== 200) {
        answer.destroy()
        return reject(new Error(`The print server answered ${answer.statusCode}.`))
      }
      let text = ''
      answer
        .setEncoding('latin1')
        .on('data', piece => {
          text += piece
        })
        .on('error', reject)
        .on('end', () => resolve(text))
    })
    request.on('error', reject)
  })
}
