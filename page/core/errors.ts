// Failures as sentences that people can act on.

const onWindows = /^Win/.test(globalThis.navigator?.platform ?? '')

/** The first row whose words occur in the failure's text gives the sentence. */
const SENTENCES: [words: RegExp, sentence: string | null][] = [
  [
    /ENOENT|no such file or directory|cannot find the .*(file|path)/i,
    'The file could not be found. It may have been moved, renamed or deleted.'
  ],
  [
    /EACCES|EPERM|access is denied|permission denied|operation not permitted/i,
    onWindows
      ? 'Vellumora is not allowed to use that file or folder. It may be read-only, or protected by Windows.'
      : 'Vellumora is not allowed to use that file or folder. It may be read-only, or belong to somebody else.'
  ],
  [
    /EBUSY|resource busy|being used by another process|locked/i,
    'The file is open in another program. Close it there, then try again.'
  ],
  [
    /ENOSPC|no space left|disk full|not enough space/i,
    'The disk is full. Free some space, then try again.'
  ],
  [/EISDIR/, 'That is a folder, not a file.'],
  [/EROFS|read-only file system/i, 'That place cannot be written to (it is read-only).'],
  [
    /ENAMETOOLONG|name too long/i,
    'The file name or folder path is too long. Choose a shorter name or a folder nearer the top of the drive.'
  ],
  [
    /ETIMEDOUT|\btime(d)? ?out\b|ECONNRESET|ECONNREFUSED|ENOTFOUND|EAI_AGAIN|net::ERR_|Failed to fetch|NetworkError/i,
    'The internet connection did not work. Check that this computer is online, then try again.'
  ],
  [
    /out of memory|allocation failed|Array buffer allocation|Maximum call stack/i,
    'This was too big to do in one go. Try fewer pages at a time, or close other documents first.'
  ],
  [
    /FPDF_ERR_FORMAT|not a PDF|Failed to parse|Invalid PDF|No PDF header|unexpected end of|corrupt/i,
    'The file is damaged or is not really a PDF.'
  ],
  // These are sentences for the user already.
  [/FPDF_ERR_PASSWORD|password/i, null],
  [
    /FPDF_ERR_SECURITY|security handler|unsupported security/i,
    'This file uses a kind of protection Vellumora cannot open.'
  ],
  [
    /is not a function|cannot read propert|null is not an object|undefined is not an object/i,
    'Something went wrong inside Vellumora. Copy the details and send them to Tindlecraft, please.'
  ],
  // How the layer over PDFium words its failures.
  [/^Task rejected.*annotation not found/, 'That comment or field is no longer in the document.'],
  [/^Task rejected/, 'The PDF engine could not do that with this document.']
]

/** The plain sentence for an error text; the text itself when there is none. */
export function plainError(text: string): string {
  return SENTENCES.find(([words]) => words.test(text))?.[1] ?? text
}

export function errorText(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}

/** Marked by whoever threw it: neither shown nor logged. */
export function isQuiet(error: unknown): boolean {
  return error instanceof Error && 'quiet' in error && error.quiet === true
}

/** Something that isn't allowed, which is no fault: shown as it stands, with its way out, and not logged. */
export class Refusal extends Error {
  constructor(
    message: string,
    readonly action?: { label: string; run: () => unknown }
  ) {
    super(message)
  }
}

/** Ends work that the user has called off. */
export function cancelled(message = 'Cancelled.'): Error {
  return Object.assign(new Error(message), { quiet: true, cancel: true })
}
