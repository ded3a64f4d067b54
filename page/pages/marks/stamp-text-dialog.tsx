// The dialog for headers and footers, page numbers and Bates numbers.
import { useRef, useState } from 'preact/hooks'
import { app } from '../../core/app'
import { CheckBox, ColorButton, NumberField } from '../../core/controls'
import { FormDialog, Hint, LengthField, Row, Select, TextField } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { plural } from '../../core/util'
import { batesNumber, fillTokens } from './fill-ins'
import { PageSubsetField, SavedSettings, takeOver, useWork } from './mark-fields'
import { pagesOf, SLOTS, STAMP_FONTS, type StampKind } from './mark-specs'
import { applyTextStamp } from './page-marks'
import { batesOf, firstForm, type StampChoices, type StampForm, specOf } from './stamp-choices'
import { POSITIONS, usePlaces } from './stamp-places'

/**
 * Shows one form for three kinds of text marks and stamps the pages with what it says. The form
 * starts from the remembered choices, `usePlaces` may then move it to free slots or fill it from
 * marks already there, and `specOf` turns it into the request on OK. Every change goes through
 * `change`, which updates a ref before the state, so that late answers and quick clicks work on
 * the newest form. The row components hold no state of their own: they get the choices and hand
 * back the changed part through `set`.
 */
const RUNNING_TEXT = {
  subtypes: ['Header', 'Footer'],
  found: 'Change the headers and footers already on the pages (they are replaced)',
  removal: 'Remove header & footer'
}

/**
 * Headers and page numbers share their subtypes, so replacing either of them names both Header and
 * Footer marks. Only the icons are `as const`: `usePlaces` takes `subtypes` as a plain `string[]`,
 * which a readonly tuple would not fit.
 */
const KINDS = {
  header: { ...RUNNING_TEXT, name: 'header & footer', icon: 'heading-1' as const },
  numbers: { ...RUNNING_TEXT, name: 'page numbers', icon: 'list-ordered' as const },
  bates: {
    subtypes: ['BatesN'],
    found: 'Change the Bates numbers already on the pages (they are replaced)',
    removal: 'Remove Bates numbers',
    name: 'Bates numbering',
    icon: 'hash' as const
  }
}

type Props = DialogProps<true> & { doc: Doc; kind: StampKind }

/**
 * `replace` has three values: null hides the check box, true replaces the marks that were found,
 * and false adds new ones beside them while the check box stays visible.
 */
interface State {
  form: StampForm
  /** Null while the pages have no such marks. */
  replace: boolean | null
}

export function StampTextDialog({ doc, kind, close }: Props) {
  const { subtypes, found, removal, name, icon } = KINDS[kind]
  // The initial state is given as a function, so the settings are read for the first drawing and
  // not again on each redraw.
  const [state, setState] = useState<State>(() => ({ form: firstForm(kind), replace: null }))
  /** Also what is newer than the last redraw. */
  const latest = useRef(state)
  const [busy, run] = useWork('Vellumora could not add that.')
  const { form, replace } = state
  const { choices, start, pages } = form
  // Merges into the ref and not into `state`, because a caller may hold the `state` of an older
  // drawing, such as the proposal that answers after a wait. Two changes before a redraw therefore
  // both survive. The ref has to be written first, since `add` and the proposal read it without
  // waiting for a redraw.
  const change = (changed: Partial<State>) => {
    latest.current = { ...latest.current, ...changed }
    setState(latest.current)
  }
  const setForm = (changed: Partial<StampForm>) =>
    change({ form: { ...latest.current.form, ...changed } })
  // Merges one level deep: whoever changes a slot or a margin has to pass the whole `slots` or
  // `margins` object, or the other entries are lost.
  const set = (changed: Partial<StampChoices>) =>
    setForm({ choices: { ...latest.current.form.choices, ...changed } })

  const places = usePlaces({ doc, kind, subtypes, state, latest, change })

  // A function, because the heading follows the drawn state while `add` needs the wording for the
  // newest `replace`, which the proposal may have set after the button was pressed.
  const titleOf = (replaces: boolean | null) => `${replaces ? 'Change' : 'Add'} ${name}`
  const title = titleOf(replace)
  const add = async () => {
    // Somebody may press OK before the proposal is there. Without this wait the marks would land
    // on a taken place, or beside the ones they should replace. A proposal that fails is caught in
    // `usePlaces`, so it doesn't keep the marks from being added.
    await places.proposed
    // Read after the wait and on purpose under the same names: the outer `form` and `replace`
    // belong to the drawing in which OK was pressed.
    const { form, replace } = latest.current
    const { choices } = form
    const spec = specOf(kind, form)
    // The last argument names the marks to be replaced; an empty list means that the new ones are
    // simply added.
    const count = await applyTextStamp(doc, spec, titleOf(replace), replace ? subtypes : [])
    const { bates } = spec
    // The last number lies `count - 1` after the first: with start 1 and two pages the span is
    // ABC000001 to ABC000002.
    const span = bates && `${batesNumber(bates)} to ${batesNumber(bates, count - 1)}`
    const done = plural(count, 'page')
    app.toast(bates ? `Numbered ${done} (${span}).` : `Added to ${done}.`, 'ok')
    close(true)
    // The next document goes on after the last number used: start 1 and two pages give 3. Other
    // kinds keep their `bstart`.
    const bstart = choices.bstart + (bates ? count : 0)
    // Only the choices are remembered, not the pages or the first page number. `usual` undoes a
    // place that was proposed just for this document. Closing the dialog without OK never gets
    // here.
    await app.setToolProps(`stamp-${kind}`, { ...places.usual(choices), bstart })
  }

  // Page numbers and Bates numbers count as having text whatever is chosen. A header needs at
  // least one slot with more than blanks, unless it replaces marks: then OK is available with
  // empty slots too.
  const hasText = kind !== 'header' || SLOTS.some(slot => choices.slots[slot].trim())
  // A warning about a taken place stands where the hint on removal would be, and it doesn't
  // disable OK. Saved settings are laid over the current choices by `takeOver` and leave the pages
  // alone. Bates numbers have their own start in `bstart`, so the field for `start` is left out
  // for them.
  return (
    <FormDialog
      title={title}
      icon={icon}
      size="wide"
      ok={busy ? 'Working…' : replace ? 'Change' : 'Add'}
      disabled={busy || !pagesOf(doc, pages) || !(hasText || replace)}
      extra={
        places.remark ? (
          <span class="form-wrong" role="alert">
            {places.remark}
          </span>
        ) : (
          `Remove these later with ${removal}.`
        )
      }
      onOk={() => run(add)}
      onClose={close}
    >
      {replace !== null && (
        <div class="mark-found">
          <CheckBox label={found} value={replace} onChange={replace => change({ replace })} />
        </div>
      )}
      <SavedSettings
        id={`stamp-${kind}-named`}
        current={() => choices}
        apply={saved => set(takeOver(choices, saved))}
      />
      {kind === 'header' && <SlotRows choices={choices} set={set} />}
      {kind === 'numbers' && <FormatRow doc={doc} choices={choices} set={set} />}
      {kind === 'bates' && <BatesRows choices={choices} set={set} />}
      {kind !== 'header' && (
        <Row label="Position">
          <Select value={choices.pos} options={POSITIONS} onChange={pos => set({ pos })} />
        </Row>
      )}
      <LookRows choices={choices} set={set} />
      <PageSubsetField doc={doc} value={pages} onChange={pages => setForm({ pages })} />
      {kind !== 'bates' && (
        <Row label="Start numbering at">
          <NumberField
            value={start}
            min={0}
            max={100_000}
            width={76}
            whole
            onChange={start => setForm({ start })}
          />
        </Row>
      )}
      {kind === 'header' && (
        <Row>
          <CheckBox
            label="Mirror left and right on even pages (for printed books)"
            value={choices.mirror}
            onChange={mirror => set({ mirror })}
          />
        </Row>
      )}
    </FormDialog>
  )
}

interface RowProps {
  choices: StampChoices
  set: (changed: Partial<StampChoices>) => void
}

const COLUMNS = ['Left', 'Center', 'Right']
/**
 * The second entry is optional and begins with a space, because it is drawn directly behind the
 * token.
 */
const FILL_INS = [
  ['{page}', ' page number'],
  ['{pages}', ' page count'],
  ['{roman}', ' i, ii, iii'],
  ['{date}'],
  ['{longdate}'],
  ['{time}'],
  ['{title}'],
  ['{author}'],
  ['{file}']
]

/**
 * Cuts `SLOTS` into two rows of three: entries 0 to 2 are the header and 3 to 5 the footer, each
 * from left to right. Another order in `SLOTS` would put texts under the wrong labels.
 */
function SlotRows({ choices: { slots }, set }: RowProps) {
  return (
    <>
      {['Header', 'Footer'].map((label, row) => (
        <Row key={label} label={label}>
          <div class="mark-slots">
            {SLOTS.slice(3 * row, 3 * row + 3).map((slot, column) => (
              <TextField
                key={slot}
                label={COLUMNS[column]!}
                placeholder={COLUMNS[column]}
                rows={2}
                value={slots[slot]}
                onChange={text => set({ slots: { ...slots, [slot]: text } })}
              />
            ))}
          </div>
        </Row>
      ))}
      <Row>
        <Hint>
          Fill-ins:{' '}
          {FILL_INS.map(([token, meaning], i) => (
            <span key={token}>
              {i > 0 && ' · '}
              <span class="mark-token" translate={false}>
                {token}
              </span>
              {meaning}
            </span>
          ))}
        </Hint>
      </Row>
    </>
  )
}

const FORMATS = [
  '{page}',
  'Page {page}',
  'Page {page} of {pages}',
  '{page} of {pages}',
  '{page} / {pages}',
  '- {page} -',
  '{roman}',
  '{ROMAN}'
]

function FormatRow({ doc, choices: { fmt }, set }: RowProps & { doc: Doc }) {
  // A sample for the first page: "Page {page} of {pages}" reads "Page 1 of 12" in a document of 12
  // pages, whatever number the marks start at.
  const values = { page: 1, pages: doc.count, doc, now: new Date() }
  // The current format may come from a stored request and not be in the list. It is added at the
  // end so that the select can show it, and the `Set` keeps a known one from appearing twice.
  const options = [...new Set([...FORMATS, fmt])].map(
    one => [one, fillTokens(one, values)] as const
  )
  return (
    <Row label="Format">
      <Select value={fmt} options={options} onChange={fmt => set({ fmt })} isName={() => true} />
    </Row>
  )
}

/**
 * The preview goes through `batesOf`, as the request does, so both use the same values: prefix
 * ABC, start 1 and six digits read ABC000001. The limits for digits are those that `formOfStored`
 * applies to stored marks.
 */
function BatesRows({ choices, set }: RowProps) {
  return (
    <>
      <Row label="Number">
        <span class="mark-field">
          <TextField
            label="Prefix"
            placeholder="Prefix"
            value={choices.prefix}
            onChange={prefix => set({ prefix })}
          />
        </span>
        <span class="mark-pair">
          Start
          <NumberField
            label="Start"
            value={choices.bstart}
            min={0}
            max={1_000_000_000}
            width={90}
            whole
            onChange={bstart => set({ bstart })}
          />
        </span>
        <span class="mark-pair">
          Digits
          <NumberField
            label="Digits"
            value={choices.digits}
            min={1}
            max={15}
            width={50}
            whole
            onChange={digits => set({ digits })}
          />
        </span>
        <span class="mark-field">
          <TextField
            label="Suffix"
            placeholder="Suffix"
            value={choices.suffix}
            onChange={suffix => set({ suffix })}
          />
        </span>
      </Row>
      <Row>
        <Hint>
          First page will read <b translate={false}>{batesNumber(batesOf(choices))}</b>. Bates
          numbers continue across documents: the next start number is remembered.
        </Hint>
      </Row>
    </>
  )
}

/**
 * `as const` keeps the letters as literal types, so they can index `margins`.
 */
const SIDES = [
  ['t', 'Top'],
  ['b', 'Bottom'],
  ['l', 'Left'],
  ['r', 'Right']
] as const
/** Twenty inches, in whichever unit they are typed. */
const MAX_MARGIN = 1440

/**
 * Margins are kept in points and only shown in the chosen unit. The limits of the font size match
 * those that `formOfStored` sets. When the color button hands back no color, black is used.
 */
function LookRows({ choices: { font, size, color, margins }, set }: RowProps) {
  const { units } = app.settings
  return (
    <>
      <Row label="Font">
        <Select value={font} options={STAMP_FONTS} onChange={font => set({ font })} />
        <NumberField
          label="Font size"
          value={size}
          min={4}
          max={72}
          step={0.5}
          suffix="pt"
          onChange={size => set({ size })}
        />
        <ColorButton
          label="Color"
          value={color}
          onPick={color => set({ color: color ?? '#000000' })}
        />
      </Row>
      <Row label={`Margins (${units})`}>
        {SIDES.map(([side, label]) => (
          <span key={side} class="mark-pair mark-margin">
            {label}
            <LengthField
              label={`${label} margin`}
              unit={units}
              value={margins[side]}
              min={0}
              max={MAX_MARGIN}
              onChange={points => set({ margins: { ...margins, [side]: points } })}
            />
          </span>
        ))}
      </Row>
    </>
  )
}
