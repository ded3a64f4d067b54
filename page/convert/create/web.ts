// PDFs from web addresses: a page that is printed, or a file that is fetched.
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { Refusal } from '../../core/errors'
import { looksLikePdf } from '../../core/files/files'
import { openUnsaved, pdfFileName } from '../../core/files/results'
import { calledOffBy, type Job, runJob } from '../../core/job'
import { stripExt } from '../../core/util'
import { velm } from '../../core/velm'
import { margins } from './markup'
import { printToPdf } from './printed'

function webToPdf(url: string, job?: Job): Promise<Uint8Array> {
  return printToPdf({ url, margins: margins(0.4) }, job)
}

const pageName = (host: string) => pdfFileName(host || 'Web page')

export async function createFromWeb(address: string): Promise<Doc | null> {
  const bytes = await runJob('Getting the web page', job => webToPdf(address, job))
  return openUnsaved(bytes, pageName(new URL(address).host))
}

function fetchFile(address: string, job: Job) {
  const unsubscribe = velm.onDownloadProgress(({ rel, got, total }) => {
    if (rel === address && total && !job.signal.aborted) job.step(got >> 10, total >> 10)
  })
  const fetching = () => velm.fetchUrl(address)
  return calledOffBy(job, () => velm.stopRequest(address), fetching).finally(unsubscribe)
}

export async function openFromWeb(typed: string): Promise<Doc | null> {
  const address = typed.trim().replace(/^(?!https?:\/\/)/i, 'https://')
  const file = await runJob('Getting the file from the web', job => fetchFile(address, job))
  if (looksLikePdf(file.data)) {
    const isNamed = /\.pdf$/i.test(file.name)
    const name = pdfFileName(isNamed ? file.name : stripExt(file.name) || 'From the web')
    const doc = await openUnsaved(file.data, name)
    if (doc)
      app.toast(`Opened ${name} from the web. Save it to keep a copy on this computer.`, 'ok')
    return doc
  }
  if (!/html|text\/plain/i.test(file.type))
    throw new Refusal('That address did not give a PDF file.')
  const isWanted = await app.confirm(
    'That address is a web page',
    'It is not a PDF file. Vellumora can make a PDF from the page instead.',
    'Make a PDF from the page'
  )
  if (!isWanted) return null
  const bytes = await runJob('Making a PDF from the web page', job => webToPdf(file.url, job))
  return openUnsaved(bytes, pageName(new URL(file.url).hostname.replace(/^www\./, '')))
}
