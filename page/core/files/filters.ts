// The kinds of files that the file dialogs offer.

export const OPEN_FILTERS = [
  { name: 'PDF files', extensions: ['pdf'] },
  {
    name: 'Files Vellumora can turn into PDFs',
    extensions: [
      ...['png', 'jpg', 'jpeg', 'gif', 'bmp', 'webp', 'tif', 'tiff'],
      ...['txt', 'md', 'html', 'htm'],
      ...['docx', 'doc', 'rtf', 'odt', 'xlsx', 'xls', 'csv', 'pptx', 'ppt']
    ]
  },
  { name: 'All files', extensions: ['*'] }
]

export const PDF_FILTER = [{ name: 'PDF files', extensions: ['pdf'] }]
