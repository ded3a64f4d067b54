// The choices of a print run, and those that are remembered for each printer.
import type { PrintContent } from '../../../engine/printing/sheet-types'
import type { Rect } from '../../../engine/types'
import type { DuplexMode } from '../../../host/contract'
import { app } from '../../core/app'
import type { PaperName } from '../../core/util'

export interface PrintLayout {
  layout: 'normal' | 'multi' | 'booklet' | 'poster'
  paper: 'auto' | PaperName
  orient: 'auto' | 'portrait' | 'landscape'
  fit: 'fit' | 'actual' | 'shrink' | 'custom'
  /** Percent, for the fit "custom". */
  scale: number
  perSheet: 2 | 4 | 6 | 9 | 16
  order: 'across' | 'down'
  border: boolean
  bookSides: 'both' | 'front' | 'back'
  binding: 'left' | 'right'
  /** Percent. */
  posterScale: number
  /** The inches that neighbouring tiles of a poster share. */
  overlap: number
  cutMarks: boolean
  labels: boolean
  marks: boolean
  what: PrintContent
  /** Prints only this part of that page. */
  view: { page: number; rect: Rect } | null
}

export interface PrintOutput {
  /** "" for the default printer. */
  printer: string
  copies: number
  collate: boolean
  color: boolean
  duplex: DuplexMode
  dpi: number
  /** The system's print window shows too. */
  dialog: boolean
  what: PrintContent
  /** A tray's name or `BY_SIZE`; without one the printer chooses. */
  tray?: string
  /** For `BY_SIZE`: the tray of each paper name. */
  trays?: Record<string, string>
}

export type PrintOptions = PrintLayout & PrintOutput

/** The tray that stands for "each sheet from the tray of its paper size". */
export const BY_SIZE = '__by-size'

export const PRINT_DEFAULTS: PrintLayout = {
  layout: 'normal',
  paper: 'auto',
  orient: 'auto',
  fit: 'fit',
  scale: 100,
  perSheet: 2,
  order: 'across',
  border: false,
  bookSides: 'both',
  binding: 'left',
  posterScale: 200,
  overlap: 0.25,
  cutMarks: true,
  labels: true,
  marks: false,
  what: 'all',
  view: null
}

type Remembered = Partial<Omit<PrintOptions, 'printer' | 'copies' | 'collate' | 'view'>>

const stored = () =>
  app.toolProps('print', { printer: '', byPrinter: {} as Record<string, Remembered | undefined> })

export const lastPrinter = (): string => stored().printer

export function rememberedFor(printer: string): Remembered | undefined {
  const { byPrinter } = stored()
  return Object.hasOwn(byPrinter, printer) ? byPrinter[printer] : undefined
}

/** One copy with the choices last used on that printer, from the tray that the printer chooses. */
export function printerDefaults(printer: string): PrintOptions {
  const { printer: _, byPrinter: __, ...general } = stored()
  return {
    ...PRINT_DEFAULTS,
    color: true,
    duplex: 'simplex',
    dpi: 300,
    dialog: true,
    ...(rememberedFor(printer) ?? (printer ? {} : general)),
    printer,
    copies: 1,
    collate: true,
    view: null,
    tray: ''
  }
}

export function remember(options: PrintOptions): Promise<void> {
  const { printer, copies: _copies, collate: _collate, view: _view, ...choices } = options
  const byPrinter = { ...stored().byPrinter, [printer]: choices }
  return app.setToolProps('print', { printer, byPrinter })
}

/** A poster's tiles, or a booklet's fronts or backs alone, must not land on each other's reverse. */
export const fixesDuplex = ({ layout }: PrintLayout) => layout === 'booklet' || layout === 'poster'

/** How much paper these printed sides take. Another size begins a new sheet. */
export function paperCount(sides: { w: number; h: number }[], options: PrintOptions): number {
  if (duplexOf(options) === 'simplex') return sides.length
  let count = 0
  let isBack = false
  for (const [i, { w, h }] of sides.entries()) {
    const last = sides[i - 1]
    isBack = !isBack && last?.w === w && last.h === h
    if (!isBack) count++
  }
  return count
}

export function duplexOf(options: PrintOptions): DuplexMode {
  if (!fixesDuplex(options)) return options.duplex
  return options.layout === 'booklet' && options.bookSides === 'both' ? 'shortEdge' : 'simplex'
}
