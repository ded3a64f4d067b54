// A picture as the icon of a push button.
import { dictionary, EditedFile } from '../file/edited-file'
import { mapValue, type PdfValue, Ref } from '../file/pdf-syntax'
import { newImageObject } from '../images/images'
import type { OpenDocument } from '../open-document'
import type { PdfEngine } from '../pdf-engine'
import { drawField } from './field-appearance'
import { withWidgets } from './field-design'
import { numberOf, setEntries } from './field-tree'

/** Shows a PNG or JPEG in the widget, as large as fits. */
export function putFieldPicture(
  doc: OpenDocument,
  page: number,
  widget: string,
  { data, mime }: { data: Uint8Array; mime: string }
): void {
  // The picture is made into an image object before the form is opened for changes, in a file
  // whose object numbers have nothing to do with this one's.
  const source = imageFile(doc.engine, data, mime)
  withWidgets(doc, page, [widget], (form, [{ field, num }]) => {
    const { file } = form
    // Adds the image and whatever it refers to under numbers of this file, since the source's
    // references would point at unrelated objects here.
    const Img = copied(source.file, file, source.image)
    const [w, h] = ['Width', 'Height'].map(key => numberOf(file, file.dict(Img).get(key)))
    const entries = dictionary({
      Type: '/XObject',
      Subtype: '/Form',
      BBox: [0, 0, w, h].map(String),
      Resources: dictionary({ XObject: dictionary({ Img }) })
    })
    // An image fills the unit square, so the matrix stretches it to its pixel size: 200 by 100
    // gives "200 0 0 100 0 0 cm", which just fills the /BBox.
    const icon = file.addCompressed(entries, `q ${w} 0 0 ${h} 0 0 cm /Img Do Q`)
    // With /TP 1 the button shows its icon and no caption.
    setEntries(file, num, { I: icon, TP: '1' }, 'MK')
    drawField(form, field, [{ num, page }])
  })
}

/** PDFium makes the image XObject, in a document of its own. */
function imageFile(engine: PdfEngine, data: Uint8Array, mime: string) {
  const { m } = engine
  const docPtr = m.FPDF_CreateNewDocument()
  const pagePtr = m.FPDFPage_New(docPtr, 0, 100, 100)
  try {
    m.FPDFPage_InsertObject(pagePtr, newImageObject(engine, docPtr, data, mime))
    // Without this step the page's content and resources would lack the inserted image when the
    // document is written.
    m.FPDFPage_GenerateContent(pagePtr)
    const file = new EditedFile(engine, engine.write(docPtr))
    const page = file.dict(new Ref(m.EPDFDoc_GetPageObjectNumberByIndex(docPtr, 0)))
    // The picture is the only thing put on the page, so the first XObject is the image.
    const [image] = file.dict(file.dict(page.get('Resources')).get('XObject')).values()
    return { file, image }
  } finally {
    m.FPDF_ClosePage(pagePtr)
    m.FPDF_CloseDocument(docPtr)
  }
}

/** An image has no references that lead in a circle. */
function copied(from: EditedFile, to: EditedFile, value: PdfValue): PdfValue {
  // Works from the bottom up: what an object refers to is added first, so that the object itself
  // is added with the new references.
  return mapValue(value, part => {
    const object = part instanceof Ref && from.object(part.num)
    return object ? to.add(copied(from, to, object.value), object.data) : part
  })
}
