// An XFA form has scripts and metadata of its own, inside its XML packets.
import type { EditedFile } from '../file/edited-file'
import { type Ref, toText } from '../file/pdf-syntax'

/** Cuts the elements of this name out of the form's packets, and answers how many there were. */
export function cutFromXfa(file: EditedFile, name: 'script' | 'x:xmpmeta'): number {
  // White space may stand before the ">" of any tag, and form designers put a line break there.
  const element = new RegExp(`<${name}(?:\\s[^>]*)?(?<!/)>[\\s\\S]*?</${name}\\s*>`, 'g')
  let count = 0
  for (const part of file.items(file.dict(file.catalog.get('AcroForm')).get('XFA'))) {
    const packet = file.stream(part)
    if (!packet) continue
    const xml = toText(file.decoded(packet))
    const found = xml.match(element)?.length ?? 0
    if (found) file.setCompressed((part as Ref).num, file.dict(part), xml.replace(element, ''))
    count += found
  }
  return count
}
