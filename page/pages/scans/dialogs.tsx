// The dialogs for turning pages into pictures and for cleaning scans.
import { useState } from 'preact/hooks'
import type { CleanScanOptions } from '../../../engine/scans/levels'
import { CheckBox } from '../../core/controls'
import { FormDialog, Hint, Row, Select } from '../../core/controls/form'
import { endings, type ToolDialogProps, usePageRange } from '../tools/dialog-parts'
import { cleanScans } from './clean-up'
import { rasterize } from './pictures'

/**
 * The first of each pair is the value handed to `rasterize` as `dpi`. The dialog starts at 200, so
 * that value has to stay in the list for the start choice to show.
 */
const SHARPNESS = [
  [110, 'Screen (110 dots per inch, smallest file)'],
  [150, 'Good (150)'],
  [200, 'Better (200)'],
  [300, 'Print (300, largest file)']
] as const
/**
 * JPEG quality, where 1 is the most. The start value of 0.85 has to be one of these too.
 */
const QUALITIES = [
  [0.6, 'Smaller file'],
  [0.85, 'Balanced'],
  [0.95, 'Best looking']
] as const

export function RasterizeDialog({ doc, close }: ToolDialogProps) {
  // `row` is the page chooser to show and `pages` what it currently stands for. While that is
  // empty, Convert stays disabled.
  const { pages, row } = usePageRange(doc)
  const [dpi, setDpi] = useState(200)
  const [quality, setQuality] = useState(0.85)
  const [gray, setGray] = useState(false)
  // Off at the start, so the words are lost to search and copying unless this is ticked. The hint
  // at the bottom changes with it to say which of the two will happen.
  const [keepText, setKeepText] = useState(false)
  return (
    <FormDialog
      title="Pages to pictures"
      icon="image"
      ok="Convert"
      disabled={!pages.length}
      {...endings(close, () => rasterize(doc, { pages, dpi, quality, keepText, gray }))}
    >
      <Hint>
        Replaces everything on each page with one picture of the page. The text, comments and form
        fields become part of the picture, so they cannot be selected, copied or changed.
      </Hint>
      {row}
      <Row label="Sharpness">
        <Select value={dpi} options={SHARPNESS} onChange={setDpi} />
      </Row>
      <Row label="Picture quality">
        <Select value={quality} options={QUALITIES} onChange={setQuality} />
      </Row>
      <CheckBox label="Black, white and grays only" value={gray} onChange={setGray} />
      <CheckBox
        label="Keep the words findable (an unseen text layer, as after text recognition)"
        value={keepText}
        onChange={setKeepText}
      />
      <Hint>
        {keepText
          ? 'People can still search and copy the words.'
          : 'Without the text layer, nobody can search or copy the words.'}{' '}
        Links keep working. You can undo this until you close the file.
      </Hint>
    </FormDialog>
  )
}

/**
 * The boxes appear in this order. The first of each pair is the option that the box sets, and the
 * type admits only names that `CleanScanOptions` has.
 */
const STEPS: [keyof CleanScanOptions, string][] = [
  ['whiten', 'Whiter paper (takes out gray or yellow backgrounds)'],
  ['contrast', 'Darker ink'],
  ['specks', 'Remove specks'],
  ['edges', "Remove dark edges (the scanner lid or the shadow of the paper's edge)"],
  ['holes', 'Remove punch holes'],
  ['crop', 'Crop to the paper (when the scan shows the scanner around the page)'],
  ['bw', 'Pure black and white (smallest file; best for plain text, not for photos)']
]
/**
 * `crop` and `bw` are left out and so start as undefined, which the `!!` at the check box turns
 * into an unticked box.
 */
const USUAL_STEPS = { whiten: true, contrast: true, specks: true, edges: true, holes: true }

export function CleanScansDialog({ doc, close }: ToolDialogProps) {
  const { pages, row } = usePageRange(doc)
  const [options, setOptions] = useState<CleanScanOptions>(USUAL_STEPS)
  // One of these four must be on before Clean up is enabled. Edges, holes and crop go along with
  // them: ticking only "Remove punch holes" leaves the button disabled.
  const { whiten, contrast, specks, bw } = options
  return (
    <FormDialog
      title="Clean up scans"
      icon="sparkles"
      ok="Clean up"
      disabled={!pages.length || !(whiten || contrast || specks || bw)}
      {...endings(close, () => cleanScans(doc, pages, options))}
    >
      <Hint>Improves scanned pages (pages that are a picture of paper).</Hint>
      {row}
      <div class="radio-group">
        {STEPS.map(([step, label]) => {
          // With pure black and white on, these two boxes look unticked and cannot be changed, but
          // `options` keeps their values. Ticking `bw` and unticking it again therefore brings
          // back the earlier choice, and `cleanScans` still receives `whiten: true` beside `bw:
          // true`.
          const isIdle = bw && (step === 'whiten' || step === 'contrast')
          return (
            <CheckBox
              key={step}
              label={label}
              value={!isIdle && !!options[step]}
              disabled={isIdle}
              onChange={on => setOptions({ ...options, [step]: on })}
            />
          )
        })}
      </div>
      <Hint>
        To level crooked pages, use Pages &gt; Straighten pages. To make the words selectable, use
        Convert &gt; Recognize text.
      </Hint>
    </FormDialog>
  )
}
