// The ink preview: a page as its four printing inks, with the amounts under the pointer.
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks'
import type { InkPlates } from '../../../engine/colour/ink-plates'
import { Button, CheckBox, Modal, NumberField } from '../../core/controls'
import type { Doc } from '../../core/document/doc'
import { sentenceOf } from '../../core/errors'
import { attempt } from '../../core/job'
import { INKS, inksAt, printedPixels } from './inks'
import { ProfilePick } from './profile-pick'
import { colorOptions, colorSettings, rememberColors } from './profiles'
import './separations-dialog.css'

const ALL_INKS = INKS.map(() => true)

/** The page's size in points, and its pixels per point in the preview. */
function sizeOf(doc: Doc, page: number) {
  const { w, h } = doc.pages[page]!
  return { w, h, scale: Math.min(1.4, 560 / w, 620 / h) }
}

interface Separated {
  page: number
  profilePath: string | null
  plates?: InkPlates
  /** Why there are no plates. */
  failure?: string
}

/** The latest answer, which stays in view until the next one is there. */
function useSeparated(doc: Doc, page: number, profilePath: string | null): Separated | undefined {
  const [separated, setSeparated] = useState<Separated>()
  // One request at a time: who leafs through the pages waits only for the last.
  const turn = useRef(Promise.resolve())
  useEffect(() => {
    let isCurrent = true
    const separate = async () => {
      // The profile's picker says why it can't be read; the plain formula serves meanwhile.
      const options = await colorOptions({ profilePath, keepBlack: false }).catch(() => null)
      const scale = sizeOf(doc, page).scale * Math.min(2, Math.max(1, devicePixelRatio))
      return { plates: await doc.engine.call('inkPlates', doc.id, page, scale, options) }
    }
    turn.current = turn.current.then(async () => {
      if (!isCurrent) return
      const answer = await separate().catch(error => ({ failure: sentenceOf(error) }))
      if (isCurrent) setSeparated({ page, profilePath, ...answer })
    })
    return () => {
      isCurrent = false
    }
  }, [doc, page, profilePath])
  return separated
}

export function SeparationsDialog({ doc, close }: { doc: Doc; close: () => void }) {
  const [page, setPage] = useState(doc.view.page)
  const [profilePath, setProfilePath] = useState(colorSettings().profilePath)
  const [shown, setShown] = useState(ALL_INKS)
  const [limit, setLimit] = useState(300)
  const [warns, setWarns] = useState(false)
  /** As parts of the page's width and height. */
  const [pointer, setPointer] = useState<[across: number, down: number] | null>(null)
  const canvas = useRef<HTMLCanvasElement>(null)

  const separated = useSeparated(doc, page, profilePath)
  const plates = separated?.plates
  const isReady = separated?.page === page && separated.profilePath === profilePath
  const { w, h, scale } = sizeOf(doc, separated?.page ?? page)

  useLayoutEffect(() => {
    if (!plates) return
    const pixels = printedPixels(plates, shown, warns ? limit : null)
    canvas.current?.getContext('2d')?.putImageData(new ImageData(pixels, plates.w), 0, 0)
  }, [plates, shown, warns, limit])

  useLayoutEffect(() => {
    const inkAt = (x: number, y: number) =>
      plates && isReady ? inksAt(plates, x / w, y / h) : null
    Object.assign(window, { __inkAt: inkAt })
    return () => void Reflect.deleteProperty(window, '__inkAt')
  }, [plates, isReady, w, h])

  const point = (event: PointerEvent) => {
    const box = canvas.current!.getBoundingClientRect()
    setPointer([(event.clientX - box.left) / box.width, (event.clientY - box.top) / box.height])
  }
  const chooseProfile = (path: string | null) => {
    setProfilePath(path)
    return attempt(() => rememberColors({ profilePath: path }))
  }
  const percents =
    plates && pointer && inksAt(plates, ...pointer).map(value => Math.round(value / 2.55))

  return (
    <Modal
      title="Ink preview"
      icon="layers"
      size="wide"
      onClose={close}
      footer={
        <>
          <span class="separations-note">
            Worked out from the colors on screen through the print color profile: a guide, not the
            print shop's proof. Print colors (CMYK) and grays in the file count as they are.
          </span>
          <Button label="Close" onClick={close} />
        </>
      }
    >
      <div class="separations">
        <div class="separations-desk" aria-busy={!isReady}>
          {separated?.failure ? (
            <p role="alert">{separated.failure}</p>
          ) : (
            <canvas
              ref={canvas}
              role="img"
              aria-label="The page as printing inks"
              width={plates?.w ?? Math.round(w * scale)}
              height={plates?.h ?? Math.round(h * scale)}
              style={{ maxWidth: `min(100%, ${Math.round(w * scale)}px)` }}
              onPointerMove={point}
              onPointerLeave={() => setPointer(null)}
            />
          )}
        </div>
        <div class="separations-controls">
          <h3>Print color profile</h3>
          <ProfilePick path={profilePath} onChange={chooseProfile} />
          <h3>Inks</h3>
          <InkList shown={shown} onChange={setShown} percents={percents} />
          <p class="separations-total">
            {percents
              ? `Total ink here: ${percents.reduce((a, b) => a + b)}%`
              : 'Point at the page to see the ink there.'}
          </p>
          <div class="separations-row">
            <CheckBox label="Show where the total ink is over" value={warns} onChange={setWarns} />
            <NumberField
              label="Total ink limit"
              value={limit}
              min={100}
              max={400}
              step={10}
              suffix="%"
              onChange={setLimit}
            />
          </div>
          {doc.pages.length > 1 && (
            <div class="separations-row">
              <span>Page</span>
              <NumberField
                label="Page"
                value={page + 1}
                min={1}
                max={doc.pages.length}
                whole
                onChange={number => setPage(number - 1)}
              />
            </div>
          )}
        </div>
      </div>
    </Modal>
  )
}

interface InkListProps {
  shown: boolean[]
  onChange: (shown: boolean[]) => void
  percents?: number[] | null
}

function InkList({ shown, onChange, percents }: InkListProps) {
  const presets = [
    { label: 'All', tip: undefined, inks: ALL_INKS },
    ...INKS.map(([key, name], i) => ({
      label: key.toUpperCase(),
      tip: `${name} alone`,
      inks: INKS.map((_, k) => k === i)
    }))
  ]
  return (
    <>
      <div>
        {INKS.map(([key, name, color], i) => (
          <div key={key} class="separations-ink">
            <span class="separations-swatch" style={{ background: `rgb(${color.join(' ')})` }} />
            <CheckBox
              label={name}
              value={!!shown[i]}
              onChange={on => onChange(shown.with(i, on))}
            />
            <span class="separations-percent">{percents && `${percents[i]}%`}</span>
          </div>
        ))}
      </div>
      <div class="segmented">
        {presets.map(({ label, tip, inks }) => {
          const isOn = inks.every((on, i) => on === shown[i])
          return (
            <button
              key={label}
              type="button"
              class={isOn ? 'on' : ''}
              aria-pressed={isOn}
              aria-label={tip}
              data-tip={tip}
              onClick={() => onChange(inks)}
            >
              {label}
            </button>
          )
        })}
      </div>
    </>
  )
}
