// Encrypting new objects of an encrypted document. Only PDFium knows its keys, so the objects travel through the
// document as entries of a page.
import type { EngineHost } from '../host'
import { withTempDoc } from '../temp-doc'
import { dictionary, type EditedFile } from './edited-file'
import { isText, mapValue, type PdfValue, Ref } from './pdf-syntax'
import { openSaved, type SavedObject } from './saved-file'

/** The changed objects; PDFium encrypts the new ones while it copies them into the document. */
export function encryptNew(
  host: EngineHost,
  document: Uint8Array,
  password: string,
  edited: EditedFile
): Map<number, SavedObject> {
  const { changed, size } = edited
  const secret = [...changed].filter(([num, object]) => num >= size && hasSecrets(object))
  if (!secret.length) return changed
  return withTempDoc(host, document, password, docPtr => {
    const isCarried = edited.asPdf(
      add => {
        const carried = secret.map(([, { value, data }]) => add(mapValue(value, hidden), data))
        return { page: dictionary({ [CARRIED]: carried }) }
      },
      carrier => host.m.FPDF_ImportPagesByIndex(docPtr, carrier, 0, 0, 0)
    )
    if (!isCarried) throw new Error('Vellumora could not write the PDF.')
    const file = openSaved(host.write(docPtr))
    const page = file.object(host.m.EPDFDoc_GetPageObjectNumberByIndex(docPtr, 0))!.value
    const places = (page as Map<string, PdfValue>).get(CARRIED) as Ref[]
    const numbers = new Map(secret.map(([num], i) => [num, places[i].num]))
    let next = Number(file.trailer.get('Size'))
    for (const num of changed.keys()) if (num >= size && !numbers.has(num)) numbers.set(num, next++)
    const renumber = (part: string | Ref): PdfValue => {
      if (part instanceof Ref) return new Ref(numbers.get(part.num) ?? part.num, part.gen)
      return part.startsWith(HIDDEN) ? renumber(shown(part)) : part === PAGE ? '/Page' : part
    }
    const encrypted = new Set(places.map(({ num }) => num))
    return new Map(
      Array.from(changed, ([num, object]) => {
        const number = numbers.get(num) ?? num
        const stored = encrypted.has(number) ? file.object(number)! : object
        return [number, { ...stored, value: mapValue(stored.value, renumber) }]
      })
    )
  })
}

function hasSecrets({ value, data }: SavedObject): boolean {
  if (data) return true
  if (typeof value === 'string') return isText(value)
  if (value instanceof Ref) return false
  return [...value.values()].some(item => hasSecrets({ value: item }))
}

const CARRIED = 'VelmObjects'
const HIDDEN = '/VelmRef-'
const PAGE = '/VelmPage'

/** References stand as names while PDFium copies objects: it would follow them, and drop pages. */
function hidden(part: string | Ref): string {
  if (part instanceof Ref) return `${HIDDEN}${part.num}-${part.gen}`
  return part === '/Page' ? PAGE : part
}

function shown(name: string): Ref {
  const [num, gen] = name.slice(HIDDEN.length).split('-').map(Number)
  return new Ref(num, gen)
}
