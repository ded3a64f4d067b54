// The kinds of steps that a recipe can have, with their choices.
import type { PersonalKind } from '../../../common/personal-data'
import type { OpeningView } from '../../../engine/document/opening-view'
import type { Slot } from '../../pages/marks/mark-specs'
import type { ExportKind } from '../export/kinds'
import type { SIZE_LEVELS } from '../reduce/reduce'

/** The choices of each kind. */
export interface StepChoices {
  rotate: { quarter: number }
  'keep-pages': { range: string }
  'delete-blank': object
  straighten: object
  'clean-scans': { whiten: boolean; contrast: boolean; bw: boolean; specks: boolean }
  split: { every: number }
  watermark: { text: string; color: string; opacity: number }
  numbers: { format: string; where: Slot }
  'header-footer': Record<Slot, string>
  bates: { prefix: string; start: number; digits: number }
  stamp: { text: string; color: string; where: 'first' | 'last' | 'all' }
  compress: { level: keyof typeof SIZE_LEVELS }
  ocr: object
  grayscale: object
  flatten: object
  'remove-comments': object
  properties: Record<'title' | 'author' | 'subject' | 'keywords', string>
  'open-view': Pick<OpeningView, 'pane' | 'fit'>
  redact: { pattern: PersonalKind | 'words'; words: string }
  sanitize: object
  password: { password: string }
  decrypt: object
  export: { kind: ExportKind }
  print: object
}

export type StepId = keyof StepChoices

interface StepKindOf<Id extends StepId> {
  id: Id
  label: string
  /** The heading under which it is listed. */
  group: 'Pages' | 'Add to pages' | 'Change' | 'Protect' | 'Save or send'
  defaults: StepChoices[Id]
  /** What is missing, as a sentence. */
  check?: (choices: StepChoices[Id]) => string | false
  /** It writes files of its own. */
  makesFiles?: boolean
}

type StepKind = { [Id in StepId]: StepKindOf<Id> }[StepId]

/** As it is stored in the settings, where choices may be missing. */
export interface RecipeStep {
  action: string
  o: Record<string, unknown>
}

export const STEP_KINDS: StepKind[] = [
  { id: 'rotate', label: 'Turn every page', group: 'Pages', defaults: { quarter: 1 } },
  {
    id: 'keep-pages',
    label: 'Keep only some pages',
    group: 'Pages',
    defaults: { range: '1' },
    check: ({ range }) => !range.trim() && 'Type the pages to keep.'
  },
  { id: 'delete-blank', label: 'Delete blank pages', group: 'Pages', defaults: {} },
  { id: 'straighten', label: 'Straighten scanned pages', group: 'Pages', defaults: {} },
  {
    id: 'clean-scans',
    label: 'Clean up scanned pages',
    group: 'Pages',
    defaults: { whiten: true, contrast: true, bw: false, specks: true }
  },
  {
    id: 'split',
    label: 'Split into files of N pages',
    group: 'Pages',
    defaults: { every: 1 },
    makesFiles: true
  },
  {
    id: 'watermark',
    label: 'Add a watermark',
    group: 'Add to pages',
    defaults: { text: 'CONFIDENTIAL', color: '#c00000', opacity: 25 },
    check: ({ text }) => !text.trim() && 'Type the watermark text.'
  },
  {
    id: 'numbers',
    label: 'Add page numbers',
    group: 'Add to pages',
    defaults: { format: 'Page {page} of {pages}', where: 'bc' }
  },
  {
    id: 'header-footer',
    label: 'Add a header and footer',
    group: 'Add to pages',
    defaults: { tl: '', tc: '{title}', tr: '', bl: '{date}', bc: '', br: 'Page {page}' }
  },
  {
    id: 'bates',
    label: 'Add Bates numbers',
    group: 'Add to pages',
    defaults: { prefix: 'ABC', start: 1, digits: 6 }
  },
  {
    id: 'stamp',
    label: 'Add a stamp',
    group: 'Add to pages',
    defaults: { text: 'APPROVED', color: '#2e7d32', where: 'first' }
  },
  { id: 'compress', label: 'Reduce file size', group: 'Change', defaults: { level: 'medium' } },
  { id: 'ocr', label: 'Recognize text (OCR)', group: 'Change', defaults: {} },
  { id: 'grayscale', label: 'Convert to grayscale', group: 'Change', defaults: {} },
  { id: 'flatten', label: 'Flatten comments and forms', group: 'Change', defaults: {} },
  { id: 'remove-comments', label: 'Remove comments', group: 'Change', defaults: {} },
  {
    id: 'properties',
    label: 'Set document properties',
    group: 'Change',
    defaults: { title: '{name}', author: '', subject: '', keywords: '' }
  },
  {
    id: 'open-view',
    label: 'Set how the file opens',
    group: 'Change',
    defaults: { pane: 'none', fit: 'page' }
  },
  {
    id: 'redact',
    label: 'Redact a pattern',
    group: 'Protect',
    defaults: { pattern: 'phone', words: '' }
  },
  { id: 'sanitize', label: 'Remove hidden information', group: 'Protect', defaults: {} },
  {
    id: 'password',
    label: 'Add a password',
    group: 'Protect',
    defaults: { password: '' },
    check: ({ password }) => !password && 'Type a password.'
  },
  { id: 'decrypt', label: 'Remove passwords', group: 'Protect', defaults: {} },
  {
    id: 'export',
    label: 'Save a copy as…',
    group: 'Save or send',
    defaults: { kind: 'word' },
    makesFiles: true
  },
  { id: 'print', label: 'Print', group: 'Save or send', defaults: {} }
]

export const kindOf = (id: string) => STEP_KINDS.find(kind => kind.id === id)
