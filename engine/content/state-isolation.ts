// Isolates a content stream whose q and Q may be unbalanced from the streams before and after it.
import type { EditedFile } from '../file/edited-file'
import { type PdfDict, type PdfValue, Ref } from '../file/pdf-syntax'
import { ContentScanner } from './content-scanner'

/** Whether the stream ends inside a path object, which would swallow the operators that follow. */
export function endsInPath(content: string): boolean {
  return /(^|[\s\d])([mlcvyh]|re|W\*?)[\s\d.+-]*$/.test(content.slice(-200))
}

/** Operators to put around a stream so that its graphics state doesn't leak. */
export function isolateState(content: string): { before: string; after: string } {
  // Q without q needs an extra q before the stream; q without Q needs an extra Q after it.
  let [missing, open] = [0, 0]
  const scan = new ContentScanner(content)
  while (scan.next())
    if (scan.op === 'q') open++
    else if (scan.op === 'Q' && open) open--
    else if (scan.op === 'Q') missing++
  const end = endsInPath(content) ? '\nn' : ''
  return { before: 'q\n'.repeat(missing + 1), after: `${end}${'\nQ'.repeat(open + 1)}\n` }
}

/** The page's content streams inside q and Q, after the operators of `prologue`. */
export function wrappedContents(file: EditedFile, page: PdfDict, prologue: string): PdfValue[] {
  const contents = page.get('Contents')
  const own = file.items(contents).filter(part => part instanceof Ref)
  const { before, after } = isolateState(file.joined(contents))
  return [file.addShared(`q ${prologue}\n${before}`), ...own, file.addShared(`${after}Q`)]
}
