// Formulas of Word documents as MathML (ECMA-376, part 1, 22.1), which the printing browser lays out.
import { byName } from '../../../common/by-name'
import { escapeXml } from '../../../common/xml'
import { localName, textIn, type XmlElement } from '../../../common/xml-reader'
import { all, first, flattened } from './word-xml'

/**
 * Rewrites a formula's element tree as MathML text by recursive descent. Each child is looked up
 * by its local name among the shapes, and a shape renders its own named children through the
 * callback it is given, which leads back to the same descent. Runs are the leaves, where text is
 * cut into numbers, variables and operators. Elements without a shape are descended into, so the
 * runs inside them survive, while property elements are left out and only consulted by the shapes.
 */
type Part = XmlElement | null | undefined

/** Numbers, and runs of letters that Word sets upright; each other letter is a variable, each sign an operator. */
const TOKEN = /\d+(?:[.,]\d+)*|\p{L}\p{M}*|\s+|[^\p{L}\d\s]\p{M}*/gu

/** What an accent looks like apart from a letter. */
const ACCENTS = byName<string>({
  '\u0300': '`',
  '\u0301': '´',
  '\u0302': '^',
  '\u0303': '~',
  '\u0304': '¯',
  '\u0305': '‾',
  '\u0306': '˘',
  '\u0307': '˙',
  '\u0308': '¨',
  '\u030c': 'ˇ',
  '\u20d6': '←',
  '\u20d7': '→'
})

const row = (parts: string) => `<mrow>${parts}</mrow>`
/**
 * An empty sign yields no element at all, which is how a delimiter without a character disappears.
 * The extra attributes go in unescaped and must begin with a space.
 */
const operator = (sign: string, more = '') => (sign ? `<mo${more}>${escapeXml(sign)}</mo>` : '')

/** What a property of a formula's part says. */
function settingOf(part: XmlElement, name: string): string | undefined {
  // The properties' element is named after its part: those of "f" are in "fPr".
  const properties = first(part, `${localName(part)}Pr`)
  return first(properties, name)?.attributes.get('m:val')
}

/** The sign that a property names. One without a value isn't drawn. */
function signOf(part: XmlElement, name: string, usual: string): string {
  const sign = first(first(part, `${localName(part)}Pr`), name)
  // A missing property means the usual sign, but a present one without a value means none. With an
  // empty begChr and no endChr, only ")" is drawn.
  return sign ? (sign.attributes.get('m:val') ?? '') : usual
}

const isSet = (part: XmlElement, name: string) => {
  const property = first(first(part, `${localName(part)}Pr`), name)
  const value = property?.attributes.get('m:val')
  // Presence alone switches it on; a value such as "0" or "off" switches it off.
  return !!property && (value === undefined || /^(1|on|true)$/.test(value))
}

function runMath(run: XmlElement): string {
  const text = all(run, 't').map(textIn).join('')
  const properties = all(run, 'rPr').flatMap(it => flattened(it))
  const isPlain = properties.some(
    it => localName(it) === 'nor' || (localName(it) === 'sty' && it.attributes.get('m:val') === 'p')
  )
  // Plain text stays whole, so "sin" is one piece and not three variables.
  if (isPlain) return text && `<mtext>${escapeXml(text)}</mtext>`
  // "2x+3.5" becomes the number 2, the variable x, the operator + and the number 3.5. Empty text
  // matches nothing and gives null, hence the fallback.
  return (text.match(TOKEN) ?? [])
    .map(token => {
      if (/^\d/.test(token)) return `<mn>${token}</mn>`
      if (/^\p{L}/u.test(token)) return `<mi>${escapeXml(token)}</mi>`
      // Typed brackets would otherwise grow with their neighbours. The hyphen becomes a real minus
      // sign.
      return token.trim()
        ? operator(token.replace('-', '−'), ' stretchy="false"')
        : `<mtext>${token}</mtext>`
    })
    .join('')
}

/** A large sign such as a sum or an integral, with its limits. */
function largeOperator(part: XmlElement, of: (name: string) => string): string {
  const sign = signOf(part, 'chr', '∫')
  // A stated limLoc wins. Otherwise integral signs take their limits beside them and others, such
  // as ∑, above and below.
  const isAbove =
    (settingOf(part, 'limLoc') ?? (/[∫-∳]/.test(sign) ? 'subSup' : 'undOvr')) === 'undOvr'
  const tag = isAbove ? 'munderover' : 'msubsup'
  // Without movablelimits="false", a formula within a line could have its limits moved beside the
  // sign.
  const large = operator(sign, ' largeop="true" movablelimits="false"')
  return row(`<${tag}>${large}${of('sub')}${of('sup')}</${tag}>${of('e')}`)
}

const SHAPES: Record<string, (part: XmlElement, of: (name: string) => string) => string> = {
  r: runMath,
  f(part, of) {
    const kind = settingOf(part, 'type')
    if (kind === 'lin' || kind === 'skw') return row(`${of('num')}${operator('/')}${of('den')}`)
    return `<mfrac${kind === 'noBar' ? ' linethickness="0"' : ''}>${of('num')}${of('den')}</mfrac>`
  },
  d(part) {
    const between = operator(signOf(part, 'sepChr', '|'))
    const inside = all(part, 'e').map(rowOf).join(between)
    return row(
      operator(signOf(part, 'begChr', '(')) + inside + operator(signOf(part, 'endChr', ')'))
    )
  },
  sSup: (_, of) => `<msup>${of('e')}${of('sup')}</msup>`,
  sSub: (_, of) => `<msub>${of('e')}${of('sub')}</msub>`,
  sSubSup: (_, of) => `<msubsup>${of('e')}${of('sub')}${of('sup')}</msubsup>`,
  sPre: (_, of) =>
    `<mmultiscripts>${of('e')}<mprescripts/>${of('sub')}${of('sup')}</mmultiscripts>`,
  // An empty or hidden degree makes a square root. The mroot element takes its base first and the
  // degree second.
  rad: (part, of) =>
    isSet(part, 'degHide') || !first(part, 'deg')?.content.length
      ? `<msqrt>${of('e')}</msqrt>`
      : `<mroot>${of('e')}${of('deg')}</mroot>`,
  nary: largeOperator,
  limLow: (_, of) => `<munder>${of('e')}${of('lim')}</munder>`,
  limUpp: (_, of) => `<mover>${of('e')}${of('lim')}</mover>`,
  acc(part, of) {
    const accent = signOf(part, 'chr', '\u0302')
    // A combining accent has no letter to sit on here, so its spacing form is drawn; one that
    // isn't in the table is used as it is.
    return `<mover accent="true">${of('e')}${operator(ACCENTS.get(accent) ?? accent)}</mover>`
  },
  bar: (part, of) =>
    settingOf(part, 'pos') === 'top'
      ? `<mover>${of('e')}${operator('‾')}</mover>`
      : `<munder>${of('e')}${operator('_')}</munder>`,
  groupChr(part, of) {
    const tag = settingOf(part, 'pos') === 'top' ? 'mover' : 'munder'
    return `<${tag}>${of('e')}${operator(signOf(part, 'chr', '⏟'))}</${tag}>`
  },
  m: part => tableMath(all(part, 'mr').map(line => all(line, 'e'))),
  eqArr: part => tableMath(all(part, 'e').map(line => [line]))
}

const tableMath = (lines: XmlElement[][]) =>
  `<mtable>${lines
    .map(cells => `<mtr>${cells.map(cell => `<mtd>${rowOf(cell)}</mtd>`).join('')}</mtr>`)
    .join('')}</mtable>`

/** Whatever has no shape here keeps its letters. */
const rowOf = (part: Part): string =>
  row(
    flattened(part ?? { name: '', attributes: new Map(), content: [] })
      .filter(child => !/Pr$/.test(localName(child)))
      .map(child => {
        // The own-property check keeps an element named like an inherited member, such as
        // "constructor", from being taken for a shape.
        const shape = Object.hasOwn(SHAPES, localName(child)) ? SHAPES[localName(child)] : undefined
        // A missing child still gives an empty mrow, so elements that tell their children apart by
        // position keep the right count.
        return shape ? shape(child, name => rowOf(first(child, name))) : rowOf(child)
      })
      .join('')
  )

/** `isAlone`: it has a line of its own. */
export const formulaMath = (formula: XmlElement, isAlone: boolean): string =>
  `<math${isAlone ? ' display="block"' : ''}>${rowOf(formula)}</math>`
