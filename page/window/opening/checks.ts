// What the message bar tells about a document that has just opened. Signatures and forms that build their
// own pages have messages of their features.

import { FIELD } from '../../../common/annot-subtypes'
import { noteFault } from '../../../common/faults'
import { FIELD_FLAGS } from '../../../common/forms/form-types'
import type { OpeningFacts } from '../../../engine/document/opening-facts'
import { app } from '../../core/app'
import { run } from '../../core/commands'
import type { Doc } from '../../core/document/doc'
import { LOSSES } from '../../core/document/losses'
import { addMessage, type DocMessage, dismiss, messagesOf } from '../../core/document/messages'
import { allows } from '../../core/document/permissions'
import { MAX_COPY_BYTES } from '../../core/files/recovery'
import { saveAction } from '../../core/files/saving'
import { listed } from '../../core/listed'
import { plural } from '../../core/util'
import { choosePane } from '../../viewer/panes/pane-header'
import { lockArchival } from './archival'
import { cjkWithoutFont, getCjkFont, languageName } from './cjk-font'

/**
 * Null and false both mean that there is nothing to tell. The id is left out because checkOpened
 * adds it from the key in CHECKS.
 */
type Message = Omit<DocMessage, 'id'> | null | false

/**
 * Waits until the document is read, asks the engine once for the opening facts, then runs the
 * checks one after the other, so that each message appears as soon as its own check is done.
 */
export async function checkOpened(doc: Doc): Promise<void> {
  const { messageBar, pdfaReadOnly } = app.settings
  // With the bar off, the facts may still be needed for the archival lock; only with both settings
  // off is there nothing to do.
  if (!messageBar && !pdfaReadOnly) return
  // Before somebody works on it.
  if (messageBar && doc.info!.fileSize > MAX_COPY_BYTES)
    addMessage(doc, {
      id: 'large',
      rank: 4,
      kind: 'info',
      icon: 'save',
      text: 'This file is so large that no copies of unsaved work are kept. Save often.',
      actions: []
    })
  // Its first page comes first.
  await allRead(doc)
  const facts = await doc.engine.call('openingFacts', doc.id)
  // The document may have been closed during the wait, here and after each check below.
  if (doc.closed) return
  if (facts.pdfa) lockArchival(doc, facts.pdfa)
  if (!messageBar) return
  // Both listeners are in place before the first check, so a change made while later checks still
  // run already updates the messages shown.
  dropStale(doc)
  recountFields(doc)
  for (const [id, check] of Object.entries(CHECKS)) {
    // A page that can't be read says nothing; the others still may.
    const message = await Promise.resolve(check(doc, facts)).catch(noteFault)
    if (doc.closed) return
    if (message) addMessage(doc, { id, ...message })
  }
}

/** What a message told of may go: its protection, its form, its attached files. */
const IS_GONE: Record<string, (doc: Doc) => boolean> = {
  // Asks the same question as the check that made the message, so it goes once no use is forbidden
  // any more.
  secured: doc => !forbiddenUses(doc),
  // Without info the comparisons from here on are false, and these messages stay.
  form: ({ info }) => info?.formType === 0,
  xfa: ({ info }) => info?.formType === 0 || info?.formType === 1,
  attach: ({ info }) => info?.attachmentCount === 0
}

/**
 * Looks again at every notification of the document and drops at most one message each time.
 * Messages whose id has no entry in IS_GONE are left alone.
 */
function dropStale(doc: Doc): void {
  doc.listeners.add(() => {
    const stale = messagesOf(doc).find(({ id }) => IS_GONE[id]?.(doc))
    if (stale) dismiss(doc, stale.id)
  })
}

/** Resolves once a long document has been read to its end. */
export function allRead(doc: Doc): Promise<void> {
  if (!doc.unread) return Promise.resolve()
  return new Promise(resolve => {
    const listener = () => {
      if (doc.unread) return
      // Takes itself off before resolving, as later notifications have nothing more to tell it.
      doc.listeners.delete(listener)
      resolve()
    }
    doc.listeners.add(listener)
  })
}

/**
 * The keys become message ids, which IS_GONE, recountFields and the calls of dismiss rely on: a
 * key renamed here must be renamed there too. The checks run in the order written.
 */
const CHECKS: Record<string, (doc: Doc, facts: OpeningFacts) => Message | Promise<Message>> = {
  damaged: (_, { loss }) =>
    loss && {
      rank: 1,
      kind: 'warn',
      icon: 'triangle-alert',
      text: `${LOSSES[loss]} Vellumora shows what is left. If you can, get the file again.`,
      actions: []
    },
  xfa: doc =>
    doc.info?.formType === 3 && {
      rank: 2,
      kind: 'warn',
      icon: 'triangle-alert',
      text: 'This form also holds an older Adobe LiveCycle (XFA) version of itself. Vellumora fills in the ordinary form. Removing the old part makes every program show the same thing.',
      actions: [{ label: 'Remove the old part', run: () => removeXfa(doc) }]
    },
  secured: doc => {
    const forbidden = forbiddenUses(doc)
    return (
      !!forbidden && {
        rank: 4,
        kind: 'info',
        icon: 'lock',
        text: `The author of this PDF does not allow ${forbidden}.`,
        actions: [{ label: 'Remove the limits', run: () => run('protect-remove') }]
      }
    )
  },
  form: formMessage,
  scan: async doc =>
    (await looksScanned(doc)) && {
      rank: 6,
      kind: 'info',
      icon: 'scan-text',
      text: 'This PDF looks like a scan: its words are pictures, so they cannot be searched, copied or read aloud.',
      actions: [{ label: 'Recognize text', run: () => run('ocr') }]
    },
  media: (_, { models }) =>
    models && {
      rank: 7,
      kind: 'info',
      icon: 'box',
      text: 'This PDF holds 3D models. Vellumora shows their pictures but cannot turn them; the rest of the file works as usual.',
      actions: []
    },
  // The facts only name candidates; cjkWithoutFont answers a language when its font is missing and
  // a page really has such characters.
  cjk: async (doc, { cjk }) => {
    const language = await cjkWithoutFont(doc, cjk)
    return (
      !!language && {
        rank: 8,
        kind: 'warn',
        icon: 'languages',
        text: `Some text in this PDF is in ${languageName(language)}, and its font is not in the file or on this computer, so that text does not show. Get the font (about 5 MB, once) to show it.`,
        actions: [{ label: 'Get the font', run: () => getCjkFont(doc, language) }]
      }
    )
  },
  attach: ({ info }) => {
    const count = info?.attachmentCount ?? 0
    return (
      count > 0 && {
        rank: 9,
        kind: 'info',
        icon: 'paperclip',
        text: `This PDF carries ${count === 1 ? 'an attached file' : `${count} attached files`}.`,
        actions: [{ label: 'Show attachments', run: () => choosePane('attachments') }]
      }
    )
  }
}

/**
 * Their order here is the order in the sentence.
 */
const USES = [
  { act: 'print', words: 'printing' },
  { act: 'copy', words: 'copying text' },
  { act: 'modify', words: 'changes' },
  { act: 'annotate', words: 'comments' }
] as const

/**
 * Names the uses that are not allowed, with "or" before the last. If printing and copying are
 * forbidden, splice takes "copying text" out of the list, "printing" remains, and the answer is
 * "printing or copying text". Callers take an empty answer to mean no limits.
 */
function forbiddenUses({ info }: Doc): string {
  const uses: string[] = USES.filter(({ act }) => !allows(info, act)).map(({ words }) => words)
  const last = listed(uses.splice(-1))
  return uses.length ? `${listed(uses)} or ${last}` : last
}

/**
 * Serves the first check and each recount. Other form types count as 0 without asking the engine,
 * and 0 gives no message.
 */
async function formMessage(doc: Doc): Promise<Message> {
  const count = doc.info?.formType === 1 ? await fillableFields(doc) : 0
  const highlights = app.settings.highlightFields
  return (
    count > 0 && {
      rank: 5,
      kind: 'info',
      icon: 'form',
      text: `This PDF is a form with ${plural(count, 'field')} to fill in.`,
      actions: [
        highlights
          ? { label: 'Fields list', run: () => choosePane('fields') }
          : { label: 'Highlight fields', run: () => run('highlight-fields') }
      ]
    }
  )
}

/** Signing may lock fields, and others come and go. */
function recountFields(doc: Doc): void {
  const isShown = () => messagesOf(doc).some(({ id }) => id === 'form')
  // Starts at the present version, because the check in CHECKS does the first count.
  let counted = doc.logicVer
  const recount = async () => {
    const version = doc.logicVer
    // A form message that is not on show is not brought back by a recount.
    if (version === counted || !isShown()) return
    // Set before the wait, so that further notifications of the same version start no second
    // count.
    counted = version
    const message = await formMessage(doc)
    // A newer count may have overtaken this one: if version 6 arrives while 5 is being counted,
    // counted is 6 and the result for 5 is dropped.
    if (doc.closed || version !== counted || !isShown()) return
    if (message) addMessage(doc, { id: 'form', ...message })
    else dismiss(doc, 'form')
  }
  // The old number stays when the fields can't be read.
  doc.listeners.add(() => void recount().catch(noteFault))
}

/**
 * Leaves out buttons, signatures and read-only fields. Flags holds several bits, hence the mask:
 * ten fields with two buttons and one read-only text field give 7.
 */
async function fillableFields(doc: Doc): Promise<number> {
  const fields = await doc.engine.call('fieldAnswers', doc.id)
  return fields.filter(
    ({ type, flags }) =>
      type !== FIELD.BUTTON && type !== FIELD.SIGNATURE && !(flags & FIELD_FLAGS.READONLY)
  ).length
}

const CHECKED_PAGES = 3
const [TEXT, IMAGE] = [1, 3]

/** Whether the first pages are pictures that fill more than half of them, without any text. */
async function looksScanned(doc: Doc): Promise<boolean> {
  // One page that fails the test settles it for the whole document; a shorter document is judged
  // by the pages it has.
  for (const [page, { w, h }] of doc.pages.slice(0, CHECKED_PAGES).entries()) {
    const { chars, images } = await doc.engine.call('needsOcr', doc.id, page)
    if (chars || !images) return false
    const objects = await doc.engine.call('objects', doc.id, page)
    // One picture alone must cover more than half. On a page of 600 by 800 the limit is 240,000,
    // so 500 by 500 is enough and 400 by 600 is not.
    const isLarge = ({ type, box }: (typeof objects)[number]) =>
      type === IMAGE && box.w * box.h > (w * h) / 2
    // A text object rules the page out even when no characters were reported for it.
    if (objects.some(({ type }) => type === TEXT) || !objects.some(isLarge)) return false
  }
  return true
}

/**
 * The info is read again after the change, so that whatever depends on the form type sees the new
 * one. If the change throws, the message stays and no success is announced.
 */
async function removeXfa(doc: Doc): Promise<void> {
  await doc.change('Remove the old XFA form', () => doc.engine.call('removeXfa', doc.id), [])
  await doc.refreshInfo()
  dismiss(doc, 'xfa')
  app.toast('Removed the old XFA part. Save to keep the change.', 'ok', saveAction(doc))
}
