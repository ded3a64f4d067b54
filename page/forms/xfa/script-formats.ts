// The numbers and dates of an XFA form in its normal copy: form scripts have formats of their own.
import type { FieldFormat } from '../../../common/forms/form-types'
import { literalText, type XfaLocale } from '../../../common/forms/xfa/pictures'
import { isNumeric, picturesFor, type XfaFormat } from '../../../common/forms/xfa/values'

/** The separator styles of form scripts, by thousands separator and decimal mark. */
const STYLES = [',.', '.', '.,', ',', "'."]

/**
 * The format of an ordinary field that reads and shows its answers in the same way; undefined when form scripts
 * have none, and the answer is text there.
 */
export function scriptFormat(format: XfaFormat): FieldFormat | undefined {
  const { kind, locale, shown } = format
  const [{ category, symbols } = { category: '', symbols: '' }] = picturesFor(format, shown)
  if (kind === 'date') {
    // Names would be English there.
    const hasNames = /MMM|[^DMY./, -]/.test(symbols)
    return hasNames ? undefined : { kind, fmt: symbols.toLowerCase() }
  }
  const parts = /^(.*?)([z9Z,]+)(?:\.(9*))?([^.]*)$/.exec(symbols)
  if (!isNumeric(kind) || !parts || !/^(num)?$/.test(category)) return undefined
  const [, before, digits, decimals = '', after] = parts
  const [pre, post] = [before, after].map(part => currencyIn(part, locale))
  const grouping = digits.includes(',') ? locale.grouping.replace('’', "'") : ''
  const sep = STYLES.indexOf(grouping + locale.decimal)
  const hasThousands = digits.split(',').every((group, i) => !i || group.length === 3)
  if (sep < 0 || !hasThousands || pre === null || post === null || (pre && post)) return undefined
  return { kind: 'number', dec: decimals.length, sep, neg: 0, cur: pre || post, pre: !!pre }
}

/** The text around the digits; null for signs that come and go. */
function currencyIn(symbols: string, { currency, isoCurrency }: XfaLocale): string | null {
  const tokens = symbols.match(/'(?:''|[^'])*'|\$+|./gsu) ?? []
  if (tokens.some(token => /^[\w()%]$/.test(token))) return null
  return tokens
    .map(token =>
      /^\$+$/.test(token) ? (token === '$' ? currency : isoCurrency) : literalText(token)
    )
    .join('')
}
