// Pictures of a Word document: in a line, at a place of the page, or beside the text, which flows round them.
import type { Inset, PictureBlock } from '../../../../common/layout/model'
import { escapeXml } from '../../../../common/xml'
import { SCHEMAS } from '../../../core/tables/ooxml'

export const emu = (points: number): number => Math.round(points * 12_700)

/** In points: lines beside an inset get so much more room, as they may be longer in another font. */
export const LINE_SLACK = 2

/** How the text flows round an inset. */
function wrapXml({ side, gaps }: Inset): { distances: string; wrap: string } {
  const distance = Math.max(0, gaps.side - LINE_SLACK)
  const [left, right] = side === 'right' ? [distance, 0] : [0, distance]
  const distances = Object.entries({ T: gaps.top, B: gaps.bottom, L: left, R: right })
  return {
    distances: distances.map(([edge, length]) => ` dist${edge}="${emu(length)}"`).join(''),
    wrap: `<wp:wrapSquare wrapText="${side === 'right' ? 'left' : 'right'}"/>`
  }
}

/**
 * A run that holds a picture: in the line, or else at `offset` from the page's left edge and
 * the top of the page or, for one that stands beside text, of its paragraph. `id` is the number of the picture's relationship.
 */
export function pictureXml(
  block: Pick<PictureBlock, 'labels' | 'inset' | 'float'> & { bb: { w: number; h: number } },
  id: number,
  offset?: { x: number; y: number }
): string {
  const size = `cx="${emu(block.bb.w)}" cy="${emu(block.bb.h)}"`
  const names = `id="${id}" name="Picture ${id}" descr="${escapeXml(block.labels)}"`
  const drawing = `${SCHEMAS}/drawingml/2006`
  const graphic = `<wp:docPr ${names}/><a:graphic xmlns:a="${drawing}/main"><a:graphicData uri="${drawing}/picture"><pic:pic xmlns:pic="${drawing}/picture"><pic:nvPicPr><pic:cNvPr ${names}/><pic:cNvPicPr/></pic:nvPicPr><pic:blipFill><a:blip r:embed="rId${id}"/><a:stretch><a:fillRect/></a:stretch></pic:blipFill><pic:spPr><a:xfrm><a:off x="0" y="0"/><a:ext ${size}/></a:xfrm><a:prstGeom prst="rect"/></pic:spPr></pic:pic></a:graphicData></a:graphic>`
  // The text's own indents keep it clear of other floating pictures.
  const { distances, wrap } = block.inset
    ? wrapXml(block.inset)
    : { distances: '', wrap: '<wp:wrapNone/>' }
  const isOverPage = block.float === 'behind' || (!block.float && !block.inset)
  const frame = offset
    ? `<wp:anchor${distances} simplePos="0" relativeHeight="${id}" behindDoc="${block.inset ? 0 : 1}" locked="0" layoutInCell="1" allowOverlap="1"><wp:simplePos x="0" y="0"/><wp:positionH relativeFrom="page"><wp:posOffset>${emu(offset.x)}</wp:posOffset></wp:positionH><wp:positionV relativeFrom="${isOverPage ? 'page' : 'paragraph'}"><wp:posOffset>${emu(offset.y)}</wp:posOffset></wp:positionV><wp:extent ${size}/>${wrap}${graphic}</wp:anchor>`
    : `<wp:inline distT="0" distB="0" distL="0" distR="0"><wp:extent ${size}/>${graphic}</wp:inline>`
  return `<w:r><w:drawing>${frame}</w:drawing></w:r>`
}
