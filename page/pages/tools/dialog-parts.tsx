// What the dialogs of the page tools share.
import { useState } from 'preact/hooks'
import { Row } from '../../core/controls/form'
import { PageRangeField } from '../../core/controls/page-range'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { selectedPages } from '../../core/document/page-selection'
import { attempt } from '../../core/job'
import { parseRanges, rangesText } from '../../core/util'

export interface ToolDialogProps extends DialogProps {
  doc: Doc
}

/** The ends of a `FormDialog`: its main button closes it, starts the work and shows a failure. */
export function endings(close: () => void, work: () => unknown) {
  return {
    onClose: () => close(),
    onOk() {
      close()
      return attempt(work)
    }
  }
}

/**
 * A row for typing pages, with the selected ones or "all" at first. `pages` is in ascending order, and
 * empty while the text can't be read.
 */
export function usePageRange(doc: Doc, label = 'Pages') {
  const [text, setText] = useState(() => rangesText(selectedPages(doc)) || 'all')
  const pages = [...new Set(parseRanges(text, doc.count))].sort((a, b) => a - b)
  const row = (
    <Row label={label}>
      <PageRangeField
        count={doc.count}
        placeholder="all"
        title="For example: all, 1-3, 5, 8-"
        value={text}
        onChange={setText}
      />
    </Row>
  )
  return { pages, row }
}
