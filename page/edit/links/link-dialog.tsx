// The dialog that asks where a link goes.
import { useState } from 'preact/hooks'
import { typedAddress, wholeAddress } from '../../core/addresses'
import { CheckBox, NumberField, Segmented } from '../../core/controls'
import { FormDialog, Hint, Row } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { clamp } from '../../core/util'
import type { LinkInfo } from './links'
import './links.css'

/**
 * A new link's address field starts with this. Left as it is, it counts as nothing typed yet, so
 * the hint does not turn into a warning.
 */
const PROPOSED = 'https://'

const KINDS = [
  ['url', 'A web page or email'],
  ['page', 'A page in this PDF']
] as const

interface LinkDialogProps extends DialogProps<LinkInfo> {
  doc: Doc
  /** The link to change; none for a new one. */
  link?: LinkInfo
}

/**
 * Each kind keeps its own state, so switching between address and page loses nothing that was
 * entered. Only the chosen kind is handed to close: the answer has either a url or a page, never
 * both.
 */
export function LinkDialog({ doc, link, close }: LinkDialogProps) {
  // A link that has neither an address nor a page starts as an address, as a new one does.
  const [kind, setKind] = useState(link?.page !== undefined && !link.url ? 'page' : 'url')
  const [typed, setTyped] = useState(link?.url ?? PROPOSED)
  const last = doc.pages.length - 1
  // Pages count from 0 here and from 1 in the number field. A link to page index 9 in a document
  // of 4 pages opens at index 3, shown as 4.
  const [page, setPage] = useState(clamp(link?.page ?? doc.view.page, 0, last))
  const [border, setBorder] = useState(link?.border ?? false)
  const url = wholeAddress(typed)
  // Affects the hint alone; the OK button goes by url, so it does not depend on this.
  const isUnfinished = !url && !['', PROPOSED].includes(typed.trim())
  return (
    <FormDialog
      title={link ? 'Change link' : 'Add link'}
      icon="link-2"
      ok={link ? 'Save' : 'Add link'}
      disabled={kind === 'url' && !url}
      onClose={close}
      onOk={() => close(kind === 'url' ? { url: url!, border } : { page, border })}
    >
      <Row label="Link to">
        <div class="link-kinds">
          <Segmented options={KINDS} value={kind} onChange={setKind} />
        </div>
      </Row>
      {kind === 'url' ? (
        <Row key="url" label="Address">
          <input
            type="text"
            class="text-field"
            aria-label="Address"
            data-focus
            spellcheck={false}
            value={typed}
            onInput={event => setTyped(typedAddress(event.currentTarget.value))}
          />
          <Hint wrong={isUnfinished}>
            {isUnfinished
              ? 'This is no whole address yet: www.example.com and name@example.com are.'
              : 'For example https://example.com or mailto:name@example.com'}
          </Hint>
        </Row>
      ) : (
        <Row key="page" label="Page">
          <NumberField
            whole
            min={1}
            max={last + 1}
            value={page + 1}
            onChange={number => setPage(number - 1)}
          />
        </Row>
      )}
      <Row>
        <CheckBox
          label="Show a thin blue border around the link"
          value={border}
          onChange={setBorder}
        />
      </Row>
    </FormDialog>
  )
}
