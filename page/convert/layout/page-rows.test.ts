// What pages of many kinds give as the rows of a spreadsheet.
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { rgb, setCharacterSqueeze } from '@cantoo/pdf-lib'
import { drawRule, type Placed, sourcesOf, stacked } from '../../../tests/laid-out'
import { pageRows, pageTables } from './page-rows'

/** Lines from y = 100 on, whose cells begin at these places. */
const lined = (at: number[], rows: string[]): Placed[] =>
  rows.flatMap((row, r) =>
    row.split('|').flatMap((text, c): Placed[] => (text ? [[text, at[c]!, 100 + 12 * r]] : []))
  )

/** Rows whose cells end at these places, after a name at the left. The first row is `above` so much further. */
const ending = (at: number[], rows: string[], above = 0): Placed[] =>
  rows.flatMap((row, r) =>
    row
      .split('|')
      .flatMap((text, c): Placed[] =>
        text ? [[text, c ? at[c - 1]! : 72, 100 + 14 * r - (r ? 0 : above), { right: c > 0 }]] : []
      )
  )

const ACCOUNTS = [
  '|Note|2025|2024',
  'Fixed assets',
  'Land and buildings|3|1,204,500|1,150,000',
  'Machines||88,250|90,400',
  'Current assets',
  'Stocks|5|12,300|9,800'
]
const MONTHS = ['May|120.50||1,120.50', 'June||80.00|1,040.50', 'July|9.75||1,050.25']

const typed = (text: string): Placed[] =>
  stacked(text.split('\n'), 40, 100, { font: 'Courier', size: 8, pitch: 10 }).filter(
    ([line]) => line
  )

const STOCK = ['Item|Stock|Value', 'Oak|15,695|3,254.07', 'Lamp|378|554.16', 'Wool|2,595|731.20']

const WOOD = ['Item|Amount|Number', 'Oak table|12.50|3', 'Elm desk|9.80|14', 'Ash chair|7.00|2']

const REPORT = [
  '||1|Stack',
  '||2|Point',
  '||3|Fee',
  '||4|Label',
  '||5|Action',
  '||6|Note',
  '||7|Stop'
]

const WATER = [
  'Ether|60-29-7|5|0.1 - 20|3.4',
  'Ketone|591-78-6|50|1 - 200|15',
  'Styrene|100-42-5|5|0.1 - 20|1.0',
  'Toluene|108-88-3|5|0.1 - 20|1.0'
]

const LEDGER = [
  'Date|Voucher|Account|Text|Out|In',
  '01/01/2026|RE-1042|1400|Paint, white|3,790.99',
  '02/01/2026|RE-1043|4400|Hex bolt M6||1,213.03',
  '03/01/2026|RE-1044|6300|Wood glue|2,141.08',
  '04/01/2026|RE-1045|6300|Assembly||3,088.86',
  '05/01/2026|RE-1046|6300|Cleaning||4,031.11'
]

const BALANCES = [
  'Item|Out|In|Balance',
  'Paint|57,312.96 EUR|93.53 EUR|93,969.81 EUR',
  'Training|||13,300.34 EUR',
  'Shelf|||14,492.70 EUR',
  'Lamp|80,960.43 EUR|27,881.37 EUR|61,714.89 EUR',
  'Door handle||4,595.94 EUR|86,252.05 EUR'
]

const FEES = ['Text|Fee|Balance', 'Opening||1 250.00', 'Card|-|1 150.00', 'Cash|-|990.50']

const QUARTERS = [
  'Region|Q1|Q2|Q3|Total',
  'North|1,204|1,318|1,120|3,642',
  'South|804|718|620|2,142',
  'West|2,204|2,318|2,120|6,642'
]

const MARKS = [
  'Name|Sport|Average',
  'Berg|1|3.00',
  'Rossi|n/a|4.25',
  'Klein|2|3.50',
  'Dam|ill|4.00',
  'Young|1|2.75'
]

const UNITS = ['Berg|kg||19.75', 'Rossi||12.50|28.10', 'Dam|m||13.50', 'Klein||17.00|12.25']

const PAGES: [about: string, placed: Placed[], rows: string[]][] = [
  [
    'texts at the left of a column and its figures at the right have one name',
    [
      ...lined(
        [72, 172, 252],
        MARKS.map(row => row.replace(/\|[\d.]+/g, '|'))
      ),
      ...MARKS.flatMap((row, r) =>
        row
          .split('|')
          .flatMap((text, c): Placed[] =>
            /\d/.test(text) ? [[text, [0, 250, 330][c]!, 100 + 12 * r, { right: true }]] : []
          )
      )
    ],
    MARKS
  ],
  [
    'texts and figures have columns of their own below names that are close to each other',
    [
      ...lined([72, 130, 165, 204], ['Name|Unit|Amount|Total']),
      ...lined([72, 130, 170, 215], ['', ...UNITS])
    ],
    ['Name|Unit|Amount Total', ...UNITS]
  ],
  [
    'counts that are nearly all 1 stay apart from the names close behind them',
    [
      ...lined([60, 120, 240], ['Qty|Article|Price']),
      ...[
        '1|Desk lamp|12.50',
        '1|Office chair|88.10',
        '2|Wall clock|9.75',
        '1|Waste bin|7.20'
      ].flatMap((row, r) => {
        const [count, name, price] = row.split('|')
        const y = 112 + 12 * r
        return [
          [count, 100, y, { right: true }],
          [name, 102, y],
          [price, 264, y, { right: true }]
        ] as Placed[]
      })
    ],
    [
      'Qty|Article|Price',
      '1|Desk lamp|12.50',
      '1|Office chair|88.10',
      '2|Wall clock|9.75',
      '1|Waste bin|7.20'
    ]
  ],
  [
    'names that begin where the figures of the column before them end stand over their own',
    [
      ...lined([72, 150, 219.95, 289.95], ['Region|Q1|Q2|Q3']),
      ...ending([220, 290, 360], ['|', 'North|7208|4488|9327', 'South|4217|5236|4910'])
    ],
    ['Region|Q1|Q2|Q3', 'North|7208|4488|9327', 'South|4217|5236|4910']
  ],
  [
    'the first line of a number that wraps is no part of the heading above it',
    [
      ...lined([72, 150, 230], ['Name|City|Phone']),
      ...['Berg|Leeds|693296', 'Rossi|York|785972', 'Klein|Bath|899226'].flatMap((row, r) =>
        lined([72, 150, 230], [row]).map(([text, x]): Placed => [text, x, 124 + 24 * r])
      ),
      ...['01130', '01131', '01132'].map((text, r): Placed => [text, 230, 112.8 + 24 * r])
    ],
    [
      'Name|City|Phone',
      'Berg|Leeds|01130 693296',
      'Rossi|York|01131 785972',
      'Klein|Bath|01132 899226'
    ]
  ],
  [
    'accounts and amounts are no pages of contents',
    lined([40, 101, 154, 204, 278, 328], LEDGER),
    LEDGER
  ],
  [
    'the name of a column may have two lines, also above names that have numbers',
    [
      ...lined([72, 100, 250], ['No.|Product|Price', '|Name']).map(
        ([text, x, y]): Placed => [text, x, y, { font: 'HelveticaBold' }]
      ),
      ...lined([72, 100, 250], ['', '', '1|Oak shelf|12.50', '2|Desk lamp|9.75', '3|Chair|88.10'])
    ],
    ['No.|Product Name|Price', '1|Oak shelf|12.50', '2|Desk lamp|9.75', '3|Chair|88.10']
  ],
  [
    'the names of narrow columns are no texts beside each other',
    [
      ['Compound', 93, 148],
      ['CAS number', 240, 148],
      ...stacked(
        ['Concentration', 'of working', 'calibration', 'standard', 'solution', '(mg/mL)'],
        300,
        100
      ),
      ...stacked(
        ['Calibration', 'range using', 'working', 'calibration', 'standard', '(mg/L)'],
        374,
        100
      ),
      ...stacked(['Concentration of', 'working spike', 'solution'], 450, 100),
      ...lined([93, 240, 330, 380, 470], WATER).map(([text, x, y]): Placed => [text, x, y + 75])
    ],
    [
      '||Concentration|Calibration|Concentration of',
      '||of working|range using|working spike',
      '||calibration|working|solution',
      '||standard|calibration',
      'Compound|CAS number|solution|standard',
      '||(mg/mL)|(mg/L)',
      ...WATER
    ]
  ],
  [
    'a row of a report that lacks a cell keeps the others in their columns',
    typed(`Level    Type       Code    Name           Lines
A        Permit     1       Application    1-5
                    2       Draft          1-4
                    7       Link           1
B                   9       Comment        1-4
${REPORT.map(row => ' '.repeat(20) + row.slice(2).replace('|', '       ')).join('\n')}`),
    [
      'Level|Type|Code|Name|Lines',
      'A|Permit|1|Application|1-5',
      '||2|Draft|1-4',
      '||7|Link|1',
      'B||9|Comment|1-4',
      ...REPORT
    ]
  ],
  [
    'below a blank line, rows that do not fit the columns above have their own',
    typed(`Load:  cpu         0       Memory:  total     1858    binary       33
       procs     191                processes    0    code        173
       runq        2                atom      1002    ets          95

Pid          Initial function   Time    Reds  Memory  Current function
<127.23.0>   code_server           0   60350   71176  gen_server
<127.21.0>   file_server_2         0   36380   44276  gen_server
<127.17.0>   net_kernel            0   13808    3916  prim_inet`),
    [
      'Load:|cpu|0|Memory:|total|1858|binary|33',
      '|procs|191||processes|0|code|173',
      '|runq|2||atom|1002|ets|95',
      'Pid|Initial function|Time|Reds|Memory|Current function',
      '<127.23.0>|code_server|0|60350|71176|gen_server',
      '<127.21.0>|file_server_2|0|36380|44276|gen_server',
      '<127.17.0>|net_kernel|0|13808|3916|prim_inet'
    ]
  ],
  [
    'the names of a report stand over their figures, also where one blank parts them',
    typed(`Thread      aux check_io emulator   gc
async 0   0.00%    0.00%    0.00%   1%
aux 1     0.01%    0.25%    0.10%   2%
aux 2     0.03%    0.13%    0.07%   1%`),
    [
      'Thread|aux|check_io|emulator|gc',
      'async 0|0.00%|0.00%|0.00%|1%',
      'aux 1|0.01%|0.25%|0.10%|2%',
      'aux 2|0.03%|0.13%|0.07%|1%'
    ]
  ],
  [
    'one blank behind a figure, its currency is no sign of the next one',
    typed(`Place       Plan       Paid  Share
Old Hull  66 EUR     75 EUR  55.2%
New York 129 EUR  1,788 EUR   8.9%
Old York 859 EUR    351 EUR  25.8%`),
    [
      'Place|Plan|Paid|Share',
      'Old Hull|66 EUR|75 EUR|55.2%',
      'New York|129 EUR|1,788 EUR|8.9%',
      'Old York|859 EUR|351 EUR|25.8%'
    ]
  ],
  [
    'also where only the currency that ends a line tells how wide a blank is',
    typed(`Place     Revenue  Share
Hull       66 EUR  55.2%
York      129 EUR   8.9%
Truro     859 EUR  25.8%
Total   1,054 EUR`),
    [
      'Place|Revenue|Share',
      'Hull|66 EUR|55.2%',
      'York|129 EUR|8.9%',
      'Truro|859 EUR|25.8%',
      'Total|1,054 EUR'
    ]
  ],
  [
    'headings may be as close to each other as words whose space is in the file',
    ending([170, 208.6], WOOD),
    WOOD
  ],
  [
    'a heading in the middle of several columns stands over the first of them',
    [['2026', 186, 86], ...ending([170, 212, 254, 296], QUARTERS)],
    ['|2026', ...QUARTERS]
  ],
  [
    'so do several, beside a column that has none',
    [
      ['2025', 246, 86],
      ['2026', 352, 86],
      ...ending(
        [200, 250, 290, 330, 360, 390, 420],
        [
          'Region|Total|Plan|Real|Q1|Q2|Q3|Q4',
          'North|4,204|1,318|1,120|642|210|90|78',
          'South|3,804|1,718|1,620|942|15|88|41'
        ]
      )
    ],
    [
      '||2025||2026',
      'Region|Total|Plan|Real|Q1|Q2|Q3|Q4',
      'North|4,204|1,318|1,120|642|210|90|78',
      'South|3,804|1,718|1,620|942|15|88|41'
    ]
  ],
  [
    'headings at the left of their columns stand over those',
    [['Men', 140, 86], ['Women', 224, 86], ...ending([170, 212, 254, 296], QUARTERS)],
    ['|Men||Women', ...QUARTERS]
  ],
  [
    'a balance that stands alone is no heading of the row below it',
    ending([220, 320, 420], BALANCES),
    BALANCES
  ],
  [
    'a total without a name stands below its figures',
    [...ending([190, 260], STOCK), ['18,668', 190, 156, { right: true }]],
    [...STOCK, '|18,668']
  ],
  [
    'nor is it the missing figure of the last row',
    ending([190, 260], [...STOCK, 'Rope||12.50', '|18,668']),
    [...STOCK, 'Rope||12.50', '|18,668']
  ],
  [
    'the title of some rows may be longer than their names, and stand above a single one',
    [
      ...ending([140, 196], [...STOCK, '', 'Chair|19,586|532.00']),
      ['Garden sheds', 72, 156, { font: 'HelveticaBold' }]
    ],
    [...STOCK, 'Garden sheds', 'Chair|19,586|532.00']
  ],
  [
    'ticks of neighbouring columns are no text',
    lined([72, 160, 178, 196, 214], ['Ada|x||x|', 'Ben||x|x|x', 'Cyr|x|x||x']),
    ['Ada|x||x', 'Ben||x|x|x', 'Cyr|x|x||x']
  ],
  [
    'headings in the middle of several columns stand over the first of them',
    [
      ...lined([214, 339], ['2025|2024']),
      ...ending(
        [200, 250, 300, 350, 400],
        [
          '|Plan|Actual|Change|Plan|Actual',
          'North|120.50|98.25|22.25|80.00|75.40',
          'South|64.00|71.30|7.30|58.10|60.00',
          'West|9.80|12.40|2.60|11.00|8.70'
        ]
      ).map(([text, x, y, style]): Placed => [text, x, y + 14, style])
    ],
    [
      '|2025|||2024',
      '|Plan|Actual|Change|Plan|Actual',
      'North|120.50|98.25|22.25|80.00|75.40',
      'South|64.00|71.30|7.30|58.10|60.00',
      'West|9.80|12.40|2.60|11.00|8.70'
    ]
  ],
  [
    'signs at the left edges of the cells belong to the amounts at their right',
    [
      ...ending(
        [280, 380],
        ['|2026|2025', 'Sales|41,200.00|9,875.50', 'Fees|250.00|88.00', 'Rent|3,600.00|3,400.00']
      ),
      ...[114, 128, 142].flatMap((y, r): Placed[] => [
        [r === 1 ? '-$' : '$', 220, y],
        [r === 2 ? '-$' : '$', 284, y]
      ])
    ],
    [
      '|2026|2025',
      'Sales|$ 41,200.00|$ 9,875.50',
      'Fees|-$ 250.00|$ 88.00',
      'Rent|$ 3,600.00|-$ 3,400.00'
    ]
  ],
  [
    'a stroke for none is no minus of the next figure where its column has a name and nothing else',
    ending([260, 340], FEES),
    FEES
  ],
  [
    'nor is one whose column has other figures',
    ending([260, 340], [...FEES, 'Rent|2.50|840.00']),
    [...FEES, 'Rent|2.50|840.00']
  ],
  [
    'nor is one right before a period, if a total stands below it',
    [
      ...lined([72, 229, 354], ['|Budget|Norm']),
      ...ending([344, 382], ['|', 'Oak|–|1/2019', 'Elm|–|4/2020', 'Ash|–|3/2023', 'Total|0.00|'])
    ],
    ['|Budget|Norm', 'Oak|–|1/2019', 'Elm|–|4/2020', 'Ash|–|3/2023', 'Total|0.00']
  ],
  [
    'where nothing tells the columns, it may be a minus, too, and makes a text with the next figure',
    ending([260, 340], FEES.slice(1)),
    ['Opening|1 250.00', 'Card|-   1 150.00', 'Cash|-   990.50']
  ],
  [
    'a stroke for none, over amounts with their currency behind them, is no minus of the next figure',
    ending(
      [280, 330],
      ['|Amount|Rate', 'Oak|160,132 CHF|2.3', 'Elm|-|0.7', 'Ash|32,872 CHF|1.3', 'Yew|-|4.0']
    ),
    ['|Amount|Rate', 'Oak|160,132 CHF|2.3', 'Elm|-|0.7', 'Ash|32,872 CHF|1.3', 'Yew|-|4.0']
  ],
  [
    'nor does it join the time close behind it',
    ending([230, 262], ['|Fee|Start', 'Gum|12 kr|09:45', 'Fir|-|10:15', 'Box|9 kr|08:15']),
    ['|Fee|Start', 'Gum|12 kr|09:45', 'Fir|-|10:15', 'Box|9 kr|08:15']
  ],
  [
    'a minus at the left edge of a cell, below its heading, belongs to the amount',
    [
      ...ending([200, 260], ['|Budget|Rest', 'Oak|120.00|50.00', 'Elm|80.00|-', 'Ash|30.00|10.00']),
      ['-', 165, 142]
    ],
    ['|Budget|Rest', 'Oak|120.00|50.00', 'Elm|80.00|-', 'Ash|- 30.00|10.00']
  ],
  [
    'so does one below a heading at the left of its cell that no amount reaches, beside a stroke for none',
    [
      ...lined([72, 200, 300], ['|Plan|Budget']),
      ...ending(
        [290, 390],
        ['|', 'Oak|64.30|513.85', 'Elm|-|36.31', 'Ash|1,250.40|4.08', 'Yew|7.20|-']
      ),
      ...[
        [202, 114],
        [302, 114],
        [295, 128]
      ].map(([x, y]): Placed => ['-', x!, y!]),
      // Below the table, between its columns.
      ['Page 1', 215, 250]
    ],
    [
      '|Plan|Budget',
      'Oak|- 64.30|- 513.85',
      'Elm|-|- 36.31',
      'Ash|1,250.40|4.08',
      'Yew|7.20|-',
      'Page 1'
    ]
  ],
  [
    'so does one from which blanks lead to the amount, beside a column that is empty',
    [
      ...ending([200, 330], ['Item|Plan|Paid', 'Ash||41.20', 'Elm|', 'Oak|']),
      ['-                     64.30', 330, 128, { right: true }],
      ['-                   1,513.85', 330, 142, { right: true }]
    ],
    ['Item|Plan|Paid', 'Ash||41.20', 'Elm||- 64.30', 'Oak||- 1,513.85']
  ],
  [
    'where it may as well stand for none, it stays as far from the amount as it is printed, which makes a text of both',
    [
      ...ending([200, 330], ['Item|Plan|Paid', 'Ash||41.20', 'Elm|', 'Oak|']),
      ...['64.30', '1,513.85'].flatMap((amount, r): Placed[] => [
        ['- ', 240, 128 + 14 * r],
        [amount, 330, 128 + 14 * r, { right: true }]
      ])
    ],
    ['Item|Plan|Paid', 'Ash||41.20', 'Elm||-   64.30', 'Oak||-   1,513.85']
  ],
  [
    'so does each one on a page whose columns have no names, if figures end right before it in other rows',
    [
      ...ending(
        [200, 280],
        ['Rent|1,200.00|1,350.50', 'Post|80.00|95.00', 'Fees|35.00|12.25', 'Wood||9.40']
      ),
      ...[
        [120, 128],
        [207, 128],
        [207, 142]
      ].map(([x, y]): Placed => ['-', x!, y!])
    ],
    ['Rent|1,200.00|1,350.50', 'Post|80.00|95.00', 'Fees|- 35.00|- 12.25', 'Wood||- 9.40']
  ],
  [
    'where all amounts of a column are costs, their minus is at the left edge of its cells, too',
    [
      ...ending([240, 330], ['|Plan|Paid', 'Oak|- CHF|82.80 CHF', 'Elm|2.54 CHF|812.64 CHF']),
      ...ending([240, 330], ['Ash|130.46 CHF|55.58 CHF']).map(
        ([text, x, y, look]): Placed => [text, x, y + 42, look]
      ),
      ['-', 180, 128],
      ['-', 180, 142]
    ],
    ['|Plan|Paid', 'Oak|- CHF|82.80 CHF', 'Elm|- 2.54 CHF|812.64 CHF', 'Ash|- 130.46 CHF|55.58 CHF']
  ],
  [
    'the signs of a cell may stand closer to the hours in the cell before it than to their amount',
    [
      ...ending(
        [200, 270, 340],
        [
          '|Hours|Rate|Sum',
          'Oak|15.50|62.00|961.00',
          'Elm|9.25|71.50|661.38',
          'Ash|3.00|8.00|24.00'
        ]
      ),
      ...[114, 128, 142].flatMap((y): Placed[] => [
        ['£', 205, y],
        ['£', 275, y]
      ])
    ],
    [
      '|Hours|Rate|Sum',
      'Oak|15.50|£ 62.00|£ 961.00',
      'Elm|9.25|£ 71.50|£ 661.38',
      'Ash|3.00|£ 8.00|£ 24.00'
    ]
  ],
  [
    'names of two lines may end with a figure, and be level otherwise than the rows',
    [
      ['Name', 72, 106],
      ...lined([150, 210, 270], ['Mon|Tue|Wed', '12|13|14']),
      ...lined(
        [72, 150, 210, 270],
        ['', '', 'Oak|72|44|18', 'Elm and|52|49|31', 'ash', 'Yew|61|38|25']
      ).map(([text, x, y]): Placed => [text, x, y + 6])
    ],
    ['Name|Mon 12|Tue 13|Wed 14', 'Oak|72|44|18', 'Elm and ash|52|49|31', 'Yew|61|38|25']
  ],
  [
    'the names of totals may begin where that of a column does, beside its figures',
    [
      ...lined([72, 200, 270], ['Item|Price|Amount', '', '', '', '|Net', '|VAT', '|Total']),
      ...ending([268, 338], ['|', 'Oak|149.50|448.50', 'Elm|89.00|89.00', 'Ash|14.25|71.00'], 0),
      ...[608.5, 121.7, 730.2].map(
        (sum, r): Placed => [sum.toFixed(2), 338, 148 + 12 * r, { right: true }]
      )
    ],
    [
      'Item|Price|Amount',
      'Oak|149.50|448.50',
      'Elm|89.00|89.00',
      'Ash|14.25|71.00',
      '|Net|608.50',
      '|VAT|121.70',
      '|Total|730.20'
    ]
  ],
  [
    'names of columns stay above their figures where others with a name of their own come first',
    [
      ...lined([72, 150, 230], ['Loan', '', 'Year|Interest|Rest']),
      ...ending([215, 300], ['|9,500.00', '', '', '|500.00|6,827.91', '|341.40|3,497.22']),
      ...[1, 2].map((year, r): Placed => [`${year}`, 135, 142 + 14 * r, { right: true }])
    ],
    ['Loan|9,500.00', 'Year|Interest|Rest', '1|500.00|6,827.91', '2|341.40|3,497.22']
  ],
  [
    'strokes below the beginning of a heading may be the minus of all amounts, also beside a column of those for none',
    [
      ...lined([72, 160, 240], ['Item|Income|Expenses']),
      ...ending([220, 330], ['|', 'Fuel|-|15,503', 'Paint|-|96', 'Glue|-|71,741']),
      ...[114, 128, 142].map((y): Placed => ['-', 244, y])
    ],
    ['Item|Income|Expenses', 'Fuel|-|-   15,503', 'Paint|-|-   96', 'Glue|-|-   71,741']
  ],
  [
    'losses behind smaller counts are no ranges',
    [
      ...ending([200, 330], ['Item|Count|Loss', 'Oak|3|1,500.50', 'Elm|5|20.00', 'Ash|7|312.40']),
      ...[114, 128, 142].map((y): Placed => ['-', 240, y])
    ],
    ['Item|Count|Loss', 'Oak|3|- 1,500.50', 'Elm|5|- 20.00', 'Ash|7|- 312.40']
  ],
  [
    'a stroke below a heading of its own is no minus of the next column',
    ending([200, 300], ['|2026|2025', 'Rent|-|1,200.50', 'Fuel|-|88.10', 'Fees|-|9.90']),
    ['|2026|2025', 'Rent|-|1,200.50', 'Fuel|-|88.10', 'Fees|-|9.90']
  ],
  [
    'nor is one below a heading that is a currency',
    ending([200, 300], ['|EUR|EUR', 'Rent|-|1,200.50', 'Fuel|-|88.10', 'Fees|-|9.90']),
    ['|EUR|EUR', 'Rent|-|1,200.50', 'Fuel|-|88.10', 'Fees|-|9.90']
  ],
  [
    'a stroke is no minus of a day',
    ending([200, 300], ['Item|Paid|Day', 'Elm|-|05.01.2026', 'Oak|-|12.02.2026']),
    ['Item|Paid|Day', 'Elm|-|05.01.2026', 'Oak|-|12.02.2026']
  ],
  [
    'nor does one at the left of a heading that has no figures, before a column that may have another',
    [
      ...lined([72, 166, 281], ['Item|Variance|Plan']),
      ...ending([280], ['|', 'Elm|36.31', 'Oak|60,080.32', 'Ash|9.75']),
      ['-', 166, 128]
    ],
    ['Item|Variance|Plan', 'Elm||36.31', 'Oak||-   60,080.32', 'Ash||9.75']
  ],
  [
    'nor does one between a heading and the next column',
    [
      ...lined([72, 190, 224, 310], ['Item|Plan|Actual|Count']),
      ...ending([222, 308, 336], ['|', 'Elm|-|-|35', 'Ash|-170|-|13', 'Oak|-|-|2'])
    ],
    ['Item|Plan Actual||Count', 'Elm|-|-|35', 'Ash|-170|-|13', 'Oak|-|-|2']
  ],
  [
    'nor does one in a column that has nothing else',
    [
      ...lined([72, 160, 290], ['Item|Discount|Sum']),
      ...ending([230, 310], ['|', 'Oak|-|47.00', 'Elm|-|9.50', 'Ash|-|876.00'])
    ],
    ['Item|Discount|Sum', 'Oak|-|47.00', 'Elm|-|9.50', 'Ash|-|876.00']
  ],
  [
    'nor does one between the limits of each row',
    ending([200, 230, 300], ['Grade|From||To', 'One|89|-|100', 'Two|77|-|88', 'Three|65|-|76']),
    ['Grade|From||To', 'One|89|-|100', 'Two|77|-|88', 'Three|65|-|76']
  ],
  [
    'also where these overlap and are in no order',
    ending([200, 230, 300], ['Test|From||To', 'Iron|8|-|76', 'Zinc|14|-|66', 'Urea|5|-|102']),
    ['Test|From||To', 'Iron|8|-|76', 'Zinc|14|-|66', 'Urea|5|-|102']
  ],
  [
    'right behind the figures before, it may be the minus of all amounts, too, and makes texts',
    ending(
      [200, 208, 300],
      ['Item|Price||Sum', 'Oak|4.00|-|47.00', 'Elm|9.50|-|9.50', 'Ash|6.00|-|876.00']
    ),
    ['Item|Price|Sum', 'Oak|4.00|-   47.00', 'Elm|9.50|-   9.50', 'Ash|6.00|-   876.00']
  ],
  [
    'so it may be behind figures that end anywhere',
    [
      ...ending([300], ['Item|Refund', 'Oak|3,847.25', 'Elm|57.55', 'Ash|197.93']),
      ...['Price', '42.97', '2.85', '103.53'].map((text, r): Placed => [text, 180, 100 + 14 * r]),
      ...[114, 128, 142].map((y): Placed => ['-', 240, y])
    ],
    ['Item|Price|Refund', 'Oak|42.97|-   3,847.25', 'Elm|2.85|-   57.55', 'Ash|103.53|-   197.93']
  ],
  [
    'and without names, also right before the longest amounts',
    [
      ...ending([200], ['Oak|65.38', 'Elm|888,686.85', 'Ash|92.03']),
      ...[100, 114, 128].map((y): Placed => ['-', 142, y])
    ],
    ['Oak|-   65.38', 'Elm|-   888,686.85', 'Ash|-   92.03']
  ],
  [
    'a gain among them shows that it is the minus, also below names in the middle',
    [
      ...lined([130, 300], ['Item|Result']),
      ...ending([340], ['|', 'Oak|524.50', 'Elm|979.17', 'Ash|70.83', 'Fir|81.98']),
      ...[114, 128, 156].map((y): Placed => ['-', 260, y])
    ],
    ['Item|Result', 'Oak|- 524.50', 'Elm|- 979.17', 'Ash|70.83', 'Fir|- 81.98']
  ],
  [
    'the stroke of a score is none, also below a line of text',
    [
      ['These are the results of the year, as agreed with all.', 72, 86],
      ...lined(
        [72, 200, 212, 224, 240],
        ['', 'York|2|-|1|Kiel', 'Bern|0|-|3|Oslo', 'Nice|4|-|2|Graz']
      )
    ],
    [
      'These are the results of the year, as agreed with all.',
      'York|2|-|1|Kiel',
      'Bern|0|-|3|Oslo',
      'Nice|4|-|2|Graz'
    ]
  ],
  [
    'a time in fixed-pitch type is one cell',
    ending([200, 330], ['Day|Open|Hours', 'Mon|9:00 - 18:30|8.5', 'Tue|9:00 - 16:30|6.0']).map(
      ([text, x, y, style]): Placed => [text, x, y, { ...style, font: 'Courier' }]
    ),
    ['Day|Open|Hours', 'Mon|9:00 - 18:30|8.5', 'Tue|9:00 - 16:30|6.0']
  ],
  [
    'so is a range below other type, whose blanks are narrower',
    [
      ...['These are the figures of the year, as agreed', 'with all who have asked for them.'].map(
        (text, r): Placed => [text, 72, 66 + 12 * r]
      ),
      ...lined([72, 170, 250], ['Article|Size|Stock']),
      ...lined([72, 170, 250], ['', 'Oak|21 - 22|326', 'Elm|17 - 20|84', 'Ash|29 - 31|177']).map(
        ([text, x, y]): Placed => [text, x, y, { font: 'Courier' }]
      )
    ],
    [
      'These are the figures of the year, as agreed',
      'with all who have asked for them.',
      'Article|Size|Stock',
      'Oak|21 - 22|326',
      'Elm|17 - 20|84',
      'Ash|29 - 31|177'
    ]
  ],
  [
    'a stroke for none may have one blank beside it in fixed-pitch type',
    [
      'Name        Gross Bonus      Net',
      'Oak      6,978.22     - 4,345.85',
      'Elm      4,381.77     - 1,602.47',
      'Ash      2,487.27 73.59 1,861.92'
    ].map((text, r): Placed => [text, 72, 100 + 12 * r, { font: 'Courier' }]),
    [
      'Name|Gross|Bonus|Net',
      'Oak|6,978.22|-|4,345.85',
      'Elm|4,381.77|-|1,602.47',
      'Ash|2,487.27|73.59|1,861.92'
    ]
  ],
  [
    'but a minus may, too, where no other cell ends at its place',
    [
      'Item          Note    Amount',
      'Cable                - 66.90',
      'Service              - 54.09',
      'Wood glue            - 80.35'
    ].map((text, r): Placed => [text, 72, 100 + 12 * r, { font: 'Courier' }]),
    ['Item|Note|Amount', 'Cable||- 66.90', 'Service||- 54.09', 'Wood glue||- 80.35']
  ],
  [
    'where currencies stand at the left edge of a cell, so does the minus, also above a stroke for none',
    [
      ...ending(
        [300],
        ['|Amount', 'Opening|12,450.10', 'Paid out|3,118.22', 'Fees|14.90', 'Other|']
      ),
      ...['£', '-£', '-', '-'].map((sign, r): Placed => [sign, 166, 114 + 14 * r])
    ],
    ['Amount', 'Opening||£ 12,450.10', 'Paid out||-£ 3,118.22', 'Fees||- 14.90', 'Other|-']
  ],
  [
    'a minus close behind a long name belongs to the amount',
    [
      ...ending([230], ['Item|Sum', 'Oak table and desk|64.30', 'Elm|1,036.31', 'Ash|9.75']),
      ['-', 160, 114],
      ['-', 160, 142]
    ],
    ['Item|Sum', 'Oak table and desk|- 64.30', 'Elm|1,036.31', 'Ash|- 9.75']
  ],
  [
    'a currency right behind a count belongs to the next amount where one of its row has a minus',
    [
      ...ending(
        [180, 260, 340],
        ['Item|Count|Plan|Paid', 'Oak|7|160.00|71.21', 'Elm|12|18.50|9.75', 'Ash|3|4.08|36.31']
      ),
      ...[114, 128, 142].flatMap((y): Placed[] => [
        ['€', 183, y],
        ['-€', 264, y]
      ])
    ],
    [
      'Item|Count|Plan|Paid',
      'Oak|7|€ 160.00|-€ 71.21',
      'Elm|12|€ 18.50|-€ 9.75',
      'Ash|3|€ 4.08|-€ 36.31'
    ]
  ],
  [
    'also behind a stroke for none, where the next currency stands right behind the figure',
    [
      ...ending(
        [200, 280, 370],
        [
          '|Sales|Costs|Result',
          'Oak|-|50.04|193.64',
          'Elm|72.29|70.23|61.00',
          'Ash|70.02|89.60|52.34'
        ]
      ),
      ...[114, 128, 142].flatMap((y, r): Placed[] => [
        ...(r ? [['€', 150, y] as Placed] : []),
        ['-€', 204, y],
        ['€', 283, y]
      ])
    ],
    [
      '|Sales|Costs|Result',
      'Oak|-|-€ 50.04|€ 193.64',
      'Elm|€ 72.29|-€ 70.23|€ 61.00',
      'Ash|€ 70.02|-€ 89.60|€ 52.34'
    ]
  ],
  [
    'a stroke that blanks lead to from a currency stands for none, however close the next amount is',
    [
      ...ending([200, 330], ['Item|Plan|Paid', 'Ash||41.20', 'Elm||64.30', 'Oak||513.85']),
      ...[114, 128, 142].map((y): Placed => ['$                 -', 200, y, { right: true }])
    ],
    ['Item|Plan|Paid', 'Ash|$ -|41.20', 'Elm|$ -|64.30', 'Oak|$ -|513.85']
  ],
  [
    'a stroke for none that is drawn as one text with the next cell is no minus of it, but one behind it is',
    [
      ...ending([200, 330], ['Item|Plan|Paid', 'Elm|7,587.07|41.20', 'Oak|', 'Ash|']),
      [`-${' '.repeat(40)}5.08`, 330, 128, { right: true }],
      [`- -${' '.repeat(36)}56.16`, 330, 142, { right: true }]
    ],
    ['Item|Plan|Paid', 'Elm|7,587.07|41.20', 'Oak|-|5.08', 'Ash|-|- 56.16']
  ],
  [
    'a figure that reaches up to the sign of the next cell stays in its own',
    [
      ...ending(
        [230, 320],
        ['Item|Share|Sum', 'Elm|12.5%|1,036.31', 'Ash|3.0%|9.75', 'Oak|28.7%|']
      ),
      ['-£           613.49', 230, 142]
    ],
    ['Item|Share|Sum', 'Elm|12.5%|1,036.31', 'Ash|3.0%|9.75', 'Oak|28.7%|-£ 613.49']
  ],
  [
    'nor is a currency a part of the day before it, however far all of them are from it',
    [
      ...ending([170, 260], ['|Day|Sum']),
      ...['Oak|20.11.|18', 'Elm|03.02.|41', 'Ash|09.10.|25'].flatMap((row, r) => {
        const [name, day, sum] = ending([170, 260], [row]).map(
          ([text, x, , style]): Placed => [text, x, 114 + 14 * r, style]
        )
        return [name!, day!, ['CHF', 176.9, 114 + 14 * r] as Placed, sum!]
      })
    ],
    ['|Day|Sum', 'Oak|20.11.|CHF 18', 'Elm|03.02.|CHF 41', 'Ash|09.10.|CHF 25']
  ],
  [
    'the currencies beside their amounts leave what stands close behind other figures in its own cell',
    [
      ...ending(
        [230, 320],
        ['|Norm|Sum', 'Oak|0.786|£ 12.00', 'Elm|3.032|£ 8.50', 'Ash|2.204|£ 0.75']
      ),
      ...stacked(['Code', '200.10.8', '4712-11', 'A-103'], 232.5, 100, { pitch: 14 })
    ],
    [
      '|Norm|Code|Sum',
      'Oak|0.786|200.10.8|£ 12.00',
      'Elm|3.032|4712-11|£ 8.50',
      'Ash|2.204|A-103|£ 0.75'
    ]
  ],
  [
    'an address stays whole that ends below the facts beside it, and what stands apart below both follows them',
    [
      ...stacked(['Ann Miller', '12 Hill Road', 'Leeds LS1 4AB'], 72, 130),
      ...stacked(['Invoice 4711', 'Date 12 May 2026', 'Customer 99', 'Page 1'], 380, 100),
      ['Dear Ms Miller,', 72, 220],
      [
        'thank you for the order of last week, which we got on Monday and will send on soon.',
        72,
        240
      ]
    ],
    [
      'Ann Miller',
      '12 Hill Road',
      'Leeds LS1 4AB',
      'Invoice 4711',
      'Date 12 May 2026',
      'Customer 99',
      'Page 1',
      'Dear Ms Miller,',
      'thank you for the order of last week, which we got on Monday and will send on soon.'
    ]
  ],
  [
    'a currency and a minus that both stand apart belong to one amount',
    [
      ...ending([280, 380], ['|2026|2025', 'Sales|1,200.00|900.00', 'Fees|250.00|88.00']),
      ...[114, 128].flatMap((y): Placed[] => [
        ['$', 220, y],
        ['$', 320, y]
      ]),
      ['-', 228, 128],
      ['-', 346, 128]
    ],
    ['|2026|2025', 'Sales|$ 1,200.00|$ 900.00', 'Fees|$ - 250.00|$ - 88.00']
  ],
  [
    'a stroke that stands for none makes no loss of the next figure, however close that is',
    ending(
      [200, 225, 260],
      ['Item|A|B|Sum', 'Oak|12|15|1,200', 'Elm|4|-|12,345', 'Ash|3|7|10,200']
    ),
    ['Item|A|B|Sum', 'Oak|12|15|1,200', 'Elm|4|-|12,345', 'Ash|3|7|10,200']
  ],
  [
    'nor does one between two hours',
    lined([72, 200, 215, 230], ['Mon|9|-|17', 'Tue|9|-|17', 'Wed|||12', 'Thu|9|-|17']),
    ['Mon|9|-|17', 'Tue|9|-|17', 'Wed|||12', 'Thu|9|-|17']
  ],
  [
    'bookings of two lines have their dates beside the first one, and their amounts beside the second',
    [
      ...lined(
        [72, 120],
        [
          'Date|Details',
          '2 Apr|Direct debit',
          '|Anglian Water',
          '3 Apr|Card payment',
          '|Northern Rail',
          '|Card payment',
          '|The Copper Kettle',
          '4 Apr|Salary'
        ]
      ),
      ...[
        ['Paid', 100],
        ['41.50', 124],
        ['12.80', 148],
        ['63.40', 172],
        ['2,310.06', 184]
      ].map(([text, y]): Placed => [text as string, 340, y as number, { right: true }])
    ],
    [
      'Date|Details|Paid',
      '2 Apr|Direct debit Anglian Water|41.50',
      '3 Apr|Card payment Northern Rail|12.80',
      '|Card payment The Copper Kettle|63.40',
      '4 Apr|Salary|2,310.06'
    ]
  ],
  [
    'titles in the middle stand between the dishes',
    [
      ...ending(
        [380],
        [
          'Bruschetta|6.50',
          'Vitello tonnato|12.00',
          '',
          'Spaghetti alle vongole|14.50',
          'Risotto ai funghi|13.00',
          '',
          'Gelato|4.00',
          'Panna cotta|5.00'
        ]
      ),
      ['Primi', 214.6, 128],
      ['Dolci', 214.3, 170]
    ],
    [
      'Bruschetta|6.50',
      'Vitello tonnato|12.00',
      'Primi',
      'Spaghetti alle vongole|14.50',
      'Risotto ai funghi|13.00',
      'Dolci',
      'Gelato|4.00',
      'Panna cotta|5.00'
    ]
  ],
  [
    'a total stays in its column, however close its name is',
    [
      ...ending(
        [250, 310, 380],
        ['Work|Hours|Rate|Amount', 'Layout|24|45.00|1,080.00', 'Printing|16|38.00|608.00']
      ),
      ['Net', 310, 142, { right: true }],
      ['1,688.00', 380, 142, { right: true }],
      ['Amount to pay', 326, 156, { right: true }],
      ['1,688.00 €', 380, 156, { right: true }]
    ],
    [
      'Work|Hours|Rate|Amount',
      'Layout|24|45.00|1,080.00',
      'Printing|16|38.00|608.00',
      '||Net|1,688.00',
      '||Amount to pay|1,688.00 €'
    ]
  ],
  [
    'the first amount of an outer column stays out of the inner one',
    ending(
      [300, 380],
      [
        '|EUR|EUR',
        '1. Sales||1,204,318.00',
        '2. Material',
        'a) Steel|402,118.20',
        'b) Paint|88,004.00|490,122.20',
        '3. Rent||61,300.00'
      ]
    ),
    [
      '|EUR|EUR',
      '1. Sales||1,204,318.00',
      '2. Material',
      'a) Steel|402,118.20',
      'b) Paint|88,004.00|490,122.20',
      '3. Rent||61,300.00'
    ]
  ],
  [
    'a sentence below a table that begins further left is no part of its last cell',
    [
      ...ending([230, 290], ['Oak|4|1,026.00', 'Elm|7|24.90', 'Ash|2|83.20']),
      ['a young fitter borrows a map', 68, 135]
    ],
    ['Oak|4|1,026.00', 'Elm|7|24.90', 'Ash|2|83.20', 'a young fitter borrows a map']
  ],
  [
    'totals that stand apart below a table lie in its columns',
    [
      ...ending(
        [230, 290, 340, 400],
        [
          'Work|Hours|Rate|Off|Amount',
          'Layout|24|45.00|5%|1,026.00',
          'Printing|16|38.00|10%|547.20'
        ]
      ),
      ...lined([250], ['', '', '', '', '', 'Sum', 'Freight', 'To pay']),
      ['1,573.20', 400, 160, { right: true }],
      ['24.90', 400, 172, { right: true }],
      ['1,598.10', 400, 184, { right: true }]
    ],
    [
      'Work|Hours|Rate|Off|Amount',
      'Layout|24|45.00|5%|1,026.00',
      'Printing|16|38.00|10%|547.20',
      '||Sum||1,573.20',
      '||Freight||24.90',
      '||To pay||1,598.10'
    ]
  ],
  [
    'a stroke in a column of its own is no minus of the next figure',
    ending(
      [240, 300, 380],
      ['|Sold|Left|Worth', 'Lamps|2|–|71.00', 'Chairs|–|4|356.00', 'Desks|5|12|420.00']
    ),
    ['|Sold|Left|Worth', 'Lamps|2|–|71.00', 'Chairs|–|4|356.00', 'Desks|5|12|420.00']
  ],
  [
    'nor is it where a long name ends close to that column',
    ending(
      [230, 290, 350],
      [
        'Text|Out|In|Left',
        'Oak|–|61.09|75.42',
        'Visit on 12 May, Metz|–|205.19|637.71',
        'Elm|–|57.10|32.52'
      ]
    ),
    [
      'Text|Out|In|Left',
      'Oak|–|61.09|75.42',
      'Visit on 12 May, Metz|–|205.19|637.71',
      'Elm|–|57.10|32.52'
    ]
  ],
  [
    'a report in columns of characters has what stands below its strokes in cells',
    typed(`AGED DEBTORS                   PAGE    1

ACCOUNT  NAME         BALANCE  30 DAYS  60 DAYS
-------- ---------- --------- -------- --------
A00127   ACKROYD     1,204.50   400.00
A00133   ARDEN LTD      88.20-            88.20-
B00041   BELLWOODS& 12,650.00 2,150.00 1,500.00
                    --------- -------- --------
         TOTAL      13,766.30 2,550.00 1,411.80
3 ACCOUNTS PRINTED`),
    [
      'AGED DEBTORS|PAGE|1',
      'ACCOUNT|NAME|BALANCE|30 DAYS|60 DAYS',
      'A00127|ACKROYD|1,204.50|400.00',
      'A00133|ARDEN LTD|88.20-||88.20-',
      'B00041|BELLWOODS&|12,650.00|2,150.00|1,500.00',
      '|TOTAL|13,766.30|2,550.00|1,411.80',
      '3 ACCOUNTS PRINTED'
    ]
  ],
  [
    'entries that share one figure stay beside what belongs to them',
    lined(
      [72, 190, 230, 320],
      [
        'Application|350|A1-1,2,3|State code',
        '||A1-1,2,3|County code',
        '||A1-1|Plant',
        '',
        'Permit|351|A2-1|State code',
        '||A2-1|Permit number, if it',
        '|||has one already',
        '',
        'Action|352|A3-1|State code'
      ]
    ),
    [
      'Application|350|A1-1,2,3|State code',
      '||A1-1,2,3|County code',
      '||A1-1|Plant',
      'Permit|351|A2-1|State code',
      '||A2-1|Permit number, if it has one already',
      'Action|352|A3-1|State code'
    ]
  ],
  [
    'texts beside each other are one row',
    lined(
      [72, 300],
      [
        'If the apple weighs as much|The pear is heavier than the',
        'as the pear does, then they|apple by an ounce, and none',
        'are alike in weight|of them is ripe'
      ]
    ),
    [
      'If the apple weighs as much as the pear does, then they are alike in weight|' +
        'The pear is heavier than the apple by an ounce, and none of them is ripe'
    ]
  ],
  [
    'a narrow list beside dated entries is read by itself',
    [
      ...stacked(
        'Zoe King|12 Hill Rd|Leeds|Born 1987|Skills|Planning|Storage|Trucks|Ships'.split('|'),
        40,
        100,
        {
          pitch: 13
        }
      ),
      ...[0, 1, 2].flatMap((i): Placed[] => [
        [`0${i + 1}/2000 to 0${i + 4}/2003`, 110, 105 + 48 * i],
        ['Planner in the northern depot of the company', 240, 105 + 48 * i],
        ['and later on in its new one by the river, until', 240, 117 + 48 * i],
        ['that was closed for good', 240, 129 + 48 * i]
      ])
    ],
    [
      ...'Zoe King|12 Hill Rd|Leeds|Born 1987|Skills|Planning|Storage|Trucks|Ships'.split('|'),
      ...[0, 1, 2].map(
        i =>
          `0${i + 1}/2000 to 0${i + 4}/2003|Planner in the northern depot of the company and later on in its new one by the river, until that was closed for good`
      )
    ]
  ],
  [
    'a short list beside numbered steps is read by itself, as the file has it',
    [
      ...stacked(['For one tray', '12 plums', '250 g butter', '180 g sugar', '4 eggs'], 40, 100),
      ...stacked(
        [
          '1. Halve the plums and take out the',
          'stones.',
          '2. Beat butter and sugar until the mix is',
          'pale, then add the eggs one by',
          'one.'
        ],
        180,
        100,
        { pitch: 13.5 }
      )
    ],
    [
      ...['For one tray', '12 plums', '250 g butter', '180 g sugar', '4 eggs'],
      ...['1. Halve the plums and take out the', 'stones.'],
      ...['2. Beat butter and sugar until the mix is', 'pale, then add the eggs one by', 'one.']
    ]
  ],
  [
    "an address and a letter's facts beside it are two texts, whose lines are level by chance",
    [
      ...stacked(['Ms', 'Annabel Lindholm-Berg', '5 Tower Lane', 'Leeds'], 72, 112, { pitch: 15 }),
      ['Dear Ms Berg,', 72, 180],
      ...stacked(
        ['Your contact', 'Joe Hale', 'Our sign', 'KFZ-2217/26', 'Date', '11 May'],
        400,
        100
      ),
      [
        'thank you for your letter and the pictures. We have looked into the case, and pay for the',
        72,
        200
      ],
      ['new window. Your own part is sent to the workshop, which you choose from the list', 72, 212]
    ],
    [
      ...['Ms', 'Annabel Lindholm-Berg', '5 Tower Lane', 'Leeds'],
      ...['Your contact', 'Joe Hale', 'Our sign', 'KFZ-2217/26', 'Date', '11 May'],
      'Dear Ms Berg,',
      'thank you for your letter and the pictures. We have looked into the case, and pay for the',
      'new window. Your own part is sent to the workshop, which you choose from the list'
    ]
  ],
  [
    'pairs of words beside each other are rows, as the file has them',
    [
      ...lined(
        [72, 150, 260, 330],
        [
          'apple|der Apfel|bread|das Brot',
          'change (money)|das Wechselgeld|cheese|der Käse',
          'crowded|überfüllt|fresh|frisch',
          'to haggle|feilschen|scales|die Waage'
        ]
      ),
      ['Exercise 1. Fill in the missing words.', 72, 170],
      ['a) The apples are very ________ today.', 72, 182],
      ['b) It was so ________ that we left at once.', 72, 194]
    ],
    [
      'apple|der Apfel|bread|das Brot',
      'change (money)|das Wechselgeld|cheese|der Käse',
      'crowded|überfüllt|fresh|frisch',
      'to haggle|feilschen|scales|die Waage',
      'Exercise 1. Fill in the missing words.',
      'a) The apples are very ________ today.',
      'b) It was so ________ that we left at once.'
    ]
  ],
  [
    'dots that lead to a price, typed or with spaces, are no part of the name or the price',
    lined([72], ['Soup. . . . . . . . . . . 4.50', 'Bread......................... 12.80 EUR']),
    ['Soup|4.50', 'Bread|12.80 EUR']
  ],
  [
    'the pages of a table of contents stand in a column',
    lined(
      [72],
      ['1 User Interface . . . . . . . . . . 4', '1.1 Files . . . . . . . . . . . . . . . 12']
    ),
    ['1 User Interface|4', '1.1 Files|12']
  ],
  [
    'contents in two columns are read one column after the other, also without dots',
    [
      ...stacked(['1 About the class 1', '2 Usage 1', '2.1 Options 2', '2.2 Files 4'], 72, 100),
      ...stacked(['3 Internals 6', '3.1 Loading 6', '3.2 Layout 11', '4 Index 12'], 300, 100)
    ],
    [
      '1 About the class|1',
      '2 Usage|1',
      '2.1 Options|2',
      '2.2 Files|4',
      '3 Internals|6',
      '3.1 Loading|6',
      '3.2 Layout|11',
      '4 Index|12'
    ]
  ],
  [
    'the pages of an index stay together',
    [
      ...stacked(['apple . . . 3, 14', 'cherry . . . 20', 'date . . . 5'], 72, 100),
      ...stacked(['fig . . . 288, 322', 'grape . . . 3', 'lemon . . . 7'], 152, 100)
    ],
    ['apple|3, 14', 'cherry|20', 'date|5', 'fig|288, 322', 'grape|3', 'lemon|7']
  ],
  [
    'a program has its numbers in a column, and each line in one cell',
    ['if (a) {', 'b = 1      // one', '}'].flatMap((code, i): Placed[] => [
      [`${i + 7}`, 72, 100 + 12 * i, { size: 6 }],
      [code, 80, 100 + 12 * i, { font: 'Courier' }]
    ]),
    ['7|if (a) {', '8|b = 1 // one', '9|}']
  ],
  ...[0, 20, 40].map((above): (typeof PAGES)[number] => [
    `years stay over their figures, ${above} points above a section's title`,
    ending([250, 330, 410], ACCOUNTS, above),
    ACCOUNTS
  ]),
  [
    'headings in the middle of wide columns stand over what is at their sides',
    [
      ...['Sample', 'Time', 'Weight'].map((text, c): Placed => [text, 120 + 150 * c, 100]),
      ...['s', 'g'].map((text, c): Placed => [text, 280 + 150 * c, 112]),
      ...ending([365, 515], ['Alfa|0.1|2.5', 'Beta|0.2|3.5', 'Gamma|0.4|4.5'], 0).map(
        ([text, x, y, style]): Placed => [text, x, y + 26, style]
      )
    ],
    ['Sample|Time|Weight', '|s|g', 'Alfa|0.1|2.5', 'Beta|0.2|3.5', 'Gamma|0.4|4.5']
  ],
  [
    'headings that miss their wide columns stand over the nearest ones, whatever those have',
    [
      ...['Date', 'Entry', 'Account', 'Amount'].map((text, c): Placed => [text, 118 + 110 * c, 90]),
      ...lined(
        [72, 182, 292],
        ['02/01/2026|RE-1042|1400', '03/01/2026|RE-1043|1200', '04/01/2026|RE-1044|4400']
      ),
      ...stacked(['12.50', '9.75', '88.10'], 510, 100, { right: true })
    ],
    [
      'Date|Entry|Account|Amount',
      '02/01/2026|RE-1042|1400|12.50',
      '03/01/2026|RE-1043|1200|9.75',
      '04/01/2026|RE-1044|4400|88.10'
    ]
  ],
  [
    'numbers close before names have a column of their own, also where the file has no spaces',
    ['Red lamp', 'Oak shelf', 'Ash table', 'Hex bolt'].flatMap((name, i): Placed[] => [
      [`${i + 1}`, 78, 100 + 12 * i, { right: true }],
      ...name.split(' ').map((word, k): Placed => [word, 90 + 21 * k, 100 + 12 * i]),
      [`${i + 2}.50`, 200, 100 + 12 * i, { right: true }]
    ]),
    ['1|Red lamp|2.50', '2|Oak shelf|3.50', '3|Ash table|4.50', '4|Hex bolt|5.50']
  ],
  [
    'debits and credits are two columns, though no row has both',
    ending([200, 250, 320], ['|Out|In|Balance', ...MONTHS]),
    ['|Out|In|Balance', ...MONTHS]
  ],
  [
    'below its own title and headings, another table has its own columns',
    [
      ...lined(
        [72, 200, 300, 400],
        ['Stop|Line 1|Line 2|Line 3', 'Hull|6:10|7:10|8:10', 'York|6:40|7:40|8:40']
      ),
      ['Accounts', 72, 150],
      ...ending([260, 380], ['|2025|2024', 'Sales|1,500.20|1,400.10', 'Costs|900.40|800.30']).map(
        ([text, x, y, style]): Placed => [text, x, y + 64, style]
      )
    ],
    [
      'Stop|Line 1|Line 2|Line 3',
      'Hull|6:10|7:10|8:10',
      'York|6:40|7:40|8:40',
      'Accounts',
      '|2025|2024',
      'Sales|1,500.20|1,400.10',
      'Costs|900.40|800.30'
    ]
  ],
  [
    'a name in the margin stands beside its text',
    [
      ...stacked(['The package has these', 'options, which it', 'reads from a file.'], 130, 100),
      ['fontsize', 80, 148],
      ['How large the text is', 130, 148]
    ],
    [
      'The package has these',
      'options, which it',
      'reads from a file.',
      'fontsize|How large the text is'
    ]
  ]
]

PAGES.push(
  [
    'a total below losses in brackets is a row of its own',
    ending(
      [280, 380],
      ['|Land|Vehicles', 'Additions|310|2,204', 'Disposals|(91)|(418)', 'At 31 March|8,722|13,756']
    ),
    ['|Land|Vehicles', 'Additions|310|2,204', 'Disposals|(91)|(418)', 'At 31 March|8,722|13,756']
  ],
  [
    'a booking begins where its date is, however long its last line is',
    lined(
      [72, 130, 400],
      [
        'Date|Details|Sum',
        '04.05.|Direct debit|86.00',
        '|City works',
        '|Advance 05/26 No 100448',
        '08.05.|Card|43.18',
        '|Rewe Harbury 07.05. 18:44',
        '15.05.|Salary|912.44'
      ]
    ),
    [
      'Date|Details|Sum',
      '04.05.|Direct debit City works Advance 05/26 No 100448|86.00',
      '08.05.|Card Rewe Harbury 07.05. 18:44|43.18',
      '15.05.|Salary|912.44'
    ]
  ],
  [
    'figures whose columns stand as close as words are cells of their own',
    ending(
      [127, 156, 185, 214],
      [
        'Team|Mon|Tue|Wed|Sum',
        'Early|11|12|9|32',
        'Late|7|1635|8|1650',
        'Night|4|3|28|35',
        'All|22|1650|45|1717'
      ]
    ),
    [
      'Team|Mon|Tue|Wed|Sum',
      'Early|11|12|9|32',
      'Late|7|1635|8|1650',
      'Night|4|3|28|35',
      'All|22|1650|45|1717'
    ]
  ]
)

const TAXES = [
  '1|Wages|1|41,200',
  '2a|Interest, tax free|2a|118',
  '2b|Interest, taxable|2b|96',
  '3|Loss|3|(1,204)'
]
const TOTALS = [
  '|2026|2025',
  'Additions|388|1,745',
  'Disposals||-50',
  'Net cash from all of this income|388|1,695',
  'Rent|35|264',
  'Wages|4|30',
  'Total|39|294'
]

const TOOLS = ['No.|Tool|Room|Made|Value', '001|Drill|2.10|2014|120.00', '002|Saw|2.1|1998|85.50']
const TOOLS_AT = [73, 95, 133, 167, 198]
const TOOLS_GRID = [
  ...[103, 115, 127].map((y): [number, number, number, number] => [70, y, 230, y]),
  ...[70, 92, 130, 164, 195, 230].map((x): [number, number, number, number] => [x, 103, x, 127])
]

const RULED: [
  about: string,
  placed: Placed[],
  lines: [x1: number, y1: number, x2: number, y2: number][],
  rows: string[]
][] = [
  [
    'figures in a frame stay level with their names, which stand outside',
    lined([72, 100, 400, 440], TAXES),
    [
      ...[90, 102, 114, 126, 138].map((y): [number, number, number, number] => [395, y, 500, y]),
      ...[395, 430, 500].map((x): [number, number, number, number] => [x, 90, x, 138])
    ],
    TAXES
  ],
  [
    'rules over and below the totals alone part no figures from their names, or their columns',
    ending([330, 380], TOTALS),
    [132, 146, 148, 174, 188, 190].map((y): [number, number, number, number] => [290, y, 382, y]),
    TOTALS
  ],
  [
    'a row between two rules may have two lines in each cell, also a time',
    lined(
      [72, 130, 190],
      [
        'Time|Monday|Tuesday',
        '8:00|German|Maths',
        '8:45|R 114|R 208',
        '8:50|Sport|Music',
        '9:35|Hall 2|Aula'
      ]
    ),
    [
      ...[90, 102, 126, 150].map((y): [number, number, number, number] => [70, y, 250, y]),
      ...[70, 128, 188, 250].map((x): [number, number, number, number] => [x, 90, x, 150])
    ],
    [
      'Time|Monday|Tuesday',
      '8:00 8:45|German R 114|Maths R 208',
      '8:50 9:35|Sport Hall 2|Music Aula'
    ]
  ],
  [
    'an amount framed beside its name has a cell of its own',
    [
      ['Net pay', 74, 100],
      ['1,782.87', 124, 100]
    ],
    [
      ...[90, 106].map((y): [number, number, number, number] => [70, y, 180, y]),
      ...[70, 118, 180].map((x): [number, number, number, number] => [x, 90, x, 106])
    ],
    ['Net pay|1,782.87']
  ],
  [
    'names framed with the amounts below them are their headings',
    lined([74, 132, 202], ['|Gross|Tax', 'Pay|3,476.59|438.33']),
    [
      ...[90, 118].map((y): [number, number, number, number] => [70, y, 260, y]),
      ...[70, 128, 198, 260].map((x): [number, number, number, number] => [x, 90, x, 118])
    ],
    ['|Gross|Tax', 'Pay|3,476.59|438.33']
  ],
  [
    'headings without rules stand in the columns of the grid below them, however close they are',
    [['What we lent to the school last year', 72, 70], ...lined(TOOLS_AT, TOOLS)],
    TOOLS_GRID,
    ['What we lent to the school last year', ...TOOLS]
  ],
  [
    'so do those of several lines',
    [['Price', 198, 89], ...lined(TOOLS_AT, ['No.|Tool|Room|Made|(USD)', ...TOOLS.slice(1)])],
    TOOLS_GRID,
    ['No.|Tool|Room|Made|Price (USD)', ...TOOLS.slice(1)]
  ],
  [
    'a text right above a grid is no heading',
    [
      ['We lent all this to the school last year.', 73, 100],
      ...lined(TOOLS_AT, ['', ...TOOLS.slice(1)])
    ],
    TOOLS_GRID,
    ['We lent all this to the school last year.', ...TOOLS.slice(1)]
  ],
  [
    'numbers with a rule below each cell count the rows, and are no axis of a chart',
    [
      ...ending([92, 190], ['|No.|Price', '|1|437.90', '|2|502.52', '|3|', '|4|63.69']),
      ...lined([95], ['Item']),
      ...['Clock', 'Lamp', 'Rope', 'Saw'].map((text, r): Placed => [text, 95, 114 + 14 * r])
    ],
    [0, 1, 2, 3].flatMap(r =>
      [70, 94, 150].map((x, c): [number, number, number, number] => {
        return [x, 118.5 + 14 * r, [94, 150, 194][c]!, 118.5 + 14 * r]
      })
    ),
    ['No.|Item|Price', '1|Clock|437.90', '2|Lamp|502.52', '3|Rope', '4|Saw|63.69']
  ],
  [
    'headings above the frame of a table lie in its columns',
    ending([230, 290, 340], ['|Note|2026|2025', 'Oak|4|1,026.00|83.20', 'Elm||24.90|5.00']).map(
      ([text, x, y, style]): Placed => [
        text,
        x,
        text === 'Note' || /^20/.test(text) ? y - 5 : y,
        style
      ]
    ),
    [
      ...[102, 115, 128].map((y): [number, number, number, number] => [70, y, 345, y]),
      ...[70, 190, 240, 300, 345].map((x): [number, number, number, number] => [x, 102, x, 128])
    ],
    ['|Note|2026|2025', 'Oak|4|1,026.00|83.20', 'Elm||24.90|5.00']
  ],
  [
    'totals below the frame of a table lie in its columns',
    [
      ...ending(
        [230, 290, 340, 400],
        ['Work|Hours|Rate|Off|Amount', 'Layout|24|45.00|5%|1,026.00']
      ),
      ...ending([290, 400], ['|Sum|1,026.00', '|Freight|24.90']).map(
        ([text, x, y, style]): Placed => [text, x, y + 45, style]
      )
    ],
    [
      ...[90, 103, 116].map((y): [number, number, number, number] => [70, y, 405, y]),
      ...[70, 190, 240, 300, 350, 405].map((x): [number, number, number, number] => [x, 90, x, 116])
    ],
    [
      'Work|Hours|Rate|Off|Amount',
      'Layout|24|45.00|5%|1,026.00',
      '||Sum||1,026.00',
      '||Freight||24.90'
    ]
  ],
  [
    'two rows of figures have their columns where rules only frame them',
    lined([74, 154, 194, 234, 284], ['Task|A 1|A 2|A 3|Sum', 'Points|2|0|30|32']),
    [
      ...[91, 103, 115].map((y): [number, number, number, number] => [70, y, 320, y]),
      ...[70, 150, 280, 320].map((x): [number, number, number, number] => [x, 91, x, 115])
    ],
    ['Task|A 1|A 2|A 3|Sum', 'Points|2|0|30|32']
  ],
  [
    'and so have rows of marks',
    lined([74, 154, 194], ['File|Draft|Final', 'Intro|Y|N', 'Data|N|Y', 'Notes|Y|Y', 'Index|N|N']),
    [
      ...[91, 103, 127, 151].map((y): [number, number, number, number] => [70, y, 230, y]),
      ...[70, 150, 230].map((x): [number, number, number, number] => [x, 91, x, 151])
    ],
    ['File|Draft|Final', 'Intro|Y|N', 'Data|N|Y', 'Notes|Y|Y', 'Index|N|N']
  ],
  [
    'a heading above a grid stands over the first of its columns, too',
    [
      ['2026', 196, 80],
      ...lined([74, 154, 194, 234, 284], ['Task|Q1|Q2|Q3|Sum', 'Oak|2|7|3|12', 'Elm|4|4|5|13'])
    ],
    [
      ...[91, 103, 115, 127].map((y): [number, number, number, number] => [70, y, 320, y]),
      ...[70, 150, 190, 230, 280, 320].map((x): [number, number, number, number] => [x, 91, x, 127])
    ],
    ['|2026', 'Task|Q1|Q2|Q3|Sum', 'Oak|2|7|3|12', 'Elm|4|4|5|13']
  ],
  [
    'names as close as words, between rules and below headings over several columns, stand over their own',
    [
      ['2025', 183, 86],
      ['2026', 248, 86],
      ...ending(
        [160, 191, 222, 248, 270, 294],
        [
          '|Sum|Plan|Real|New|Old|Lost',
          'Oak|204|1,318|1,120|64|21|9',
          'Elm|804|1,718|1,620|94|15|8'
        ]
      )
    ],
    [80, 104, 128].map((y): [number, number, number, number] => [70, y, 296, y]),
    [
      '||2025||2026',
      '|Sum|Plan|Real|New|Old|Lost',
      'Oak|204|1,318|1,120|64|21|9',
      'Elm|804|1,718|1,620|94|15|8'
    ]
  ],
  [
    'a total below centred figures is centred, too',
    [...lined([72, 200], ['Day|Hours', 'Mon|5:55', 'Tue|6:20', 'Wed|5:45']), ['18:00', 197.2, 152]],
    [91, 103, 139].map((y): [number, number, number, number] => [70, y, 230, y]),
    ['Day|Hours', 'Mon|5:55', 'Tue|6:20', 'Wed|5:45', '|18:00']
  ]
]

for (const [about, placed, lines, rows] of RULED)
  test(about, async () => {
    const [source] = await sourcesOf([placed], page => {
      for (const line of lines) drawRule(page, ...line)
    })
    assert.deepEqual(
      pageRows(source!).map(row => row.join('|')),
      rows
    )
  })

for (const [about, placed, rows] of PAGES)
  test(about, async () => {
    const [source] = await sourcesOf([placed])
    assert.deepEqual(
      pageRows(source!).map(row => row.join('|')),
      rows
    )
  })

test('a stroke before a column is no minus of its amounts where others have theirs at the figure', async () => {
  const [source] = await sourcesOf([
    [
      ...lined([72, 138, 224, 310], ['Item|Plan|Actual|Count']),
      ...ending([222, 308, 336], ['|', 'Elm|-|-|35', 'Ash|-170|-|13', 'Oak|-|-|2'])
    ]
  ])
  const counts = pageRows(source!).map(row => row.at(-1))
  assert.deepEqual(counts, ['Count', '-   35', '-   13', '-   2'])
})

test('figures that leave gaps stay in their columns where rules only frame all of them', async () => {
  const rows = ['Item|2024|2025|2026', 'Oak|1,200||700', 'Elm||500', 'Ash|33||55', 'Yew|||83']
  const [source] = await sourcesOf([ending([250, 330, 410], rows)], page => {
    for (const y of [88, 104, 162]) drawRule(page, 70, y, 415, y)
    for (const x of [70, 150, 415]) drawRule(page, x, 88, x, 162)
  })
  assert.deepEqual(
    pageRows(source!).map(row => row.join('|')),
    rows
  )
})

test('a head of filled cells above a grid is a part of it', async () => {
  const rows = ['|Wind||Rain', '|From|km/h', '1|NE|11|3.9', '2|SW|14|0.0', '3|W|17|7.8']
  const xs = [70, 150, 220, 290, 360]
  const [source] = await sourcesOf([lined([74, 154, 224, 294], rows)], page => {
    const fill = (x: number, y: number, w: number, h: number) =>
      page.drawRectangle({ x, y: 792 - y - h, width: w, height: h, color: rgb(0.6, 0.8, 0.9) })
    for (const x of [70, 290]) fill(x, 91, 70 + (x < 290 ? 10 : 0), 24)
    fill(150, 91, 140, 12)
    for (const x of [150, 220]) fill(x, 103, 70, 12)
    for (const y of [115, 127, 139, 151]) drawRule(page, 70, y, 360, y)
    for (const x of xs) drawRule(page, x, 115, x, 151)
  })
  assert.deepEqual(
    pageRows(source!).map(row => row.join('|')),
    rows
  )
})

test('the words of a stretched heading are no columns above single figures', async () => {
  const rows = ['|Number|of', '|firms|on', '|FTSE|100', 'None|14', 'One|4', 'Two|2']
  const [source] = await sourcesOf([lined([80, 205, 270], rows)], page => {
    for (const y of [88, 126, 138, 150, 162]) drawRule(page, 70, y, 300, y)
    for (const x of [70, 200, 300]) drawRule(page, x, 88, x, 162)
  })
  assert.deepEqual(
    pageRows(source!).map(row => row.join('|')),
    ['|Number of firms on FTSE 100', ...rows.slice(3)]
  )
})

test('a stroke at the left of a ruled cell is the minus of its amount', async () => {
  const [source] = await sourcesOf(
    [
      [
        ...lined([72, 138, 224, 310], ['Item|Plan|Actual|Count']),
        ...ending([222, 308, 336], ['|', 'Elm|-|-|35', 'Ash|-170|-|13', 'Oak|-|-|2'])
      ]
    ],
    page => {
      for (const y of [88, 104, 118, 132, 146]) drawRule(page, 70, y, 340, y)
      for (const x of [70, 136, 223, 300, 340]) drawRule(page, x, 88, x, 146)
    }
  )
  const counts = pageRows(source!).map(row => row.at(-1))
  assert.deepEqual(counts, ['Count', '- 35', '- 13', '- 2'])
})

test('a stroke for none is no minus of the next figure behind a rule', async () => {
  const rows = ['Item||Left', 'Oak||7', 'Elm|-|9', 'Ash||8']
  const [source] = await sourcesOf([lined([80, 205, 255], rows)], page => {
    for (const y of [88, 138]) drawRule(page, 70, y, 300, y)
    for (const x of [70, 200, 250, 300]) drawRule(page, x, 88, x, 138)
  })
  assert.deepEqual(
    pageRows(source!).map(row => row.join('|')),
    rows
  )
})

test('a listing whose characters have no width is read', async () => {
  const rows = ['Name|Cost', '----|----', 'Oak|12', 'Elm|9']
  const placed = lined([72, 200], rows).map(([text, x, y]): Placed => {
    return [text, x, y, { font: 'Courier' }]
  })
  const [source] = await sourcesOf([placed], page => page.pushOperators(setCharacterSqueeze(0)))
  assert.match(pageRows(source!).join(), /Name.*Cost.*Oak.*12.*Elm.*9/)
})

test('a decoration that is as flat as a line is no grid', async () => {
  const placed = lined([80, 180], ['Alpha|Beta'])
  const [source] = await sourcesOf([placed], page => {
    for (const y of [95, 97.2]) drawRule(page, 70, y, 260, y)
    for (const x of [70, 150, 260]) drawRule(page, x, 95, x, 97.2)
  })
  assert.deepEqual(pageRows(source!), [['Alpha', 'Beta']])
})

test('the names of totals stay beside them where only the figures are framed', async () => {
  const rows = [
    '1|Door|2|450.00',
    '2|Window|1|705.50',
    '||Net|1,155.50',
    '||VAT|219.55',
    '||Total|1,375.05'
  ]
  const [left, edges] = [72, [100, 220, 300, 380]]
  const levels = [90, ...rows.map((_, r) => 110 + 20 * r)]
  const [source] = await sourcesOf([lined([76, 104, 224, 304], rows).map(place)], page => {
    for (const [r, y] of levels.entries()) drawRule(page, r < 3 ? left : edges[2]!, y, edges[3]!, y)
    for (const [c, x] of [left, ...edges].entries())
      drawRule(page, x, levels[0]!, x, levels.at(c > 2 ? -1 : 2)!)
  })
  assert.deepEqual(
    pageRows(source!).map(row => row.join('|')),
    // A name takes the room of all columns that no line parts.
    rows.map(row => row.replace(/^\|\|(\w+)/, '$1||'))
  )

  function place([text, x, y]: Placed): Placed {
    return [text, x, 104 + ((y - 100) / 12) * 20]
  }
})

for (const ruled of [false, true])
  test(`titles above names that have numbers are rows, ${ruled ? 'also between rules' : 'without any rules'}`, async () => {
    const rows = [
      'No.|Item|Actual|Budget',
      '|Income',
      '1|Rent|867.64|86.96',
      '2|Insurance|614.73|5.53',
      '|Expenses',
      '3|Taxes|28.08|9.81',
      '4|Stationery|69.47|8.01'
    ]
    const placed = rows.flatMap((row, r): Placed[] => {
      const font = r && !row.startsWith('|') ? 'Helvetica' : 'HelveticaBold'
      return row
        .split('|')
        .flatMap((text, c): Placed[] =>
          text ? [[text, [90, 120, 300, 380][c]!, 100 + 16 * r, { font, right: c > 1 }]] : []
        )
    })
    const [source] = await sourcesOf([placed], page => {
      if (ruled) for (const r of rows.keys()) drawRule(page, 88, 104 + 16 * r, 382, 104 + 16 * r)
    })
    assert.deepEqual(
      pageRows(source!).map(row => row.join('|')),
      rows
    )
  })

/** What stands on a page, with a "---" where another table begins. */
const PARTED: [what: string, rows: string[]][] = [
  [
    'names below figures head another table',
    ['Town|Stock|Value', 'Ely|12|9.50', 'Hull|7|3.20', '---', 'Name|Phone|Room', 'Kim|5550147|2.10']
  ],
  [
    'what a single cell says in place of a figure is no heading',
    ['Item|Stock|Price', 'Lamp|12|9.50', 'Desk||sold out', 'Oak|7|3.20', 'Ash|9|4.10']
  ],
  [
    'three lines of text part tables',
    [
      'Country|England',
      'Dialling code|01632',
      'The town has a station.',
      'It is on the line to Fleetby.',
      'There is a train every hour.',
      '---',
      'Year|Passengers',
      '2018/19|214,108',
      '2019/20|201,774'
    ]
  ]
]
for (const [what, rows] of PARTED)
  test(what, async () => {
    const placed = lined(
      [72, 250, 350],
      rows.filter(row => row !== '---')
    )
    const [source] = await sourcesOf([placed])
    const tables = pageTables(source!).map(table => table.map(row => row.join('|')))
    assert.deepEqual(
      tables.flatMap((table, i) => (i ? ['---', ...table] : table)),
      rows
    )
  })

test('a table below another may have cells that reach across its columns', async () => {
  const above = ['Item|Plan|Paid|Rest', 'Oak|12.50|10.00|2.50', 'Elm|9.80|9.00|0.80']
  const below = ['Sum|22.30|19.00', 'Result|3.30']
  const placed = [
    ...lined([72, 200, 270, 340], above),
    ...lined([72, 200, 270], ['', '', '', '', ...below])
  ]
  const [source] = await sourcesOf([placed], page => {
    for (const y of [91, 103, 115, 127]) drawRule(page, 70, y, 400, y)
    for (const x of [70, 198, 268, 338, 400]) drawRule(page, x, 91, x, 127)
    for (const y of [139, 151, 163]) drawRule(page, 70, y, 338, y)
    for (const x of [70, 198, 338]) drawRule(page, x, 139, x, 163)
    drawRule(page, 268, 139, 268, 151)
  })
  assert.deepEqual(
    pageRows(source!).map(row => row.join('|')),
    [...above, ...below]
  )
})

test('totals below a table stand in its columns, also where one is none', async () => {
  const above = ['Item|Hours|Rate|Sum', 'Oak|2|6.00|12.00', 'Elm|3|9.00|27.00']
  const below = ['||Net|$ 39.00', '||Tax|$ -', '||Total|$ 39.00']
  const [source] = await sourcesOf([lined([72, 200, 270, 340], [...above, ...below])], page => {
    for (const y of [91, 103, 115, 127]) drawRule(page, 70, y, 400, y)
    for (const x of [70, 198, 268, 338, 400]) drawRule(page, x, 91, x, 127)
  })
  assert.deepEqual(
    pageRows(source!).map(row => row.join('|')),
    [...above, ...below]
  )
})

test('no table reaches across another one', async () => {
  const address = ['Ms Evans|||Amount due', 'Hill View|||131.47']
  const meter = ['Meter|Last|Now|Units', 'K04E|21,804|22,190|386']
  const costs = ['Energy|386 kWh||94.57', 'Standing|61 days||30.65', 'VAT|||6.26']
  const [source] = await sourcesOf(
    [lined([72, 200, 270, 340], [...address, '', ...meter, '', ...costs])],
    page => {
      for (const y of [127, 139, 151]) drawRule(page, 70, y, 400, y)
      for (const x of [70, 198, 268, 338, 400]) drawRule(page, x, 127, x, 151)
    }
  )
  assert.deepEqual(
    pageRows(source!).map(row => row.filter(Boolean).join('|')),
    [...address, ...meter, ...costs].map(row => row.replace(/\|+/g, '|'))
  )
})
