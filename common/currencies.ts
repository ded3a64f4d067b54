// The signs and codes of currencies, as they stand beside amounts.

const CODES =
  'USD EUR GBP CHF CAD AUD NZD JPY CNY INR SEK NOK DKK PLN CZK HUF RON BGN BRL MXN ZAR TRY SGD HKD KRW ILS AED'
const NAMES = ['kr\\.?', 'zł', 'Kč', 'Ft', 'S?Fr\\.', 'lei', 'TL', 'Rs\\.?', 'руб\\.?']

/** The source of an expression in Unicode mode. */
export const CURRENCY = `(?:(?:US|CA|AU?|NZ|HK|S|R|C|MX)?\\p{Sc}|${CODES.replaceAll(' ', '|')}|${NAMES.join('|')})`
