// The tools that put a box of text on the page: text box, typewriter and callout.
import { ENDING, FREE_TEXT } from '../../../common/annot-subtypes'
import type { Annot, Rect } from '../../../engine/types'
import { fromE } from '../../core/util'
import { boxTool, type Drag, dragTool } from '../../viewer/tools/box-tool'
import { registerTool, toolInUse } from '../../viewer/tools/tools'
import { annotBase, HELVETICA, type Look, props, selectComment } from '../records'
import { addToType } from './comment-typing'
import { ontoPage } from './drawing/geometry'
import { svgPoints } from './drawing/sketch'
import { editFreeText, ftEdit, leaveNewTextBox, typewriter } from './free-text'
import { calloutGeometry, fittedToText } from './text-box-layout'

/** A smaller drag is a click, which makes a box of the usual size. */
const SMALLEST_DRAG = 6
/**
 * A callout's drag says where the arrow and the text go, not how large the text area is, so its
 * width is fixed.
 */
const CALLOUT_WIDTH = 150

/**
 * fontColor has no default and may stay undefined, and the callout passes that on when it looks
 * for a color for its line.
 */
function textLook({ font = HELVETICA, fontSize = 12, fontColor, align = 0, opacity = 1 }: Look) {
  return { fontFamily: font, fontSize, fontColor, textAlign: align, verticalAlign: 0, opacity }
}

/**
 * Without a stroke the width is 0, whatever the look says. A fill is written to both
 * backgroundColor and color; if there is none, neither key is set.
 */
function frameLook({ fill, stroke, width = 1 }: Look): Partial<Annot> {
  return {
    ...(fill && { backgroundColor: fill, color: fill }),
    ...(stroke && { strokeColor: stroke }),
    strokeWidth: stroke ? width : 0
  }
}

/** The dragged box, or for a click one of the usual size, cut to the page. */
function boxFor(dragged: Rect, drag: Drag, fontSize: number, w: number, lines: number): Rect {
  // Both sides must be long enough. A drag of 100 by 3 still counts as a click.
  if (dragged.w >= SMALLEST_DRAG && dragged.h >= SMALLEST_DRAG) return cutToPage(dragged, drag)
  // Starts a little above the click, so that the first line lies around the pointer. At 12 pt a
  // text box with 2.4 lines begins 2.4 above it and is 28.8 high.
  return cutToPage(
    { x: drag.from.x, y: drag.from.y - 0.2 * fontSize, w, h: lines * fontSize },
    drag
  )
}

/**
 * Estimates the size from the number of characters. The guess may be too small, because addBox has
 * it grown to the measured text afterwards.
 */
function boxForText(text: string, drag: Drag, fontSize: number): Rect {
  const lines = text.split('\n')
  const longest = Math.max(...lines.map(line => line.length))
  // Two lines at 12 pt, the longer with 20 characters, give a width of 20 * 12 * 0.55 + 8 = 140
  // and a height of 34.
  const w = Math.max(60, longest * fontSize * 0.55 + 8)
  const h = fontSize * 1.25 * lines.length + 4
  return cutToPage({ x: drag.from.x, y: drag.from.y - 0.6 * fontSize, w, h }, drag)
}

/**
 * Only a corner of 20 by 12 has to find room on the page, so the box stays where it was clicked
 * and loses what sticks out. At x 150 on a page 200 wide, a width of 180 becomes 50.
 */
function cutToPage(box: Rect, { doc, page }: Drag): Rect {
  const size = doc.pages[page]!
  const { x, y } = ontoPage({ ...box, w: 20, h: 12 }, size)
  return { x, y, w: Math.min(box.w, size.w - x), h: Math.min(box.h, size.h - y) }
}

/**
 * Text that is already there is fitted, stored and selected. An empty box goes to addToType, which
 * lets the user type into it.
 */
async function addBox({ doc, page }: Drag, label: string, box: Rect, fields: Partial<Annot>) {
  // Taken before the first await, so that done still refers to the tool that drew this box if
  // another is chosen meanwhile.
  const done = toolInUse()
  const record = { contents: '', ...annotBase(FREE_TEXT, box, fields), pageIndex: page }
  if (record.contents) {
    const fitted = await fittedToText(doc, page, record)
    selectComment(doc, page, (await doc.addAnnot(page, fitted, null, label)).id)
  } else
    await addToType(doc, page, record, label, {
      open: added => editFreeText(doc, page, added, true),
      isOpening: ({ id }) => ftEdit?.a.id === id,
      leave: (added, text) => leaveNewTextBox(doc, added, text)
    })
  done()
}

registerTool(
  boxTool({
    id: 'textbox',
    clickPlaces: true,
    label: 'Text box',
    cls: 'tool-cross',
    hint: 'Drag to draw a text box, or click for one of the usual size, then type.',
    look: 'sketch-guide',
    done(dragged, _, drag) {
      const look = props('textbox')
      const text = textLook(look)
      const box = boxFor(dragged, drag, text.fontSize, 180, 2.4)
      return addBox(drag, 'Add text box', box, { ...text, ...frameLook(look) })
    }
  })
)

registerTool(
  boxTool({
    id: 'typewriter',
    clickPlaces: true,
    label: 'Typewriter',
    cls: 'tool-cross',
    hint: 'Click where you want to type.',
    look: 'sketch-guide',
    deactivate() {
      // Text that was waiting to be placed goes with the tool, so a later use starts empty.
      typewriter.text = ''
    },
    done(dragged, _, drag) {
      const text = textLook(props('typewriter'))
      // Taken and cleared before the box is made: the text is placed once, and the next click
      // gives an empty box. With waiting text, the size of the drag doesn't matter.
      const contents = typewriter.text
      typewriter.text = ''
      const box = contents
        ? boxForText(contents, drag, text.fontSize)
        : boxFor(dragged, drag, text.fontSize, 160, 1.5)
      const fields = { ...text, contents, intent: 'FreeTextTypeWriter', strokeWidth: 0 }
      return addBox(drag, 'Add typewriter', box, fields)
    }
  })
)

registerTool(
  dragTool({
    id: 'callout',
    clickPlaces: true,
    label: 'Callout',
    cls: 'tool-cross',
    hint: 'Press where the arrow should point, drag to where the text goes, and release.',
    draw: ({ from, to }, ppp) => (
      <polyline class="sketch-guide" points={svgPoints([from, to], ppp)} />
    ),
    done(drag) {
      const { doc, page, from, to } = drag
      const look = props('callout')
      const text = textLook(look)
      // The pointer is released at the middle of the text area's left side. At 12 pt the height is
      // 31.2, so a release at y 100 gives an area from 84.4 to 115.6.
      const h = 2.6 * text.fontSize
      const area = ontoPage({ x: to.x, y: to.y - h / 2, w: CALLOUT_WIDTH, h }, doc.pages[page]!)
      // Computed after the area was moved onto the page, so the leader ends at its final side. The
      // rectangle surrounds arrow and text, and its differences tell where in it the text lies.
      const geometry = calloutGeometry(from, area, look.width)
      return addBox(drag, 'Add callout', fromE(geometry.rect), {
        ...text,
        // Without a line there would be no arrow.
        ...frameLook({ ...look, stroke: look.stroke ?? text.fontColor }),
        ...geometry,
        intent: 'FreeTextCallout',
        lineEnding: ENDING.CLOSED_ARROW
      })
    }
  })
)
