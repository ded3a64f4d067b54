// Putting what text recognition read into the pages: as invisible text, or typed in place of the scan's.
import type { OcrWord, TextFonts } from '../content/content-types'
import { addToPage, withPage } from '../content/page-edit'
import { editDocument } from '../file/document-edit'
import { dictionary, type EditedFile } from '../file/edited-file'
import { Ref } from '../file/pdf-syntax'
import { pdfRectToPage } from '../geometry'
import { describeImage, newImageStream, replaceXObjects } from '../images/image-xobjects'
import { replaceImage } from '../images/images'
import type { OpenDocument } from '../open-document'
import { pageNumbers } from '../pages/page-order'
import { addJpeg } from '../redaction/image-blanking'
import { dropHiddenText, INVISIBLE, layerWords, makeWords } from '../text/text-layer'
import type { Point } from '../types'
import type { Repainted } from './painting-out'
import { levelAnnots, levelContent } from './straightening'
import { type TypedWord, typeWords } from './typed-words'

export interface RecognizedPage {
  page: number
  /** It has the invisible text of an earlier recognition, which would double the new. */
  hasHidden: boolean
  /** In reading order. Recognized words become invisible text. */
  text: (TypedWord | OcrWord)[]
  /** How the typed words are set. */
  fonts?: TextFonts
  pictures?: Repainted[]
  /** Clockwise degrees. The page is straightened at the end, with its new text. */
  skew?: number
}

/** The characters that the page shows as real text, by their centres. */
export function pageWriting(doc: OpenDocument, page: number) {
  const { m, mem } = doc.engine
  const geo = doc.geo(page)
  const shown: (Point & { text: string })[] = []
  let hasHidden = false
  withPage(doc, page, ctx =>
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

/** Each kind of change is made for all pages together, because going to the next kind loads the document anew. */
export function putRecognized(doc: OpenDocument, pages: RecognizedPage[]): true {
  for (const { page, pictures = [] } of pages)
    for (const picture of pictures)
      if ('png' in picture) replaceImage(doc, page, picture.k, picture.png, 'image/png')
  if (pages.some(({ pictures }) => pictures?.length)) {
    const numbers = pageNumbers(doc)
    const put = (file: EditedFile) => {
      // Page by page: pages that share an image may have had different words painted out of it.
      for (const { page, pictures = [] } of pages) {
        const added = pictures.flatMap(it => ('num' in it ? [addRepainted(file, it)] : []))
        replaceXObjects(file, [numbers[page]], new Map(added), true)
      }
    }
    editDocument(doc, put, true)
  }
  for (const { page, hasHidden } of pages) if (hasHidden) dropHiddenText(doc, page)
  for (const page of pages) addText(doc, page)
  const crooked = pages.flatMap(({ page, skew }) => (skew ? { page, angle: skew } : []))
  for (const page of crooked) levelContent(doc, page)
  if (crooked.length) levelAnnots(doc, crooked)
  return true
}

function addRepainted(
  file: EditedFile,
  picture: Extract<Repainted, { num: number }>
): [number, Ref] {
  const { num } = picture
  if ('jpeg' in picture) return [num, addJpeg(file, new Map(file.dict(new Ref(num))), picture.jpeg)]
  if ('image' in picture) return [num, file.add(...newImageStream(file, num, picture.image))]
  const mask = describeImage(dictionary({ Type: '/XObject', Subtype: '/Image' }), picture.mask)
  const dict = new Map(file.dict(new Ref(num))).set('SMask', file.add(mask, picture.mask.data))
  dict.delete('Mask')
  return [num, file.add(dict, file.stream(new Ref(num))!.data)]
}

function addText(doc: OpenDocument, { page, text, fonts = {} }: RecognizedPage): void {
  const geo = doc.geo(page)
  const words = text.filter(item => 'w' in item)
  const hidden = new Map(words.flatMap(word => layerWords([word]).map(set => [set, word] as const)))
  addToPage(doc, page, {}, inserter => {
    const objects = new Map<TypedWord | OcrWord, number[]>(text.map(item => [item, []]))
    if (hidden.size)
      makeWords(doc.engine, geo, inserter.docPtr, [...hidden.keys()], (object, word) =>
        objects.get(hidden.get(word)!)!.push(object)
      )
    const typed = text.filter(item => 'size' in item)
    typeWords(doc.engine, inserter.docPtr, geo, typed, fonts, (object, word) =>
      objects.get(word)!.push(object)
    )
    for (const made of objects.values()) for (const object of made) inserter.add(object)
  })
}
