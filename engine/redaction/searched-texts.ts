// All that a page says beside its own text, in one call, for whoever looks for what must go.

import { noteFault } from '../../common/faults'
import { mayHavePersonalData, type PersonalKind } from '../../common/personal-data'
import { asMeant } from '../../common/recognized-text'
import type { TextPart } from '../../common/text-parts'
import { textParts } from '../grouping/text-parts'
import type { OpenDocument } from '../open-document'
import { partedLines } from '../reading/parted-words'
import { hasTextLayer } from '../text/text-layer'
import { type AnnotText, annotTexts, unseenAnnotTexts } from './annot-texts'
import { glyphTexts, innerTexts } from './glyph-text'

export interface SearchedTexts {
  isRecognized: boolean
  /** Its cells and paragraphs; none where nothing that is looked for can be in parts. */
  parts: TextPart[]
  annots: AnnotText[]
  /** What its character codes say. */
  glyphs: string[]
  /** The same of forms, patterns and soft masks. */
  inner: string[]
  /** Comments, and where links lead. */
  unseen: string[]
  /** Some of this could not be read. */
  hasFailed: boolean
}

/** `text` is the page's own, and `lines` are typed words. */
export function searchedTexts(
  doc: OpenDocument,
  page: number,
  text: string,
  lines: string[],
  kinds: PersonalKind[],
  needsParts: boolean
): SearchedTexts {
  let hasFailed = false
  /** What can be read of a page is searched, even when something else on it can't. */
  const read = <Result>(ask: (doc: OpenDocument, page: number) => Result[]) => {
    try {
      return ask(doc, page)
    } catch (failure) {
      // PDFium has stopped.
      if (failure instanceof WebAssembly.RuntimeError) throw failure
      noteFault(failure)
      hasFailed = true
      return []
    }
  }
  const [isRecognized = false] = text ? read(() => [hasTextLayer(doc, page)]) : []
  const meant = isRecognized ? asMeant({ chars: [...text] }) : []
  const texts = [text, ...meant.map(({ chars }) => chars.join(''))]
  const areParted = partedIn(lines)(text, isRecognized)
  const mayBeParted =
    areParted || needsParts || texts.some(text => mayHavePersonalData(text, kinds))
  return {
    isRecognized,
    parts: text && mayBeParted ? read(textParts) : [],
    annots: read(annotTexts),
    glyphs: read((doc, page) => glyphTexts(doc, page, areParted)),
    inner: read(innerTexts),
    unseen: read(unseenAnnotTexts),
    hasFailed
  }
}

/** Every page of a document is asked for the same words. */
let last = { lines: '', isParted: partedLines([]) }

function partedIn(lines: string[]) {
  const all = lines.join('\n')
  if (last.lines !== all) last = { lines: all, isParted: partedLines(lines) }
  return last.isParted
}
