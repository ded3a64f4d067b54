// Pages of markup, and web pages, as PDFs.
import type { HtmlToPdfRequest } from '../../../host/contract'
import { droppedBy, type Job } from '../../core/job'
import { velm } from '../../core/velm'

export function printToPdf(request: HtmlToPdfRequest, job?: Job): Promise<Uint8Array> {
  const print = () => velm.htmlToPdf({ pageSize: 'Letter', ...request })
  return droppedBy(job, () => velm.stopRequest('html'), print)
}
