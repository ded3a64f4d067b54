// Whether what an update writes again without changing it is also in the form in which it was signed. A value means
// the same to PDFium whether it stands there itself or in an object of its own, and whether it is 3 or 3.0. Other
// readers show nothing for some of these, or something that they didn't show before.
import { type EditedFile, named } from '../file/edited-file'
import { type PdfValue, Ref } from '../file/pdf-syntax'
import { isInteger, isNumber, isReal } from './integers'
import { ValueComparison } from './value-comparison'

/** MuPDF writes these with fewer digits. */
const PAGE_BOXES = ['MediaBox', 'CropBox', 'BleedBox', 'TrimBox', 'ArtBox']
const MOST_ROUNDED = 0.001

export class KeptForms {
  private readonly values: ValueComparison
  private readonly met = new Set<string>()

  /** Both as they are stored. */
  constructor(
    private readonly old: EditedFile,
    private readonly now: EditedFile
  ) {
    this.values = new ValueComparison(old, now)
  }

  isKept(num: number): boolean {
    // iText writes the properties anew. What holds only texts is nothing else, such as a node of the page tree.
    const info = this.old.trailer.get('Info')
    const isText = (value: PdfValue) =>
      /^[(<]|^\/(True|False|Unknown)$/.test(String(this.old.resolve(value)))
    if (info instanceof Ref && info.num === num && [...this.old.dict(info).values()].every(isText))
      return true
    const [before, after] = [this.old, this.now].map(file => file.object(num))
    if (!before || !after) return true
    // It may be the length of a signed stream.
    if (isNumber(before.value)) return before.value === after.value
    // Only the number of an appearance is used again in another generation.
    return this.isAlike(before.value, after.value, '', false, before.gen !== after.gen)
  }

  /** What is no longer the same is judged by the rule, but may still have the same in it. */
  private isAlike(
    a: PdfValue,
    b: PdfValue,
    key: string,
    isInArray = false,
    isLook = false
  ): boolean {
    if (a instanceof Ref && b instanceof Ref && a.num === b.num) return true
    if (a instanceof Map && b instanceof Map)
      return [...a].every(([name, item]) => {
        const other = named(b, `/${name}`)
        // That of the data has been checked.
        if (other === undefined || name === 'Length') return true
        if (isLook && name === 'BBox' && isSameBox(item, other)) return true
        const isInLook = name === 'AP' ? a.has('Rect') : isLook && name !== 'Resources'
        return this.isAlike(item, other, name, false, isInLook)
      })
    if (Array.isArray(a) && Array.isArray(b)) {
      const name = String(a[0]) === '/Indexed' ? 'Indexed' : key
      return (
        a.length !== b.length || a.every((item, i) => this.isAlike(item, b[i], name, true, isLook))
      )
    }
    if (!(a instanceof Ref || b instanceof Ref)) return isSameNumber(a, b, key)
    const isCopy = a instanceof Ref && b instanceof Ref
    if (isCopy) {
      const pair = `${a.num} ${b.num} ${isLook}`
      if (this.met.has(pair)) return true
      this.met.add(pair)
    }
    const [x, y] = [this.old.resolve(a), this.now.resolve(b)]
    // Programs leave copies in the store of a form, and PDFBox makes objects of the dictionaries in an array. But a
    // copy of a layer is another layer.
    const isLayer = this.old.dict(x).get('Type') === '/OCG'
    const mayMove = isCopy ? !isLayer : isInArray && a instanceof Map
    if (!mayMove && this.values.isSame(a, b)) return false
    return x === undefined || y === undefined || this.isAlike(x, y, key, false, isLook)
  }
}

/**
 * Programs work the box of an appearance out anew from the field, and write 87.03199999999998 for 87.032. Readers
 * stretch it to the field, so in a tiny box less is a difference.
 */
function isSameBox(a: PdfValue, b: PdfValue): boolean {
  if (!Array.isArray(a) || !Array.isArray(b)) return false
  const [was, is] = [a, b].map(box => box.map(Number))
  const sizeAt = (side: number) => Math.min(1, Math.abs(was[(side + 2) % 4] - was[side]))
  return was.every((side, i) => Math.abs(side - is[i]) < MOST_ROUNDED * sizeAt(i))
}

/** Whether two numbers that PDFium takes for the same are that for everybody. */
function isSameNumber(a: PdfValue, b: PdfValue, key: string): boolean {
  const [x, y] = [Number(a), Number(b)]
  if (Math.fround(x) !== Math.fround(y)) return true
  if (!isReal(b)) return x === y && !(isReal(a) && isInteger(key))
  return isReal(a) && (x === y || (PAGE_BOXES.includes(key) && Math.abs(x - y) < MOST_ROUNDED))
}
