// The order in which screen readers read a page, what each part of it is, and what its pictures show.
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks'
import type { PagePart, StructChange, StructMove } from '../../../engine/structure/structure-types'
import { run } from '../../core/commands'
import { Button, IconButton, Modal, NumberField } from '../../core/controls'
import { Select } from '../../core/controls/form'
import { usePagePicture } from '../../core/controls/page-picture'
import type { DialogProps } from '../../core/dialogs'
import type { Doc } from '../../core/document/doc'
import { attempt } from '../../core/job'
import { plural } from '../../core/util'
import { ORDER_KINDS } from './tag-names'
import './reading-order-dialog.css'

/** The most that the page's picture takes of the dialog. */
const PICTURE = { w: 380, h: 520 }
const LEAST_FRAME_PX = 8
/** The width of a frame's number. */
const TAB_PX = 16

export function ReadingOrderDialog({ doc, close }: DialogProps & { doc: Doc }) {
  const [page, setPage] = useState(doc.view.page)
  /** Null for a document without a structure, undefined until that is known. */
  const [parts, setParts] = useState<PagePart[] | null>()
  const [marked, setMarked] = useState<string | null>(null)
  const isBusy = useRef(false)
  const list = useRef<HTMLOListElement>(null)
  /** The button of the last move, which keeps the keyboard's focus. */
  const pressed = useRef<{ ref: string; button: number } | null>(null)

  useEffect(() => {
    let isCurrent = true
    const read = async () => {
      const found = await doc.engine.call('pageParts', doc.id, page)
      if (isCurrent) setParts(found)
    }
    void attempt(read, 'Vellumora could not read the reading structure.')
    return () => {
      isCurrent = false
    }
  }, [doc, page, doc.info, doc.undoStack.at(-1)])

  useLayoutEffect(() => {
    if (!pressed.current) return
    const { ref, button } = pressed.current
    const row = list.current?.children[parts?.findIndex(part => part.ref === ref) ?? -1]
    const buttons = [...(row?.querySelectorAll('button') ?? [])]
    const next = buttons[button]?.disabled ? buttons[1 - button] : buttons[button]
    pressed.current = null
    next?.focus()
  }, [parts])

  const change = async (changes: StructChange[], moves: StructMove[] = []) => {
    if (isBusy.current) return
    isBusy.current = true
    const work = () => doc.engine.call('changeStructure', doc.id, changes, moves)
    await attempt(
      () => doc.change('Change the reading structure', work, []),
      'Vellumora could not change the reading structure.'
    )
    isBusy.current = false
  }
  const move = (part: PagePart, way: 'earlier' | 'later') => {
    const by = part[way]
    if (!by) return
    pressed.current = { ref: part.ref, button: way === 'earlier' ? 0 : 1 }
    return change([], [by])
  }
  const addTags = () => {
    close()
    run('a11y-autotag')
  }

  const count = parts?.length ?? 0
  return (
    <Modal
      title="Reading order"
      icon="list-ordered"
      size="wide"
      onClose={() => close()}
      footer={
        <>
          <span class="form-extra" aria-live="polite">
            {parts === undefined
              ? 'Reading the structure…'
              : `${plural(count, 'part')} on this page, read in this order`}
          </span>
          <Button label="Done" kind="main" onClick={() => close()} />
        </>
      }
    >
      {parts === null ? (
        <div class="order-none">
          <p>This file has no reading structure yet.</p>
          <Button label="Add tags automatically" onClick={addTags} />
        </div>
      ) : (
        <div class="order-dialog">
          <div>
            <PagePicture doc={doc} page={page} parts={parts ?? []} marked={marked} />
            {doc.count > 1 && (
              <div class="order-page">
                Page
                <NumberField
                  label="Page"
                  value={page + 1}
                  min={1}
                  max={doc.count}
                  whole
                  width={64}
                  onChange={number => setPage(number - 1)}
                />
              </div>
            )}
          </div>
          {parts && !count && <p>Nothing on this page is in the reading structure.</p>}
          <ol class="order-parts" ref={list}>
            {parts?.map((part, i) => (
              <li
                key={part.ref}
                onPointerEnter={() => setMarked(part.ref)}
                onPointerLeave={() => setMarked(null)}
                onFocusCapture={() => setMarked(part.ref)}
              >
                <b>{i + 1}</b>
                <Select
                  label={`What part ${i + 1} is`}
                  value={part.s}
                  options={kindsFor(part.s)}
                  onChange={s => change([{ ref: part.ref, s }])}
                />
                {part.s === 'Figure' ? (
                  <Description
                    label={`Description of picture ${i + 1}`}
                    text={part.alt}
                    onChange={alt => change([{ ref: part.ref, alt }])}
                  />
                ) : (
                  <span class="order-text" title={part.text} translate={!part.text}>
                    {part.text || '(nothing to read)'}
                  </span>
                )}
                <IconButton
                  icon="arrow-up"
                  label={`Read part ${i + 1} earlier`}
                  disabled={!part.earlier}
                  onClick={() => move(part, 'earlier')}
                />
                <IconButton
                  icon="arrow-down"
                  label={`Read part ${i + 1} later`}
                  disabled={!part.later}
                  onClick={() => move(part, 'later')}
                />
              </li>
            ))}
          </ol>
        </div>
      )}
    </Modal>
  )
}

function kindsFor(type: string): readonly (readonly [type: string, name: string])[] {
  return ORDER_KINDS.some(([known]) => known === type)
    ? ORDER_KINDS
    : [[type, type], ...ORDER_KINDS]
}

interface DescriptionProps {
  label: string
  text: string
  onChange: (text: string) => void
}

/** A text that counts once the field is left. */
function Description({ label, text, onChange }: DescriptionProps) {
  return (
    <input
      type="text"
      class="text-field"
      aria-label={label}
      placeholder="Describe the picture for people who cannot see it"
      defaultValue={text}
      onBlur={({ currentTarget: { value } }) => value.trim() !== text && onChange(value)}
      onKeyDown={event => event.key === 'Enter' && event.currentTarget.blur()}
    />
  )
}

interface PictureProps {
  doc: Doc
  page: number
  parts: PagePart[]
  /** The ref of the part that is pointed at. */
  marked: string | null
}

/** The page with a numbered frame around each part. */
function PagePicture({ doc, page, parts, marked }: PictureProps) {
  const { w, h } = doc.pages[page]!
  const scale = Math.min(1, PICTURE.w / w, PICTURE.h / h)
  const canvas = usePagePicture(doc, page, scale)
  const frameOf = ({ x, y, w, h }: NonNullable<PagePart['box']>) => ({
    left: `${x * scale}px`,
    top: `${y * scale}px`,
    width: `${Math.max(LEAST_FRAME_PX, w * scale)}px`,
    height: `${Math.max(LEAST_FRAME_PX, h * scale)}px`
  })
  return (
    <div
      class="order-picture"
      role="img"
      aria-label={`Page ${page + 1} with its parts numbered`}
      style={{ width: `${w * scale}px`, height: `${h * scale}px` }}
    >
      <canvas ref={canvas} />
      {parts.map(
        ({ ref, box }, i) =>
          box && (
            <i
              key={ref}
              class={`${ref === marked ? 'order-marked' : ''} ${box.x * scale < TAB_PX ? 'order-inside' : ''}`}
              style={frameOf(box)}
            >
              <b>{i + 1}</b>
            </i>
          )
      )}
    </div>
  )
}
