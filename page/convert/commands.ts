// Commands that turn PDFs into other files and other files into PDFs.
import './batch/commands'
import './export/commands'
import './compare/commands'
import './create/commands'
import './ocr/commands'
import './reduce/commands'
