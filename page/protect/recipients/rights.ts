// What a recipient of an encrypted file may do.
import { PERM } from '../../../common/permissions'

/** The reserved bits, which are always set. */
const BASE = 0xfffff0c0

const PERM_BITS = {
  print: PERM.print | PERM.printHigh,
  change: PERM.modify | PERM.assemble,
  copy: PERM.copy | PERM.accessibility,
  comment: PERM.annotate | PERM.fill
}

export type Rights = Record<keyof typeof PERM_BITS, boolean>

export function permsOf(rights: Rights): number {
  const granted = Object.entries(PERM_BITS).filter(([right]) => rights[right as keyof Rights])
  return granted.reduce((perms, [, bits]) => perms | bits, BASE) >>> 0
}

export const FULL_RIGHTS = permsOf({ print: true, change: true, copy: true, comment: true })
