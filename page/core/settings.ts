// The user's settings: every key with its default. The host stores those that were changed.
import type { PageFit, PageMode } from './document/view-state'
import type { LengthUnit } from './util'

/** Where a file was left, to be opened there again. */
interface RememberedView {
  page: number
  zoom: number
  fit: PageFit | null
  mode: PageMode
}

export interface AiSettings {
  preset: string
  provider: string
  base: string
  model: string
  maxChars?: number
  ask?: boolean
  lang?: string
}

/** A drawing's scale: so much on the paper stands for so much in real life. */
export interface MeasureScale {
  paper: number
  paperUnit?: LengthUnit
  real: number
  /** Of the real length, and of every measurement's text. */
  unit: string
}

/** A stamp that the user made from a picture. */
export interface OwnStamp {
  id: string
  name: string
  /** The picture as a data URL. */
  data: string
  w: number
  h: number
}

/** A hand signature or initials. */
export interface SavedSignature {
  id: string
  kind: 'sign' | 'initials'
  /** A PNG data URL: ink on a transparent ground. */
  data: string
  w: number
  h: number
}

export interface Settings {
  /** The user's name for comments, signatures and document properties. */
  author: string
  /** The user typed the name, so the account's name doesn't replace it. */
  nameSet?: boolean
  theme: 'light' | 'dark' | 'contrast' | 'system'
  pageTheme: 'normal' | 'dark' | 'sepia' | 'custom'
  pageColors?: { paper: string; ink: string }
  /** Zoom of newly opened documents: "width", "page" or a percentage. */
  defaultZoom: string
  defaultMode: PageMode
  units: LengthUnit
  showThumbs: boolean
  /** Shade fillable form fields. */
  highlightFields: boolean
  smoothScroll: boolean
  /** Reopen documents where they were left. */
  restoreView: boolean
  /** Remembered choices by tool or dialog; see `AppStore.toolProps`. */
  tools: Record<string, Record<string, unknown>>
  stamps: OwnStamp[]
  signatures: SavedSignature[]
  ocrLangs: string[]
  ocrLang: string
  /** Command ids. */
  quickAccess: string[]
  ribbonCollapsed: boolean
  leftPane: string | null
  leftWidth: number
  /** By path in lower case. */
  views: Record<string, RememberedView>
  /** The SHA-256 fingerprints of the certificates whose signatures are trusted. */
  trusted: string[]
  /** Those that were chosen from a file, in PEM. They count as authorities, which a signature needn't carry. */
  trustedCertificates: string[]
  measureScale: MeasureScale
  readVoice: string
  readRate: number
  cjkFonts: boolean
  showGrid: boolean
  showRulers: boolean
  /** Points; 0 is a quarter inch or 5 mm. */
  gridStep: number
  scrollSpeed: number
  /** Reopen the documents of the last session. */
  reopen: boolean
  /** Paths that were open when the window last closed, the active one last. */
  session: string[]
  ai: AiSettings
  /** Questions that are not asked again. */
  dontAsk: Record<string, boolean>
  messageBar: boolean
  /** Open archival files (PDF/A) read-only. */
  pdfaReadOnly: boolean
  backupOnSave: boolean
  spelling: boolean
  /** Small toolbar over selected text. */
  miniBar: boolean
  /** Edit content by lines instead of paragraphs. */
  editByLine: boolean
  embedFonts: boolean
  /** Fewer commands in the ribbon. */
  simple: boolean
  uiScale: number
  /** Absent or "en" for English. */
  uiLang?: string
  /** Less motion. */
  calm: boolean
  /** Bigger buttons. */
  touch: 'auto' | 'on' | 'off'
  /** Things being moved line up with the page and each other. */
  snap: boolean
  /** A pen draws without choosing the pencil first. */
  penDraws: boolean
  rememberAnswers: boolean
  /** The latest answers by kind of form field. */
  answers?: Record<string, string[]>
  /** Shortcuts by command id. */
  keys?: Record<string, string>
  welcomed?: boolean
  scanPresets?: unknown
  scanPreset?: unknown
  scanLast?: unknown
  recipes?: unknown
  /** Shape complex scripts; on unless false. */
  shapeText?: boolean
}

export const defaultSettings: Settings = {
  author: '',
  theme: 'light',
  pageTheme: 'normal',
  defaultZoom: 'width',
  defaultMode: 'continuous',
  units: 'in',
  showThumbs: true,
  highlightFields: true,
  smoothScroll: true,
  restoreView: true,
  tools: {},
  stamps: [],
  signatures: [],
  ocrLangs: ['eng'],
  ocrLang: 'eng',
  quickAccess: ['save', 'undo', 'redo', 'print'],
  ribbonCollapsed: false,
  leftPane: 'thumbs',
  leftWidth: 220,
  views: {},
  trusted: [],
  trustedCertificates: [],
  measureScale: { paper: 1, real: 1, unit: 'in' },
  readVoice: '',
  readRate: 1,
  cjkFonts: false,
  showGrid: false,
  showRulers: false,
  gridStep: 0,
  scrollSpeed: 45,
  reopen: false,
  session: [],
  ai: {
    preset: '',
    provider: 'anthropic',
    base: '',
    model: '',
    maxChars: 120000,
    ask: true,
    lang: 'Spanish'
  },
  dontAsk: {},
  messageBar: true,
  pdfaReadOnly: true,
  backupOnSave: false,
  spelling: true,
  miniBar: true,
  editByLine: false,
  embedFonts: true,
  simple: false,
  uiScale: 1,
  calm: false,
  touch: 'auto',
  snap: true,
  penDraws: true,
  rememberAnswers: false
}
