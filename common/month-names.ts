// The months as they are written within dates, in the languages that most documents have.

const LANGUAGES = 'en de fr es it pt nl sv da nb fi is et lv lt pl cs sk sl hr hu ro bg el tr ru uk'

let names: string[] | undefined

/** Long and short names, the longer ones first, without the full stops behind them. */
export function monthNames(): string[] {
  if (names) return names
  const found = new Set<string>()
  for (const language of LANGUAGES.split(' '))
    for (const month of ['long', 'short'] as const) {
      const format = new Intl.DateTimeFormat(language, { day: 'numeric', month, timeZone: 'UTC' })
      for (let i = 0; i < 12; i++) {
        const name = format.formatToParts(Date.UTC(2024, i, 5)).find(({ type }) => type === 'month')
        const plain = name?.value.replace(/\.$/, '') ?? ''
        if (/^\p{L}{3,}$/u.test(plain)) found.add(plain)
      }
    }
  names = [...found, 'Sept'].sort((a, b) => b.length - a.length)
  return names
}
