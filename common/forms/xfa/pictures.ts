// Picture clauses say how an XFA form writes a value: "num{z,zz9.99}", "date{DD.MM.YYYY}" (XFA 3.3, "Picture
// Clause Specification").

/** How a country writes numbers and dates. */
export interface XfaLocale {
  decimal: string
  grouping: string
  currency: string
  isoCurrency: string
  /** Full and abbreviated. */
  months: [string[], string[]]
  days: [string[], string[]]
  meridiem: string[]
  /** Picture symbols by category and style: "date.medium", "num.currency". */
  patterns: Record<string, string>
}

export interface Picture {
  /** "num", "date", "time", "datetime", "text", "zero" or "null"; "" where the clause states none. */
  category: string
  symbols: string
}

const QUOTED = `'(?:''|[^'])*'`
const ALTERNATIVES = new RegExp(`(?:${QUOTED}|[^|'])+`, 'g')
const CLAUSE = new RegExp(`(\\w+)(?:\\.(\\w+))?(?:\\([^)]*\\))?\\{((?:${QUOTED}|[^{}'])*)\\}`, 'g')

/** The alternatives of a picture clause. Those for a date and a time that stand together become one. */
export function picturesIn(clause: string, { patterns }: XfaLocale): Picture[] {
  return (clause.match(ALTERNATIVES) ?? []).flatMap(alternative => {
    const categories: string[] = []
    const symbols = alternative.replace(CLAUSE, (_, category, style, own) => {
      categories.push(category)
      return (
        own || (patterns[`${category}.${(style ?? 'medium').replace('default', 'medium')}`] ?? '')
      )
    })
    const [category = ''] = new Set(categories).size > 1 ? ['datetime'] : categories
    // The locale's own patterns have alternatives, too.
    const all = categories.length ? (symbols.match(ALTERNATIVES) ?? ['']) : [symbols.trim()]
    return all.map(one => ({ category, symbols: one }))
  })
}

export const literalText = (token: string): string =>
  token.startsWith("'") ? token.slice(1, -1).replaceAll("''", "'") : token
