// The signature pad: a hand signature or initials, saved earlier, typed, drawn or taken from a picture.
import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'preact/hooks'
import { app } from '../../core/app'
import { Button, CheckBox, IconButton, Modal, Segmented } from '../../core/controls'
import { TextField } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import { PICTURE_EXTENSIONS } from '../../core/files/filters'
import { attempt } from '../../core/job'
import { useRedraw } from '../../core/redraw'
import type { SavedSignature } from '../../core/settings'
import { fileBytes, uid } from '../../core/util'
import { velm } from '../../core/velm'
import { DrawingArea } from './drawing-area'
import { loadHandwriting, SIGN_FONTS, typedSignature } from './handwriting'
import { pictureCanvas, trimInkCanvas, withoutPaper } from './ink'
import { deleteSignature, keepSignature } from './saved-signatures'
import './pad-dialog.css'

/**
 * The keys are used as CSS colours, and their order is that of the swatches.
 */
const SIGN_INKS = { '#000000': 'Black', '#1f3a93': 'Navy', '#0b5394': 'Blue', '#a61c00': 'Red' }

/**
 * `h` is the height in points that `trimInkCanvas` gives the result; the width follows from the
 * shape of the ink.
 */
const KINDS = {
  sign: { noun: 'signature', placeholder: 'Your full name', h: 34 },
  initials: { noun: 'initials', placeholder: 'Your initials', h: 24 }
}

/**
 * "Saved" has to stay first, because the dialog drops it by slicing off the first entry.
 */
const TABS = ['Saved', 'Type', 'Draw', 'Picture'] as const

/**
 * Takes each character that has no other non-space before it: "jane doe" gives "JD", and a blank
 * name gives an empty string. The `u` flag keeps characters outside the basic plane whole.
 */
const initialsOf = (name: string) => (name.match(/(?<!\S)\S/gu) ?? []).join('').toUpperCase()

type PadProps = DialogProps<SavedSignature> & Pick<SavedSignature, 'kind'>

/**
 * A saved signature closes the dialog as it is. The other three tabs each lead to a canvas, which
 * `use` cuts to its ink and turns into a new signature.
 */
export function SignatureDialog({ kind, close }: PadProps) {
  const { noun, placeholder, h } = KINDS[kind]
  const { author, signatures } = app.settings
  const saved = signatures.filter(signature => signature.kind === kind)
  const tabs = TABS.slice(saved.length ? 0 : 1)
  const [wanted, setTab] = useState(tabs[0])
  // Deleting the last saved signature removes the "Saved" tab while it is still the wanted one;
  // the dialog then falls back to "Type".
  const tab = tabs.includes(wanted) ? wanted : tabs[0]
  const [text, setText] = useState(kind === 'sign' ? author : initialsOf(author))
  const [font, setFont] = useState(SIGN_FONTS[0].font)
  const [ink, setInk] = useState('#000000')
  const [photo, setPhoto] = useState<HTMLCanvasElement | null>(null)
  const [cleans, setCleans] = useState(true)
  const [keeps, setKeeps] = useState(true)
  const drawing = useRef<HTMLCanvasElement>(null)
  // `withoutPaper` returns a new canvas and leaves the photo alone, so unticking the box brings
  // the original back. The memo spares going through all pixels on each render.
  const picture = useMemo(() => photo && (cleans ? withoutPaper(photo) : photo), [photo, cleans])
  const redraw = useRedraw()
  // Starts loading the faces early, for the style buttons; `typedSignature` later waits for the
  // same promise.
  useEffect(() => void attempt(loadHandwriting), [])

  const use = async () => {
    const canvas =
      tab === 'Type'
        ? await typedSignature(text.trim(), font, ink)
        : tab === 'Draw'
          ? drawing.current
          : picture
    // Null stands for no canvas, as before a photo is chosen, and for one without ink, as after
    // typing only spaces. Both end in the toast and leave the dialog open.
    const trimmed = canvas && trimInkCanvas(canvas, h)
    if (!trimmed) return app.toast(`Make your ${noun} first.`)
    const made = { id: uid(), kind, ...trimmed }
    // The caller gets the signature at once and doesn't wait for it to be stored.
    close(made)
    if (keeps) await keepSignature(made)
  }
  const remove = async (gone: SavedSignature) => {
    await deleteSignature(gone)
    // The list is read from app.settings during render and is not state of this component, so the
    // deletion has to ask for a new render.
    redraw()
  }
  const choosePhoto = async () => {
    const filters = [{ name: 'Pictures', extensions: PICTURE_EXTENSIONS }]
    const [path] = await velm.openDialog({ title: `Picture of your ${noun}`, filters })
    // Without a path the picture chosen before stays.
    if (path) setPhoto(await pictureCanvas(await fileBytes(path)))
  }
  const enter = (event: KeyboardEvent) => {
    // While an input method is composing, Enter confirms the characters and must not finish the
    // signature.
    if (event.key !== 'Enter' || event.isComposing) return
    event.preventDefault()
    void attempt(use)
  }

  // The "Saved" tab needs neither the checkbox nor the main button, since a click on a signature
  // there already uses it.
  const footer = (
    <>
      {tab !== 'Saved' && (
        <span class="form-extra">
          <CheckBox
            label={
              kind === 'sign'
                ? 'Save this signature for next time'
                : 'Save these initials for next time'
            }
            value={keeps}
            onChange={setKeeps}
          />
        </span>
      )}
      <Button label="Cancel" onClick={close} />
      {tab !== 'Saved' && <Button label="Use it" kind="main" onClick={() => attempt(use)} />}
    </>
  )
  return (
    <Modal title={`Your ${noun}`} icon="signature" size="mid" footer={footer} onClose={close}>
      <div class="pad">
        <div class="pad-line">
          <Segmented
            label={`Source of your ${noun}`}
            value={tab}
            options={tabs.map(name => [name, name] as const)}
            onChange={setTab}
          />
          {(tab === 'Type' || tab === 'Draw') && <Inks value={ink} onChange={setInk} />}
        </div>
        {tab === 'Saved' && (
          <>
            <SavedList saved={saved} onUse={close} onDelete={gone => attempt(() => remove(gone))} />
            <div class="pad-line">
              <Button label="Make a new one" icon="plus" onClick={() => setTab('Type')} />
            </div>
          </>
        )}
        {tab === 'Type' && (
          <>
            {/* biome-ignore lint/a11y/noStaticElementInteractions: it hears the keys of its field */}
            <div class="pad-line" onKeyDown={enter}>
              <TextField
                label={placeholder}
                placeholder={placeholder}
                value={text}
                onChange={setText}
              />
            </div>
            <Styles text={text.trim() || 'Your name'} ink={ink} value={font} onChange={setFont} />
          </>
        )}
        {tab === 'Draw' && <DrawingArea canvas={drawing} ink={ink} />}
        {tab === 'Picture' && (
          <>
            {picture ? (
              <Shown picture={picture} />
            ) : (
              <p class="pad-empty">{`Choose a photo or scan of your ${noun} on white paper.`}</p>
            )}
            <div class="pad-line">
              <CheckBox label="Remove the white background" value={cleans} onChange={setCleans} />
              <Button
                label={photo ? 'Choose another…' : 'Choose a picture…'}
                onClick={() => attempt(choosePhoto)}
              />
            </div>
          </>
        )}
      </div>
    </Modal>
  )
}

/**
 * The parent holds the value; Inks and Styles show it and report clicks.
 */
interface Choice {
  value: string
  onChange: (value: string) => void
}

function Inks({ value, onChange }: Choice) {
  return (
    <span class="pad-inks">
      Ink
      {Object.entries(SIGN_INKS).map(([ink, name]) => (
        <button
          key={ink}
          type="button"
          class={ink === value ? 'color-swatch on' : 'color-swatch'}
          style={{ background: ink }}
          title={name}
          aria-label={`${name} ink`}
          aria-pressed={ink === value}
          onClick={() => onChange(ink)}
        />
      ))}
    </span>
  )
}

function Styles({ text, ink, value, onChange }: Choice & { text: string; ink: string }) {
  // Elsewhere the Windows faces would fall back to others in their list and could repeat a style.
  // That leaves two choices, which get the "pad-few" layout, against four on Windows.
  const fonts = SIGN_FONTS.filter(font => !font.needsWindows || app.info.platform === 'win32')
  return (
    <div class={fonts.length > 2 ? 'pad-choices' : 'pad-choices pad-few'}>
      {fonts.map(({ font }, at) => (
        <button
          key={font}
          type="button"
          class="pad-paper pad-style"
          translate={false}
          style={{ fontFamily: font, color: ink }}
          aria-label={`Style ${at + 1}`}
          aria-pressed={font === value}
          onClick={() => onChange(font)}
        >
          {text}
        </button>
      ))}
    </div>
  )
}

interface SavedListProps {
  saved: SavedSignature[]
  onUse: (signature: SavedSignature) => void
  onDelete: (signature: SavedSignature) => void
}

/**
 * The last signature in the list carries the data-focus mark. For the others `|| undefined` leaves
 * the attribute out, where `false` would be written as text.
 */
function SavedList({ saved, onUse, onDelete }: SavedListProps) {
  return (
    <div class="pad-choices">
      {saved.map(signature => (
        <div key={signature.id} class="pad-saved">
          <button
            type="button"
            class="pad-paper"
            title="Use this one"
            data-focus={signature === saved.at(-1) || undefined}
            onClick={() => onUse(signature)}
          >
            <img src={signature.data} alt="Use this one" />
          </button>
          <IconButton icon="trash" label="Delete" onClick={() => onDelete(signature)} />
        </div>
      ))}
    </div>
  )
}

function Shown({ picture }: { picture: HTMLCanvasElement }) {
  const frame = useRef<HTMLDivElement>(null)
  // The picture is a finished canvas element and not something Preact renders, so it is put into
  // the frame by hand. As a layout effect this happens before the browser paints, and a new
  // picture replaces the old one.
  useLayoutEffect(() => frame.current!.replaceChildren(picture), [picture])
  return <div class="pad-paper pad-picture" ref={frame} />
}
