// Numbers that name something, such as a phone or a company. Nobody adds them up, and as an amount they would
// lose their zeros or their groups.

/** What ends with one of these names no quantity: "Art. no.", "Kundennummer". */
const NUMBER_OF_A_THING = new RegExp(
  `(?:${[
    // As whole words, for a "Torino" is no number.
    '(?<!\\p{L})(?:n(?:o|r|º|°|um)|id|ref|konto|account|iban|plz|zip|pin|cap|cp|pos|position)',
    'n[º°]|(?:nummer|numéro|número|numero|nombor|číslo|numer|number|szám|număr|номер|αριθμός|番号|编号|編號|번호|kontonr|nr|[ck]od[eyi]?|code|código|codice|kód|koodi|код|κωδικός)',
    '(?:réf|référence|reference|referencia|referência|riferimento|postleitzahl)'
  ].join('|')})$`,
  'iu'
)
/** Phones and the people who answer them, also "Telefone fixo", but no "Telefonkosten". */
const PHONE = lastWord(
  '(?:tel|tél|tlf|tfno|telf|fon|(?:tele|smart)?phones?|telefone?s?|telefones|telefoon|telefono|teléfono|téléphone|telefón|telefony|telefonszám|tālrunis|' +
    'fax|telefax|téléfax|mobile?|portable|mobilfunk|mobiel|mobiele|mobilní|mobiltelefon|móvil|movil|telemóvel|telemovel|celular|cellulare|cell|cellphone|handy|gsm|natel|' +
    'whatsapp|viber|contact|contacto|contato|contatto|kontakt|kontaktas|yhteystieto|puhelin|puh|matkapuhelin|komórka|sími|farsími|' +
    'телефон|тел|моб|мобильный|мобилен|мобільний|факс|контакт|τηλέφωνο|τηλ|κινητό|επικοινωνία|電話|电话|手机|手機|携帯|연락처|전화|휴대폰|هاتف|جوال|טלפון|נייד|โทรศัพท์|फ़ोन)(?: \\p{L}+)?',
  'iu'
)
/** Registers of companies, taxpayers, people and goods. */
const REGISTER = lastWord(
  [
    /SIREN|SIRET|APE|BCE|KBO|NRN|NISS|UID|KVK|KvK|RSIN|BSN|Steuernummer|BLZ|HRB|HRA/,
    /NIF|NIPC|NIE|DNI|CIF|P\.? ?IVA|Partita IVA|Codice [Ff]iscale/,
    /RFC|CURP|CUIT|CUIL|RUT|RUN|RUC|NIT|CNPJ|CPF/,
    /CVR|CPR|Org\.? ?nr|Y-tunnus/,
    /NIP|REGON|KRS|PESEL|IČO|IČ|DIČ|ICO|DIC|CUI|EIK|OIB|MBS|PIB|JMBG|Adószám/,
    /ЕИК|БУЛСТАТ|ЄДРПОУ|ИНН|КПП|ОГРН|СНИЛС|ΑΦΜ|ΓΕΜΗ|VKN|TCKN/,
    /ABN|ACN|TFN|BSB|GSTIN|EIN|SSN|TIN|NPI|CRN|UTR|UEN|NRIC|DUNS|D-U-N-S/,
    /BIC|GLN|GTIN|EAN|UPC|ISBN|ISSN|SKU|IMEI|ICCID|VIN/
  ]
    .map(({ source }) => source)
    .join('|'),
  'u'
)
/** Lower ones may be quantities all the same. */
const LOWEST_NUMBER = 10_000
/** Numbers of phones and registers are hardly shorter. */
const USUAL_DIGITS = 8

function lastWord(words: string, flags: string): RegExp {
  return new RegExp(`(?<!\\p{L})(?:${words})$`, flags)
}

const withoutColon = (name: string) => name.replace(/[\s.:：]+$/, '')

/** Whether a head or a name beside a figure announces no quantity. */
export function isNameOfNumbers(name: string): boolean {
  const text = withoutColon(name)
  return NUMBER_OF_A_THING.test(text) || PHONE.test(text) || REGISTER.test(text)
}

/** What has a number of its own: "100.234" below "Artikel". */
const THING = lastWord(
  'article|item|product|part|order|invoice|customer|client|member|contract|document|artikel|produkt|teil|auftrag|bestellung|rechnung|beleg|kunde|mitglied|vertrag|' +
    'produit|commande|facture|contrat|articolo|prodotto|ordine|fattura|cliente|artículo|producto|pedido|factura|klant|bestelling|factuur|towar|klient|zamówienie',
  'iu'
)

/** Whether digits name something, given what is written beside them, or above them. */
export function isIdentifier(digits: string, name: string, isAbove = false): boolean {
  const plain = digits.replace(/\D/g, '')
  if (!/^\d[\d .]*$/.test(digits) || Number(plain) < LOWEST_NUMBER) return false
  const text = withoutColon(name)
  // 64.265 beside "Telefon" is what it costs.
  const mayBePhone = plain === digits || plain.length >= USUAL_DIGITS
  return (
    (mayBePhone ? isNameOfNumbers(text) : NUMBER_OF_A_THING.test(text)) ||
    (isAbove && THING.test(text))
  )
}

/** "+123 456" is a change. No change has as many digits as a phone in another country. */
const GROWTH = /^\+\d{1,3}(?:[ .]\d{3}){1,2}$/

/** Whether the looks of a number say it already, by how it begins. */
export const looksLikeIdentifier = (cell: string): boolean =>
  /^(?!\d\d([./-])\d\d\1)(?:\+|\(?0)\d[\d ()./-]{5,20}\d$/.test(cell) && !GROWTH.test(cell)
