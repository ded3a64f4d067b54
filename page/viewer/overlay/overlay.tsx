// What lies on a page without being part of its picture, in page points times `ppp`.

import type { VNode } from 'preact'
import { useEffect, useMemo, useState } from 'preact/hooks'
import { FIELD, INK, MEDIA_TYPES, STAMP, WIDGET } from '../../../common/annot-subtypes'
import { noteFault } from '../../../common/faults'
import type { Annot, FieldWidget, SearchHit } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import type { PageLink } from '../../core/document/doc-pages'
import { selRects, type TextPiece } from '../../core/document/text-geometry'
import { fromE, inRect } from '../../core/util'
import type { ViewerCtl } from '../controller'
import { handlesFor, rectsPath, shieldOf } from '../tools/comment-handles'
import { rangeOnPage } from '../tools/text-selection'
import { currentTool, getTool } from '../tools/tools'
import { LAYERS } from './layers'
import { followLink, linkTitle } from './links'
import { SelectionMiniBar } from './mini-bar'
import { place } from './place'
import './overlay.css'

interface LayersProps {
  doc: Doc
  /** Page index. */
  i: number
  ppp: number
  vc: ViewerCtl
}

export function PageLayers({ doc, i, ppp, vc }: LayersProps) {
  const { annots, links } = usePageReads(doc, i, vc)
  const [, redraw] = useState(0)
  // Scrolling moves the page with everything on it.
  useEffect(() => vc.onPage(i, scrolled => !scrolled && redraw(count => count + 1)), [])

  const tool = currentTool()
  const pointing = tool?.id === 'select' || tool?.id === 'hand'
  const { sel } = doc
  const selected =
    sel?.kind === 'annots' && sel.page === i
      ? sel.ids.flatMap(id => annots.find(annot => annot.id === id) ?? [])
      : []
  const front = vc.own === doc.frontView
  const props = { doc, page: i, ppp, annots, pointing, front }
  const layers = (top: boolean) =>
    LAYERS.filter(layer => !!layer.top === top && layer.shows(props)).map(({ id, Show }) => (
      <Show key={id} {...props} />
    ))
  return (
    <div class="page-layers">
      <SearchHits doc={doc} page={i} ppp={ppp} />
      <TextMarks doc={doc} page={i} ppp={ppp} />
      {pointing && <Links doc={doc} page={i} ppp={ppp} vc={vc} links={links} />}
      {layers(false)}
      <svg class="page-marks" aria-hidden="true">
        {selected.map(annot => handlesFor(annot, ppp))}
        {tool?.overlay?.(doc, i, ppp)}
        {/* A pen draws while these tools are current. */}
        {pointing && getTool('pencil')?.overlay?.(doc, i, ppp)}
        <Guides doc={doc} page={i} ppp={ppp} />
      </svg>
      {tool?.id === 'select' && <Shields annots={annots} selected={selected} ppp={ppp} />}
      {front && tool?.html?.(doc, i, ppp)}
      {layers(true)}
      {front && <SelectionMiniBar doc={doc} page={i} ppp={ppp} />}
    </div>
  )
}

/**
 * A selected comment wins over the form field under it, and so does a drawn signature over the field that it
 * was put on. Clips have buttons of their own.
 */
function Shields({
  annots,
  selected,
  ppp
}: Record<'annots' | 'selected', Annot[]> & { ppp: number }) {
  const boxes = annots.filter(isSignatureField).map(({ rect }) => fromE(rect))
  const signs = ({ type, rect }: Annot) =>
    (type === STAMP || type === INK) &&
    boxes.some(({ x, y, w, h }) => inRect(fromE(rect), x + w / 2, y + h / 2))
  const shown = annots.filter(
    annot => !MEDIA_TYPES.has(annot.type) && (selected.includes(annot) || signs(annot))
  )
  if (!shown.length) return null
  return (
    <svg class="page-marks comment-shields" aria-hidden="true">
      {shown.map(annot => shieldOf(annot, ppp, selected.includes(annot)))}
    </svg>
  )
}

const isSignatureField = (annot: Annot) =>
  annot.type === WIDGET && (annot as FieldWidget).field.type === FIELD.SIGNATURE

/** The page's comments and links, read again whenever the page changes. */
function usePageReads(doc: Doc, page: number, vc: ViewerCtl) {
  const [annots, setAnnots] = useState<Annot[]>(() => doc.cachedAnnots(page) ?? [])
  const [links, setLinks] = useState<PageLink[]>([])
  const known = doc.cachedAnnots(page)
  useEffect(() => {
    let gone = false
    const read = async () => {
      // What can't be read leaves the last list in place.
      const newAnnots = await doc.annots(page).catch(noteFault)
      // Its links take all of its text, which would hold up the pages that are in view by now.
      if (gone) return
      const newLinks = await doc.links(page).catch(noteFault)
      if (gone) return
      if (newAnnots) setAnnots(newAnnots)
      if (newLinks) setLinks(newLinks)
    }
    // Pages that fly past are drawn first; what lies on them can wait.
    const callOff = vc.pace.whenStill(read)
    return () => {
      gone = true
      callOff()
    }
  }, [doc.annVer[page], doc.pageVer[page]])
  return { annots: known ?? annots, links }
}

function SearchHits({ doc, page, ppp }: { doc: Doc; page: number; ppp: number }) {
  const { search } = doc
  const found = search?.results.find(result => result.page === page)
  let current = search && found ? search.index : -1
  for (const result of search?.results ?? []) {
    if (current < 0 || result === found) break
    current -= result.hits.length
  }
  const text = doc.cachedText(page)
  useEffect(() => {
    // Only its text tells how a page's lines run. One that can't be read keeps upright boxes.
    if (found && !text)
      doc
        .text(page)
        .then(() => doc.touch())
        .catch(noteFault)
  }, [found, text])
  // A page may hold thousands of hits, and other things redraw it.
  return useMemo(() => {
    if (!found) return null
    const piecesOf = ({ start, count, rects }: SearchHit): TextPiece[] =>
      text?.angles ? selRects(text.whole ?? text, start, start + count) : rects
    const others = found.hits.flatMap((hit, n) => (n === current ? [] : piecesOf(hit)))
    return (
      <svg class="page-marks text-marks" aria-hidden="true">
        <path class="mark-hit" d={rectsPath(others, ppp)} />
        <path
          class="mark-hit-current"
          d={rectsPath(found.hits[current] ? piecesOf(found.hits[current]) : [], ppp)}
        />
      </svg>
    )
  }, [found, current, ppp, text])
}

/** The text being read aloud and the selected text. */
function TextMarks({ doc, page, ppp }: { doc: Doc; page: number; ppp: number }) {
  const text = doc.cachedText(page)
  if (!text) return null
  const { reading } = app
  const spoken = reading?.doc.id === doc.id && reading.page === page && reading
  const range = doc.sel?.kind === 'text' ? rangeOnPage(doc.sel, page, text.n) : null
  const marks: VNode[] = []
  const mark = (look: string, rects: TextPiece[]) =>
    marks.push(<path key={look} class={look} d={rectsPath(rects, ppp)} />)
  if (spoken) mark('mark-spoken', selRects(text, spoken.start, spoken.end))
  if (range) mark('mark-selection', selRects(text, ...range))
  return (
    marks.length > 0 && (
      <svg class="page-marks text-marks" aria-hidden="true">
        {marks}
      </svg>
    )
  )
}

function Links({
  doc,
  page,
  ppp,
  vc,
  links
}: Omit<LayersProps, 'i'> & { page: number; links: PageLink[] }) {
  return (
    <>
      {links.map(({ rect, target }, n) => {
        const title = linkTitle(target)
        return (
          <button
            key={n}
            type="button"
            class="page-link"
            title={title}
            aria-label={title ?? 'Link'}
            style={place(rect.x * ppp, rect.y * ppp, rect.w * ppp, rect.h * ppp)}
            onClick={() => {
              followLink(doc, { ...target, page, __rect: rect }, vc.own).catch(error =>
                app.error(error)
              )
            }}
          />
        )
      })}
    </>
  )
}

function Guides({ doc, page, ppp }: { doc: Doc; page: number; ppp: number }) {
  const { guides } = doc
  if (!guides) return null
  const { w, h } = doc.pages[page]!
  return (
    <g class="page-guides">
      {guides.x.map(x => (
        <line key={`x${x}`} x1={x * ppp} x2={x * ppp} y1={0} y2={h * ppp} />
      ))}
      {guides.y.map(y => (
        <line key={`y${y}`} x1={0} x2={w * ppp} y1={y * ppp} y2={y * ppp} />
      ))}
    </g>
  )
}
