// Roman numerals, and letters that count.
const ROMAN = Object.entries({
  m: 1000,
  cm: 900,
  d: 500,
  cd: 400,
  c: 100,
  xc: 90,
  l: 50,
  xl: 40,
  x: 10,
  ix: 9,
  v: 5,
  iv: 4,
  i: 1
})

/** The source of a pattern for those below 100, in lower or upper case. Greater ones look like words: "mix". */
export const ROMAN_NUMERAL =
  '(?:(?=[ivxl])(?:xc|xl|l?x{0,3})(?:ix|iv|v?i{0,3})|(?=[IVXL])(?:XC|XL|L?X{0,3})(?:IX|IV|V?I{0,3}))'
const WHOLE = new RegExp(`^${ROMAN_NUMERAL}$`)

/** In lower case; empty below 1. */
export function toRoman(number: number): string {
  let [roman, rest] = ['', number]
  for (const [letters, value] of ROMAN) for (; rest >= value; rest -= value) roman += letters
  return roman
}

/** a to z, then aa to zz. */
export const toLetters = (number: number): string =>
  String.fromCharCode(97 + ((number - 1) % 26)).repeat(Math.ceil(number / 26))

/** The value of a numeral below 100; undefined for any other text. */
export function fromRoman(text: string): number | undefined {
  if (!WHOLE.test(text)) return undefined
  let [value, rest] = [0, text.toLowerCase()]
  for (const [letters, amount] of ROMAN)
    for (; rest.startsWith(letters); rest = rest.slice(letters.length)) value += amount
  return value
}
