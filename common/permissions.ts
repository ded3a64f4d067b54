// The permission bits of an encrypted PDF (ISO 32000-1, 7.6.3.2, table 22).

export const PERM = {
  print: 4,
  modify: 8,
  copy: 16,
  annotate: 32,
  fill: 256,
  accessibility: 512,
  assemble: 1024,
  printHigh: 2048
} as const

export const ALL_PERMS = 3900

/**
 * Whether somebody who opened a file with this password, and not the owner's, may take it off again. Where
 * nothing is restricted, the owner's password is often one that nobody knows.
 */
export const isOpeningEnough = (permissions: number, password: string) =>
  password !== '' && (permissions & ALL_PERMS) === ALL_PERMS

/** Other readers cut a password off at 127 bytes (ISO 32000-2, 7.6.4.3.3) and PDFium doesn't. */
export const isTooLong = (password: string) => new TextEncoder().encode(password).length > 127

export const TOO_LONG = 'That password is too long for a PDF. Choose a shorter one.'
