// Pages as slides (ECMA-376, PresentationML): a picture of each page, and its text in boxes over it.

import { lineOf, readsFromRight, runsOf } from '../../../../common/layout/lines'
import type { PageSource, Phrase } from '../../../../common/layout/source-types'
import { escapeXml } from '../../../../common/xml'
import type { Rect } from '../../../../engine/types'
import {
  type PackagePart,
  RELATIONS,
  type Relationship,
  SCHEMAS,
  zipPackage
} from '../../../core/tables/ooxml'
import type { WriterOptions } from '../kinds'
import { emu } from './docx-pictures'
import { type Faces, facesOf } from './fonts'

/** A page with its picture, and with the phrases that the picture leaves out. */
interface SlideSource extends PageSource {
  jpeg: Uint8Array
}

const DRAWING = `xmlns:a="${SCHEMAS}/drawingml/2006/main"`
const NAMESPACES = `${DRAWING} xmlns:r="${RELATIONS}" xmlns:p="${SCHEMAS}/presentationml/2006/main"`
/** The sides that a slide may have, in points. */
const [SHORTEST_SIDE, LONGEST_SIDE] = [72, 4032]

/**
 * The tree itself takes id 1, so the shapes put into it have to count from 2.
 */
const shapeTree = (shapes = '') =>
  `<p:spTree><p:nvGrpSpPr><p:cNvPr id="1" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr><p:grpSpPr/>${shapes}</p:spTree>`

/**
 * Kept apart from the other colours because the master's colour map needs these names too, each
 * standing for itself.
 */
const ACCENTS = {
  accent1: '4472c4',
  accent2: 'ed7d31',
  accent3: 'a5a5a5',
  accent4: 'ffc000',
  accent5: '5b9bd5',
  accent6: '70ad47',
  hlink: '0563c1',
  folHlink: '954f72'
}
const COLORS = Object.entries({
  dk1: '000000',
  lt1: 'ffffff',
  dk2: '44546a',
  lt2: 'e7e6e6',
  ...ACCENTS
})
const FONT = '<a:latin typeface="Calibri"/><a:ea typeface=""/><a:cs typeface=""/>'
const FILL = '<a:solidFill><a:schemeClr val="phClr"/></a:solidFill>'

/**
 * The format scheme must have three fills, lines, effects and backgrounds, though no shape here
 * refers to them; hence the repeats.
 */
const THEME = `<a:theme ${DRAWING} name="PDF"><a:themeElements>
<a:clrScheme name="PDF">${COLORS.map(([name, color]) => `<a:${name}><a:srgbClr val="${color}"/></a:${name}>`).join('')}</a:clrScheme>
<a:fontScheme name="PDF"><a:majorFont>${FONT}</a:majorFont><a:minorFont>${FONT}</a:minorFont></a:fontScheme>
<a:fmtScheme name="PDF"><a:fillStyleLst>${FILL.repeat(3)}</a:fillStyleLst><a:lnStyleLst>${`<a:ln w="9525">${FILL}</a:ln>`.repeat(3)}</a:lnStyleLst><a:effectStyleLst>${'<a:effectStyle><a:effectLst/></a:effectStyle>'.repeat(3)}</a:effectStyleLst><a:bgFillStyleLst>${FILL.repeat(3)}</a:bgFillStyleLst></a:fmtScheme>
</a:themeElements></a:theme>`

/**
 * Masters and layouts share one range of ids that begins at 2147483648. The presentation gives
 * that one to the master, so the layout takes the next. rId1 is the first of the master's
 * relationships in TEMPLATE, whose order therefore matters.
 */
const MASTER = `<p:sldMaster ${NAMESPACES}><p:cSld>${shapeTree()}</p:cSld>
<p:clrMap bg1="lt1" tx1="dk1" bg2="lt2" tx2="dk2" ${Object.keys(ACCENTS)
  .map(name => `${name}="${name}"`)
  .join(' ')}/>
<p:sldLayoutIdLst><p:sldLayoutId id="2147483649" r:id="rId1"/></p:sldLayoutIdLst></p:sldMaster>`

/**
 * The relative path holds for the master and for slides alike, since their folders are both beside
 * that of the layouts.
 */
const TO_LAYOUT: Relationship = ['slideLayout', '../slideLayouts/slideLayout1.xml']

const TEMPLATE: PackagePart[] = [
  { path: 'ppt/theme/theme1.xml', type: 'theme', data: THEME },
  {
    path: 'ppt/slideMasters/slideMaster1.xml',
    type: 'presentationml.slideMaster',
    data: MASTER,
    relationships: [TO_LAYOUT, ['theme', '../theme/theme1.xml']]
  },
  {
    path: 'ppt/slideLayouts/slideLayout1.xml',
    type: 'presentationml.slideLayout',
    data: `<p:sldLayout ${NAMESPACES} type="blank"><p:cSld name="PDF">${shapeTree()}</p:cSld></p:sldLayout>`,
    relationships: [['slideMaster', '../slideMasters/slideMaster1.xml']]
  }
]

/**
 * Scales a rectangle in points of the page by fit and then turns it into EMU, 12,700 to a point.
 * Rotation counts in 60,000ths of a degree, so 45 degrees are 2,700,000.
 */
function frameXml({ x, y, w, h }: Rect, fit: number, degrees = 0): string {
  return `<p:spPr><a:xfrm rot="${degrees * 60_000}"><a:off x="${emu(x * fit)}" y="${emu(y * fit)}"/><a:ext cx="${emu(w * fit)}" cy="${emu(h * fit)}"/></a:xfrm><a:prstGeom prst="rect"><a:avLst/></a:prstGeom></p:spPr>`
}

/**
 * Sets one phrase as a box with a single line that doesn't wrap. The id must be unique on its
 * slide, and fit must be the one that the picture gets, or the text would drift away from it.
 */
function textBoxXml(phrase: Phrase, id: number, fit: number, faces: Faces): string {
  const { size, vertical, words } = phrase
  const line = lineOf([phrase])
  const runs = runsOf([line]).map(({ text, look, script, underlined }) => {
    // A scale of 80 makes 10 points into 8, while one above 100 changes nothing.
    const { family, scale } = faces.of(look)
    // A slide has no narrowed fonts, so a wider one is set smaller.
    const points = (script ? size : look.size) * fit * Math.min(1, scale / 100)
    const flags = `${look.b ? ' b="1"' : ''}${look.i ? ' i="1"' : ''}${underlined ? ' u="sng"' : ''}`
    // In thousandths of a percent of the font size: up by 30%, or down by 25%.
    const rise = script ? ` baseline="${script === 'superscript' ? 30_000 : -25_000}"` : ''
    // The words of a recognised scan are in its picture already.
    const fill = `<a:solidFill><a:srgbClr val="${look.color || '000000'}">${look.invisible ? '<a:alpha val="0"/>' : ''}</a:srgbClr></a:solidFill>`
    // Sizes are in hundredths of a point and have to stay between 1 and 4000 points: 12.5 points
    // are written as 1250.
    return `<a:r><a:rPr sz="${Math.round(100 * Math.min(4000, Math.max(1, points)))}"${flags}${rise}>${fill}<a:latin typeface="${family}"/></a:rPr><a:t>${escapeXml(text)}</a:t></a:r>`
  })
  // A turned box is given upright, around the same centre.
  const length = Math.max(...words.map(({ x, w }) => x + w)) - Math.min(...words.map(({ x }) => x))
  const [w, h] = vertical ? [1.2 * size, length] : [length, 1.2 * size]
  // Half the difference in size moves the corner, so the centre stays: a phrase at 100 that is 20
  // wide gets a box at 80 that is 60 wide, and both have their middle at 110.
  const box = { x: phrase.x + (phrase.w - w) / 2, y: phrase.y + (phrase.h - h) / 2, w, h }
  const direction = readsFromRight(line.text) ? ' algn="r" rtl="1"' : ' algn="l"'
  // Vertical text is turned by its body's direction, so the frame gets no angle as well. Without
  // insets, and anchored in the middle, the line sits where the box was computed.
  return `<p:sp><p:nvSpPr><p:cNvPr id="${id}" name="Text ${id}"/><p:cNvSpPr txBox="1"/><p:nvPr/></p:nvSpPr>${frameXml(box, fit, vertical ? 0 : phrase.angle)}<p:txBody><a:bodyPr${vertical ? ' vert="eaVert"' : ''} wrap="none" lIns="0" tIns="0" rIns="0" bIns="0" anchor="ctr"><a:noAutofit/></a:bodyPr><a:p><a:pPr${direction}/>${runs.join('')}</a:p></p:txBody></p:sp>`
}

/**
 * Needs at least one slide: a presentation has a single slide size, and the first page sets it.
 */
export function toPptx(slides: SlideSource[], { title, author }: WriterOptions): Uint8Array {
  const [first] = slides
  // One factor for both sides keeps the proportions: a page of 8064 by 1000 points becomes 4032 by
  // 500. Only then is a side that is too short raised to the minimum.
  const shrink = Math.min(1, LONGEST_SIDE / Math.max(first.w, first.h))
  const [w, h] = [first.w, first.h].map(side => Math.max(SHORTEST_SIDE, side * shrink))
  const faces = facesOf(slides)
  const parts = slides.flatMap((slide, i): PackagePart[] => {
    // The smaller ratio lets the whole page fit. A page twice as wide as the slide, but as high,
    // is halved and leaves the lower half empty.
    const fit = Math.min(w / slide.w, h / slide.h)
    // The picture comes before the boxes in the tree, so it lies beneath them. It takes id 2, and
    // rId2 is the second relationship of its slide, the image.
    const picture = `<p:pic><p:nvPicPr><p:cNvPr id="2" name="Page ${slide.i + 1}"/><p:cNvPicPr/><p:nvPr/></p:nvPicPr><p:blipFill><a:blip r:embed="rId2"/><a:stretch><a:fillRect/></a:stretch></p:blipFill>${frameXml({ x: 0, y: 0, w: slide.w, h: slide.h }, fit)}</p:pic>`
    const boxes = slide.phrases.map((phrase, k) => textBoxXml(phrase, k + 3, fit, faces))
    return [
      {
        path: `ppt/slides/slide${i + 1}.xml`,
        type: 'presentationml.slide',
        data: `<p:sld ${NAMESPACES}><p:cSld>${shapeTree(picture + boxes.join(''))}</p:cSld></p:sld>`,
        relationships: [TO_LAYOUT, ['image', `../media/page${i + 1}.jpg`]]
      },
      { path: `ppt/media/page${i + 1}.jpg`, data: slide.jpeg }
    ]
  })
  // Slide ids may not be below 256. The master and the theme hold rId1 and rId2, so the first
  // slide is rId3, in the order of the relationships below.
  const ids = slides.map((_, i) => `<p:sldId id="${256 + i}" r:id="rId${i + 3}"/>`)
  const presentation: PackagePart = {
    path: 'ppt/presentation.xml',
    type: 'presentationml.presentation.main',
    data: `<p:presentation ${NAMESPACES}><p:sldMasterIdLst><p:sldMasterId id="2147483648" r:id="rId1"/></p:sldMasterIdLst><p:sldIdLst>${ids.join('')}</p:sldIdLst><p:sldSz cx="${emu(w)}" cy="${emu(h)}"/><p:notesSz cx="6858000" cy="9144000"/></p:presentation>`,
    relationships: [
      ['slideMaster', 'slideMasters/slideMaster1.xml'],
      ['theme', 'theme/theme1.xml'],
      ...slides.map((_, i): Relationship => ['slide', `slides/slide${i + 1}.xml`])
    ]
  }
  const properties = {
    title,
    creator: author || 'Vellumora',
    description: 'Converted from PDF by Vellumora'
  }
  return zipPackage([presentation, ...TEMPLATE, ...parts], properties)
}
