// The kinds of files that the file dialogs offer.

/** Pictures that can be placed on a page. */
export const PICTURE_EXTENSIONS = ['png', 'jpg', 'jpeg', 'gif', 'bmp', 'webp']

/** Pictures that become pages of their own. */
export const PICTURE_PAGE_EXTENSIONS = [...PICTURE_EXTENSIONS, 'tif', 'tiff']

/** The usual kinds among all files that it turns into PDFs. */
export const CONVERTIBLE_EXTENSIONS = [
  ...PICTURE_PAGE_EXTENSIONS,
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
