// Failures as sentences that people can act on.

const onWindows = /^Win/.test(globalThis.navigator?.platform ?? '')

interface Known {
  codes?: string[]
  /** Its own words, where a failure comes without a code. */
  words?: RegExp
  /** Null for those whose text is a sentence already. */
  sentence: string | null
}

const KNOWN: Known[] = [
  {
    codes: ['ENOENT'],
    words: /no such file or directory|cannot find the .*(file|path)/i,
    sentence: 'The file could not be found. It may have been moved, renamed or deleted.'
  },
  {
    codes: ['NO_FOLDER'],
    sentence: 'The folder could not be found. It may have been moved, renamed or deleted.'
  },
  {
    codes: ['EACCES', 'EPERM'],
    words: /access is denied|permission denied|operation not permitted/i,
    sentence: onWindows
      ? 'Vellumora is not allowed to use that file or folder. It may be read-only, or protected by Windows.'
      : 'Vellumora is not allowed to use that file or folder. It may be read-only, or belong to somebody else.'
  },
  {
    codes: ['EBUSY'],
    words: /resource busy|being used by another process|\blocked\b/i,
    sentence: 'The file is open in another program. Close it there, then try again.'
  },
  {
    codes: ['ENOSPC'],
    words: /no space left|disk full|not enough space/i,
    sentence: 'The disk is full. Free some space, then try again.'
  },
  { codes: ['EISDIR'], sentence: 'That is a folder, not a file.' },
  {
    codes: ['EROFS'],
    words: /read-only file system/i,
    sentence: 'That place cannot be written to (it is read-only).'
  },
  {
    codes: ['ENAMETOOLONG'],
    words: /name too long/i,
    sentence:
      'The file name or folder path is too long. Choose a shorter name or a folder nearer the top of the drive.'
  },
  {
    codes: [
      'ENETDOWN',
      'ETIMEDOUT',
      'ECONNRESET',
      'ECONNREFUSED',
      'ENOTFOUND',
      'EAI_AGAIN',
      'time'
    ],
    words: /\btime(d)? ?out\b|net::ERR_|Failed to fetch|NetworkError/i,
    sentence:
      'The internet connection did not work. Check that this computer is online, then try again.'
  },
  {
    words: /out of memory|allocation failed|Array buffer allocation|Maximum call stack/i,
    sentence:
      'This was too big to do in one go. Try fewer pages at a time, or close other documents first.'
  },
  {
    codes: ['format'],
    words: /not a PDF|Failed to parse|Invalid PDF|No PDF header|unexpected end of|corrupt/i,
    sentence: 'The file is damaged or is not really a PDF.'
  },
  { words: /password/i, sentence: null },
  {
    words: /security handler|unsupported security/i,
    sentence: 'This file uses a kind of protection Vellumora cannot open.'
  },
  {
    words:
      /is not (a function|iterable|a constructor)|cannot (read|set) propert|(null|undefined) is not an object/i,
    sentence:
      'Something went wrong inside Vellumora. Copy the details and send them to Tindlecraft, please.'
  }
]

/** The plain sentence for an error text, by the first row that knows it; the text itself when none does. */
export function plainError(text: string): string {
  const parts = text.toUpperCase().split(/\W+/)
  const known = KNOWN.find(
    ({ codes = [], words }) => codes.some(code => parts.includes(code)) || words?.test(text)
  )
  return known?.sentence ?? text
}

/** What the user is told of a failure. */
export function sentenceOf(failure: unknown): string {
  const text = errorText(failure)
  if (failure instanceof Refusal) return text
  const code = codeOf(failure)
  const known = KNOWN.find(({ codes }) => code !== undefined && codes?.includes(code))
  return known?.sentence ?? (isOwn(failure) ? text : plainError(text))
}

/**
 * Whether the program has worded the failure itself, in whole sentences. They may name a field or a file, which
 * can be called anything.
 */
function isOwn(failure: unknown): boolean {
  return failure instanceof Error && failure.name === 'Error' && /[.!?]$/.test(failure.message)
}

export function errorText(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}

/** Which failure it is, where whoever threw it has said so. */
export function codeOf(error: unknown): string | undefined {
  return error instanceof Error && 'code' in error && typeof error.code === 'string'
    ? error.code
    : undefined
}

/** A request to the host that failed there. */
export class HostError extends Error {
  constructor(
    message: string,
    readonly code?: string
  ) {
    super(message)
  }
}

/** Marked by whoever threw it: neither shown nor logged. */
export function isQuiet(error: unknown): boolean {
  return error instanceof Error && 'quiet' in error && error.quiet === true
}

/** Something that isn't allowed, which is no fault: shown as it stands, with its way out, and not logged. */
export class Refusal extends Error {
  constructor(
    message: string,
    readonly action?: { label: string; run: () => unknown; docId?: string }
  ) {
    super(message)
  }
}

/** Ends work that the user has called off. */
export function cancelled(message = 'Cancelled.'): Error {
  return Object.assign(new Error(message), { quiet: true, cancel: true })
}
