// Text that somebody is typing into a document. Whoever lets people do so registers the field or editor here for
// as long as it is open, and implements `Typing`. What a save, a recovery copy or a closing document asks of it
// is decided here alone.
import { noteFault } from '../../../common/faults'
import { app } from '../app'
import { cancelled, isQuiet, Refusal, sentenceOf } from '../errors'
import { signal } from '../hook'
import type { Doc } from './doc'
import { withCopy } from './doc-copy'
import { mayLoseSignatures } from './permissions'

export interface Typing<Text = unknown> {
  readonly doc: Doc
  /** What stands in the field. While this is the same as at the beginning, nothing was typed. */
  text(): Text
  /** Why the field refuses that, for the user. */
  refusal?(text: Text): string | undefined
  /** Writes it into the document, or into a copy of that, which nobody sees. The field stays open. */
  write(into: Doc, text: Text): Promise<unknown>
  /** Closes the field, or takes the focus from it. Its text has been seen to. */
  leave(): unknown
  /** Gives up what was typed: the field closes, or shows what the document has. */
  giveUp(): unknown
  /** Brings the field into view: it refuses what stands in it. */
  show?(): unknown
  /** For an editor that can't stay open once the document has its text: until then, only copies get it. */
  closesWhenWritten?: boolean
}

interface Kept {
  /** The text that the document has. */
  stored: unknown
  /** The texts that only the document's file and its recovery copy have. */
  saved?: unknown
  copied?: unknown
  /** The text that couldn't be stored or saved last, and why. */
  failed?: { text: unknown; failure: unknown }
  /** What is on its way into the document. */
  storing?: { text: unknown; done: Promise<void> }
  /** The field has closed; this ends when its text is stored. */
  isLeft?: boolean
}

const open = new Map<Typing, Kept>()

const openIn = (doc: Doc) => [...open].filter(([typing]) => typing.doc === doc)

/** `stored` is the text that the document has. Call it again when that has changed, and the field shows it. */
export function openTyping(typing: Typing, stored = typing.text()): void {
  open.set(typing, { stored })
}

/** Whether it holds, or is storing, something that the document doesn't have. */
export function isPending(typing: Typing): boolean {
  const kept = open.get(typing)
  return !!kept && (!!kept.storing || typing.text() !== kept.stored)
}

const pendingIn = (doc: Doc) =>
  openIn(doc).filter(([typing, { stored }]) => typing.text() !== stored)

/** Whether the document couldn't take what stands in the field. */
export function isUnstorable(typing: Typing): boolean {
  const failed = open.get(typing)?.failed
  return !!failed && failed.text === typing.text()
}

export const hasOpenFields = (doc: Doc): boolean => openIn(doc).length > 0

export const isTyping = (doc: Doc): boolean => pendingIn(doc).length > 0

/** Whether there is something to save, typing included. */
export const isUnsaved = (doc: Doc): boolean =>
  doc.dirty || openIn(doc).some(([typing, { stored, saved = stored }]) => typing.text() !== saved)

/** Whether a recovery copy would have more of the typing than the last one. */
export const hasNewTyping = (doc: Doc): boolean =>
  openIn(doc).some(([typing, { stored, copied = stored }]) => typing.text() !== copied)

/** Another value after every key. */
export const typedIn = (doc: Doc): string =>
  JSON.stringify(openIn(doc).map(([typing]) => typing.text()))

/** Tells why a field refuses its text, once. */
export function tellRefusal(reason: string): void {
  if (!app.toasts.some(({ text }) => text === reason)) app.toast(reason, 'error')
}

/** Writes what stands in the field into the document. Fails when the field or the document refuses it. */
export async function storeField(typing: Typing): Promise<void> {
  const kept = open.get(typing)
  if (!kept) return
  const { doc } = typing
  const text = typing.text()
  while (kept.storing) {
    const { storing } = kept
    if (storing.text === text) return storing.done
    await storing.done.catch(() => {})
  }
  if (text === kept.stored || doc.closed) return
  const reason = typing.refusal?.(text)
  if (reason) {
    tellRefusal(reason)
    typing.show?.()
    throw cancelled('Not done: a field refuses its answer.')
  }
  const { edits } = doc
  const isInFile = kept.saved === text && !doc.dirty
  const write = async () => {
    try {
      await typing.write(doc, text)
      kept.stored = text
      // Unless another change came in between.
      if (isInFile && doc.edits === edits + 1) doc.dirty = false
      // Nothing was given up, and a save may already have taken the document with this text.
      kept.saved = kept.copied = kept.failed = undefined
      if (typing.closesWhenWritten) forget(typing, kept)
    } catch (failure) {
      kept.failed = { text, failure }
      throw failure
    } finally {
      kept.storing = undefined
    }
  }
  const done = write()
  kept.storing = { text, done }
  await done
}

/** For a field that is done: it closes once its text is stored, and stays open with one that can't be. */
export async function finishTyping(typing: Typing, close: () => unknown): Promise<void> {
  try {
    await storeField(typing)
  } catch (failure) {
    app.error(failure)
    // Somebody has declined the change.
    if (!isQuiet(failure)) return
  }
  close()
}

/** For a field that closes: stores what stands in it. */
export async function leaveTyping(typing: Typing): Promise<void> {
  const kept = open.get(typing)
  if (!kept || kept.isLeft) return
  kept.isLeft = true
  try {
    await storeField(typing)
  } finally {
    forget(typing, kept)
  }
}

/** For a field that closes without its text. */
export function dropTyping(typing: Typing): void {
  const kept = open.get(typing)
  if (kept && !kept.isLeft) forget(typing, kept)
}

/** A recovery copy has text that was given up. */
export const typingGivenUp = signal<[Doc]>()

function forget(typing: Typing, { stored, saved = stored, copied = stored }: Kept): void {
  const { doc } = typing
  open.delete(typing)
  if (doc.closed) return
  if (saved !== stored) doc.dirty = true
  if (copied !== stored) typingGivenUp(doc)
}

/**
 * Writes what is being typed into the document, for a save. Typing can go on. What can't be written stays in its
 * field and keeps nothing else from being saved: `tellSaved` says so.
 */
export async function storeTyping(doc: Doc): Promise<void> {
  for (const [typing, kept] of openIn(doc)) {
    kept.failed = undefined
    if (typing.closesWhenWritten || refusalIn(typing, kept)) continue
    await storeField(typing).catch(failure => {
      // Somebody has called the save off.
      if (isQuiet(failure)) throw failure
      noteFault(failure)
    })
  }
}

/** Why the field refuses what was typed into it. */
const refusalIn = (typing: Typing, { stored }: Kept): string | undefined =>
  typing.text() === stored ? undefined : typing.refusal?.(typing.text())

/** Leaves the document's fields, so that their text is in what follows. Fails when one of them refuses it. */
export async function endTyping(doc: Doc): Promise<void> {
  for (const [typing] of openIn(doc)) {
    await storeField(typing)
    await typing.leave()
  }
}

/**
 * For a document that may close or be left: as `endTyping`, but a field whose text can't be stored stays open
 * with it.
 * Answers these fields, and why.
 */
export async function tryToEndTyping(doc: Doc): Promise<Map<Typing, string>> {
  const failed = new Map<Typing, string>()
  for (const [typing, kept] of openIn(doc)) {
    const reason = refusalIn(typing, kept)
    if (reason) failed.set(typing, reason)
  }
  for (const [typing] of openIn(doc)) {
    if (failed.has(typing)) continue
    try {
      await storeField(typing)
      await typing.leave()
    } catch (failure) {
      noteFault(failure)
      failed.set(typing, isQuiet(failure) ? '' : sentenceOf(failure))
    }
  }
  return failed
}

/** What becomes of text that can't be stored when its document closes or leaves the window. */
export function lossOf(unstored: Map<Typing, string>): string {
  const reasons = [...new Set(unstored.values())].join(' ')
  return `What you typed last can't be saved and will be lost. ${reasons}`.trim()
}

/** As `endTyping`, for something that is made of the document: says what that goes without. */
export async function endWhatCanBe(doc: Doc): Promise<void> {
  const reasons = new Set((await tryToEndTyping(doc)).values())
  const text = "What you typed last is left out, because it can't be stored."
  if (reasons.size) app.toast(`${text} ${[...reasons].join(' ')}`.trim(), 'error')
}

/** A document's file with what is being typed, and the texts that the document itself doesn't have. */
export interface FileWithTyping {
  bytes: Uint8Array
  typed: Map<Typing, unknown>
}

type Typed = FileWithTyping['typed']

/** `write` adds the texts to a copy of the document, which nothing else may change meanwhile. */
async function fileWithTyping(
  doc: Doc,
  write: (copy: Doc, typed: Typed) => Promise<void>,
  date?: Date
): Promise<FileWithTyping> {
  const typed: Typed = new Map(pendingIn(doc).map(([typing]) => [typing, typing.text()]))
  if (!typed.size) return { bytes: await doc.saveBytes(date), typed }
  return withCopy(doc, async copy => {
    await write(copy, typed)
    return { bytes: await copy.saveBytes(date), typed }
  })
}

/** The document's file after `storeTyping`. What would cost signatures is asked first. */
export const fileToSave = (doc: Doc, date?: Date): Promise<FileWithTyping> => {
  const write = async (copy: Doc, typed: Typed) => {
    const fail = (typing: Typing, text: unknown, failure: unknown) => {
      const kept = open.get(typing)
      if (kept) kept.failed = { text, failure }
      typed.delete(typing)
    }
    for (const [typing, text] of typed) {
      const reason = typing.refusal?.(text)
      if (reason) fail(typing, text, new Refusal(reason))
      // What the document has just refused is nothing for its file either. An editor's text was never offered to it.
      else if (!typing.closesWhenWritten && open.get(typing)?.failed?.text === text)
        typed.delete(typing)
    }
    await writeWhatCanBe(copy, typed, fail)
    if (typed.size && !(await mayLoseSignatures(doc, copy)))
      throw cancelled('Not saved: the file is signed.')
  }
  return fileWithTyping(doc, write, date)
}

/** Text that can't be set, such as letters that no font has, mustn't cost the other fields theirs. */
async function writeWhatCanBe(
  copy: Doc,
  typed: Typed,
  fail: (typing: Typing, text: unknown, failure: unknown) => void = typing => typed.delete(typing)
): Promise<void> {
  const { engine, id } = copy
  for (const [typing, text] of typed) {
    const before = await engine.call('snapshot', id)
    try {
      await typing.write(copy, text)
    } catch (failure) {
      noteFault(failure)
      await engine.call('restore', id, before)
      fail(typing, text, failure)
    }
  }
}

/** The document's file as if the fields had been left now. */
export const fileToRecover = (doc: Doc): Promise<FileWithTyping> =>
  fileWithTyping(doc, (copy, typed) => writeWhatCanBe(copy, typed)).catch(async failure => {
    noteFault(failure)
    const whatThereIs = () => doc.engine.call('save', doc.id, { unchecked: true })
    return { bytes: await doc.saveBytes().catch(whatThereIs), typed: new Map() }
  })

/** Says that a file was written, and why it lacks what was typed last, if it does. That stays where it is. */
export function tellSaved(doc: Doc, done: string): void {
  const left = openIn(doc).filter(([, { failed }]) => failed)
  if (!left.length) app.toast(done, 'ok', undefined, 2500)
  for (const [typing, { failed }] of left) {
    const { failure } = failed!
    const without = `${done} without what you typed last.`
    if (failure instanceof Refusal) app.toast(`${without} ${failure.message}`, 'error')
    else app.error(failure, without)
    typing.show?.()
  }
}

/** The file is on the disk now, in the document's own place. */
export function typingSaved(doc: Doc, typed: FileWithTyping['typed']): void {
  for (const [typing, kept] of openIn(doc)) kept.saved = typed.get(typing)
  typingCopied(doc, typed)
}

export function typingCopied(doc: Doc, typed: FileWithTyping['typed']): void {
  for (const [typing, kept] of openIn(doc)) kept.copied = typed.get(typing)
}

/** The document is as it was, but its engine no longer knows which text an editor shows in the page's place. */
export async function finishEditors(doc: Doc): Promise<void> {
  for (const [typing] of openIn(doc)) {
    if (!typing.closesWhenWritten) continue
    await storeField(typing)
    await typing.leave()
  }
}

/** The document was reopened from its latest copy, and may have the typing now. */
export function typingRecovered(doc: Doc): void {
  for (const [typing, { copied }] of openIn(doc)) {
    if (!typing.closesWhenWritten || copied === undefined) continue
    open.delete(typing)
    typing.leave()
  }
}
