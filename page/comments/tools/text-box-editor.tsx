// Typing into a text box on the page.
import { useEffect, useRef } from 'preact/hooks'
import type { Annot } from '../../../engine/types'
import type { Doc } from '../../core/document/doc'
import { typed, typingEnded } from '../../core/document/typing'
import { fromE } from '../../core/util'
import { place } from '../../viewer/overlay/place'
import { finishFreeText, fontOf } from './free-text'
import './text-box-editor.css'

const HELVETICA = 4
const ALIGNMENTS = ['left', 'center', 'right']

export function FreeTextEditor({ doc, annot, ppp }: { doc: Doc; annot: Annot; ppp: number }) {
  const box = useRef<HTMLDivElement>(null)
  const { x, y, w, h } = fromE(annot.rect)
  const insets = annot.rectangleDifferences ?? { left: 0, top: 0, right: 0, bottom: 0 }
  const inner = { w: w - insets.left - insets.right, h: h - insets.top - insets.bottom }

  useEffect(() => {
    const el = box.current!
    el.textContent = annot.contents ?? ''
    el.focus()
    getSelection()?.selectAllChildren(el)
    getSelection()?.collapseToEnd()
  }, [])

  const commit = () => {
    typingEnded()
    const el = box.current!
    const text = (el.textContent ?? '').replace(/\n$/, '')
    const need = {
      w: Math.ceil(el.scrollWidth / ppp + 4),
      h: Math.ceil(el.scrollHeight / ppp + 2)
    }
    const tooSmall = need.w > inner.w + 1 || need.h > inner.h + 1
    const grow = { w: need.w + w - inner.w, h: need.h + h - inner.h }
    void finishFreeText(doc, text, tooSmall ? grow : null)
  }

  const font = fontOf(annot.fontFamily ?? HELVETICA)
  const { backgroundColor } = annot
  const paper = !backgroundColor || backgroundColor === 'transparent' ? '#ffffff' : backgroundColor
  return (
    // biome-ignore lint/a11y/useSemanticElements: a text area can't grow with its text
    <div
      ref={box}
      class="text-box-editor"
      contentEditable="plaintext-only"
      role="textbox"
      tabIndex={0}
      aria-multiline="true"
      aria-label="Text box"
      spellcheck
      style={{
        ...place((x + insets.left) * ppp, (y + insets.top) * ppp),
        minWidth: `${inner.w * ppp}px`,
        minHeight: `${inner.h * ppp}px`,
        maxWidth: `${(doc.pages[annot.pageIndex]!.w - x - insets.left) * ppp}px`,
        fontFamily: font.family,
        fontWeight: font.bold ? 'bold' : 'normal',
        fontStyle: font.italic ? 'italic' : 'normal',
        fontSize: `${(annot.fontSize || 12) * ppp}px`,
        color: annot.fontColor ?? '#000000',
        background: paper,
        textAlign: ALIGNMENTS[Number(annot.textAlign ?? 0)] ?? 'left'
      }}
      onInput={e => typed(doc, annot.pageIndex, annot, e.currentTarget.textContent ?? '')}
      onBlur={commit}
      onKeyDown={e => {
        e.stopPropagation()
        const ends = e.key === 'Escape' || (e.key === 'Enter' && (e.ctrlKey || e.metaKey))
        if (!ends) return
        e.preventDefault()
        e.currentTarget.blur()
      }}
    />
  )
}
