// The dialog for watermarks and backgrounds.
import { useState } from 'preact/hooks'
import { app } from '../../core/app'
import { Button, CheckBox, ColorButton, NumberField, Segmented } from '../../core/controls'
import { FormDialog, Row, Select, Slider, TextField } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { attempt } from '../../core/job'
import { plural } from '../../core/util'
import { PageSubsetField, SavedSettings, takeOver, useWork } from './mark-fields'
import { chooseMarkFile } from './mark-file'
import { EVERY_PAGE, type MarkFile, type MarkSpec, pagesOf, STAMP_FONTS } from './mark-specs'
import { applyMark } from './page-marks'

/** What is remembered for the next time; `opacity` is in percent. */
type Choices = Omit<MarkSpec, 'kind' | 'file' | 'pages'>

/**
 * A full set of values, since `takeOver` lays the remembered ones over it. `source` has a second
 * role: it is the kind's own source, and the dialog treats a different one as coming from a file.
 */
const WATERMARK: Choices = {
  source: 'text',
  text: 'CONFIDENTIAL',
  font: 'Helvetica-Bold',
  size: 60,
  fit: true,
  color: '#c00000',
  opacity: 25,
  angle: 45,
  layout: 'center',
  behind: false,
  scale: 50
}
/**
 * Text, font and size are taken along just to complete the type; a background offers no rows for
 * them. There is no check box for `behind` either, so the dialog itself never changes it here.
 */
const BACKGROUND: Choices = {
  ...WATERMARK,
  source: 'color',
  color: '#fff7e0',
  opacity: 100,
  angle: 0,
  behind: true,
  scale: 100
}

/**
 * `plain` labels the kind's own source beside the two file sources, and `scale` is the remark
 * behind the size of a file.
 */
const KINDS = {
  watermark: {
    name: 'watermark',
    defaults: WATERMARK,
    icon: 'droplets',
    plain: 'Text',
    scale: 'of the page width'
  },
  background: {
    name: 'background',
    defaults: BACKGROUND,
    icon: 'paint-bucket',
    plain: 'A color',
    scale: '100% fills the page'
  }
} as const

const ANGLES = [
  [0, 'Level'],
  [45, '45°'],
  [-45, '−45°'],
  [90, '90°']
] as const
/**
 * "Repeat" has to stay last: for files the dialog cuts off the last entry.
 */
const PLACES = [
  ['center', 'Middle'],
  ['top', 'Top'],
  ['bottom', 'Bottom'],
  ['tile', 'Repeat']
] as const

/**
 * Whatever isn't a PDF counts as a picture.
 */
const sourceOf = (file: MarkFile) => (file.mime === 'application/pdf' ? 'pdf' : 'image')

type Props = DialogProps<true> & { doc: Doc; kind: MarkSpec['kind'] }

/**
 * Keeps the choices, the file and the pages apart, because only the choices are remembered. What
 * is shown and applied is derived from them on each drawing: `file` and `layout` may differ from
 * what is stored, so that switching the source back and forth loses nothing.
 */
export function WatermarkDialog({ doc, kind, close }: Props) {
  const { name, defaults, icon, plain, scale } = KINDS[kind]
  // Files aren't remembered, so neither is the choice of one.
  const withoutFile = (choices: Choices) => ({ ...choices, source: defaults.source })
  // `add` remembers the choices with their source, which may be "pdf" or "image". That is why
  // `withoutFile` comes after `takeOver`: the dialog would otherwise open on a file source with no
  // file.
  const [choices, setChoices] = useState(() =>
    withoutFile(takeOver(defaults, app.settings.tools[`mark-${kind}`]))
  )
  const [chosenFile, setFile] = useState<MarkFile>()
  const [pages, setPages] = useState(EVERY_PAGE)
  const [busy, run] = useWork(`Vellumora could not add the ${name}.`)
  // Builds on the newest choices and not on those of this drawing, as `browse` calls it after a
  // wait in which other fields may have changed.
  const set = (changed: Partial<Choices>) => setChoices(old => ({ ...old, ...changed }))
  const { source } = choices
  const usesFile = source !== defaults.source
  // A chosen file counts only for its own source. After a PDF was picked, switching to "A picture"
  // shows no file, and switching back finds the PDF again.
  const file = chosenFile && sourceOf(chosenFile) === source ? chosenFile : undefined
  // Files can't be repeated over the page, so "tile" acts as "center" for them. The choice itself
  // stays and is there again when the source returns to text.
  const layout = usesFile && choices.layout === 'tile' ? 'center' : choices.layout

  // Leaving the file chooser without a file changes nothing. Otherwise the file decides the
  // source: a PDF picked under "A picture" switches the dialog to "A PDF page".
  const browse = () =>
    attempt(async () => {
      const chosen = await chooseMarkFile(doc)
      if (!chosen) return
      setFile(chosen)
      set({ source: sourceOf(chosen) })
    })
  // A file source without a fitting file asks for one at once. If none is chosen, the source stays
  // selected and OK stays disabled.
  const use = (source: Choices['source']) => {
    set({ source })
    if (source !== defaults.source && !(chosenFile && sourceOf(chosenFile) === source))
      void browse()
  }
  const add = async () => {
    // The slider works in percent and the request takes a fraction: 25 becomes 0.25.
    const opacity = choices.opacity / 100
    // The derived values come after the spread, so they win over the `layout` and `opacity` in the
    // choices.
    const count = await applyMark(doc, { ...choices, kind, file, layout, opacity, pages })
    app.toast(`Added the ${name} to ${plural(count, 'page')}.`, 'ok')
    close(true)
    // Remembers the choices as they were set, with opacity in percent and a "tile" that a file may
    // have overruled. This comes after the mark was applied, so a failed attempt isn't remembered.
    await app.setToolProps(`mark-${kind}`, choices)
  }

  // A file source needs a file and a text needs more than blanks; a plain color is never empty.
  const isEmpty = usesFile ? !file : source === 'text' && !choices.text.trim()
  // Choosing "Repeat" also turns off fitting to the page, which brings the font size field into
  // view; choosing another place doesn't turn it on again. A plain color has nothing to turn or
  // place, so those rows are left out. Saved settings pass through `withoutFile` both when they
  // are stored and when they are applied, which puts the dialog back on the kind's own source.
  return (
    <FormDialog
      title={`Add ${name}`}
      icon={icon}
      size="mid"
      ok={busy ? 'Working…' : 'Add'}
      disabled={busy || isEmpty || !pagesOf(doc, pages)}
      extra={`Remove it later with Remove ${name}.`}
      onOk={() => run(add)}
      onClose={close}
    >
      <SavedSettings
        id={`mark-${kind}-named`}
        current={() => withoutFile(choices)}
        apply={saved => setChoices(withoutFile(takeOver(choices, saved)))}
      />
      <Row label="Use">
        <Segmented
          value={source}
          options={[
            [defaults.source, plain],
            ['image', 'A picture'],
            ['pdf', 'A PDF page']
          ]}
          onChange={use}
        />
      </Row>
      {source === 'text' && <TextRows choices={choices} set={set} />}
      {source === 'color' && (
        <Row label="Color">
          <ColorButton
            label="Background color"
            value={choices.color}
            onPick={color => set({ color: color ?? '#ffffff' })}
          />
        </Row>
      )}
      {usesFile && (
        <>
          <Row label="File">
            <span class="form-file" translate={!file}>
              {file?.name ?? 'None chosen'}
            </span>
            <Button label="Browse…" onClick={browse} />
          </Row>
          <Row label="Size">
            <NumberField
              value={choices.scale}
              min={5}
              max={100}
              step={5}
              suffix="%"
              onChange={scale => set({ scale })}
            />
            <span class="form-extra">{scale}</span>
          </Row>
        </>
      )}
      {source !== 'color' && (
        <>
          <Row label="Turn">
            <Segmented<number>
              value={choices.angle}
              options={ANGLES}
              onChange={angle => set({ angle })}
            />
          </Row>
          <Row label="Place">
            <Segmented
              value={layout}
              options={usesFile ? PLACES.slice(0, -1) : PLACES}
              onChange={layout => set(layout === 'tile' ? { layout, fit: false } : { layout })}
            />
          </Row>
        </>
      )}
      <Row label="See-through">
        <Slider
          value={choices.opacity}
          min={5}
          max={100}
          suffix="% solid"
          onChange={opacity => set({ opacity })}
        />
      </Row>
      {kind === 'watermark' && (
        <Row>
          <CheckBox
            label="Put it behind the page content"
            value={choices.behind}
            onChange={behind => set({ behind })}
          />
        </Row>
      )}
      <PageSubsetField doc={doc} value={pages} onChange={setPages} />
    </FormDialog>
  )
}

/**
 * While the text is fitted to the page, the font size is hidden but stays in the choices, so it is
 * the same when fitting is turned off. When the color button hands back no color, the text becomes
 * black.
 */
function TextRows({
  choices,
  set
}: {
  choices: Choices
  set: (changed: Partial<Choices>) => void
}) {
  const { text, font, fit, size, color } = choices
  return (
    <>
      <Row label="Text">
        <TextField rows={2} value={text} onChange={text => set({ text })} />
      </Row>
      <Row label="Font">
        <Select value={font} options={STAMP_FONTS} onChange={font => set({ font })} />
        <CheckBox label="Fit the page" value={fit} onChange={fit => set({ fit })} />
        {!fit && (
          <NumberField
            label="Font size"
            value={size}
            min={6}
            max={400}
            suffix="pt"
            onChange={size => set({ size })}
          />
        )}
        <ColorButton
          label="Color"
          value={color}
          onPick={color => set({ color: color ?? '#000000' })}
        />
      </Row>
    </>
  )
}
