// The order in which fields are tabbed through, and in which they are calculated.
import { useLayoutEffect, useRef, useState } from 'preact/hooks'
import type { FieldWidget } from '../../../../engine/types'
import { app } from '../../../core/app'
import { IconButton, Segmented } from '../../../core/controls'
import { FormDialog, Hint, Row } from '../../../core/controls/form'
import type { DialogProps } from '../../../core/dialogs'
import type { Doc } from '../../../core/document/doc'
import { attempt } from '../../../core/job'
import { setCalculationOrder, setTabOrder } from '../../fields/field-settings'
import { tabOrder } from '../../fill/widgets'
import { readLogic } from '../../logic/form-logic'
import { useRead } from './parts'

type OrderProps = DialogProps & { doc: Doc }

const MODES = [
  ['R', 'By rows'],
  ['C', 'By columns'],
  ['manual', 'My own order']
] as const
type Mode = (typeof MODES)[number][0]

async function readTabOrder(doc: Doc, page: number) {
  const [annots, { tabs }] = await Promise.all([doc.annots(page), readLogic(doc)])
  const widgets = annots.filter(annot => 'field' in annot) as FieldWidget[]
  const names = widgets.map(({ field }) => field.name)
  const set = tabs.get(page)
  // Without a setting the fields follow each other as they are listed, which may be by rows all the same.
  const isByRows = tabOrder(widgets, 'R').every((widget, i) => widget === widgets[i])
  const mode: Mode = set === 'R' || set === 'C' ? set : isByRows ? 'R' : 'manual'
  return { names: [...new Set(names)], mode }
}

export function TabOrderDialog({ doc, close }: OrderProps) {
  const [page] = useState(doc.view.page)
  const read = useRead(() => readTabOrder(doc, page), close)
  const [chosen, setMode] = useState<Mode>()
  const [scope, setScope] = useState('all')
  const [own, setOwn] = useState<string[]>()
  if (!read) return null
  const [mode, names] = [chosen ?? read.mode, own ?? read.names]
  const apply = () => {
    close()
    const pages = mode === 'manual' || scope === 'one' ? [page] : [...doc.pages.keys()]
    return attempt(async () => {
      await setTabOrder(doc, pages, mode, new Map([[page, names]]))
      app.toast('The tab order is set.', 'ok')
    })
  }
  const scopes = Object.entries({ all: 'All pages', one: `Page ${page + 1} only` })
  return (
    <FormDialog
      title="Tab order"
      icon="list-ordered"
      ok="Apply"
      onOk={apply}
      onClose={() => close()}
    >
      <Hint>The order the Tab key moves through the fields.</Hint>
      <Row label="Order">
        <Segmented options={MODES} value={mode} onChange={setMode} />
      </Row>
      {mode === 'manual' ? (
        <>
          <h3>{`Page ${page + 1}`}</h3>
          <OrderList names={names} empty="This page has no fields." onChange={setOwn} />
        </>
      ) : (
        <Row label="Pages">
          <Segmented options={scopes} value={scope} onChange={setScope} />
        </Row>
      )}
    </FormDialog>
  )
}

async function readCalculated(doc: Doc): Promise<string[]> {
  const { fields, co } = await readLogic(doc)
  return [...new Set([...co, ...fields.keys()])].filter(name => fields.get(name)?.calc)
}

export function CalcOrderDialog({ doc, close }: OrderProps) {
  const read = useRead(() => readCalculated(doc), close)
  const [own, setOwn] = useState<string[]>()
  const names = own ?? read
  if (!names) return null
  const apply = () => {
    close()
    return attempt(() => setCalculationOrder(doc, names))
  }
  return (
    <FormDialog
      title="Calculation order"
      icon="calculator"
      ok="Apply"
      disabled={names.length < 2}
      onOk={apply}
      onClose={() => close()}
    >
      <Hint>When one calculated field uses another, the one it uses must come first.</Hint>
      <OrderList
        names={names}
        empty="No field in this form is calculated. Set a calculation in a text field's settings."
        onChange={setOwn}
      />
    </FormDialog>
  )
}

interface OrderListProps {
  names: string[]
  /** Shows in place of an empty list. */
  empty: string
  onChange: (names: string[]) => void
}

function OrderList({ names, empty, onChange }: OrderListProps) {
  const list = useRef<HTMLOListElement>(null)
  const moved = useRef<{ to: number; step: number } | null>(null)
  // The focus goes along with the name, so that Space moves it further.
  useLayoutEffect(() => {
    if (!moved.current) return
    const buttons = list.current!.children[moved.current.to].querySelectorAll('button')
    const [same, other] = moved.current.step < 0 ? buttons : [...buttons].reverse()
    const button = same.disabled ? other : same
    button.focus()
  }, [names])
  if (!names.length) return <Hint>{empty}</Hint>
  const move = (from: number, step: number) => {
    const to = from + step
    moved.current = { to, step }
    onChange(names.with(from, names[to]).with(to, names[from]))
  }
  return (
    <ol class="field-order" ref={list}>
      {names.map((name, i) => (
        <li key={name}>
          <span class="field-aside">{i + 1}</span>
          <span title={name} translate={false}>
            {name}
          </span>
          <IconButton icon="arrow-up" label="Move up" disabled={!i} onClick={() => move(i, -1)} />
          <IconButton
            icon="arrow-down"
            label="Move down"
            disabled={i === names.length - 1}
            onClick={() => move(i, 1)}
          />
        </li>
      ))}
    </ol>
  )
}
