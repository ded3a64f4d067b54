import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type PersonalKind, personalDataIn } from './personal-data'

/** What is found stands in brackets. */
const TEXTS: Record<PersonalKind, string[]> = {
  phone: [
    'Call [0221 555 0147] or [+49 221 555 0147], [0049 221 5550147]',
    '[020 7946 0958] or [+44 (0)20 7946 0958]',
    '[06 12 34 56 78] 15 000 and [+33 6 12 34 56 78] 12',
    '[0221 5550147/5550148], [+49 421 200 3140 / 493140], [0221 5550147] / 50667 Köln',
    '[(0221) 555 01 47], [(0 22 1) 555 01 47], [0171/234 56 78-12], [0221-5550147/48]',
    'the keys ([415-555-0179]), the meter ([(212) 555-0148]) and ([212 555 0148])',
    '[555-123-4567 x12], [(818) 7088131], [1 (800) 555-0199]',
    '[912 345 678] and [+34 612 345 678], [(11) 91234-5678]',
    '[0 800 123 456], [8 (495) 123-45-67] and [٠٢١ ٥٥٥ ٠١٤٧]',
    'Tel. [5550147], Phone\t[2125550147]',
    'Fax [0044 20 7946 0958], Tel. [0049 221 5550147] 12, phone: [00 49 30 901]',
    'It is [+49 221 555\n0147], [0221 555 0147]\n50667 Köln',
    '[0221 555 0147]\t12.03.2024\t1.250,00 €, [07700 900123] 3 items',
    'Contact number [020 7946 0958], Notfallnummer: [0171 2345678], Policy number 0123456789',
    'Ring [(212)\n555-0147] or [2125550147], order 4512345678, 01.01.2024-31.12.2024',
    'at [(0221)\n5550147], at [612 34\n56 78], at [212\n555 0147], at [+49\n(0)221 / 555 01-47], and',
    'in 345 678\n2024 or\n345\n678\n1234',
    'Name\tOrder no.\tPhone\nSmith\t0123456789\t[213 456 789]\nJones\t0123456780\t[5550147]',
    'Name\tTeam\tPhone\nSmith\tOrder\t[0161 496 0009]\nJones\tAccounts\t[0161 496 0010], Accounts [0161 496 0011]',
    'Name\tMeier\nTel.\t[5550147]\nKundennr.\t0123456789',
    'Order 4500123456 of 01.02.2024 - 05.02.2024 for 1.250,00 €',
    'Order no. 0123456789, Kundennr. 0123456789, ISSN 0378-5955, Artikel 0815-4711-00',
    'DE89 3704 0044 0532 0130 00 and 4111 1111 1111 1111',
    '45 (2003) 1234-1240, 01/2020 - 12/2021, +49 500 000',
    '612\t345\t678 and 12 612 345 678 901',
    'at…\t[(212)…\t393-3973]\nbefore noon',
    // Many end like a date.
    'Тел: [(8312) 36-22-21]; [36-20-49], факс [(8312) 36-02-19], [+7 (8312) 36-12-10]',
    'Телефон [12-05-19], [05-12-20] и [36-22-21], 12.05.2019',
    'Tél. [02/12.10.11], [(0221) 12-10-12], [+49 (30) 12-10-20], Call on 12/10/2024',
    'Phone: [555-0102]; [555-0103], 12.05.2024, Fax vom 12.10.24, (2024) 12-10-24',
    'Tel. [36-22-21]\n[0171 2345678], Tel. [555 0147]\n12 March 2024',
    'Phone: [212-555-0102], [0103] and [0104], 2024, [(212) 555-0147], 1234 Main Street',
    '[06 12 34 56 78] 100 €, [0221 555 014] 100 $, [0221 55501] 12 500 €, 0815 12 345 €',
    // Before a month, and one below the other.
    '[06 12 34 56 78]\nMars 2024\n[06 98 76 54 32]\tmars 2024\nTél. [01 44 55 66 78]\nMars 2024',
    '[0171 350 29 12] März 2024, [01865 928862] 12 May 2024, [0221 555-2 12] May 2024',
    'Tel. [0171/35 02 985]\n[0171/66 00 828], Mobile [0207 619 0967]\n[0207 387 9853]',
    'Tel. [212 389 022]\n[265 701 500], Tel. [50 96 52]\n[29 01 73], Tel. [555 0147] [555 0148]',
    '[(55) 2027 0133] [(55) 8263 6379], Tlf. [5300 6889]\n[2826 9248], [(11) 3803-6806] 3803-6807',
    'Tlf. [33 55 01 72] / [20 12 34 31], Tlf. [33 55 01 72]/[20 12 34 31], Τηλ. [2310 555 044] - [2310 555 002]',
    'Tel. [0221 555 0147]/[0171 234 5678], Tel. [020 7559 0036]/[020 7021 3722]',
    'Tlf. [2012 3489]\n[2012 3416]\n[2012 3451], Lee, Ann (7665) 18.9.80 [02 21 / 55 50 12]',
    'TEL [03(3210)2012], Telefon [0 212 512 10 20], Τηλ. [2310 123 456], טל: [5550147], هاتف: [٥٥٥٠١٤٧]',
    '10.0.12.34, v2.12.10, sort code 12-34-56, ISBN 3-16-148410-X, 1 234 567,89'
  ],
  email: [
    "to [josé.núñez@example.com], ([mary.o'neil@example.com]), '[o’neil@example.com]'.",
    'by [{ada,\nben.lee}@uni.example], [info (at) a-b.example] or [eva(at)b(dot)example], at (at least) 3.5',
    '[ada.lee at b.example], found at b.example or E.G. Lee at home'
  ],
  ssn: ['[078-05-1120] or 1078-05-1120', 'SSN: [078051120], 078 05 1120'],
  card: [
    '[4111 1111 1111 1111] 12/27, [3782 822463 10005], [4111111111111111]',
    'Visa [4000 1234 5678 9010], not 4000 1234 5678 9010',
    '[4111 1111 1111 1111] 123, 2024 [4111 1111 1111 1111], [4111-1111-1111-1111] 123',
    '[4111-1111 1111-1111], [3782-822463 10005], 3803-6806 [4111 1111 1111 1111], 0900-2727 0900-0247',
    '2019 2020 2021 2022, 978-1-60558-392-1, DE89 3704 0044 0532 0130 00'
  ],
  iban: [
    '[DE89 3704 0044 0532 0130 00], [GB29NWBK60161331926819]',
    '[SC18 SSCB 1101 0000 0000 0000 1497 USD], [YE15 CBYE 0001 0188 6123 4567 8901 23]',
    'AT 20 PEOPLE WERE THERE AND MORE',
    'in a stretched line: [GB29\tNWBK\n6016…\t1331…\t9268\n19]…\tuntil, and GB30\tNWBK\t6016\t1331\t9268\t19'
  ],
  date: [
    '[3/4/21], [12. 3. 2024], [2024-03-12]T10:00, [12-Mar-2024], [12 / 03 / 2024], [12 Mar 24]',
    'at 20:00 [March 30, 2022], version 1.0.2\n[13…\tDecember 2022]: 1.1—[May 1, 2023]',
    '[01.01.2024]-[31.12.2024]',
    '[March 12th, 2024], [12. März 2024], [1er janvier 2024], [12 de marzo de 2024]',
    '[12 марта 2024], [2024年3月12日], 1.2.3, 10.0.12.34, 99/99/2024',
    '[12.05.2…], [3.5.201…], [3/4/2…], 2.2.1… and 10.5.3…',
    '[2024-10-12]/[2024-10-13], [12.10.2024]/[13.10.2024], v2.12.10, Version [2.12.10]',
    // Those may be phone numbers, too.
    'Тел. (8312) [36-02-19], Lee, Ann (10234) [12.05.64], Phone call [03-11-24], 56 78\nmars 2024, [12.10.2019], Tel. 0221 555 0147 [12.10.2024], Fax vom [12.10.24]'
  ],
  zip: [
    '[90210-1234] 123456 [50667] Köln, $12345, 12345,50, 12345 €, USD 12345',
    'Springfield, IL [62704] $1,000.50\n12.50 € [50667] Köln\t€ 20\nAlbany, NY [12207]\n$500',
    'BLZ 370 400 44\nBuchung, [BS1 4QA], [K1A 0B1], [1234 AB] Delft, [A-1010] Wien, [00-950] Warszawa, [D-70173] Stuttgart, [S-114 55] Stockholm, LT-4471, 2024 IT Report',
    'in Norwich [NR2\n1TF] or Ottawa, [K1A\n0B1]; shelf\nB12\n3AB'
  ],
  url: ['see [www.a.example/b] c, 1[https://a.example/b]'],
  money: [
    '[$ 1,200.50] [1.250,00 €] [-$5] [CHF 1’234.50] [1 250,00 $] [₹ 1,00,000.00]',
    '3 [$ 12.50] in 2012 $ and 1.250,00, total CHF\n1 box',
    '12\t[$500]\t[$6,000], 44 [$3,232] [$5,529], 12 [£500] [£39,380.10]',
    '[850 Euro], [1,2 Mio. €], [3 Millionen Euro], [euro 1.250,00], [500 dollars], Euro 6, Euro 2024',
    // Where nobody can read the sign.
    '12.03.2025\t[4.225,75 \ufffd]\nla\ufffde 12',
    '[$1.2 million], [$5k], [$50,000 - 60,000], [45.000-55.000 €], [1.000,00 – 1.200,00 Euro]',
    'per 100 [USD 3,906] [USD 70,627]',
    'per 100 [$ 5,186] [$64,399]',
    '3 [CHF 1’250.00], [100 $] 12.10.2024',
    '44\t[3.232 €]\t[5.529 €], [500,00 €] [6 000,00 €], 2 [1’200 CHF]',
    'Zahlung von [1.234,50\n€] und [EUR\n1.250,00] je Stück, für [EUR\n99,50], wie vereinbart, oder [EUR\n99,50].\nDer Betrag in EUR\n12,50\n13,00',
    'Rent\t12\t[$\t500]\t[$\t6,000]\n44\t[500\t€]\t[6,000\t€]',
    // A "C" with two lines through it is a euro sign, but no grade.
    'Lyon\t[3 033,02 C]\nLille\t[40,90 C]\nat 21,5 C or 21,50 °C',
    'Ann\t89.50 A\nBob\t71.25 C'
  ]
}

for (const [kind, texts] of Object.entries(TEXTS))
  test(`${kind} in texts of many countries`, () => {
    for (const expected of texts) {
      const text = expected.replace(/[[\]]/g, '')
      const found = personalDataIn(text, [kind as PersonalKind]).sort((a, b) => b[0] - a[0])
      const shown = found.reduce(
        (left, [start, end]) =>
          `${left.slice(0, start)}[${left.slice(start, end)}]${left.slice(end)}`,
        text
      )
      assert.equal(shown, expected)
    }
  })

test('a whole answer of ten digits is a phone number', () =>
  assert.deepEqual(personalDataIn('2125550147', ['phone']), [[0, 10]]))

test('a long text of figures, or without any end of a word, is soon read', () => {
  // Other programs on the computer take no part in it.
  const before = process.cpuUsage()
  for (const part of ['1 ', '0 12 ', '1 111 ', '0171 2345678, ', '12.03.', 'a@a.', 'x'])
    personalDataIn(part.repeat(20_000), Object.keys(TEXTS) as PersonalKind[])
  assert.ok(process.cpuUsage(before).user < 10_000_000)
})
