// Isolates a content stream whose q and Q may be unbalanced from the streams before and after it.
import type { EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'
import { ContentScanner } from './content-scanner'

/** Whether the stream ends inside a path object, which would swallow the operators that follow. */
export function endsInPath(content: string): boolean {
  return /(^|[\s\d])([mlcvyh]|re|W\*?)[\s\d.+-]*$/.test(content.slice(-200))
}

/** ISO 32000-1, annex A. */
const OPERATORS = new Set(
  `m l c re h v y f f* S s n W W* B B* b b* F cm w J j M d ri i gs g rg k G RG K sc scn SC SCN cs CS sh Do BI EI
  Tj TJ ' " Td TD Tm T* Tf Tc Tw Tz TL Tr Ts d0 d1 BX EX MP DP`.split(/\s+/)
)
/** Sound files have one at most. Readers stop at a page that has too many. */
const MOST_UNKNOWN = 1

interface Isolation {
  /** Operators to put around a stream so that its graphics state doesn't leak. */
  before: string
  after: string
  /** Operators may not help: some readers show nothing that follows in the same content. */
  isGarbled: boolean
}

export function isolateState(content: string): Isolation {
  // Q without q needs an extra q before the stream; q without Q needs an extra Q after it.
  let [missing, open, marks, known, unknown] = [0, 0, 0, 0, 0]
  let isInText = false
  const scan = new ContentScanner(content)
  while (scan.next())
    if (scan.op === 'q') open++
    else if (scan.op === 'Q' && open) open--
    else if (scan.op === 'Q') missing++
    else if (scan.op === 'BT' || scan.op === 'ET') isInText = scan.op === 'BT'
    else if (scan.op === 'BDC' || scan.op === 'BMC') marks++
    else if (scan.op === 'EMC') marks = Math.max(0, marks - 1)
    else if (OPERATORS.has(scan.op)) known++
    else unknown++
  const end = [
    scan.missing && `\n${scan.missing}`,
    endsInPath(content) ? '\nn' : '',
    isInText ? '\nET' : '',
    '\nEMC'.repeat(marks)
  ].join('')
  return {
    before: 'q\n'.repeat(missing + 1),
    after: `${end}${'\nQ'.repeat(open + 1)}\n`,
    isGarbled: unknown > Math.min(known, MOST_UNKNOWN) || scan.missing.endsWith('EI')
  }
}

/** The page's content streams inside q and Q, after the operators of `prologue`. */
export function wrappedContents(file: EditedFile, page: PdfDict, prologue: string): PdfValue[] {
  const contents = page.get('Contents')
  const own = file.items(contents).filter(part => part instanceof Ref)
  const { before, after } = isolateState(file.joined(contents))
  return [file.addShared(`q ${prologue}\n${before}`), ...own, file.addShared(`${after}Q`)]
}
