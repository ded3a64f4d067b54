// The rows of the print dialogs that choose the printer and its trays.
import { useEffect, useRef, useState } from 'preact/hooks'
import type { PrinterInfo } from '../../../host/contract'
import { app } from '../../core/app'
import { Button } from '../../core/controls'
import { Hint, Row, Select } from '../../core/controls/form'
import { Refusal } from '../../core/errors'
import { attempt } from '../../core/job'
import { plural } from '../../core/util'
import { velm } from '../../core/velm'
import { type PrintSheet, paperName } from './layouts'
import { BY_SIZE, type PrintOptions } from './options'

export interface RowsProps {
  options: PrintOptions
  set: (changes: Partial<PrintOptions>) => void
}

export const onWindows = () => app.info?.platform === 'win32'

function stateOf({ isDefault, isStopped }: PrinterInfo): string {
  const states = [isDefault && 'default', isStopped && 'stopped'].filter(Boolean).join(', ')
  return states && ` (${states})`
}

interface PrinterRowProps {
  printer: string
  onChange: (printer: string) => void
  /** Offers the printer's own settings window, where the system has one. */
  withProperties?: boolean
}

/** Chooses the default printer by itself when `printer` is none of the system's. */
export function PrinterRow(props: PrinterRowProps) {
  const { printer, onChange, withProperties } = props
  const [printers, setPrinters] = useState<PrinterInfo[]>()
  const latest = useRef(props)
  latest.current = props
  useEffect(() => {
    void attempt(async () => {
      const found = await velm.printers().catch(() => [])
      setPrinters(found)
      if (found.some(({ name }) => name === latest.current.printer)) return
      latest.current.onChange((found.find(({ isDefault }) => isDefault) ?? found[0])?.name ?? '')
    })
  }, [])
  const listed = printers?.map(
    one => [one.name, (one.displayName || one.name) + stateOf(one)] as const
  )
  const openProperties = async () => {
    if (!(await velm.printerProps(printer)))
      throw new Refusal("The printer's settings window could not be opened.")
  }
  return (
    <Row label="Printer">
      <Select
        value={printer}
        options={listed?.length ? listed : [[printer, printer || 'Default printer']]}
        // Some labels have a word of the program behind the name.
        isName={name => !!name && !printers?.some(one => one.name === name && stateOf(one))}
        onChange={onChange}
      />
      {withProperties && printer && onWindows() && (
        <span data-tip="The printer's own settings window (paper, quality, finishing)">
          <Button label="Printer properties…" onClick={() => attempt(openProperties)} />
        </span>
      )}
      {printers?.length === 0 && <Hint>No printer was found on this computer.</Hint>}
    </Row>
  )
}

/** What the host tells of the printer; undefined until it has answered. */
export function usePrinter<Answer>(
  printer: string,
  ask: (printer: string) => Promise<Answer>
): Answer | undefined {
  const [found, setFound] = useState<{ printer: string; answer?: Answer }>({ printer })
  useEffect(() => {
    let isCurrent = true
    // Printing tells why a printer doesn't answer.
    ask(printer).then(
      answer => isCurrent && setFound({ printer, answer }),
      () => {}
    )
    return () => {
      isCurrent = false
    }
  }, [printer])
  return found.printer === printer ? found.answer : undefined
}

export function TrayRows({ options, set, sheets }: RowsProps & { sheets: PrintSheet[] }) {
  const { printer, tray = '', trays = {} } = options
  const names = usePrinter(printer, velm.printerTrays)
  if (!names?.length) return null
  const sheetCounts = new Map<string, number>()
  for (const paper of sheets.map(({ w, h }) => paperName(w, h)))
    sheetCounts.set(paper, (sheetCounts.get(paper) ?? 0) + 1)
  const choices = [
    ['', "The printer's choice"],
    ...names.map(name => [name, name] as const)
  ] as const
  const offersBySize = sheetCounts.size > 1 || tray === BY_SIZE
  return (
    <>
      <Row label="Paper from">
        <Select<string>
          label="Paper tray"
          value={tray}
          options={offersBySize ? [...choices, [BY_SIZE, 'A tray for each paper size…']] : choices}
          isName={chosen => names.includes(chosen)}
          onChange={chosen => set({ tray: chosen })}
        />
      </Row>
      {tray === BY_SIZE &&
        [...sheetCounts].map(([paper, count]) => (
          <Row key={paper} label={`${paper} (${plural(count, 'sheet')})`}>
            <Select<string>
              label={`Tray for ${paper}`}
              value={trays[paper] ?? ''}
              options={choices}
              isName={Boolean}
              onChange={chosen => set({ trays: { ...trays, [paper]: chosen } })}
            />
          </Row>
        ))}
    </>
  )
}
