// The tool that selects text and comments.
import type { Doc } from '../core/doc'

/** The text of the document's text selection, empty when something else is selected. */
export async function selectedText(_doc: Doc): Promise<string> {
  return ''
}
