// The records of a document's pages on their way from the engine to the page: copied one by one, a million
// of them would hold up the window for seconds.

interface Box {
  left: number
  top: number
  right: number
  bottom: number
}

interface PageRecord {
  w: number
  h: number
  rot: number
  label: string
  objectNumber: number
  mediaBox?: Box
  cropBox?: Box
}

interface PackedPages {
  objectNumbers: Int32Array
  /** For each page its size, how it is turned and the sides of its boxes, NaN for one that it doesn't have. */
  numbers: Float32Array
  /** [page, label][] as JSON, of the pages that aren't labelled with their numbers. */
  labels: string
}

/** Fewer are copied in no time. */
const MANY = 500

const [WIDTH, MEDIA, CROP, FIELDS] = [0, 3, 7, 11]

const isPacked = (pages: unknown): pages is PackedPages =>
  pages instanceof Object && 'objectNumbers' in pages

/** An answer that may tell of a document's pages, as the engine sends it. */
export function withPackedPages(answer: unknown): unknown {
  const { pages } = (answer ?? {}) as { pages?: PageRecord[] }
  const isLong = Array.isArray(pages) && pages.length > MANY && pages[0]!.objectNumber !== undefined
  return isLong ? { ...(answer as object), pages: packed(pages) } : answer
}

/** The same as the page gets it. */
export function withUnpackedPages(answer: unknown): unknown {
  const { pages } = (answer ?? {}) as { pages?: unknown }
  return isPacked(pages) ? Object.assign(answer as object, { pages: unpacked(pages) }) : answer
}

function packed(pages: PageRecord[]): PackedPages {
  const objectNumbers = new Int32Array(pages.length)
  const numbers = new Float32Array(pages.length * FIELDS).fill(Number.NaN)
  const labels: [page: number, label: string][] = []
  for (const [i, { w, h, rot, label, objectNumber, mediaBox, cropBox }] of pages.entries()) {
    const at = i * FIELDS
    objectNumbers[i] = objectNumber
    numbers[at + WIDTH] = w
    numbers[at + 1] = h
    numbers[at + 2] = rot
    if (mediaBox) putBox(numbers, at + MEDIA, mediaBox)
    if (cropBox) putBox(numbers, at + CROP, cropBox)
    if (label !== String(i + 1)) labels.push([i, label])
  }
  return { objectNumbers, numbers, labels: JSON.stringify(labels) }
}

function putBox(numbers: Float32Array, at: number, { left, top, right, bottom }: Box): void {
  numbers[at] = left
  numbers[at + 1] = top
  numbers[at + 2] = right
  numbers[at + 3] = bottom
}

function unpacked({ objectNumbers, numbers, labels }: PackedPages): PageRecord[] {
  const pages = new Array<PageRecord>(objectNumbers.length)
  // Most pages have the boxes of the one before.
  const last: (Box | undefined)[] = []
  const boxAt = (at: number, kind: number): Box | undefined => {
    const left = numbers[at]!
    if (Number.isNaN(left)) return undefined
    const [top, right, bottom] = [numbers[at + 1]!, numbers[at + 2]!, numbers[at + 3]!]
    const known = last[kind]
    const isSame =
      known?.left === left && known.top === top && known.right === right && known.bottom === bottom
    return isSame ? known : (last[kind] = { left, top, right, bottom })
  }
  for (let i = 0; i < pages.length; i++) {
    const at = i * FIELDS
    const page: PageRecord = {
      w: numbers[at]!,
      h: numbers[at + 1]!,
      rot: numbers[at + 2]!,
      label: String(i + 1),
      objectNumber: objectNumbers[i]!
    }
    const [mediaBox, cropBox] = [boxAt(at + MEDIA, 0), boxAt(at + CROP, 1)]
    if (mediaBox) page.mediaBox = mediaBox
    if (cropBox) page.cropBox = cropBox
    pages[i] = page
  }
  for (const [i, label] of JSON.parse(labels)) pages[i]!.label = label
  return pages
}
