// The kinds of files that a PDF can be exported to, and the choices for them.
import type { IconName } from '../../core/controls/icons'

interface ExportFormat {
  label: string
  extension: string
  /** The file type's name in the save dialog. */
  filter: string
  icon: IconName
}

export const EXPORTS = {
  word: { label: 'Word document', extension: 'docx', filter: 'Word document', icon: 'file-text' },
  excel: {
    label: 'Excel workbook',
    extension: 'xlsx',
    filter: 'Excel workbook',
    icon: 'file-spreadsheet'
  },
  ppt: {
    label: 'PowerPoint',
    extension: 'pptx',
    filter: 'PowerPoint presentation',
    icon: 'presentation'
  },
  images: { label: 'Pictures', extension: 'png', filter: 'Pictures', icon: 'image' },
  text: { label: 'Plain text', extension: 'txt', filter: 'Text', icon: 'file-type' },
  html: { label: 'Web page', extension: 'html', filter: 'Web page', icon: 'code' },
  markdown: { label: 'Markdown', extension: 'md', filter: 'Markdown', icon: 'hash' },
  rtf: { label: 'Rich text (RTF)', extension: 'rtf', filter: 'Rich text', icon: 'file-text' },
  epub: { label: 'E-book', extension: 'epub', filter: 'EPUB e-book', icon: 'book-open' },
  csv: { label: 'Tables as CSV', extension: 'csv', filter: 'CSV (comma separated)', icon: 'sheet' }
} satisfies Record<string, ExportFormat>

export type ExportKind = keyof typeof EXPORTS

const PICTURE_EXTENSIONS = { png: 'png', jpeg: 'jpg', tiff: 'tif' }

export interface ExportChoices {
  images: boolean
  pageBreaks: boolean
  oneSheet: boolean
  /** Slides have text boxes over a picture of the rest. */
  editable: boolean
  /** Plain text keeps its columns lined up. */
  layout: boolean
  imgFormat: keyof typeof PICTURE_EXTENSIONS
  dpi: number
  multiTiff: boolean
}

export interface ExportOptions extends ExportChoices {
  pages: number[]
}

export const EXPORT_DEFAULTS: ExportChoices = {
  images: true,
  pageBreaks: true,
  oneSheet: false,
  editable: true,
  layout: false,
  imgFormat: 'png',
  dpi: 150,
  multiTiff: true
}

export function extensionOf(kind: ExportKind, { imgFormat }: ExportChoices): string {
  return kind === 'images' ? PICTURE_EXTENSIONS[imgFormat] : EXPORTS[kind].extension
}

/** What the writers know besides the pages. */
export interface WriterOptions extends ExportChoices {
  title: string
  author: string
  lang: string
}
