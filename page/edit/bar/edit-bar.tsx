// The strip over the pages while content is edited: the look of text, the style of shapes, and a hint.
import { useEffect, useRef } from 'preact/hooks'
import { friendlyFont } from '../../../common/font-names'
import { app } from '../../core/app'
import {
  Button,
  IconButton,
  openByKey,
  openColorPopover,
  type PickColor,
  scrollAcross,
  takeComma,
  typedNumber
} from '../../core/controls'
import { Icon } from '../../core/controls/icon'
import type { IconName } from '../../core/controls/icons'
import { marks } from '../../core/controls/marks'
import { StripEnds } from '../../core/controls/strip'
import type { Doc } from '../../core/document/doc'
import { attempt } from '../../core/job'
import { setTool } from '../../viewer/tools/tools'
import { STD_FAMS } from '../blocks/standard-fonts'
import { familiesNow, systemFonts } from '../fonts/fonts'
import { commitEdit } from '../text/editing'
import { applyStyle, type RichKind, richCmd, toggleList } from '../text/formatting'
import { refocus } from '../text/surface'
import { OWN_FONTS, type TextStyle } from '../text/text-edit'
import { deleteSel, shapeStyle, THICKNESSES } from '../tool/selection'
import { editState, isStraightText } from '../tool/state'
import { spacingMenu } from './spacing-menu'
import './edit-bar.css'

const WORD_LOOKS: [RichKind, IconName, string][] = [
  ['underline', 'underline', 'Underline (Ctrl+U)'],
  ['strike', 'strikethrough', 'Strikethrough (Ctrl+Shift+X)'],
  ['sup', 'superscript', 'Raised, like the 2 in x² (Ctrl+Shift+=)'],
  ['sub', 'subscript', 'Lowered, like the 2 in H₂O (Ctrl+=)']
]
/**
 * A place in this list is the align value that applyStyle gets: 0 is left, 3 is justified.
 * Changing the order would change what the buttons do.
 */
const ALIGNMENTS: [IconName, string][] = [
  ['text-align-start', 'Left'],
  ['text-align-center', 'Center'],
  ['text-align-end', 'Right'],
  ['text-align-justify', 'Justified (both edges straight)']
]
/**
 * Used twice: as the field's limits, which don't stop anyone from typing a number outside them,
 * and in the check before a size is applied.
 */
const [MIN_SIZE, MAX_SIZE] = [4, 400]

/**
 * Chooses the controls from what is edited or selected. Text controls also show when nothing is
 * selected, and then set the style kept in editState. A selection of pictures alone gets neither
 * text nor shape controls, just the delete button.
 */
export function EditBar({ doc }: { doc: Doc }) {
  // The list of fonts arrives later, so the interface is told to redraw then. The void matters: an
  // effect's return value is taken as its clean-up function, and a promise isn't one.
  useEffect(() => void systemFonts().then(() => app.notify()), [])
  const { editing, sels } = editState
  // Every selected item has to be a path, whereas one text among the items is enough for the text
  // controls. A text and a path together therefore show text controls only.
  const isShapes = !editing && sels.length > 0 && sels.every(({ kind }) => kind === 'path')
  const isText = !!editing || !sels.length || sels.some(({ kind }) => kind === 'text')
  const hint = hintText()
  const strip = useRef<HTMLDivElement>(null)
  return (
    <div
      class="edit-bar"
      role="toolbar"
      aria-label="Editing"
      onMouseDown={event => {
        // The editor keeps its caret and selection while the buttons are used.
        if (!(event.target as Element).closest('select, input')) event.preventDefault()
      }}
    >
      <div class="edit-bar-strip">
        <div ref={strip} class="edit-bar-controls" onWheel={scrollAcross}>
          {isText && <TextControls doc={doc} />}
          {isShapes && <ShapeControls doc={doc} />}
          {!editing && sels.length > 0 && (
            <IconButton
              icon="trash"
              label="Delete (Del)"
              onClick={() => attempt(() => deleteSel(doc))}
            />
          )}
          <hr />
        </div>
        <StripEnds strip={strip} drawn={hint} />
      </div>
      <span class="edit-bar-hint" role="status" title={hint}>
        {hint}
      </span>
      {editing && (
        <span title="Finish (Ctrl+Enter)">
          <Button kind="main" icon="check" label="Done" onClick={() => attempt(commitEdit)} />
        </span>
      )}
      <IconButton icon="x" label="Stop editing" onClick={() => setTool('select')} />
    </div>
  )
}

/** Where a menu or pop-up opens under the clicked control. */
function below({ currentTarget }: MouseEvent): [x: number, y: number] {
  // An event has its currentTarget only while it is being handled, so this must be called directly
  // in the handler, not after an await. The menu opens 4 pixels below the control's left corner.
  const { left, bottom } = (currentTarget as Element).getBoundingClientRect()
  return [left, bottom + 4]
}

/**
 * Takes the colour and what to do with a choice, and returns the click handler. With allowNone the
 * choice can also be no colour, which onPick receives as null.
 */
const pickColor =
  (color: string | null, allowNone: boolean, onPick: PickColor) => (event: MouseEvent) =>
    openColorPopover(...below(event), color, allowNone, onPick, event.currentTarget as Element)

/**
 * Shows the look of the text being edited, or else the style in editState, and sends changes
 * through apply. Bold and italic take another way while editing, so that they can affect just the
 * selected words.
 */
function TextControls({ doc }: { doc: Doc }) {
  const { editing, sel } = editState
  const look = editing ?? editState.style
  // The block whose own font can be kept: the edited one, or a selected text that is straight.
  // When it is null, the entry "Same as the text" and, outside editing, the spacing button are
  // left out.
  const block = editing ? editing.block : isStraightText(sel) ? sel : null
  const apply = (style: Partial<TextStyle>) => attempt(() => applyStyle(doc, style))
  // Rounded to one decimal, so 11.96 shows as 12 and 10.54 as 10.5. The text is also the size
  // field's key.
  const size = String(Math.round(look.size * 10) / 10)
  // The standard families have their own group in the list, so they are taken out here and don't
  // appear twice.
  const families = familiesNow().filter(family => !STD_FAMS.includes(family))
  const ownFont = block && friendlyFont(block.pdfFont)
  // While editing, richCmd decides what the click changes. Otherwise the click sets the opposite
  // of the current look. The label's first letter doubles as the shortcut, as in Ctrl+B for Bold.
  const face = (kind: 'bold' | 'italic', label: string) => (
    <IconButton
      icon={kind}
      label={editing ? `${label} (Ctrl+${label[0]}): the selected words, or the whole box` : label}
      on={look[kind]}
      onClick={() => (editing ? richCmd(doc, kind) : apply({ [kind]: !look[kind] }))}
    />
  )
  // The font list falls back to the first standard family when the look says OWN_FONTS but no
  // block is there, because that option is missing then. The size field keeps its own text; its
  // key makes a new field when the size changes, while a redraw at the same size leaves half-typed
  // digits alone.
  return (
    <>
      <select
        class="edit-bar-font"
        title="Font"
        aria-label="Font"
        value={look.family === OWN_FONTS && !block ? STD_FAMS[0] : look.family}
        onChange={event => apply({ family: event.currentTarget.value })}
      >
        {block && (
          <option value={OWN_FONTS}>
            {ownFont ? `Same as the text (${ownFont})` : 'Same as the text'}
          </option>
        )}
        <optgroup label="Always available">
          {STD_FAMS.map(family => (
            <option key={family} value={family} translate={false}>
              {family === 'Helvetica' ? 'Helvetica (Arial)' : family}
            </option>
          ))}
        </optgroup>
        {families.length > 0 && (
          <optgroup label="Fonts on this computer">
            {families.map(family => (
              <option key={family} translate={false}>
                {family}
              </option>
            ))}
          </optgroup>
        )}
      </select>
      <input
        key={size}
        class="edit-bar-size"
        type="number"
        title="Size"
        aria-label="Size"
        min={MIN_SIZE}
        max={MAX_SIZE}
        step={0.5}
        defaultValue={size}
        onBeforeInput={takeComma}
        onKeyDown={event => {
          if (event.key !== 'Enter') return
          // Or the key would reach the editor, which has the focus again by then.
          event.preventDefault()
          // Leaving the field makes the browser fire the change event, which applies the number,
          // and then blur. Only after that may the editor take the focus back.
          event.currentTarget.blur()
          if (editing) refocus(editing)
        }}
        onBlur={({ currentTarget: field }) => {
          // Puts the last known size back, so a refused number such as 500 doesn't stay in the
          // field. An accepted one was already handed to apply by the change event, which comes
          // first.
          field.value = size
        }}
        onChange={({ currentTarget: field }) => {
          // Something that isn't a number becomes NaN, which fails both comparisons, so nothing is
          // applied.
          const typed = Number(typedNumber(field))
          if (typed >= MIN_SIZE && typed <= MAX_SIZE) void apply({ size: typed })
        }}
      />
      {face('bold', 'Bold')}
      {face('italic', 'Italic')}
      {editing &&
        WORD_LOOKS.map(([kind, icon, label]) => (
          <IconButton key={kind} icon={icon} label={label} onClick={() => richCmd(doc, kind)} />
        ))}
      <button
        type="button"
        class="icon-button"
        aria-label="Text color"
        {...marks('Text color', {})}
        onClick={pickColor(look.color, false, color => color && apply({ color }))}
      >
        <span class="edit-bar-color" style={{ background: look.color }} />
      </button>
      <hr />
      {ALIGNMENTS.map(([icon, label], align) => (
        <IconButton
          key={label}
          icon={icon}
          label={label}
          on={look.align === align}
          onClick={() => apply({ align })}
        />
      ))}
      {editing && (
        <IconButton icon="list" label="Bullets" onClick={() => toggleList(doc, 'bullet')} />
      )}
      {editing && (
        <IconButton
          icon="list-ordered"
          label="Numbering"
          onClick={() => toggleList(doc, 'number')}
        />
      )}
      {(editing || block) && (
        <IconButton
          icon="between-horizontal-start"
          label="Line spacing, room after paragraphs, letter spacing and indents"
          onClick={event => spacingMenu(doc, ...below(event), event.currentTarget as Element)}
        />
      )}
    </>
  )
}

/**
 * Each control passes shapeStyle only the property that it changes, so a new fill says nothing
 * about the line. The line's colour isn't read from the selection; its picker opens without a
 * current colour.
 */
function ShapeControls({ doc }: { doc: Doc }) {
  const style = (change: Parameters<typeof shapeStyle>[1]) => attempt(() => shapeStyle(doc, change))
  return (
    <>
      <button
        type="button"
        class="edit-bar-paint"
        {...marks('Fill color', {})}
        onClick={pickColor(editState.sel?.color || null, true, fill => style({ fill }))}
      >
        <Icon name="paint-bucket" />
        Fill
      </button>
      <button
        type="button"
        class="edit-bar-paint"
        {...marks('Line color', {})}
        onClick={pickColor(null, true, stroke => style({ stroke }))}
      >
        <Icon name="pen-line" />
        Line
      </button>
      <select
        title="Line thickness"
        aria-label="Line thickness"
        onKeyDown={openByKey}
        onChange={({ currentTarget: list }) => {
          // The width has to be read before the list is reset. The reset lets the same thickness
          // be picked again, for another shape, and still fire a change.
          const width = Number(list.value)
          list.value = ''
          if (width > 0) void style({ width })
        }}
      >
        <option value="">Thickness</option>
        {THICKNESSES.map(width => (
          <option key={width} value={width}>
            {width} pt
          </option>
        ))}
      </select>
    </>
  )
}

/**
 * The order of the checks matters. Editing comes first, since its hint holds whatever is selected;
 * the check for no selection must come before the lines that read the kind of sel.
 */
function hintText(): string {
  const { editing, sels, sel } = editState
  if (editing)
    return 'Select words to give them their own look (Ctrl+B, Ctrl+I, Ctrl+U). Ctrl+Enter finishes.'
  if (app.ui.tool === 'add-text') return 'Click where the text goes, then type.'
  if (!sel) return 'Click text, a picture or a shape. Drag across several to select them.'
  if (sels.length > 1)
    return `${sels.length} items selected. Drag to move; right-click to align or arrange.`
  if (sel.kind === 'image') return 'Drag to move, corners to resize. Right-click for more.'
  if (sel.kind === 'path') return `A ${sel.what ?? 'shape'}. Drag to move, corners to resize.`
  // Pictures and shapes have returned by now, so this is for text. Text marked fixed gets a hint
  // that doesn't offer to resize it.
  return sel.fixed
    ? 'Turned text: drag to move, Enter or double-click changes the words, Delete removes.'
    : 'Double-click or press Enter to change the words.'
}
