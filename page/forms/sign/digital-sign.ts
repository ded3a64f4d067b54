// Signing with a certificate: from the dialog's choices, by way of the box on the page, to the saved file.
import { FIELD_FLAGS } from '../../../common/forms/form-types'
import type { SignatureLook } from '../../../engine/signatures/signature-appearance'
import type { SignatureSpec } from '../../../engine/signatures/signing'
import type { FieldWidget } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { mustAllow } from '../../core/document/permissions'
import { endTyping } from '../../core/document/typing'
import { cancelled, Refusal } from '../../core/errors'
import { factsOf } from '../../core/files/file-facts'
import { askIfNewer, dropOldSecrets, saveEnded, saveSigned } from '../../core/files/saving'
import { attempt, type Job, runJob } from '../../core/job'
import { dirname, fromE, joinPath, stripExt } from '../../core/util'
import { velm } from '../../core/velm'
import { pixelsOf } from '../../protect/pad/ink'
import { addLtv } from '../../protect/signatures/ltv'
import { mustBeAppendable, signPdf } from '../../protect/signatures/sign-pdf'
import { boxLines, lockableFields, type SignRequest } from '../../protect/signing/sign-request'
import { showPane } from '../../viewer/panes/pane-header'
import { takenNames, uniqueName } from '../fields/new-fields'
import { readLogic } from '../logic/form-logic'
import { type Placement, waitForBox } from './signature-box'

/** An empty signature field. */
interface Target {
  page: number
  w: FieldWidget
  /** How many fields signing it makes read-only. */
  locks?: number
}

/** From these proportions on, the picture stands beside the text instead of above it. */
const WIDE_BOX = 2.2

/**
 * Sends a click on a signature field one of two ways: a signed one opens the signatures pane, an
 * empty one becomes the target of a new signature.
 */
export async function signField(doc: Doc, page: number, widget: FieldWidget): Promise<void> {
  const { signed, locks } = (await readLogic(doc)).fields.get(widget.field.name) ?? {}
  if (signed) showPane('signatures')
  else await digitalSign(doc, { page, w: widget, locks })
}

/**
 * Runs the whole signing in a fixed order: finish typing, check that signing is possible, ask for
 * the choices, find the place, then sign and save. Leaving the dialog or the placing ends it
 * before anything is signed.
 */
export async function digitalSign(doc: Doc, target?: Target): Promise<void> {
  await endTyping(doc)
  await mustBeSignable(doc)
  // Signing an empty field is filling in; a new one changes the form.
  if (!target) mustAllow(doc, 'modify')
  // With a target, the dialog also learns how many fields the signature will lock.
  const request = await app.dialog<SignRequest>('sign-digital', {
    doc,
    widget: target?.w,
    locks: target?.locks
  })
  if (!request) return
  // Three outcomes: a place on the page, `undefined` for an invisible signature, and `null` when
  // no box was drawn. An existing field settles the place, whatever the request says about being
  // invisible.
  const placement = target
    ? { page: target.page, rect: fromE(target.w.rect) }
    : request.invisible
      ? undefined
      : await waitForBox(doc)
  // Must compare with `null` exactly; a looser test would also stop invisible signatures.
  if (placement === null) return
  const signAndSave = async () => {
    await saveEnded(doc)
    // Asked first, so that Cancel finds no field locked and no server asked.
    const path = await signedPath(doc, request.overwrite)
    if (!path) return
    // Taken before the signing, which can last a while, so that `saveSigned` knows the file as it
    // was when the user chose the path.
    const replaced = await factsOf(path)
    const hadSecrets = await runJob('Signing', async job => {
      const bytes = await signedBytes(doc, request, job, placement, target?.w.field.name)
      // The last chance for Cancel before the file is written.
      job.signal.throwIfAborted()
      return saveSigned(doc, bytes, path, replaced)
    })
    if (hadSecrets) await dropOldSecrets(doc)
    const unvalidated = 'The PDF is signed, but Vellumora could not add long-term validation.'
    // The signed file is already saved by now, so trouble here gets its own message instead of
    // "could not sign".
    if (request.ltv) await attempt(() => addLtv(doc, false), unvalidated)
    app.toast(`Signed and saved ${doc.name}. Anyone who opens it can check the signature.`, 'ok', {
      label: 'Signatures',
      run: () => showPane('signatures')
    })
  }
  await attempt(signAndSave, 'Vellumora could not sign.')
}

/** Fails before the user has typed a password for nothing. */
async function mustBeSignable(doc: Doc): Promise<void> {
  mustBeAppendable(doc)
  // Earlier signatures are asked for only if the document's protection is marked as incremental.
  const earlier = doc.protection.incremental ? await doc.engine.call('signatures', doc.id) : []
  if (earlier.some(({ docMDP }) => docMDP === 1))
    throw new Refusal(
      'Its author has certified this PDF and allows no changes, not even signatures.'
    )
  await doc.mustEdit('fill')
}

/**
 * Answers the path to write to, or `null` to stop. Only "replace" gives the document's own path;
 * "elsewhere", also used for a document without a path, leads to the save dialog.
 */
async function signedPath(doc: Doc, overwrite: boolean): Promise<string | null> {
  const choice =
    overwrite && doc.path ? await askIfNewer(doc, await factsOf(doc.path)) : 'elsewhere'
  if (choice !== 'elsewhere') return choice === 'replace' ? doc.path : null
  // "lease.pdf" is offered as "lease-signed.pdf", in the same folder if there is one.
  const name = `${stripExt(doc.name)}-signed.pdf`
  return velm.saveDialog({
    title: 'Save the signed PDF',
    defaultPath: doc.path ? joinPath(dirname(doc.path), name) : name,
    filters: [{ name: 'PDF', extensions: ['pdf'] }]
  })
}

async function signedBytes(
  doc: Doc,
  request: SignRequest,
  { signal }: Job,
  placement?: Placement,
  existing?: string
): Promise<Uint8Array> {
  const { id, reason, location, contact, certify, tsa } = request
  const time = new Date()
  // An invisible signature still needs a page and takes the one in view.
  const page = placement?.page ?? doc.view.page
  // `rot` counts quarter turns, so 3 becomes 270 degrees. Without a placement, both `rect` and
  // `look` stay undefined. The same `time` goes into the visible text and the signature, so the
  // two agree.
  const spec: SignatureSpec = {
    page,
    name: existing ?? uniqueName(await takenNames(doc), 'Signature'),
    existing,
    rot: (doc.pages[page].rot % 4) * 90,
    rect: placement && (await toPdfRect(doc, placement)),
    look: placement && (await lookOf(request, placement, time)),
    sign: { name: id.name, reason, location, contact, time, certify }
  }
  // Must come before `signPdf`: a lock set afterwards would change a document that is already
  // signed.
  if (request.lockFields) await lockAllFields(doc, request.lockOnly)
  const askTimeStamp = tsa ? (query: Uint8Array) => velm.tsaRequest(tsa, query) : undefined
  // A silent server or a smart card's question for its PIN mustn't hold up Cancel.
  return new Promise((resolve, reject) => {
    // An abort that has already happened fires no event, so it is checked before listening.
    signal.throwIfAborted()
    // Rejects at once, though `signPdf` may still be running. Its later result is ignored, because
    // a promise settles only once.
    signal.addEventListener('abort', () => reject(cancelled()))
    signPdf(doc, id, spec, askTimeStamp).then(resolve, reject)
  })
}

async function lookOf(request: SignRequest, { rect }: Placement, time: Date) {
  const { w, h } = rect
  // A box of 220 by 100 just reaches the wide proportion and leaves `textLeft` open; one of 200 by
  // 100 sets it to false.
  const look: SignatureLook = {
    w,
    h,
    lines: boxLines(request, request.id.name, signatureDateText(time)),
    textLeft: w >= WIDE_BOX * h ? undefined : false
  }
  if (!request.image) return look
  const { width, height, data } = await pixelsOf(request.image)
  return { ...look, image: { w: width, h: height, rgba: data } }
}

/**
 * Converts two opposite corners and sorts them, since the y axis may point the other way and a
 * turned page swaps sides. Corners (100, 700) and (250, 640) give [100, 640, 250, 700].
 */
async function toPdfRect(doc: Doc, { page, rect }: Placement): Promise<SignatureSpec['rect']> {
  const [[x1, y1], [x2, y2]] = await Promise.all([
    doc.engine.call('toPdf', doc.id, page, rect.x, rect.y),
    doc.engine.call('toPdf', doc.id, page, rect.x + rect.w, rect.y + rect.h)
  ])
  return [Math.min(x1, x2), Math.min(y1, y2), Math.max(x1, x2), Math.max(y1, y2)]
}

/** Makes the fields read-only: all that can be locked, or those of them that are named. */
async function lockAllFields(doc: Doc, names?: string[]): Promise<void> {
  // Without `names` every lockable field is taken; an empty list takes none.
  const fields = (await lockableFields(doc)).filter(({ name }) => names?.includes(name) ?? true)
  // Avoids an undo step that changes nothing.
  if (!fields.length) return
  // Adds the read-only bit and keeps the flags the field already has.
  const changes = new Map(
    fields.map(({ name, flags }) => [name, { flags: flags | FIELD_FLAGS.READONLY }])
  )
  const lock = () => doc.engine.call('changeFields', doc.id, changes)
  await doc.change('Lock form fields', lock, 'all', 'fill')
}

/** As in 2026.03.05 14:30:00 +01'00'. */
export function signatureDateText(time: Date): string {
  const two = (...numbers: number[]) => numbers.map(number => String(number).padStart(2, '0'))
  const day = two(time.getFullYear(), time.getMonth() + 1, time.getDate()).join('.')
  const clock = two(time.getHours(), time.getMinutes(), time.getSeconds()).join(':')
  // Minutes behind UTC, so the sign is turned round: -60 gives +01'00' and 210 gives -03'30'.
  const west = time.getTimezoneOffset()
  // The sign is dropped before dividing, because rounding down -5.5 hours would give 6 instead of
  // 5.
  const offset = two(Math.floor(Math.abs(west) / 60), Math.abs(west) % 60).join("'")
  return `${day} ${clock} ${west > 0 ? '-' : '+'}${offset}'`
}
