// Putting what text recognition read into the pages: as invisible text, or typed in place of the scan's.
import type { OcrWord, TextFonts } from '../content/content-types'
import { addToPage, withPage } from '../content/page-edit'
import { placeText, turn } from '../content/placing'
import { editDocument } from '../file/document-edit'
import { dictionary, type EditedFile } from '../file/edited-file'
import { Ref } from '../file/pdf-syntax'
import { pdfRectToPage } from '../geometry'
import type { EngineHost } from '../host'
import { describeImage, newImageStream, replaceXObjects } from '../images/image-xobjects'
import { replaceImage } from '../images/images'
import { pageNumbers } from '../pages/page-order'
import { measuringDoc } from '../text/fonts'
import { measureText, withFonts } from '../text/text'
import { dropHiddenText, INVISIBLE, layerWords, makeWords } from '../text/text-layer'
import type { Point } from '../types'
import type { Repainted } from './painting-out'
import { levelAnnots, levelContent } from './straightening'

/** Visible text on a baseline that starts at the point, stretched to the width of the scanned words. */
export interface TypedRun extends Point {
  text: string
  width: number
  size: number
  /** Counter-clockwise degrees. */
  angle: number
  color: string
}

export interface Typeface extends TextFonts {
  font: string
}

export interface RecognizedPage {
  page: number
  /** It has the invisible text of an earlier recognition, which would double the new. */
  hasHidden: boolean
  /** In reading order. Words become invisible text. */
  text: (TypedRun | OcrWord)[]
  typeface?: Typeface
  pictures?: Repainted[]
  /** Clockwise degrees. The page is straightened at the end, with its new text. */
  skew?: number
}

const [NARROWEST, WIDEST] = [0.3, 3]

/** The characters that the page shows as real text, by their centres. */
export function pageWriting(host: EngineHost, id: string, page: number) {
  const { m, mem } = host
  const geo = host.geo(id, page)
  const shown: (Point & { text: string })[] = []
  let hasHidden = false
  withPage(host, id, page, ctx =>
    mem.with(16, ptr => {
      const textPage = ctx.getTextPage()
      for (let i = 0, count = m.FPDFText_CountChars(textPage); i < count; i++) {
        const object = m.FPDFText_GetTextObject(textPage, i)
        const text = String.fromCharCode(m.FPDFText_GetUnicode(textPage, i))
        if (!object || !text.trim()) continue
        if (m.FPDFTextObj_GetTextRenderMode(object) === INVISIBLE) hasHidden = true
        else if (m.FPDFText_GetLooseCharBox(textPage, i, ptr)) {
          const [left, top, right, bottom] = [0, 1, 2, 3].map(edge => mem.f32(ptr, edge))
          const { x, y, w, h } = pdfRectToPage(geo, left, bottom, right, top)
          shown.push({ text, x: x + w / 2, y: y + h / 2 })
        }
      }
    })
  )
  return { shown, hasHidden: hasHidden as boolean }
}

/** For each text, whether the font or those behind it have all its glyphs. */
export function canType(host: EngineHost, typeface: Typeface, texts: string[]): boolean[] {
  return texts.map(
    text =>
      /^[ -~]*$/.test(text) ||
      withFonts(host, measuringDoc(host), typeface, (layOut, fonts) => {
        layOut(text, typeface.font)
        return !fonts.lacksGlyphs
      })
  )
}

/** Each kind of change is made for all pages together, because going to the next kind loads the document anew. */
export function putRecognized(host: EngineHost, id: string, pages: RecognizedPage[]): true {
  for (const { page, pictures = [] } of pages)
    for (const picture of pictures)
      if ('png' in picture) replaceImage(host, id, page, picture.k, picture.png, 'image/png')
  if (pages.some(({ pictures }) => pictures?.length)) {
    const numbers = pageNumbers(host, id)
    const put = (file: EditedFile) => {
      // Page by page: pages that share an image may have had different words painted out of it.
      for (const { page, pictures = [] } of pages) {
        const added = pictures.flatMap(it => ('num' in it ? [addRepainted(file, it)] : []))
        replaceXObjects(file, [numbers[page]], new Map(added), true)
      }
    }
    editDocument(host, id, put, true)
  }
  for (const { page, hasHidden } of pages) if (hasHidden) dropHiddenText(host, id, page)
  for (const page of pages) addText(host, id, page)
  const crooked = pages.flatMap(({ page, skew }) => (skew ? { page, angle: skew } : []))
  for (const page of crooked) levelContent(host, id, page)
  if (crooked.length) levelAnnots(host, id, crooked)
  return true
}

function addRepainted(
  file: EditedFile,
  picture: Extract<Repainted, { num: number }>
): [number, Ref] {
  const { num } = picture
  if ('image' in picture) return [num, file.add(...newImageStream(file, num, picture.image))]
  const mask = describeImage(dictionary({ Type: '/XObject', Subtype: '/Image' }), picture.mask)
  const dict = new Map(file.dict(new Ref(num))).set('SMask', file.add(mask, picture.mask.data))
  dict.delete('Mask')
  return [num, file.add(dict, file.stream(new Ref(num))!.data)]
}

function addText(host: EngineHost, id: string, { page, text, typeface }: RecognizedPage): void {
  const geo = host.geo(id, page)
  const words = text.filter(item => 'w' in item)
  const hidden = new Map(words.flatMap(word => layerWords([word]).map(set => [set, word] as const)))
  addToPage(host, id, page, {}, inserter => {
    const objects = new Map<TypedRun | OcrWord, number[]>()
    if (hidden.size)
      makeWords(host, geo, inserter.docPtr, [...hidden.keys()], (object, word) =>
        objects.set(hidden.get(word)!, [object])
      )
    if (typeface)
      withFonts(host, inserter.docPtr, typeface, layOut => {
        const runs = text.filter(item => 'width' in item)
        // All before the first object is made: that embeds the font with the glyphs used so far.
        const laid = runs.map(run => layOut(run.text, typeface.font))
        for (const [i, run] of runs.entries()) {
          const { size, width, angle, color } = run
          const measured = measureText(host, id, typeface.font, size, run.text, typeface)
          const sx = measured ? Math.min(WIDEST, Math.max(NARROWEST, width / measured)) : 1
          const made = laid[i].flatMap(({ font, clusters, start }) => {
            const object = font.newObject(inserter.docPtr, size, clusters)
            if (!object) return []
            const origin = turn({ x: run.x + start * size * sx, y: run.y }, run, angle)
            placeText(host, geo, object, origin, { color, angle, sx })
            return object
          })
          objects.set(run, made)
        }
      })
    for (const item of text) for (const object of objects.get(item) ?? []) inserter.add(object)
  })
}
