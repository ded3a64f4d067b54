// Where the format wants a whole number. For some readers "5.0" is none: they decode an image otherwise, or take a
// font for damaged.
import { decodeName } from '../file/edited-file'
import type { PdfValue } from '../file/pdf-syntax'

const ENTRIES = new Set(
  `Length Predictor Columns Colors BitsPerComponent EarlyChange K Rows N First DL Width Height SMaskInData
  FirstChar LastChar Flags Supplement FunctionType BitsPerSample Order ShadingType BitsPerCoordinate BitsPerFlag
  VerticesPerRow PatternType PaintType TilingType FormType LC LJ OPM Rotate Count StructParent StructParents MCID
  F Ff Q MaxLen TI SigFlags Size Prev XRefStm Index`.split(/\s+/)
)
/** The same of arrays, as far as they hold numbers. */
const LISTS = ['Differences', 'Nums', 'ByteRange', 'Indexed']

export const isInteger = (key: string): boolean => ENTRIES.has(key) || LISTS.includes(key)

export const isNumber = (value: PdfValue): boolean =>
  typeof value === 'string' && /^[-+.\d]/.test(value)

export const isReal = (value: PdfValue | undefined): boolean =>
  typeof value === 'string' && /^[-+\d]*\./.test(value)

export function hasRealForInteger(value: PdfValue): boolean {
  if (Array.isArray(value))
    return (value[0] === '/Indexed' && value.some(isReal)) || value.some(hasRealForInteger)
  if (!(value instanceof Map)) return false
  return [...value].some(([key, item]) => {
    const name = decodeName(key)
    const isWrong =
      (ENTRIES.has(name) && isReal(item)) ||
      (LISTS.includes(name) && Array.isArray(item) && item.some(isReal))
    return isWrong || hasRealForInteger(item)
  })
}
