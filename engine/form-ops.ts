// The operations on form fields.
import type { EngineHost } from './host'
import type { OpTable } from './table'
import type { FieldWidget, Rect } from './types'

export type FormFieldValue =
  | { kind: 'text'; text: string }
  | { kind: 'checked'; checked: boolean }
  | { kind: 'selection'; index: number; isSelected: boolean }

export type FieldValues = Record<string, string | number | boolean | null | undefined>

const later = (): never => {
  throw new Error('The engine cannot do this yet.')
}

export const engineFormOps = {
  fields: (host: EngineHost, id: string): FieldWidget[] => later(),
  pageFields: (host: EngineHost, id: string, page: number): FieldWidget[] => later(),
  setField: (
    host: EngineHost,
    id: string,
    page: number,
    widget: string,
    value: FormFieldValue
  ): true => later(),
  fillByName: (host: EngineHost, id: string, values: FieldValues): number => later(),
  clearForm: (host: EngineHost, id: string): true => later(),
  createField: (host: EngineHost, id: string, page: number, widget: FieldWidget): string => later(),
  updateField: (host: EngineHost, id: string, page: number, widget: FieldWidget): true => later(),
  setWidgetRect: (host: EngineHost, id: string, page: number, widget: string, rect: Rect): true =>
    later(),
  setFieldExtras: (
    host: EngineHost,
    id: string,
    page: number,
    widget: string,
    extras: { tooltip?: string; print?: boolean }
  ): boolean | 'split' => later(),
  setFieldShown: (
    host: EngineHost,
    id: string,
    page: number,
    widget: string,
    value: string,
    shown: string
  ): boolean => later(),
  redrawFields: (host: EngineHost, id: string, names?: string[]): number => later(),
  renameField: (host: EngineHost, id: string, page: number, widget: string, name: string): true =>
    later(),
  deleteField: (host: EngineHost, id: string, page: number, widget: string): boolean => later(),
  joinRadio: (
    host: EngineHost,
    id: string,
    pageA: number,
    widgetA: string,
    pageB: number,
    widgetB: string
  ): true => later(),
  flattenFields: (host: EngineHost, id: string): true => later()
} satisfies OpTable
