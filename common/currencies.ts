// The signs and codes of currencies, as they stand beside amounts.

const CODES =
  'USD EUR GBP CHF CAD AUD NZD JPY CNY INR SEK NOK DKK PLN CZK HUF RON BGN BRL MXN ZAR TRY SGD HKD KRW ILS AED ' +
  'SAR QAR KWD BHD OMR JOD TND EGP MAD THB IDR MYR VND TWD ARS CLP ISK NGN KES PKR RSD UAH RUB XOF XAF'
const NAMES = [
  'kr\\.?',
  'zł',
  'Kč',
  'Ft',
  'S?Fr\\.',
  'lei',
  'TL',
  'Rs\\.?',
  'руб\\.?',
  'грн\\.?',
  'Rp\\.?',
  '円',
  '元',
  '원'
]

/** The source of an expression in Unicode mode. */
export const CURRENCY = `(?:(?:US|CA|AU?|NZ|HK|S|R|C|MX)?\\p{Sc}|${CODES.replaceAll(' ', '|')}|${NAMES.join('|')})`

/** Amounts in these have three decimals (ISO 4217). */
export const WITH_THREE_DECIMALS = ['KWD', 'BHD', 'OMR', 'JOD', 'TND']
