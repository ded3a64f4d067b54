// Marked content on PDFium page objects: tags and their property lists (ISO 32000-1, 14.6).

import { toBytes, utf16Bytes } from '../file/pdf-syntax'
import type { PdfEngine } from '../pdf-engine'
import type { ArtifactMark, ObjectMark } from './content-types'

export const ARTIFACT = 'Artifact'

/** The object's marks as PDFium handles, in order. */
export function marksOf({ m }: PdfEngine, object: number): number[] {
  // PDFium answers -1 when the count fails, which is treated here as an object without marks.
  const count = Math.max(0, m.FPDFPageObj_CountMarks(object))
  return Array.from({ length: count }, (_, i) => m.FPDFPageObj_GetMark(object, i))
}

/**
 * The callback hands `readUtf16` the length that PDFium stores in `needed`, or 0 when the call
 * fails.
 */
export function nameOf({ m, mem }: PdfEngine, mark: number): string {
  return mem.with(4, needed =>
    mem.readUtf16((ptr, size) =>
      m.FPDFPageObjMark_GetName(mark, ptr, size, needed) ? mem.u32(needed) : 0
    )
  )
}

const TEXT_PARAM = 3
const [utf16, utf8] = ['utf-16be', 'utf-8'].map(encoding => new TextDecoder(encoding))

/**
 * Asks twice: the first call has no buffer and only learns the size, the second fills a buffer of
 * that size. A parameter that can't be read gives an empty array.
 */
function bytesOf({ m, mem }: PdfEngine, mark: number, key: string): Uint8Array {
  return mem.with(4, needed => {
    if (!m.FPDFPageObjMark_GetParamBlobValue(mark, key, 0, 0, needed)) return new Uint8Array()
    const size = mem.u32(needed)
    return mem.with(size, ptr => {
      m.FPDFPageObjMark_GetParamBlobValue(mark, key, ptr, size, needed)
      return mem.read(ptr, size)
    })
  })
}

/** A text parameter. PDFium reads texts beyond ASCII wrongly, so its bytes are read here. */
export function textParam(engine: PdfEngine, mark: number, key: string): string | undefined {
  // A value stored as a name object ends here too, which is why `artifactsOf` looks such a Subtype
  // up elsewhere.
  if (engine.m.FPDFPageObjMark_GetParamValueType(mark, key) !== TEXT_PARAM) return undefined
  const bytes = bytesOf(engine, mark, key)
  // The bytes FE FF at the start announce UTF-16, so FE FF 00 E9 becomes "é"; the decoder drops
  // the two marker bytes itself. Anything else is read as UTF-8.
  return (bytes[0] === 0xfe && bytes[1] === 0xff ? utf16 : utf8).decode(bytes)
}

/**
 * Undefined means that the mark has no readable MCID. Callers must not test for truth, since 0 is
 * a valid identifier.
 */
export function mcidOf({ m, mem }: PdfEngine, mark: number): number | undefined {
  return mem.with(4, ptr =>
    m.FPDFPageObjMark_GetParamIntValue(mark, 'MCID', ptr) ? mem.i32(ptr) : undefined
  )
}

export function readMarks(engine: PdfEngine, object: number): ObjectMark[] {
  return marksOf(engine, object).map(mark => {
    const name = nameOf(engine, mark)
    const sub = textParam(engine, mark, 'Subtype')
    const tc = textParam(engine, mark, 'TCVellumora')
    const spec = name === ARTIFACT ? textParam(engine, mark, 'TCSpec') : undefined
    // Absent parameters leave their key out, while an empty text is kept.
    return {
      name,
      ...(sub !== undefined && { sub }),
      ...(tc !== undefined && { tc }),
      ...(spec !== undefined && { spec })
    }
  })
}

function setText(
  { m, mem }: PdfEngine,
  docPtr: number,
  object: number,
  mark: number,
  key: string,
  text: string
): void {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: the range is all of ASCII
  if (/^[\x01-\x7f]*$/.test(text)) {
    // The pattern leaves out the zero character, which would end a C string early. Such texts go
    // below as bytes with an explicit length.
    m.FPDFPageObjMark_SetStringParam(docPtr, object, mark, key, text)
    return
  }
  const bytes = toBytes(utf16Bytes(text))
  mem.withBytes(bytes, ptr =>
    m.FPDFPageObjMark_SetBlobParam(docPtr, object, mark, key, ptr, bytes.length)
  )
}

/** Marks a new object as a pagination artifact. */
export function markArtifact(
  engine: PdfEngine,
  docPtr: number,
  object: number,
  { sub, tag, spec }: ArtifactMark
): void {
  const mark = engine.m.FPDFPageObj_AddMark(object, ARTIFACT)
  // Without a mark the object stays as it is, and the caller isn't told.
  if (!mark) return
  setText(engine, docPtr, object, mark, 'Type', 'Pagination')
  setText(engine, docPtr, object, mark, 'Subtype', sub)
  // Falls back to the subtype, so `readMarks` finds a `tc` even on artifacts made without a tag.
  setText(engine, docPtr, object, mark, 'TCVellumora', tag ?? sub)
  if (spec) setText(engine, docPtr, object, mark, 'TCSpec', spec)
}

const NAME_PARAM = 4

/** The object's marks that declare it an artifact; `find` looks up names, by the mark's index. */
export function artifactsOf(
  engine: PdfEngine,
  object: number,
  find: (mark: number, key: string) => string | undefined
): ObjectMark[] {
  if (engine.m.FPDFPageObj_CountMarks(object) < 1) return []
  const handles = marksOf(engine, object)
  // `i` counts all marks, not just artifacts, so it fits both `handles` and the index that `find`
  // expects. Filtering by name beforehand would shift it.
  return readMarks(engine, object).flatMap((mark, i) => {
    if (mark.name !== ARTIFACT) return []
    const isName = engine.m.FPDFPageObjMark_GetParamValueType(handles[i], 'Subtype') === NAME_PARAM
    // The looked-up name replaces `sub`, even with undefined when `find` has no answer.
    return isName ? { ...mark, sub: find(i, 'Subtype') } : mark
  })
}
