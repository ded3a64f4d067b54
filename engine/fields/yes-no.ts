// What data files and people write for a box that isn't ticked.

/** Also as spreadsheet programs write "false" in the languages of their users. */
const NO = new Set(
  [
    ...['', '0', 'no', 'n', 'off', 'false', 'none', 'n/a'],
    ...['nein', 'aus', 'falsch', 'non', 'faux', 'falso', 'não', 'nao', 'nee', 'onwaar', 'uit'],
    ...['nej', 'nei', 'ei', 'falsk', 'falskt', 'usann', 'epätosi', 'av', 'nie', 'fałsz'],
    ...['ne', 'nepravda', 'nem', 'hamis', 'nu', 'fals', 'hayır', 'yanlış', 'όχι', 'ψευδής'],
    ...['нет', 'ложь', 'ні', 'не', 'いいえ', '否', '아니요', 'لا', 'לא', '-', '–', '—', '✗', '☐']
  ].map(word => word.normalize('NFC'))
)

/** Whether a cell or a value leaves a box without a tick: "nein", "No.", "0,0". */
export function saysNo(text: string): boolean {
  const word = text
    .normalize('NFC')
    .trim()
    .toLowerCase()
    .replace(/(?<=.)[.!]$/, '')
  return NO.has(word) || /^0+([.,]0+)?$/.test(word)
}
