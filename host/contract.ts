// The bridge between a page and the host: every request with its arguments and result, every
// message, and the records that travel. The host implements `HostRequests`; a page calls it through
// `velm` (page/core/velm.ts), which has the same methods and answers promises.
import type { FilePlace } from '../common/file-place'

export interface FileDialogOptions {
  title?: string
  defaultPath?: string
  filters?: { name: string; extensions: string[] }[]
  /** Open dialog only: choose a folder. */
  folder?: boolean
  /** Open dialog only: allow several choices. */
  multi?: boolean
}

export interface NewFile {
  name: string
  ranges: [start: number, end: number][]
}

export interface FileStat {
  size: number
  mtimeMs: number
  dir: boolean
  /** Another one for each file, and after each save that replaces it. Files on servers have none. */
  id?: string
}

export interface WriteOptions {
  /** The file as its user knows it, null for none. If it has changed since, it stays and the write fails. */
  replaces?: FileStat | null
  /** With it, `stopRequest` calls the write off. */
  key?: string
}

export interface AppInfo {
  version: string
  platform: string
  arch: string
  runtimeVersion: string
  webEngineVersion: string
  userData: string
  locale: string
  username: string
  documents: string
  desktop: string
  downloads: string
  test: boolean
  website: string
  store: boolean
  portable: boolean
  os: string
  /** MiB. */
  memory: number
}

export interface RecentEntry {
  path: string
  name: string
  folder: string
  opened: number
  pages?: number
  thumb?: string
  pinned?: boolean
}

export type RecentExtra = Partial<Pick<RecentEntry, 'pages' | 'thumb' | 'pinned'>>

export interface CliJob {
  kind: 'print' | 'convert' | 'merge' | 'bad'
  inputs: string[]
  output?: string
  printer?: string
  message?: string
}

export interface UiAction {
  action: 'new' | 'combine'
  files?: string[]
}

/** A document handed to a new window. */
export interface MovedDocument {
  /** A temporary copy, or the document's own file when that has everything. */
  file: string
  path: string | null
  name: string
  dirty: boolean
  page: number
  view?: object
  /** What opened it: the new window needn't ask again. This never reaches the disk. */
  key?: string | { seed: Uint8Array; envelopes: Uint8Array[]; perms: number; isOwn?: boolean }
  /** What its own file was like when it was opened or saved. */
  known?: FileStat | null
  hasSecretsOnDisk?: boolean
  /** What lies of it in the temporary folder. */
  tempFiles?: string[]
}

export type WindowItem = string | MovedDocument

/** The window commands with their arguments. */
export interface WindowCommands {
  fullscreen: boolean | undefined
  title: string
  spell: boolean
  overlay: { color: string; symbolColor: string; height: number }
  zoom: number
  devtools: undefined
}

export interface ClipboardContent {
  text?: string
  html?: string
  /** PNG bytes. */
  image?: Uint8Array
  files?: string[]
}

/** Lengths are in inches. */
export interface HtmlToPdfRequest {
  url?: string
  /** Used without `url`. It runs no scripts and loads nothing but "data:" addresses. */
  html?: string
  /** `html` in UTF-8: so a large page goes through the window without holding it up. */
  htmlBytes?: Uint8Array
  landscape?: boolean
  /** "Letter" unless given. */
  pageSize?: string | { width: number; height: number }
  /** A page size in the page's own style goes before `pageSize`. */
  cssPageSize?: boolean
  margins?: Partial<Record<'top' | 'bottom' | 'left' | 'right', number>>
}

export interface OfficeConversion {
  /** The PDF, in the temporary folder. */
  path: string
  via: 'Microsoft Office' | 'LibreOffice'
}

export interface PrinterInfo {
  /** The name to print to. */
  name: string
  displayName: string
  isDefault: boolean
  /** It takes jobs, but prints none until somebody starts it again. */
  isStopped?: boolean
}

export interface PrinterPaper {
  name: string
  /** Inches, as the paper is fed. */
  w: number
  h: number
  /** What the printer leaves blank on the left and right, and at the top and bottom, if it tells. */
  hardMargin?: { w: number; h: number }
}

export interface PrinterPapers {
  /** The usual one first; none when the printer doesn't tell. */
  papers: PrinterPaper[]
  /** It can be asked for any other size, up to the largest if it tells that. */
  takesOthers: boolean
  largest?: { w: number; h: number }
}

export type DuplexMode = 'simplex' | 'longEdge' | 'shortEdge'

interface SheetPicture {
  /** A PNG in the temporary folder. */
  file: string
  /** The sheet must not shrink on paper of another size, which the system's print window may choose. */
  exact?: boolean
}

export interface PrintJob {
  /** Sizes are such as "8.5in"; `rotate` is 90 for a sheet whose direction isn't that of `paper`. */
  pages: (SheetPicture & { cssW: string; cssH: string; rotate: number })[]
  /** The first sheet's size in inches. */
  paper: { w: number; h: number }
  options: {
    /** "" for the default printer. */
    deviceName: string
    copies: number
    collate: boolean
    color: boolean
    duplexMode: DuplexMode
    dpi?: number
    /** Without the system's print window. */
    silent: boolean
  }
  /** The job's name in the print queue. */
  title?: string
}

export interface TrayPrintJob {
  /** Sizes are in inches; the tray "" is the printer's choice. */
  pages: (SheetPicture & { w: number; h: number; tray: string })[]
  printer: string
  copies: number
  collate: boolean
  duplex: DuplexMode
  color: boolean
  title?: string
}

export interface Printed {
  ok: boolean
  /** A sentence, "cancelled", or "nothing" for a job without sheets. */
  reason: string
}

export interface ScannerInfo {
  id: string
  name: string
}

export interface ScanOptions {
  /** The first scanner found unless given. */
  device?: string
  dpi?: number | string
  color?: 'color' | 'gray' | 'bw'
  source?: 'flatbed' | 'feeder' | 'duplex'
  /** "Letter", "Legal", "A4" or "A5"; anything else scans the scanner's own area. */
  paper?: string
  brightness?: number
  contrast?: number
}

export interface Scanned {
  /** The pictures' paths, in page order. */
  pages: string[]
  /** The resolution that the scanner really used. */
  dpi?: number
  /** What ended the scan early, such as a jam. The pages before it are good. */
  problem?: string
}

/** A voice of the host's own; browsers have theirs. */
export interface SpeechVoice {
  name: string
  /** Such as "en-gb". */
  lang: string
  /** What `speak` knows it by. */
  file: string
}

export interface EmailRequest {
  /** Addresses, separated by commas. */
  to?: string
  subject?: string
  body?: string
  /** The path of the document to send. */
  file?: string
}

interface DownloadProgress {
  /** The destination of a `download`, or the address of a `fetchUrl`, as the page gave it. */
  rel: string
  got: number
  /** 0 when the server announced no size. */
  total: number
}

interface FetchedFile {
  data: Uint8Array
  /** Fit to be a file's name; may be "". */
  name: string
  type: string
  /** The address after all redirects. */
  url: string
}

/** Whether the file manager gets its pictures of PDFs from this program. */
export interface ShellPreviewState {
  /** It can, on this system. */
  available: boolean
  on: boolean
  /** An installer has put the program there. */
  installed?: boolean
}

/** What is kept beside an ID file, so that it can be listed without its password. */
export interface IdMeta {
  name?: string
  email?: string
  org?: string
  /** ISO 8601, for an ID made here. */
  created?: string
  selfSigned?: boolean
  imported?: string
  /** Its certificate as PEM, once it has opened a file encrypted for certificates. */
  cert?: string
}

export interface DigitalIdEntry {
  name: string
  path: string
  meta: IdMeta
}

/** A certificate in the user's personal store, whose key Windows keeps. */
export interface WindowsCertificate {
  thumb: string
  subject: string
  friendly: string
  /** ISO 8601. */
  notAfter: string
  /** In Base64, as are its issuers in `chain`. */
  der: string
  chain: string[]
}

/** One face of an installed font file. */
export interface SystemFontFace {
  file: string
  /** Its place in a collection file; 0 for a single font. */
  index: number
  family: string
  style: string
  full: string
  /** The PostScript name. */
  ps: string
  /** The typographic family. */
  group: string
  weight: number
  bold: boolean
  italic: boolean
  mono: boolean
  /** The kind of its outlines. */
  ttf: boolean
  cff: boolean
  variable: boolean
  /** Whether its maker allows embedding. */
  embed: boolean
}

/** The interface that an AI service speaks. Many services speak OpenAI's. */
export type AiProvider = 'anthropic' | 'openai' | 'gemini'

export interface AiServer {
  provider: AiProvider
  /** Its address; empty for the provider's own service. */
  base: string
}

export interface AiMessage {
  role: 'user' | 'assistant'
  content: string
}

export interface AiChatRequest extends AiServer {
  model: string
  /** The instructions. */
  system: string
  /** The document's text. */
  doc?: string
  /** The oldest first, the new question last. */
  messages: AiMessage[]
  /** The longest answer; 4096 unless given. */
  maxTokens?: number
}

export interface AiAnswer {
  text: string
  /**
   * Why the answer isn't whole: it reached the longest length, the service ended it early, or the
   * connection broke.
   */
  cut?: 'length' | 'service' | 'connection'
}

export interface AiKeyState {
  saved: boolean
  /** It lies encrypted in the user-data folder; any other key is forgotten when the program ends. */
  encrypted: boolean
  /** The system offers encryption for this user. */
  canEncrypt: boolean
}

export interface AiModelInfo {
  id: string
  name: string
}

export type StoredSettings = Record<string, unknown>

export interface HostRequests {
  /** With an argument, it turns them on or off first. */
  shellPreviews(on?: boolean): ShellPreviewState
  ready(): WindowItem[]
  openDialog(options: FileDialogOptions): string[]
  saveDialog(options: FileDialogOptions): string | null
  readFile(path: string): Uint8Array
  /** Keeps a large file open, for an engine to fetch what it needs first. Null for any other. */
  openParts(path: string): FilePlace | null
  /**
   * Nobody reads it for now. False when it can't be read any more once another file has taken its place, as one
   * does with each save.
   */
  restParts(place: FilePlace): boolean
  closeParts(address: string): true
  writeFile(path: string, bytes: Uint8Array, options?: WriteOptions): true
  /** The copy gets the owner and the permissions of its original, and replaces what has its name. */
  copyFile(from: string, to: string): true
  /** Replaces no file: a name that is taken gets a number, "a (2).pdf". Answers the file's path. */
  writeNewFile(folder: string, name: string, bytes: Uint8Array): string
  /** The same for many files, each made of ranges of the bytes. */
  writeNewFiles(folder: string, files: NewFile[], bytes: Uint8Array): string[]
  isSameFile(one: string, other: string): boolean
  stat(path: string): FileStat | null
  exists(path: string): boolean
  mkdir(path: string): true
  listDir(folder: string, endings?: string[]): string[]
  tempPath(name: string): string
  /** Readies a file for other programs. It lies in a folder "copy", "picture" or "mail" that `tempPath` has named. */
  lendFile(path: string): true
  /** Deletes what earlier runs have left to be mailed under this name. */
  dropMailCopies(name: string): true
  userPath(...parts: string[]): string
  deleteFile(path: string): true
  renameFile(from: string, to: string): true
  settings(): StoredSettings
  setSettings(patch: StoredSettings): StoredSettings
  /** Settings, lists and the like that nobody could read, each told once: where they are kept. */
  unreadableStores(): string[]
  /** Whether settings, recovery copies and the like can be written. */
  keepsData(): boolean
  recent(): RecentEntry[]
  addRecent(path: string, extra?: RecentExtra): true
  updateRecent(path: string, extra: RecentExtra): true
  removeRecent(path: string): true
  clearRecent(): true
  info(): AppInfo
  fullName(): string
  cjkFont(code: string): boolean
  fonts(): SystemFontFace[]
  /** Of these faces, in their order, each one that has a character which those before it lack. */
  fontsCovering(characters: string, faces: SystemFontFace[]): SystemFontFace[]
  /** Those of these faces whose characters are as wide, in ems, as these; the most alike first. */
  fontsAsWide(advances: [char: string, ems: number][], faces: SystemFontFace[]): SystemFontFace[]
  windowPicture(options?: { size?: { w: number; h: number } }): Uint8Array | null
  openExternal(address: string): boolean
  showInFolder(path: string): void
  openPath(path: string): string
  defaultApps(): boolean
  htmlToPdf(request: HtmlToPdfRequest): Uint8Array
  /** The asking window's page as its print styles show it. */
  printSelf(options?: Pick<HtmlToPdfRequest, 'pageSize'>): Uint8Array
  /**
   * Null when no office program is installed; fails when one is, but can't read the file. The program reads `copy`
   * in the file's place, under its name.
   */
  officeToPdf(path: string, copy?: Uint8Array | null): OfficeConversion | null
  printers(): PrinterInfo[]
  printerTrays(printer: string): string[]
  /** Fails when no printer is named and none is the default. */
  printerPapers(printer: string): PrinterPapers
  /** Opens the printer's own settings window; false where the system has none. */
  printerProps(printer: string): boolean
  /**
   * Puts a sheet's picture into the temporary folder and answers its path. It comes in Base64: the browser
   * holds on to bytes that a page has sent, and those of a long job would pile up there.
   */
  keepSheet(png: string): string
  /** Never fails, and deletes the sheets' pictures. */
  print(job: PrintJob): Printed
  /** Fails when the printer doesn't take the job; deletes the sheets' pictures. */
  printTray(job: TrayPrintJob): Printed
  scanDevices(): ScannerInfo[]
  /** One page through the scanner's own window; none when the user cancels. */
  scan(): string[]
  scanWith(options: ScanOptions): Scanned
  /** A PNG of the screen without the asking window. */
  screenCapture(): Uint8Array | null
  speechVoices(): SpeechVoice[]
  /** A text as WAV bytes, at a multiple of the usual speed. */
  speak(text: string, voice: string, rate: number): Uint8Array
  /** With a link the user attaches the file; `isShown` tells whether its folder has opened for that. */
  email(request: EmailRequest): { via: 'outlook' | 'mailto'; isShown?: boolean }
  /** Into the user-data folder, from a few known hosts. With `sha256` (hexadecimal), only that file is kept. */
  download(url: string, rel: string, sha256?: string): { path: string; size: number }
  fetchUrl(url: string): FetchedFile
  /** Calls off this window's long request: "html", "office", "scan", a download's `rel` or a fetch's `url`. */
  stopRequest(key: string): void
  closeNow(): true
  /** The answer to `onEnding`: this window has put its work in safety. */
  readyToEnd(): true
  win<C extends keyof WindowCommands>(command: C, argument?: WindowCommands[C]): true
  readClipboard(): ClipboardContent
  writeClipboard(content: ClipboardContent): true
  /** What only the program's own windows can paste, until it ends. Only they read it. */
  keepCopied(copied: unknown): true
  keptCopy(): unknown
  idsList(): DigitalIdEntry[]
  newWindow(items?: WindowItem[], at?: { x: number; y: number }): true
  /** The texts of a folder's PDFs, for searching them again: JSON that only pages read and write. */
  folderIndex(
    what: 'read' | 'write' | 'forget',
    folder: string,
    json?: Uint8Array
  ): Uint8Array | null
  windowCount(): number
  tempFile(name: string, bytes: Uint8Array): string
  /** Never replaces an ID: a taken name gets a number. For an ID that is kept already, it adds to `meta`. */
  idsSave(name: string, bytes: Uint8Array, meta?: IdMeta): string
  idsDelete(path: string): true
  /** A new RSA private key, as PKCS#8 PEM. */
  makeKey(): string
  winCerts(): WindowsCertificate[]
  /** Signs Base64 data with SHA-256. The answer is Base64; for ECDSA, of r and s side by side. */
  winSign(thumbprint: string, data: string): string
  /** The content of a CMS envelope, both in Base64; "" when Windows has no key for it. */
  winUnwrap(envelope: string): string
  tsaRequest(url: string, query: Uint8Array): Uint8Array
  /** An OCSP response, or without a body a revocation list. Null for any failure. */
  ltvFetch(url: string, body?: Uint8Array, type?: string): Uint8Array | null
  findFiles(folder: string, endings: string[], deep?: boolean): string[]
  /** Keeps the key for this server only; an empty one forgets it. Pages never get a key. */
  aiKeySet(provider: AiProvider, base: string, key: string): AiKeyState
  aiKeyState(provider: AiProvider, base: string): AiKeyState
  aiModels(server: AiServer): AiModelInfo[]
  /** Its pieces arrive as `onAiChunk` under this id. A cancelled answer is what came so far. */
  aiChat(id: string, request: AiChatRequest): AiAnswer
  /** Whether such an answer was on its way. */
  aiCancel(id: string): boolean
  log(kind: string, text: string): true
  cliJob(): CliJob | null
  cliDone(code: number, message: string): true
  logRead(): string
  logFolder(): string
  logClear(): true
}

/** What the page's side of the bridge tells and asks by itself. */
export interface PageNotes {
  /** The user has turned to this window. */
  focused(): void
  /** The window may have another size or place. */
  moved(): void
  /** The path of a file that the page holds under this number. */
  filePath(held: number): string
}

/** What the host tells a page, by subscription. */
export interface HostMessages {
  onAiChunk: { id: string; piece: string }
  onUiAction: UiAction
  onOpenFiles: string[]
  /** What another window has changed. */
  onSettings: StoredSettings
  onCloseRequest: undefined
  /** The program was told to end from outside, and nobody can be asked. */
  onEnding: undefined
  onFullscreen: boolean
  onDownloadProgress: DownloadProgress
}

/** What a page answers by itself, without the host. */
interface PageQueries {
  /** Waits until the dictionary has loaded; before that no word counts as wrong. */
  spellReady(): Promise<void>
  spellWrong(word: string): boolean
  spellSuggest(word: string): string[]
  /** Adds a word to the dictionary that all windows share; false when that fails. */
  spellAdd(word: string): Promise<boolean>
  /** The path of a dropped or chosen file, "" when it has none. */
  pathForFile(file: File): Promise<string>
}

/** How a request that failed is answered. */
export interface Failure {
  error: string
  /** Which failure it is, where there are several to tell apart: "ENOENT", or a name of the host's own. */
  code?: string
}

type Asked<Table> = {
  [Name in keyof Table]: Table[Name] extends (...args: infer Args) => infer Result
    ? (...args: Args) => Promise<Result>
    : never
}

/** The bridge as a page sees it. */
export type Bridge = Asked<HostRequests> & {
  [Name in keyof HostMessages]: (listener: (message: HostMessages[Name]) => void) => () => void
} & PageQueries
