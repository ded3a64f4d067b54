// Text at an angle or on the edge of the paper in a Word document: in a box of its own at its place on the page.

import { textOfRuns } from '../../../../common/layout/lines'
import type { TextBlock } from '../../../../common/layout/model'
import { rightOf } from '../../../../common/rects'
import { escapeXml } from '../../../../common/xml'
import { SCHEMAS } from '../../../core/tables/ooxml'
import { paragraphXml } from './docx-blocks'
import { emu } from './docx-pictures'
import { runsXml, type Typography } from './docx-text'

/** What a document with such text declares besides its other namespaces. */
export const TURNED_NAMESPACES = [
  'xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006"',
  'xmlns:wps="http://schemas.microsoft.com/office/word/2010/wordprocessingShape"',
  'xmlns:v="urn:schemas-microsoft-com:vml"',
  'xmlns:o="urn:schemas-microsoft-com:office:office"'
].join(' ')

/** The boxes' numbers begin beyond those of the pictures. */
const FIRST_BOX = 100_000
/** How the text runs in an upright box, by its angle. */
const DIRECTIONS: Record<number, string> = { 0: 'horz', 90: 'vert', 180: 'horz', 270: 'vert270' }

/** `shift`: how far right of its place in the PDF the page's content comes to stand. */
export function turnedTextXml(
  block: TextBlock,
  type: Typography,
  index: number,
  shift: number
): string {
  const { lines, size, bb } = block
  const { words, angle } = lines[0].phrases[0]
  const length = Math.max(...words.map(rightOf)) - Math.min(...words.map(({ x }) => x))
  const direction = DIRECTIONS[angle]
  const id = FIRST_BOX + index
  const middle = { x: bb.x + shift + bb.w / 2, y: bb.y + bb.h / 2 }
  if (!direction) return watermarkXml(block, type, { id, middle, w: length, h: size, angle })
  // Room for a font that is a little wider.
  const along = 1.05 * length + size / 2
  const [w, h] = angle % 180 ? [1.3 * size, along] : [along, 1.3 * size]
  const position = (axis: 'H' | 'V', offset: number) =>
    `<wp:position${axis} relativeFrom="page"><wp:posOffset>${emu(offset)}</wp:posOffset></wp:position${axis}>`
  const places = position('H', middle.x - w / 2) + position('V', middle.y - h / 2)
  const extent = `cx="${emu(w)}" cy="${emu(h)}"`
  const turn = angle === 180 ? ' rot="10800000"' : ''
  const text = paragraphXml({ content: runsXml(block.runs, 'Normal', false, type) })
  return `<w:r><mc:AlternateContent><mc:Choice Requires="wps"><w:drawing><wp:anchor distT="0" distB="0" distL="0" distR="0" simplePos="0" relativeHeight="${id}" behindDoc="1" locked="0" layoutInCell="1" allowOverlap="1"><wp:simplePos x="0" y="0"/>${places}<wp:extent ${extent}/><wp:wrapNone/><wp:docPr id="${id}" name="Text ${id}"/><a:graphic xmlns:a="${SCHEMAS}/drawingml/2006/main"><a:graphicData uri="http://schemas.microsoft.com/office/word/2010/wordprocessingShape"><wps:wsp><wps:cNvSpPr txBox="1"/><wps:spPr><a:xfrm${turn}><a:off x="0" y="0"/><a:ext ${extent}/></a:xfrm><a:prstGeom prst="rect"><a:avLst/></a:prstGeom><a:noFill/></wps:spPr><wps:txbx><w:txbxContent>${text}</w:txbxContent></wps:txbx><wps:bodyPr vert="${direction}" wrap="square" lIns="0" tIns="0" rIns="0" bIns="0"/></wps:wsp></a:graphicData></a:graphic></wp:anchor></w:drawing></mc:Choice></mc:AlternateContent></w:r>`
}

interface Slanted {
  id: number
  middle: { x: number; y: number }
  w: number
  h: number
  angle: number
}

/** Slanted text as Word makes watermarks: other programs leave the text of a turned box level. */
function watermarkXml(
  { runs }: TextBlock,
  { faces }: Typography,
  { id, middle, w, h, angle }: Slanted
): string {
  const { look } = runs[0]
  const style = [
    'position:absolute',
    `margin-left:${(middle.x - w / 2).toFixed(1)}pt`,
    `margin-top:${(middle.y - h / 2).toFixed(1)}pt`,
    `width:${w.toFixed(1)}pt`,
    `height:${h.toFixed(1)}pt`,
    `rotation:${angle}`,
    'z-index:-251658240',
    'mso-position-horizontal-relative:page',
    'mso-position-vertical-relative:page'
  ].join(';')
  const font = `font-family:&quot;${faces.of(look).family}&quot;;font-size:1pt${look.b ? ';font-weight:bold' : ''}`
  const kind = `<v:shapetype id="_x0000_t136" coordsize="21600,21600" o:spt="136" adj="10800" path="m@7,l@8,m@5,21600l@6,21600e"><v:formulas><v:f eqn="sum #0 0 10800"/><v:f eqn="prod #0 2 1"/><v:f eqn="sum 21600 0 @1"/><v:f eqn="sum 0 0 @2"/><v:f eqn="sum 21600 0 @3"/><v:f eqn="if @0 @3 0"/><v:f eqn="if @0 21600 @1"/><v:f eqn="if @0 0 @2"/><v:f eqn="if @0 @4 21600"/></v:formulas><v:path textpathok="t" o:connecttype="rect"/><v:textpath on="t" fitshape="t"/></v:shapetype>`
  return `<w:r><w:pict>${kind}<v:shape id="Text${id}" type="#_x0000_t136" style="${style}" fillcolor="#${look.color || '000000'}" stroked="f"><v:textpath style="${font}" string="${escapeXml(textOfRuns(runs))}"/></v:shape></w:pict></w:r>`
}
