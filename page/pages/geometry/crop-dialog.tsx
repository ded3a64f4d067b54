// Sets the crop box or another page box by margins, beside a preview of the current page.
import { useState } from 'preact/hooks'
import type { Margins } from '../../../engine/types'
import { Button, CheckBox } from '../../core/controls'
import { FormDialog, Hint, Row, Select } from '../../core/controls/form'
import { usePagePicture } from '../../core/controls/page-picture'
import { PageRangeField } from '../../core/controls/page-range'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { selPages } from '../../core/document/page-selection'
import { attempt } from '../../core/job'
import { parseRanges, rangesText, sizeOf, unitOf } from '../../core/util'
import { type BoxKind, setBox, whiteMargins } from './geometry-ops'
import { firstMargins, MarginRows } from './margin-rows'
import './crop-dialog.css'

const PREVIEW_PX = 260

const BOXES: [BoxKind, string][] = [
  ['crop', 'What shows (crop box)'],
  ['trim', 'Finished size after cutting (trim box)'],
  ['bleed', 'Print area with bleed (bleed box)'],
  ['art', 'Meaningful content (art box)'],
  ['media', 'The whole sheet (media box)']
]

const EXPLANATIONS: Partial<Record<BoxKind, string>> = {
  crop: 'Cropping hides the edges; the content is still in the file. Use Redact to remove content for good.',
  media: 'The sheet becomes smaller: anything outside it is no longer shown or printed.'
}
const PRINT_BOXES =
  'Print shops use the trim, bleed and art boxes; they do not change what you see here.'

export function CropDialog({ doc, close }: DialogProps<true> & { doc: Doc }) {
  // In the organise view a click selects a page without making it the current one.
  const [chosen] = useState(selPages(doc))
  const page = chosen.includes(doc.view.page) ? doc.view.page : chosen[0]!
  const [box, setKind] = useState<BoxKind>('crop')
  const [margins, setMargins] = useState(firstMargins)
  const [text, setText] = useState(rangesText(chosen))
  const [all, setAll] = useState(false)
  const pages = parseRanges(all ? 'all' : text, doc.count)

  const { w, h } = sizeOf(doc.pages[page]!)
  const leavesNothing = margins.l + margins.r >= w || margins.t + margins.b >= h

  const fitToContent = async () => {
    const content = await doc.engine.call('contentBounds', doc.id, page)
    if (!content) return
    const unit = unitOf(doc.pages[page])
    const { l, t, r, b } = whiteMargins(doc.pages[page]!, content)
    setMargins({ l: l * unit, t: t * unit, r: r * unit, b: b * unit })
  }
  const apply = () => {
    close(true)
    return attempt(() => setBox(doc, pages!, box, margins))
  }
  return (
    <FormDialog
      title="Crop pages"
      icon="crop"
      ok={box === 'crop' ? 'Crop' : 'Set'}
      disabled={!pages?.length || leavesNothing}
      onOk={apply}
      onClose={close}
    >
      <div class="crop-dialog">
        <Preview doc={doc} page={page} margins={margins} />
        <div class="form">
          <Row label="Box">
            <Select value={box} options={BOXES} onChange={setKind} />
          </Row>
          <MarginRows margins={margins} onChange={setMargins} />
          <Row>
            <Button label="Fit to the content" onClick={() => attempt(fitToContent)} />
          </Row>
          <Row label="Pages">
            <PageRangeField count={doc.count} value={text} disabled={all} onChange={setText} />
            <CheckBox label="All pages" value={all} onChange={setAll} />
          </Row>
        </div>
      </div>
      <Hint wrong={leavesNothing}>
        {leavesNothing
          ? 'These margins leave nothing of the page.'
          : (EXPLANATIONS[box] ?? PRINT_BOXES)}
      </Hint>
    </FormDialog>
  )
}

function Preview({ doc, page, margins }: { doc: Doc; page: number; margins: Margins }) {
  const { w, h } = sizeOf(doc.pages[page]!)
  const scale = PREVIEW_PX / Math.max(w, h)
  const canvas = usePagePicture(doc, page, scale * unitOf(doc.pages[page]))
  const inset = [margins.t, margins.r, margins.b, margins.l].map(side => `${side * scale}px`)
  return (
    <div class="crop-preview" role="img" aria-label="What stays of this page">
      <div style={{ width: `${w * scale}px`, height: `${h * scale}px` }}>
        <canvas ref={canvas} />
        <i style={{ inset: inset.join(' ') }} />
      </div>
    </div>
  )
}
