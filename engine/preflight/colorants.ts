// The rules of PDF/A for DeviceN colour spaces (ISO 19005-2, 6.1.13 and 6.2.4.4).
import { readFunction } from '../colour/functions'
import { dictionary, type EditedFile } from '../file/edited-file'
import { decimal, type PdfValue } from '../file/pdf-syntax'
import { type Copy, liveObjects, nameOf } from './copy'
import { isSpot } from './page-scan'

const MAX_COLORANTS = 32

/** Gives every spot colour of a DeviceN space its entry in /Colorants. No colour changes by that. */
export function describeColorants({ file, report }: Copy): void {
  const spaces = allArrays(file)
  const ofFamily = (family: string) => spaces.filter(space => nameOf(file, space[0]) === family)
  // All Separation spaces of one name must be the same.
  const separations = new Map(ofFamily('Separation').map(one => [nameOf(file, one[1]), one]))
  for (const space of ofFamily('DeviceN')) {
    const names = file.list(space[1])
    if (names.length > MAX_COLORANTS) {
      report.problems.push(
        `A color is mixed from more than ${MAX_COLORANTS} inks, which archival files may not have.`
      )
      continue
    }
    const colorants = new Map(file.dict(file.dict(space[4]).get('Colorants')))
    for (const [i, value] of names.entries()) {
      const [name, key] = [nameOf(file, value), String(file.resolve(value)).slice(1)]
      if (!isSpot(name) || colorants.has(key)) continue
      const separation = separations.get(name) ?? separationOf(file, space, i)
      if (!separation) continue
      separations.set(name, separation)
      colorants.set(key, separation)
    }
    if (colorants.size) space[4] = new Map(file.dict(space[4])).set('Colorants', colorants)
  }
}

/** One colorant of a DeviceN space alone; null when its tint transform is damaged. */
function separationOf(file: EditedFile, space: PdfValue[], index: number): PdfValue[] | null {
  const names = file.list(space[1])
  try {
    const transform = readFunction(file, space[3])
    const [C0, C1] = [0, 1].map(tint =>
      transform(names.map((_, i) => (i === index ? tint : 0))).map(decimal)
    )
    const ramp = dictionary({ FunctionType: '2', Domain: ['0', '1'], N: '1', C0, C1 })
    return ['/Separation', names[index], space[2], ramp]
  } catch {
    return null
  }
}

function allArrays(file: EditedFile): PdfValue[][] {
  const arrays: PdfValue[][] = []
  const gather = (value: PdfValue): void => {
    if (Array.isArray(value)) arrays.push(value)
    if (Array.isArray(value) || value instanceof Map)
      for (const item of value.values()) gather(item)
  }
  for (const { value } of liveObjects(file).values()) gather(value)
  return arrays
}
