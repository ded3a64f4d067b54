// PDFium embeds every font as a TrueType program, also one with CFF outlines. This declares such a font
// as what it is (ISO 32000-1, 9.9), before it is copied from a scratch PDF into the document.
import { dictionary, type EditedFile } from '../file/edited-file'
import { type PdfValue, Ref, toText } from '../file/pdf-syntax'
import { readTables } from './opentype/sfnt'

/** Repairs the font in the scratch file if it is a Type 0 font with a CFF program in /FontFile2. */
export function repairCffFont(file: EditedFile, font: PdfValue): void {
  const [descendant] = file.list(file.dict(font).get('DescendantFonts'))
  const cidFont = new Map(file.dict(descendant))
  const descriptorRef = cidFont.get('FontDescriptor')
  const descriptor = new Map(file.dict(descriptorRef))
  const stream = file.stream(descriptor.get('FontFile2'))
  if (!stream || !(descendant instanceof Ref) || !(descriptorRef instanceof Ref)) return
  const program = file.decoded(stream)
  if (toText(program.subarray(0, 4)) !== 'OTTO') return
  // The bare CFF table needs only PDF 1.3; the whole OpenType file would need 1.6.
  const cff = readTables(program).get('CFF ')!
  descriptor.delete('FontFile2')
  descriptor.set('FontFile3', file.addCompressed(dictionary({ Subtype: '/CIDFontType0C' }), cff))
  cidFont.delete('CIDToGIDMap')
  file.set(descriptorRef.num, descriptor)
  file.set(descendant.num, cidFont.set('Subtype', '/CIDFontType0'))
}
