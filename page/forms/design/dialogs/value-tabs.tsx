// The tabs Format and Calculate of a text field's settings.
import { useState } from 'preact/hooks'
import { fmtDate } from '../../../../common/forms/dates'
import type { CalcOp, FieldFormat } from '../../../../common/forms/form-types'
import { shownValue } from '../../../../common/forms/formats'
import { CheckBox, NumberField, Segmented } from '../../../core/controls'
import { Hint, Row, Select, TextField } from '../../../core/controls/form'
import { usualDatePattern } from '../../fields/new-fields'
import type { TabProps } from './field-draft'
import { NameList, SelectRow } from './parts'
import { readFormula } from './typed-formulas'

/** By `formatKey`: the label, and the format that choosing it starts with. */
const FORMATS: Record<string, [label: string, format?: FieldFormat]> = {
  none: ['None (any text)'],
  number: ['Number', { kind: 'number', dec: 2, sep: 0, neg: 0, cur: '', pre: true }],
  percent: ['Percent', { kind: 'percent', dec: 0, sep: 0 }],
  date: ['Date'],
  time: ['Time', { kind: 'time', fmt: 'h:MM tt' }],
  special0: ['ZIP code', { kind: 'special', n: 0 }],
  special1: ['ZIP+4 code', { kind: 'special', n: 1 }],
  special2: ['Phone number', { kind: 'special', n: 2 }],
  special3: ['Social Security number', { kind: 'special', n: 3 }]
}
const DATE_FORMAT_CHOICES = [
  ...['mm/dd/yyyy', 'm/d/yyyy', 'dd/mm/yyyy', 'yyyy-mm-dd', 'mmm d, yyyy', 'mmmm d, yyyy'],
  ...['d mmm yyyy', 'mm/yy', 'mm/dd/yy']
]
const TIME_FORMAT_CHOICES = ['h:MM tt', 'HH:MM', 'HH:MM:ss', 'h:MM:ss tt']
const SEPARATORS = ['1,234.56', '1234.56', '1.234,56', '1234,56', "1'234.56"].map(
  (label, i) => [i, label] as const
)
const NEGATIVES = [
  [0, '-1,234.56'],
  [2, '(1,234.56)']
] as const
const CURRENCIES = ['', '$', '€', '£', '¥', '₹', 'kr']
const PLACES = [
  ['before', 'Before'],
  ['after', 'After']
] as const
const OTHER = ['other', 'Other…'] as const
const EXAMPLE_DATE = new Date(2026, 2, 5, 14, 5)
const EXAMPLE_TIME = new Date(2026, 0, 1, 14, 5, 9)
const SPECIAL_EXAMPLES = ['99701', '997011234', '9075550142', '123456789']

const formatKey = (fmt?: FieldFormat) =>
  fmt?.kind === 'special' ? `special${fmt.n}` : (fmt?.kind ?? 'none')
const isNumeric = (fmt?: FieldFormat) => fmt?.kind === 'number' || fmt?.kind === 'percent'

function exampleOf(format: FieldFormat): string {
  if ('fmt' in format) return fmtDate(EXAMPLE_DATE, format.fmt)
  return shownValue(format, format.kind === 'special' ? SPECIAL_EXAMPLES[format.n] : '-1234.5')
}

export function FormatTab(props: TabProps) {
  const { draft, edit } = props
  const { fmt } = draft
  const set = (fmt: FieldFormat) => edit({ fmt })
  const choose = (key: string) => {
    const fmt = key === 'date' ? ({ kind: key, fmt: usualDatePattern() } as const) : FORMATS[key][1]
    // Bounds that no longer show mustn't go on refusing answers.
    edit({ fmt, range: isNumeric(fmt) ? draft.range : undefined })
  }
  return (
    <>
      <SelectRow
        label="Format"
        options={Object.entries(FORMATS).map(([key, [label]]) => [key, label] as const)}
        value={formatKey(fmt)}
        onChange={choose}
      />
      {fmt && 'dec' in fmt && (
        <Row label="Decimal places">
          <NumberField
            whole
            min={0}
            max={6}
            value={fmt.dec}
            onChange={dec => set({ ...fmt, dec })}
          />
        </Row>
      )}
      {fmt?.kind === 'number' && <NumberRows format={fmt} set={set} />}
      {fmt?.kind === 'date' && (
        <DateRow pattern={fmt.fmt} set={text => set({ ...fmt, fmt: text })} />
      )}
      {fmt?.kind === 'time' && (
        <SelectRow
          label="Time shown as"
          options={[...new Set([...TIME_FORMAT_CHOICES, fmt.fmt])].map(
            one => [one, fmtDate(EXAMPLE_TIME, one)] as const
          )}
          value={fmt.fmt}
          onChange={pattern => set({ ...fmt, fmt: pattern })}
        />
      )}
      {isNumeric(fmt) && <RangeRow {...props} />}
      <Hint>
        {fmt
          ? `Example: ${exampleOf(fmt)}. Vellumora checks what people type, and other PDF readers that run form scripts do too.`
          : 'People can type anything.'}
      </Hint>
    </>
  )
}

type NumberFormat = Extract<FieldFormat, { kind: 'number' }>

function NumberRows({ format, set }: { format: NumberFormat; set: (to: NumberFormat) => void }) {
  // The box stays while a listed symbol is typed into it.
  const [isOwn, setOwn] = useState(!CURRENCIES.includes(format.cur))
  const chooseCurrency = (cur: string) => {
    setOwn(cur === OTHER[0])
    if (cur !== OTHER[0]) set({ ...format, cur, pre: format.pre && cur !== '€' && cur !== 'kr' })
  }
  return (
    <>
      <SelectRow
        label="Separators"
        options={SEPARATORS}
        value={format.sep}
        onChange={sep => set({ ...format, sep })}
      />
      <SelectRow
        label="Negative numbers"
        options={NEGATIVES}
        value={format.neg >= 2 ? 2 : 0}
        onChange={neg => set({ ...format, neg })}
      />
      <Row label="Currency">
        <Select
          options={[...CURRENCIES.map(cur => [cur, cur || 'None'] as const), OTHER]}
          value={isOwn ? OTHER[0] : format.cur}
          onChange={chooseCurrency}
        />
        {isOwn && (
          <span class="field-symbol">
            <TextField
              label="Symbol"
              value={format.cur}
              onChange={cur => set({ ...format, cur })}
            />
          </span>
        )}
        {format.cur && (
          <Segmented
            label="Place of the symbol"
            options={PLACES}
            value={format.pre ? 'before' : 'after'}
            onChange={place => set({ ...format, pre: place === 'before' })}
          />
        )}
      </Row>
    </>
  )
}

function DateRow({ pattern, set }: { pattern: string; set: (pattern: string) => void }) {
  const [isOwn, setOwn] = useState(false)
  const choices = [...new Set([...DATE_FORMAT_CHOICES, usualDatePattern()])]
  const choose = (chosen: string) => {
    setOwn(chosen === OTHER[0])
    if (chosen !== OTHER[0]) set(chosen)
  }
  return (
    <Row label="Date shown as">
      <Select
        options={[...choices.map(one => [one, fmtDate(EXAMPLE_DATE, one)] as const), OTHER]}
        value={!isOwn && choices.includes(pattern) ? pattern : OTHER[0]}
        onChange={choose}
      />
      <span class="field-pattern">
        <TextField
          label="Date pattern"
          title="d, dd, m, mm, mmm, mmmm, yy, yyyy"
          wrong={!pattern.trim() && 'Type a pattern, such as dd/mm/yyyy.'}
          value={pattern}
          onChange={set}
        />
      </span>
    </Row>
  )
}

function RangeRow({ draft: { range = {} }, edit }: TabProps) {
  const bound = (label: string, key: 'min' | 'max', usual: number) => {
    const value = range[key]
    const set = (to?: number) => edit({ range: { ...range, [key]: to } })
    return (
      <>
        <CheckBox
          label={label}
          value={value !== undefined}
          onChange={on => set(on ? usual : undefined)}
        />
        {value !== undefined && (
          <NumberField label={label} width={90} value={value} onChange={set} />
        )}
      </>
    )
  }
  return (
    <Row label="Allowed values">
      {bound('At least', 'min', 0)}
      {bound('At most', 'max', 100)}
    </Row>
  )
}

const SOURCES = [
  ['typed', 'Typed in by people'],
  ['SUM', 'The sum (+) of fields'],
  ['PRD', 'The product (×) of fields'],
  ['AVG', 'The average of fields'],
  ['MIN', 'The smallest of fields'],
  ['MAX', 'The largest of fields'],
  ['formula', 'A formula']
] as const

function unknownNames(formula: string, names: string[]): string {
  const { unknown } = readFormula(formula, names)
  return unknown.length ? ` No field is called: ${unknown.join(', ')}.` : ''
}

export function CalculateTab({ draft: { calc }, edit, others, problem }: TabProps) {
  const operation = calc && 'op' in calc ? calc : undefined
  const choose = (source: CalcOp | 'typed' | 'formula') => {
    if (source === 'typed') edit({ calc: undefined })
    else if (source === 'formula') edit({ calc: { expr: '' } })
    else edit({ calc: { op: source, fields: operation?.fields ?? [] } })
  }
  return (
    <>
      <SelectRow
        label="Value"
        options={SOURCES}
        value={operation?.op ?? (calc ? 'formula' : 'typed')}
        onChange={choose}
      />
      {operation && (
        <Row label="Fields">
          <NameList
            names={others}
            chosen={operation.fields}
            onChange={fields => edit({ calc: { ...operation, fields } })}
          />
          {problem && <Hint wrong>{problem}</Hint>}
        </Row>
      )}
      {calc && 'expr' in calc && (
        <Row label="Formula">
          <TextField
            placeholder="Price * Quantity + Shipping"
            value={calc.expr}
            onChange={expr => edit({ calc: { expr } })}
          />
          <Hint>
            Use field names, numbers, + − × ( * ) ÷ ( / ) and brackets. Write a space inside a name
            as <code>{'\\ '}</code> (for example <code>Unit\ price</code>).
            <span class="form-wrong" role="status">
              {problem ? ` ${problem}` : unknownNames(calc.expr, others)}
            </span>
          </Hint>
        </Row>
      )}
      {calc && (
        <Hint>
          {
            'Calculated fields update whenever a value changes. Set the order of several calculations in Forms > Calculation order.'
          }
        </Hint>
      )}
    </>
  )
}
