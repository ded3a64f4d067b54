// Typing into a text box on the page.
import { useEffect } from 'preact/hooks'
import { textInset } from '../../../common/text-box'
import type { Annot } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import { goOnTyping } from '../../core/document/type-ahead'
import { place } from '../../viewer/overlay/place'
import { HELVETICA } from '../records'
import { useCommentTyping } from './comment-typing'
import { finishFreeText, fontOf, ftEdit } from './free-text'
import { textArea, uprightBox, widensWithText } from './text-box-layout'
import './text-box-editor.css'

/**
 * Indexed by the record's textAlign. A number outside the list falls back to left.
 */
const ALIGNMENTS = ['left', 'center', 'right']

/**
 * Lays the field out as if its text were upright and then turns it with CSS about the middle of
 * the record's rectangle. Lengths are in page units and become pixels through ppp.
 */
export function FreeTextEditor({ doc, annot, ppp }: { doc: Doc; annot: Annot; ppp: number }) {
  const { field: box, typing } = useCommentTyping<HTMLDivElement>(doc, annot, 'Edit text box')
  const { box: upright, page, middle } = uprightBox(annot, doc.pages[annot.pageIndex]!)
  const { x, y, w, h } = textArea(upright)
  // A box for a single line may grow to the edge of the page while typing. A higher one keeps its
  // width, and its text wraps.
  const widest = widensWithText(annot) ? page.x + page.w - x : w

  // Puts the caret behind the existing text. The commit that is returned runs when the editor is
  // taken away, so the text is stored even without a blur. It is declared further down, which
  // works because effects run after the render.
  useEffect(() => {
    goOnTyping(box.current!)
    getSelection()?.selectAllChildren(box.current!)
    getSelection()?.collapseToEnd()
    return commit
  }, [])

  const commit = () => {
    // Blur and removal can both get here. Once ftEdit no longer names this comment, the second
    // call does nothing.
    if (ftEdit?.a.id === annot.id) void finishFreeText(typing.current!)
  }

  const font = fontOf(annot.fontFamily ?? HELVETICA)
  const { backgroundColor } = annot
  // The field is opaque even if the box has no fill.
  const paper = !backgroundColor || backgroundColor === 'transparent' ? '#ffffff' : backgroundColor
  return (
    // biome-ignore lint/a11y/useSemanticElements: a text area can't grow with its text
    <div
      ref={box}
      class="text-box-editor"
      contentEditable="plaintext-only"
      dir="auto"
      translate
      role="textbox"
      tabIndex={0}
      aria-multiline="true"
      aria-label="Text box"
      style={{
        ...place(x * ppp, y * ppp),
        rotate: `${90 * (annot.textTurns ?? 0)}deg`,
        transformOrigin: `${(middle.x - x) * ppp}px ${(middle.y - y) * ppp}px`,
        minWidth: `${w * ppp}px`,
        minHeight: `${h * ppp}px`,
        maxWidth: `${widest * ppp}px`,
        padding: `${textInset(annot) * ppp}px`,
        fontFamily: font.faces,
        fontWeight: font.bold ? 'bold' : 'normal',
        fontStyle: font.italic ? 'italic' : 'normal',
        fontSize: `${(annot.fontSize || 12) * ppp}px`,
        color: annot.fontColor ?? '#000000',
        background: paper,
        textAlign: ALIGNMENTS[Number(annot.textAlign ?? 0)] ?? 'left'
      }}
      // Looking something up in another window doesn't end the typing.
      onBlur={e => document.activeElement === e.currentTarget || commit()}
      onKeyDown={e => {
        // Keys typed here must not reach the shortcuts of the elements around the field.
        e.stopPropagation()
        // Enter alone makes a new line; with Ctrl or Cmd it ends the typing, as Escape does. Both
        // keep the text, since the blur below leads to commit.
        const ends = e.key === 'Escape' || (e.key === 'Enter' && (e.ctrlKey || e.metaKey))
        if (!ends) return
        e.preventDefault()
        e.currentTarget.blur()
      }}
    />
  )
}
