// Totals whose fields are on pages that are deleted, or that stay behind when others are copied.
import { FIELD_FLAGS } from '../../common/forms/form-types'
import { calculate } from '../../common/forms/formulas'
import type { EditedFile } from '../file/edited-file'
import { type PdfValue, Ref } from '../file/pdf-syntax'
import { readScripts, writeScripts } from './field-scripts'
import { type Field, flagsOf, setFieldEntry, walkFields } from './field-tree'
import { numberIn } from './field-values'

/** By the file: a form that is split is read once for all parts. */
const known = new WeakMap<EditedFile, Map<string, Field>>()

/** The fields of a file that is copied from. */
export function sourceFields(file: EditedFile): Map<string, Field> {
  const fields = known.get(file) ?? walkFields(file, []).fields
  known.set(file, fields)
  return fields
}

/**
 * A total that would come out different without the fields that stay behind keeps its value, as an ordinary
 * field. Answers the object numbers of such fields among these copies.
 */
export function endTotals(
  from: EditedFile,
  to: EditedFile,
  copies: Map<string, Field>
): Set<number> {
  const ended = new Set<number>()
  for (const field of copies.values()) {
    const { calc, ...others } = readScripts(to, field)
    if (!calc) continue
    const all = sourceFields(from)
    const resultOf = (fields: Map<string, Field>) =>
      calculate(calc, new Set(fields.keys()), name => {
        const source = all.get(name)
        return source ? numberIn(from, source, readScripts(from, source), others.fmt) : null
      })
    if (resultOf(all) === resultOf(copies)) continue
    writeScripts(to, field, others)
    setFieldEntry(to, field, 'Ff', String(flagsOf(to, field) & ~FIELD_FLAGS.READONLY))
    for (const num of field.nums) ended.add(num)
  }
  return ended
}

/** The same for the fields that these annotations leave behind when they are removed. */
export function endTotalsWithout(file: EditedFile, annots: PdfValue[]): void {
  const gone = new Set(annots.map(annot => annot instanceof Ref && annot.num))
  const isGone = ({ widgets }: Field) => widgets.length > 0 && widgets.every(w => gone.has(w.num))
  if (!annots.some(annot => file.dict(annot).get('Subtype') === '/Widget')) return
  const left = [...sourceFields(file)].filter(([, field]) => !isGone(field))
  endTotals(file, file, new Map(left))
}
