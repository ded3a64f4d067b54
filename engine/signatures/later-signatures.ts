// The signatures that were added after another one, and whether a page shows or says anything of them.
import { dictAt, textOf } from '../fields/field-tree'
import type { EditedFile } from '../file/edited-file'
import type { PdfDict, PdfValue } from '../file/pdf-syntax'
import type { Difference, LaterSignatures } from './changes'
import { contentOf } from './resources'
import { inheritedIn } from './shown-answers'

export const isSignatureField = (file: EditedFile, dict: PdfDict) =>
  inheritedIn(file, dict, 'FT') === '/Sig'

/** Names each later signature once for the box that shows it: a second box shows something else. */
export function signatureReader(old: EditedFile, now: EditedFile, later: LaterSignatures) {
  const unclaimed = new Set(later.keys())
  return (num: number): Pick<Difference, 'change' | 'signature'> => {
    const field = dictAt(now, num)
    const signature = now.dict(inheritedIn(now, field, 'V'))
    if (!signature.size) return { change: 'emptySignatureFields' }
    const byteRange = now.numbers(signature.get('ByteRange')).join()
    // What the empty box showed to the earlier signer is gone, too.
    const isSeen = !isUnseen(now, field) || !isUnseen(old, dictAt(old, num))
    if (!(isSeen ? unclaimed.delete(byteRange) : later.has(byteRange)))
      return { change: 'unprovenSignatures' }
    const isStamp = now.resolve(signature.get('SubFilter')) === '/ETSI.RFC3161'
    const change = isSeen ? 'signatures' : isStamp ? 'timeStamps' : 'unseenSignatures'
    return { change, signature: byteRange }
  }
}

/**
 * Whether a signature shows and says nothing on its page. pyHanko and PDFBox write an empty /Rect for that, DSS and
 * iText an empty appearance stream, too, and others an empty /MK.
 */
function isUnseen(file: EditedFile, widget: PdfDict): boolean {
  const [left, bottom, right, top] = file.numbers(widget.get('Rect'))
  const looks = [...file.dict(widget.get('AP'))]
  const isBlank = (look: PdfValue) => {
    const stream = file.stream(look)
    return !!stream && /^(?:[\sqQ]|%[ -~]*(?:[\r\n]|$))*$/.test(contentOf(file, stream) ?? '?')
  }
  return (
    left === right &&
    bottom === top &&
    looks.every(([key, look]) => key === 'N' && isBlank(look)) &&
    !file.dict(widget.get('MK')).size &&
    !widget.has('BS') &&
    file.numbers(widget.get('Border')).every(length => length === 0) &&
    ['TU', 'Contents'].every(key => !textOf(file, file.inherited(widget, key)))
  )
}

export const isUnseenSignature = (file: EditedFile, annot: PdfDict): boolean =>
  isSignatureField(file, annot) && isUnseen(file, annot)

const MOST_LEVELS = 50

/** Whether a field is for a signature, or groups nothing else. */
export function isForSignatures(file: EditedFile, field: PdfValue, level = 0): boolean {
  const dict = file.dict(field)
  const kids = file.list(dict.get('Kids'))
  if (!kids.length) return isSignatureField(file, dict)
  return level < MOST_LEVELS && kids.every(kid => isForSignatures(file, kid, level + 1))
}
