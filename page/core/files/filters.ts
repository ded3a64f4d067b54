// The kinds of files that the file dialogs offer.

/** The usual kinds among those that Vellumora turns into PDFs. */
export const CONVERTIBLE_EXTENSIONS = [
  ...['png', 'jpg', 'jpeg', 'gif', 'bmp', 'webp', 'tif', 'tiff'],
  ...['txt', 'md', 'html', 'htm', 'csv', 'tsv', 'eml'],
  ...['docx', 'doc', 'rtf', 'odt', 'xlsx', 'xls', 'ods', 'pptx', 'ppt', 'odp']
]

export const OPEN_FILTERS = [
  { name: 'PDF files', extensions: ['pdf'] },
  {
    name: 'Files Vellumora can turn into PDFs',
    extensions: CONVERTIBLE_EXTENSIONS
  },
  { name: 'All files', extensions: ['*'] }
]

export const PDF_FILTER = [{ name: 'PDF files', extensions: ['pdf'] }]
