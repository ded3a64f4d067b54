// Writing files that are made from a document. A file whose name the user didn't confirm never replaces
// another, and names that come from a PDF are made harmless first.
import type { FileDialogOptions } from '../../../host/contract'
import { app, type ToastAction } from '../app'
import type { Doc } from '../document/doc'
import { attempt } from '../job'
import { dirname, joinPath, stripExt } from '../util'
import { velm } from '../velm'

/** In UTF-8; most file systems allow 255, and a number or a temporary suffix may still be added. */
const LONGEST_NAME_BYTES = 200
const DEVICE_NAME = /^(con|prn|aux|nul|com\d|lpt\d)(\.|$)/i

/** A name that is one plain file on every system: no folders, devices or invisible characters. */
export function safeName(name: string, fallback = 'file'): string {
  const plain = name
    // Bidi controls can make "exe" read as "pdf".
    .replace(/[\p{Cc}\p{Bidi_Control}]/gu, '')
    .replace(/[\\/:*?"<>|]/g, '_')
    // Windows drops the dots and blanks at the end, and a dot in front hides a file elsewhere.
    .replace(/^[.\s]+|[.\s]+$/g, '')
  if (!plain) return fallback
  const ending = /\.[^.]{1,16}$/.exec(plain)?.[0] ?? ''
  const stem = [...plain.slice(0, plain.length - ending.length)].slice(0, LONGEST_NAME_BYTES)
  while (toBytes(stem.join('') + ending).length > LONGEST_NAME_BYTES) stem.pop()
  const short = (stem.join('') + ending).replace(/[.\s]+$/, '')
  return DEVICE_NAME.test(short) ? `_${short}` : short
}

/** A name as a PDF file can have it on every system. */
export function pdfFileName(name: string): string {
  return safeName(/\.pdf$/i.test(name.trim()) ? name : `${name.trim()}.pdf`)
}

/** Where results of the document go unless the user says otherwise. */
export function folderOf(doc: Doc | null): string {
  return doc?.path ? dirname(doc.path) : app.info.documents
}

/** A path in the folder that no file has: "a.pdf", then "a (2).pdf". */
export async function freePath(folder: string, name: string): Promise<string> {
  const safe = safeName(name)
  const stem = stripExt(safe)
  for (let n = 1; ; n++) {
    const path = joinPath(folder, n === 1 ? safe : `${stem} (${n})${safe.slice(stem.length)}`)
    if (!(await velm.exists(path))) return path
  }
}

/** Writes a file into the folder under this name, or a free one like it. Answers its path. */
export function writeNew(folder: string, name: string, data: Uint8Array | string): Promise<string> {
  return velm.writeNewFile(folder, safeName(name), toBytes(data))
}

/** Writes a file made from the document, beside it. Null when the user cancelled. */
export async function writeOut(
  doc: Doc,
  name: string,
  data: Uint8Array | string,
  filters: FileDialogOptions['filters']
): Promise<string | null> {
  const defaultPath = joinPath(folderOf(doc), safeName(name))
  const path = await velm.saveDialog({ title: 'Save', defaultPath, filters })
  if (!path) return null
  await velm.writeFile(path, toBytes(data))
  return path
}

/** Opens a PDF that has no file yet, and says so when it lacks the protection of its source. */
export async function openUnsaved(bytes: Uint8Array, name: string, source?: Doc) {
  const doc = await app.openBytes(bytes, name)
  if (!doc) return null
  doc.dirty = true
  doc.touch()
  const note = source && unprotectedNote(source)
  if (note) app.toast(note.trim())
  return doc
}

/** To append to the notice about copies that lack their source's protection; else "". */
export function unprotectedNote(source: Doc, count = 1): string {
  if (!source.info?.encrypted) return ''
  const copies = count === 1 ? 'The new file is' : 'The new files are'
  return ` ${copies} not protected like the original.`
}

function toBytes(data: Uint8Array | string): Uint8Array {
  return typeof data === 'string' ? new TextEncoder().encode(data) : data
}

/** Opens a file or folder in the program that the system has for it. */
export async function openByDefault(path: string): Promise<void> {
  const failure = await velm.openPath(path)
  if (failure) throw new Error(failure)
}

/** The button of a notice that opens what was written. */
export function openAction(path: string, label = 'Open'): ToastAction {
  return { label, run: () => attempt(() => openByDefault(path)) }
}
