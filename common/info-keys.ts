// Keys of the document information dictionary (ISO 32000-1, 14.3.3).

export const STANDARD_INFO_KEYS: ReadonlySet<string> = new Set([
  'Title',
  'Author',
  'Subject',
  'Keywords',
  'Creator',
  'Producer',
  'CreationDate',
  'ModDate',
  'Trapped'
])

/** The key for a custom property's name as it was typed: without white space and delimiters. */
export const customInfoKey = (name: string): string => name.trim().replace(/[\s()<>[\]{}/%#]/g, '_')
