// The editable box that lies over a page while its text is edited.
import { useLayoutEffect, useRef } from 'preact/hooks'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { stopTypingAhead } from '../../core/document/type-ahead'
import { isUnstorable } from '../../core/document/typing'
import { attempt } from '../../core/job'
import { ctl } from '../../viewer/controller'
import { screenMetrics } from '../blocks/standard-fonts'
import { editState } from '../tool/state'
import { cancelEdit, commitEdit } from './editing'
import { breakLine, leaveScript, type RichKind, richCmd } from './formatting'
import { closedSides, followPage, type LineRoom, lineRooms, shiftBreaks } from './line-ends'
import { renderRichRuns, rescaleRichSizes } from './rich-text'
import { matchingSpacing } from './screen-fit'
import {
  goToLineEnd,
  refocus,
  select,
  selectionOf,
  settleCaret,
  surface,
  syncRich,
  type
} from './surface'
import {
  ASCENT,
  baseLook,
  editorFont,
  editorLeft,
  editorWidth,
  runsFromRight,
  runsOf,
  type TextEdit
} from './text-edit'
import './text-edit-box.css'

/** What the tools draw over a page: the editor, when the open edit is on it. */
export function editorOn(doc: Doc, page: number, ppp: number) {
  const edit = editState.editing
  return edit?.doc === doc && edit.page === page && <TextEditBox edit={edit} ppp={ppp} />
}

const ALIGNS = ['start', 'center', 'right', 'justify']
const PADDING_PX = 2
/** Keeps rounding from breaking a line early. */
const SLACK_PX = 1
/** Where the focus may go without ending the edit. */
const COMPANIONS = '.text-edit-box, .edit-bar, .menu, .color-popover'

function TextEditBox({ edit, ppp }: { edit: TextEdit; ppp: number }) {
  const ref = useRef<HTMLDivElement>(null)
  const frame = useRef<HTMLDivElement>(null)
  const ends = useRef<HTMLDivElement>(null)
  const font = editorFont(edit)
  const spacing = edit.tracking ?? matchingSpacing(edit)
  const isFitting = useRef(false)
  const fit = () => {
    isFitting.current = false
    if (!frame.current) return
    const { style } = frame.current
    const { rooms, wider } = lineRooms(edit, editorWidth(edit), font, spacing)
    const width = editorWidth(edit) + wider
    style.width = `${width * ppp + 2 * PADDING_PX + SLACK_PX}px`
    style.left = `${editorLeft(edit, width) * ppp - PADDING_PX}px`
    closeOff(ends.current!, rooms, closedSides(edit), ppp)
  }
  const follow = () => void followPage(edit, fit)
  useLayoutEffect(() => {
    surface.ppp = ppp
    rescaleRichSizes(ref.current!, ppp, edit.size)
    fit()
    follow()
  })
  useLayoutEffect(() => attach(ref.current!, edit, ppp), [edit])

  const { box, size, lead, color, indent = 0 } = edit
  const { fontBoundingBoxAscent: ascent, fontBoundingBoxDescent: descent } = screenMetrics(
    '',
    font,
    100
  )
  // The first baseline stays where the page has it, whatever font and size the editor shows.
  const baseline = edit.block?.lines[0].base ?? box.y + ASCENT * size
  const top = baseline - size * (lead / 2 + (ascent - descent) / 200)
  const px = (points: number) => `${points * ppp}px`
  return (
    <div
      ref={frame}
      class={`text-edit-frame ${isLight(color) ? 'on-dark' : ''}`}
      style={{ top: `${top * ppp - PADDING_PX}px` }}
    >
      <div ref={ends} class="line-ends" />
      {/* biome-ignore lint/a11y/useSemanticElements: a textarea can't show words in looks of their own */}
      <div
        ref={ref}
        class="text-edit-box"
        role="textbox"
        aria-label="Text"
        aria-multiline="true"
        tabIndex={0}
        contentEditable
        dir={runsFromRight(edit) ? 'rtl' : 'auto'}
        style={{
          minHeight: `${Math.max(box.h, size * lead) * ppp + 2 * PADDING_PX}px`,
          paddingLeft: `${Math.max(0, -indent) * ppp + PADDING_PX}px`,
          fontFamily: font.faces,
          fontSize: px(size),
          fontWeight: font.bold ? 'bold' : 'normal',
          fontStyle: font.italic ? 'italic' : 'normal',
          lineHeight: px(size * lead),
          letterSpacing: px(spacing),
          textIndent: px(indent),
          textAlign: ALIGNS[edit.align],
          color
        }}
        onBeforeInput={event => {
          // What is typed during the commit would be lost without a sign.
          if (edit.isEnding) event.preventDefault()
        }}
        onInput={({ data }) => {
          const before = edit.text
          syncRich(edit)
          if (data?.startsWith(' ')) leaveScript(edit, data.length)
          shiftBreaks(edit, before)
          // Once a frame, however fast the letters come.
          if (!isFitting.current) requestAnimationFrame(fit)
          isFitting.current = true
          follow()
        }}
        onClick={() => settleCaret(edit)}
        onPaste={event => {
          event.preventDefault()
          const text = event.clipboardData?.getData('text/plain')
          if (text) type(text)
        }}
        onDrop={event => event.preventDefault()}
        onKeyDown={event => {
          event.stopPropagation()
          if (!event.isComposing && handleKey(event, edit)) event.preventDefault()
        }}
      />
    </div>
  )
}

/** Leaves each line of the editor its room. */
function closeOff(
  ends: HTMLElement,
  rooms: LineRoom[],
  sides: ('left' | 'right')[],
  ppp: number
): void {
  const wanted = sides.flatMap(side =>
    rooms.map(({ closed, height }) => {
      const width = (closed * ppp) / sides.length
      return `float:${side};clear:${side};width:${width.toFixed(2)}px;height:${height * ppp}px`
    })
  )
  while (ends.childElementCount > wanted.length) ends.lastElementChild!.remove()
  while (ends.childElementCount < wanted.length) ends.append(document.createElement('i'))
  const before = closedNow.get(ends) ?? []
  closedNow.set(ends, wanted)
  // Only what changes costs another layout.
  for (const [i, end] of (Array.from(ends.children) as HTMLElement[]).entries())
    if (before[i] !== wanted[i]) end.style.cssText = wanted[i]!
}

/** How the ends of the lines are styled. */
const closedNow = new WeakMap<HTMLElement, string[]>()

/** Fills the element and makes it the editing surface; returns what undoes that. */
function attach(element: HTMLElement, edit: TextEdit, ppp: number): () => void {
  surface.element = element
  renderRichRuns(element, runsOf(edit), baseLook(edit), ppp)
  document.execCommand('styleWithCSS', false, 'false')
  refocus(edit)
  if (edit.caret !== undefined) select(edit, edit.caret)
  edit.caret = undefined
  const typedAhead = stopTypingAhead()
  if (typedAhead) type(typedAhead)

  const ended = new AbortController()
  const { signal } = ended
  const commitIfLeft = () => {
    const isAway = !document.activeElement?.closest(COMPANIONS) && !app.menu
    const isPicking = document.querySelector('.color-popover')
    // The question may be about this text.
    const isAsked = app.dialogs.length > 0 && isUnstorable(edit.typing!)
    if (!signal.aborted && editState.editing === edit && isAway && !isPicking && !isAsked)
      void attempt(commitEdit)
  }
  // The press that opened the editor may still move the focus.
  const settling = setTimeout(() => {
    refocus(edit)
    document.addEventListener('focusout', () => setTimeout(commitIfLeft), { signal })
  })
  // The ribbon leaves the focus here, but its commands may undo the block or renumber its page.
  const commitIfOutside = ({ target }: PointerEvent) => {
    if (!(target as Element).closest(`${COMPANIONS}, .viewer`)) void attempt(commitEdit)
  }
  document.addEventListener('pointerdown', commitIfOutside, { signal, capture: true })
  document.addEventListener('selectionchange', () => selectionOf(edit), { signal })
  return () => {
    clearTimeout(settling)
    ended.abort()
    if (surface.element === element) surface.element = null
    // The keys go on to work on the pages.
    if (document.activeElement === element) ctl(edit.doc)?.el?.focus({ preventScroll: true })
  }
}

const SHORTCUTS: Record<string, RichKind> = {
  b: 'bold',
  i: 'italic',
  u: 'underline',
  'Shift+x': 'strike',
  '+': 'sup',
  'Shift++': 'sup',
  'Shift+=': 'sup',
  '=': 'sub'
}

function handleKey(
  { key, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent,
  edit: TextEdit
): boolean {
  const ctrl = ctrlKey || metaKey
  const kind = ctrl && !altKey && SHORTCUTS[(shiftKey ? 'Shift+' : '') + key.toLowerCase()]
  if (edit.isEnding) return true
  if (key === 'Escape') void attempt(cancelEdit)
  else if (key === 'Enter' && ctrl) void attempt(commitEdit)
  else if (key === 'Enter') altKey ? type('\n') : breakLine(edit)
  // Leaving the editor would end the edit. The page has no tabs, so one is as wide as a space.
  else if (key === 'Tab') ctrl || altKey || shiftKey || type('\t')
  else if (key === 'End' && !ctrl && !altKey) goToLineEnd(edit, shiftKey)
  else if (kind) richCmd(edit.doc, kind, true)
  else return false
  return true
}

function isLight(color: string): boolean {
  const [r, g, b] = [1, 3, 5].map(at => Number.parseInt(color.slice(at, at + 2), 16))
  return 0.299 * r + 0.587 * g + 0.114 * b > 200
}
