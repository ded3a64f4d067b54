// The scripts of copied fields follow when their fields are renamed. Otherwise the second copy of a form
// would calculate its totals from the first copy's answers.
import type { EditedFile } from '../file/edited-file'
import { hexString, type PdfValue, Ref, textOfString, textString } from '../file/pdf-syntax'

/** The arguments that name fields: that of getField, and the list after a simple calculation's operator. */
const NAMING = /(getField\s*\(|AFSimple_Calculate\s*\([^,]*,)([^)]*)/g

/** Appends the suffix wherever a script of these fields or their kids names one of the root fields. */
export function renameInScripts(
  file: EditedFile,
  fields: Ref[],
  roots: Set<string>,
  suffix: string
): void {
  const rename = (name: string) =>
    name.replace(/[^.\s]+(\s+[^.\s]+)*/, root => (roots.has(root) ? root + suffix : root))
  const inArguments = (text: string) =>
    text.replace(/(["'])(.*?)\1/g, (_, quote, names) => {
      return quote + names.split(',').map(rename).join(',') + quote
    })
  const inAction = (value: PdfValue): PdfValue => {
    const action = file.dict(value)
    const source = action.get('JS')
    const token = file.stream(source) ? hexString(file.joined(source)) : file.resolve(source)
    if (typeof token !== 'string') return value
    const script = textOfString(token)
    const changed = script.replace(NAMING, (_, call, names) => call + inArguments(names))
    return changed === script ? value : new Map(action).set('JS', textString(changed))
  }
  const all = new Set(fields.map(({ num }) => num))
  // The loop also reaches the kids that it adds.
  for (const num of all) {
    const field = new Map(file.dict(new Ref(num)))
    for (const kid of file.list(field.get('Kids'))) if (kid instanceof Ref) all.add(kid.num)
    const triggers = [...file.dict(field.get('AA'))]
    if (triggers.length)
      field.set('AA', new Map(triggers.map(([key, action]) => [key, inAction(action)])))
    if (field.has('A')) field.set('A', inAction(field.get('A')!))
    file.set(num, field)
  }
}
