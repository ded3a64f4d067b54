// Handing a document to the user's mail program.
import { app } from '../app'
import type { Doc } from '../document/doc'
import { endWhatCanBe } from '../document/typing'
import { Refusal, sentenceOf } from '../errors'
import { basename, dirname } from '../util'
import { velm } from '../velm'
import { pdfFileName } from './results'
import { writeCopy } from './saving'
import { lendFile } from './traces'

interface Message {
  to?: string
  subject?: string
  body?: string
}

/** Answers the way the mail went: "mailto" can't carry the file, so the user attaches it. */
export async function emailDoc(doc: Doc, message: Message = {}): Promise<{ via: string }> {
  const { to = '', subject = doc.name, body = '' } = message
  await endWhatCanBe(doc)
  const file = doc.path && !doc.dirty ? doc.path : await copyForMail(doc)
  const place = `${basename(file)} is in the folder ${dirname(file)}`
  const answer = await velm.email({ to, subject, body, file }).catch(failure => {
    const show = { label: 'Show the file', run: () => velm.showInFolder(file) }
    throw new Refusal(`${sentenceOf(failure)} ${place}.`, show)
  })
  if (answer.via === 'mailto') {
    const folder = answer.isShown ? `${place}, which just opened` : place
    const text = `Your mail program is opening. Drag the PDF into the message: ${folder}.`
    app.toast(text, 'info', undefined, 15_000)
  }
  return answer
}

/** The document as it is now, under its own name. */
const copyForMail = (doc: Doc) =>
  lendFile(doc, 'mail', pdfFileName(doc.name), path => writeCopy(doc, path))
