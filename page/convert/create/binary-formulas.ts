// The older spreadsheets ([MS-XLS]) are a stream of records, with their formulas as tokens. INDIRECT makes an address
// of any text, also one of another file, which is read then.

const [BOF, FORMULA, NUMBER, LABEL, STRING, UNKNOWN] = [0x09, 0x06, 0x203, 0x204, 0x207, 0xfff]
const [INDIRECT, CHOOSE] = [148, 100]
/** Of a record: what it is, and how long the rest of it is. */
const HEADER = 4
/** Of a cell: its row, its column and its look. */
const PLACE = 6

/** Leaves cells what they showed when the file was saved. Says whether there was anything to change. */
export function withoutIndirect(stream: Uint8Array): boolean {
  const view = new DataView(stream.buffer, stream.byteOffset, stream.length)
  if (stream[0] !== BOF) return false
  const idAt = (at: number) => (at + HEADER <= stream.length ? view.getUint16(at, true) : 0)
  const after = (at: number) => at + HEADER + view.getUint16(at + 2, true)
  let isChanged = false
  for (let at = 0; at + HEADER <= stream.length; at = after(at)) {
    const record = stream.subarray(at + HEADER, after(at))
    if (!withoutCalls(record)) continue
    isChanged = true
    if (idAt(at) !== FORMULA || record.length < PLACE + 8) continue
    const next = after(at)
    const isNumber = record[PLACE + 6] !== 0xff || record[PLACE + 7] !== 0xff
    if (isNumber) view.setUint16(at, NUMBER, true)
    else if (idAt(next) === STRING && after(next) <= stream.length) {
      const text = stream.slice(next + HEADER, after(next))
      const [size, end] = [PLACE + text.length, after(next)]
      view.setUint16(at, LABEL, true)
      view.setUint16(at + 2, size, true)
      stream.set(text, at + HEADER + PLACE)
      const rest = at + HEADER + size
      view.setUint16(rest, UNKNOWN, true)
      view.setUint16(rest + 2, end - rest - HEADER, true)
    }
  }
  return isChanged
}

/** 2.5.198.63: a function with a variable count of arguments. CHOOSE reads nothing, and fails. */
function withoutCalls(record: Uint8Array): boolean {
  let isChanged = false
  for (let i = record.indexOf(INDIRECT, 2); i > 0; i = record.indexOf(INDIRECT, i + 1)) {
    const [token, count] = [record[i - 2]!, record[i - 1]!]
    const isCall = (token & 0x1f) === 2 && (token & 0x60) > 0 && (count === 1 || count === 2)
    if (!isCall || record[i + 1]) continue
    record[i] = CHOOSE
    isChanged = true
  }
  return isChanged
}
