// PDFs whose pages are drawn by the words of a test, with one resource of every kind to use in them.
import { PDFDocument, PDFName, type PDFPage, StandardFonts } from '@cantoo/pdf-lib'

export interface DrawnPage {
  content: string
  /** Clockwise degrees. */
  rotate?: number
  /** x, y, width, height in PDF space. */
  crop?: [number, number, number, number]
}

type Entries = NonNullable<Parameters<PDFDocument['context']['stream']>[1]>

const SIZE: [number, number] = [400, 300]

/** Pages of 400 by 300 points. */
export async function drawnPdf(...pages: DrawnPage[]): Promise<Uint8Array> {
  const doc = await PDFDocument.create()
  const resources = await resourcesIn(doc)
  for (const { content, rotate = 0, crop } of pages) {
    const page: PDFPage = doc.addPage(SIZE)
    page.node.set(PDFName.of('Contents'), doc.context.register(doc.context.stream(content)))
    page.node.set(PDFName.of('Resources'), resources)
    page.node.set(PDFName.of('Rotate'), doc.context.obj(rotate))
    if (crop) page.setCropBox(...crop)
  }
  return doc.save()
}

/**
 * /F1 Helvetica, /T3 a font whose "a" is a square; /Spot an orange ink; /Dots a pattern; /Fade a shading;
 * /Form a green square of 20 points; /Photo a picture of one blue pixel; /Half half opaque; /Tag mark 7.
 */
async function resourcesIn(doc: PDFDocument) {
  const { context } = doc
  const ref = (value: Entries) => context.register(context.obj(value))
  const stream = (data: string, entries: Entries) => context.register(context.stream(data, entries))
  const helvetica = await doc.embedFont(StandardFonts.Helvetica)
  await doc.flush()
  const ink = { FunctionType: 2, Domain: [0, 1], C0: [1, 1, 1], C1: [1, 0.5, 0], N: 1 }
  const square = stream('1000 0 0 0 1000 1000 d1 0 0 1000 1000 re f', {})
  return ref({
    Font: {
      F1: helvetica.ref,
      T3: ref({
        Type: 'Font',
        Subtype: 'Type3',
        FontBBox: [0, 0, 1000, 1000],
        FontMatrix: [0.001, 0, 0, 0.001, 0, 0],
        CharProcs: { a: square },
        Encoding: { Type: 'Encoding', Differences: [97, 'a'] },
        FirstChar: 97,
        LastChar: 97,
        Widths: [1000],
        Resources: {}
      })
    },
    ColorSpace: { Spot: ['Separation', 'Orange', 'DeviceRGB', ref(ink)] },
    Pattern: {
      Dots: stream('0.8 0 0.8 rg 0 0 4 4 re f', {
        Type: 'Pattern',
        PatternType: 1,
        PaintType: 1,
        TilingType: 1,
        BBox: [0, 0, 8, 8],
        XStep: 8,
        YStep: 8,
        Resources: {}
      })
    },
    Shading: {
      Fade: ref({
        ShadingType: 2,
        ColorSpace: 'DeviceRGB',
        Coords: [0, 0, 400, 0],
        Function: ref({ ...ink, C0: [1, 0, 0], C1: [0, 0, 1] }),
        Extend: [true, true]
      })
    },
    XObject: {
      Form: stream('0 0.6 0 rg 0 0 20 20 re f', {
        Type: 'XObject',
        Subtype: 'Form',
        BBox: [0, 0, 20, 20],
        Resources: {}
      }),
      Photo: stream('\0\0\xff', {
        Type: 'XObject',
        Subtype: 'Image',
        Width: 1,
        Height: 1,
        BitsPerComponent: 8,
        ColorSpace: 'DeviceRGB'
      })
    },
    ExtGState: { Half: { ca: 0.5, CA: 0.5 } },
    Properties: { Tag: { MCID: 7 } }
  })
}
