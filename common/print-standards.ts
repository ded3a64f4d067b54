// The standards that preflight checks against and that print-shop copies are made to.

export type PdfxStandard = 'X-4' | 'X-1a' | 'X-3'
export type Standard = PdfxStandard | 'basic'

export const STDS: [Standard, description: string][] = [
  [
    'X-4',
    'PDF/X-4: print colors, see-through parts and layers kept (what most print shops ask for)'
  ],
  ['X-1a', 'PDF/X-1a: print colors only, no see-through parts (the most widely accepted)'],
  ['X-3', 'PDF/X-3: color-managed colors, no see-through parts'],
  ['basic', 'Print shop basics: fonts, colors, picture sharpness, thin lines and ink']
]

/** The value of /GTS_PDFXVersion. */
export const PDFX_NAMES: Record<PdfxStandard, string> = {
  'X-4': 'PDF/X-4',
  'X-1a': 'PDF/X-1a:2003',
  'X-3': 'PDF/X-3:2003'
}

/** Total area coverage, in percent. */
export const DEFAULT_INK_LIMIT = 300

/** These rest on PDF 1.4 and allow neither transparency nor optional content. */
export const isOpaqueOnly = (std: Standard): boolean => std === 'X-1a' || std === 'X-3'
