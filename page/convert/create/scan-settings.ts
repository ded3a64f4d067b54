// What the user chooses for a scan, and the ready-made choices.

export interface ScanSettings {
  /** "" for the first scanner found. */
  device: string
  color: 'color' | 'gray' | 'bw'
  dpi: number
  source: 'flatbed' | 'feeder' | 'duplex'
  /** "" for the size that the scanner gives. */
  paper: string
  straight: boolean
  clean: boolean
  dropBlank: boolean
  ocr: boolean
  /** Scan through the scanner's own window, with none of these settings. */
  driver?: boolean
}

/** What a ready-made preset means where it says nothing. */
const PLAIN = {
  source: 'flatbed',
  paper: 'Letter',
  straight: false,
  clean: false,
  dropBlank: false,
  ocr: false
} as const
const TIDY = { ...PLAIN, straight: true, clean: true }

export const SCAN_PRESETS: { id: string; label: string; settings: Omit<ScanSettings, 'device'> }[] =
  [
    {
      id: 'document',
      label: 'Document: black and white, 300 dpi, searchable',
      settings: { ...TIDY, color: 'bw', dpi: 300, ocr: true }
    },
    {
      id: 'color',
      label: 'Color document: 200 dpi, searchable',
      settings: { ...TIDY, color: 'color', dpi: 200, ocr: true }
    },
    { id: 'gray', label: 'Gray document: 300 dpi', settings: { ...TIDY, color: 'gray', dpi: 300 } },
    {
      id: 'photo',
      label: 'Photo: color, 600 dpi, as it is',
      settings: { ...PLAIN, color: 'color', dpi: 600, paper: '' }
    },
    {
      id: 'stack',
      label: 'A stack of papers, both sides: 300 dpi, blank backs dropped',
      settings: { ...TIDY, color: 'gray', dpi: 300, source: 'duplex', dropBlank: true, ocr: true }
    }
  ]
