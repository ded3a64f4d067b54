// The machine-readable lines of passports, identity cards and visas (ICAO 9303). Their fields stand side by side, so a
// name would be no whole word: "P<GBRMONTGOMERY<<ELEANOR<JANE<<<".

const LINES = /(?<!\S)(?=\S*<)[A-Z\d<]{28,46}(?!\S)/g

/** The fields at the start of each kind of line, up to the last that touches another. */
const FIELDS = [
  // Number, nationality, birth, sex and expiry, with their check digits.
  /^([A-Z\d<]{9})(\d)([A-Z<]{3})(\d{6})(\d)([A-Z<])(\d{6})(\d)/,
  /^(\d{6})(\d)([A-Z<])(\d{6})(\d)([A-Z<]{3})/,
  // The kind of document with its state, then the number of a card, or else the names. A card has these on a shorter
  // line of their own.
  /^([A-Z][A-Z<]{4})(?=[A-Z<]*\d)([A-Z\d<]{9})(\d)/,
  /^([A-Z][A-Z<]{4})(?=.{28})/
]

/** Where fields begin that touch the one before, and the signs that stand for blanks. `text` has a unit for each character. */
export function machineReadableFields(text: string): { starts: Set<number>; fillers: Set<number> } {
  const [starts, fillers] = [new Set<number>(), new Set<number>()]
  for (const { 0: line, index } of text.matchAll(LINES)) {
    const fields = FIELDS.map(pattern => pattern.exec(line)).find(Boolean)
    let at = index
    for (const field of fields?.slice(1) ?? []) starts.add((at += field.length))
    for (let i = 0; i < line.length; i++) if (line[i] === '<') fillers.add(index + i)
  }
  return { starts, fillers }
}
