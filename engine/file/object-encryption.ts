// Encrypting new objects of an encrypted document. Only PDFium has the file encryption key, so the
// objects are imported into a temporary copy as entries of a carrier page and read back encrypted.
import type { EngineHost } from '../host'
import { withTempDoc } from '../temp-doc'
import { dictionary, type EditedFile } from './edited-file'
import { isStringToken, mapValue, type PdfValue, Ref } from './pdf-syntax'
import { openSaved, type SavedObject } from './saved-file'

/** The changed objects; PDFium encrypts the new ones while it copies them into the document. */
export function encryptNew(
  host: EngineHost,
  document: Uint8Array,
  password: string,
  edited: EditedFile
): Map<number, SavedObject> {
  const { changed, size } = edited
  const secret = [...changed].filter(([num, object]) => num >= size && hasStringOrStream(object))
  if (!secret.length) return changed
  return withTempDoc(host, document, password, docPtr => {
    const isCarried = edited.asPdf(
      add => {
        const carried = secret.map(([, { value, data }]) => add(mapValue(value, disguise), data))
        return { page: dictionary({ [CARRIED]: carried }) }
      },
      carrier => host.m.FPDF_ImportPagesByIndex(docPtr, carrier, 0, 0, 0)
    )
    if (!isCarried) throw new Error('Vellumora could not write the PDF.')
    const file = openSaved(host.write(docPtr))
    const page = file.object(host.m.EPDFDoc_GetPageObjectNumberByIndex(docPtr, 0))!.value
    const carriedRefs = (page as Map<string, PdfValue>).get(CARRIED) as Ref[]
    const numbers = new Map(secret.map(([num], i) => [num, carriedRefs[i].num]))
    let next = Number(file.trailer.get('Size'))
    for (const num of changed.keys()) if (num >= size && !numbers.has(num)) numbers.set(num, next++)
    const renumber = (part: string | Ref): PdfValue => {
      if (part instanceof Ref) return new Ref(numbers.get(part.num) ?? part.num, part.gen)
      return part.startsWith(HIDDEN) ? renumber(undisguise(part)) : part === PAGE ? '/Page' : part
    }
    const encrypted = new Set(carriedRefs.map(({ num }) => num))
    return new Map(
      Array.from(changed, ([num, object]) => {
        const number = numbers.get(num) ?? num
        const stored = encrypted.has(number) ? file.object(number)! : object
        return [number, { ...stored, value: mapValue(stored.value, renumber) }]
      })
    )
  })
}

function hasStringOrStream({ value, data }: SavedObject): boolean {
  if (data) return true
  if (typeof value === 'string') return isStringToken(value)
  if (value instanceof Ref) return false
  return [...value.values()].some(item => hasStringOrStream({ value: item }))
}

const CARRIED = 'VelmObjects'
const HIDDEN = '/VelmRef-'
const PAGE = '/VelmPage'

/** References are disguised as names during the import: PDFium would follow them and drop page objects. */
function disguise(part: string | Ref): string {
  if (part instanceof Ref) return `${HIDDEN}${part.num}-${part.gen}`
  return part === '/Page' ? PAGE : part
}

function undisguise(name: string): Ref {
  const [num, gen] = name.slice(HIDDEN.length).split('-').map(Number)
  return new Ref(num, gen)
}
