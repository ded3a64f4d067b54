// The rows of the signing dialog that say what the signature's box shows.
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks'
import { app } from '../../core/app'
import { Button, CheckBox } from '../../core/controls'
import { Hint, Row, Select } from '../../core/controls/form'
import { sentenceOf } from '../../core/errors'
import { dataUrlBytes } from '../../core/files/pictures'
import { attempt } from '../../core/job'
import { basename } from '../../core/util'
import { velm } from '../../core/velm'
import { pictureCanvas } from '../pad/ink'
import { drawSignaturePreview, PREVIEW, signaturePicture } from './box-preview'
import { type BoxText, boxLines, type SignLook } from './sign-request'

/**
 * The first of each pair is a key of `look.show`, the second its label.
 */
const LINES = [
  ['name', 'Name'],
  ['date', 'Date'],
  ['reason', 'Reason'],
  ['location', 'Location']
] as const

interface LookProps {
  look: SignLook & BoxText
  /** The signer's name. */
  who: string
  /**
   * Takes a patch that the dialog merges one level deep. `show` is replaced whole, so a change to
   * one tick has to carry the other three along.
   */
  onChange: (look: Partial<SignLook>) => void
}

export function LookRows({ look, who, onChange }: LookProps) {
  const { show, pic, logo } = look
  // The value is the saved signature's id and the number is just its place among those of kind
  // `sign`, so deleting one renumbers the labels but not the choice. A `pic` that isn't in this
  // list shows as "No picture".
  const pictures: [string, string][] = [
    ['', 'No picture'],
    ...app.settings.signatures
      .filter(({ kind }) => kind === 'sign')
      .map(({ id }, at): [string, string] => [id, `Saved signature ${at + 1}`]),
    ['name', 'My name, written large'],
    ['logo', 'A logo or other picture']
  ]
  const chooseLogo = async () => {
    const filters = [{ name: 'Pictures', extensions: ['png', 'jpg', 'jpeg'] }]
    const [path] = await velm.openDialog({ title: 'Choose a picture', filters })
    // Without a path the earlier logo stays.
    if (path) onChange({ logo: path })
  }
  return (
    <>
      <Row label="Box shows">
        {LINES.map(([line, label]) => (
          <CheckBox
            key={line}
            label={label}
            value={show[line]}
            onChange={on => onChange({ show: { ...show, [line]: on } })}
          />
        ))}
      </Row>
      <Row label="Picture">
        <Select
          value={pictures.some(([id]) => id === pic) ? pic : ''}
          options={pictures}
          onChange={pic => onChange({ pic })}
        />
        {pic === 'logo' && (
          <Button label={logo ? basename(logo) : 'Choose…'} onClick={() => attempt(chooseLogo)} />
        )}
      </Row>
      <Row label="Looks like">
        <Preview look={look} who={who} />
        <SavedLooks look={{ show, pic, logo }} onChange={onChange} />
      </Row>
    </>
  )
}

/**
 * Works in two steps: an effect loads the picture when its source or the name changes, and each
 * render draws the box anew with the picture at hand. Typing a reason therefore redraws the text
 * without decoding the picture again.
 */
function Preview({ look, who }: Omit<LookProps, 'onChange'>) {
  const canvas = useRef<HTMLCanvasElement>(null)
  const [picture, setPicture] = useState<HTMLCanvasElement | null>(null)
  const [problem, setProblem] = useState('')
  useEffect(() => {
    let isWanted = true
    // Sets both states together: a success clears the old problem, and a failure clears the old
    // picture, so the box doesn't keep showing one that no longer applies.
    const show = (picture: HTMLCanvasElement | null, problem = '') => {
      // A slow picture may arrive after another was chosen or the dialog has closed.
      if (!isWanted) return
      setPicture(picture)
      setProblem(problem)
    }
    signaturePicture(look, who)
      .then(url => (url ? pictureCanvas(dataUrlBytes(url)) : null))
      .then(show, failure => show(null, sentenceOf(failure)))
    return () => {
      isWanted = false
    }
  }, [look.pic, look.logo, who])
  const lines = boxLines(look, who, new Date().toLocaleDateString())
  // It has no dependency list on purpose: `lines` is a new array on each render. As a layout
  // effect it draws before the browser paints, so no empty canvas is seen.
  useLayoutEffect(() => drawSignaturePreview(canvas.current!, lines, picture))
  return (
    <>
      <canvas
        class="sign-preview"
        ref={canvas}
        style={{ width: `${PREVIEW.w}px`, height: `${PREVIEW.h}px` }}
        role="img"
        aria-label={lines.join('. ')}
      />
      {problem && <Hint wrong>{problem}</Hint>}
    </>
  )
}

/**
 * The looks are read from the settings once, when this mounts; after that the state is what the
 * list shows. A look holds just `show`, `pic` and `logo`, as `LookRows` passes them, so the reason
 * and the location aren't part of it.
 */
function SavedLooks({ look, onChange }: { look: SignLook; onChange: LookProps['onChange'] }) {
  const [looks, setLooks] = useState(
    () => app.toolProps('sign-digital', { looks: {} as Record<string, SignLook> }).looks
  )
  const [chosen, setChosen] = useState('')
  const keep = async (looks: Record<string, SignLook>, name: string) => {
    // Stored first: if that fails, the list and the selection stay as they were and the failure
    // goes to `attempt`.
    await app.setToolProps('sign-digital', { looks })
    setLooks(looks)
    setChosen(name)
  }
  const save = async () => {
    // Offers the name of the chosen look, so confirming it unchanged replaces that look.
    const typed = await app.prompt('Save look', 'Name for this look', chosen || 'My signature')
    const name = typed?.trim()
    // A blank name is dropped, since the empty string stands for "Saved looks…" in the list.
    if (name) await keep({ ...looks, [name]: look }, name)
  }
  const remove = () => {
    // Copies the looks without the chosen one; the state object itself isn't changed.
    const { [chosen]: _, ...others } = looks
    return keep(others, '')
  }
  const names = Object.keys(looks)
  return (
    <span class="sign-looks">
      <Select
        label="Saved looks"
        value={chosen}
        options={[['', 'Saved looks…'], ...names.map(name => [name, name] as const)]}
        isName={Boolean}
        disabled={!names.length}
        onChange={name => {
          setChosen(name)
          // Going back to "Saved looks…" just clears the selection, and the look in the dialog
          // stays. Later edits don't alter a saved look until it is saved again.
          if (name) onChange(looks[name])
        }}
      />
      <Button label="Save this look…" onClick={() => attempt(save)} />
      {chosen && <Button label="Delete look" onClick={() => attempt(remove)} />}
    </span>
  )
}
