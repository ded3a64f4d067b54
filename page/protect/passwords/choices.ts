// What the password dialog asks, and the permission bits that come of it.
import { ALL_PERMS, PERM } from '../../../common/permissions'

export interface SecurityChoice {
  /** The password that opens the file; "" for none. */
  user: string
  /** The permissions password; "" for none. */
  owner: string
  perms: number
}

const PRINT_BITS = { none: 0, low: PERM.print, high: PERM.print | PERM.printHigh }

const CHANGE_BITS = {
  none: 0,
  fill: PERM.fill,
  comment: PERM.fill | PERM.annotate,
  most: PERM.fill | PERM.annotate | PERM.modify | PERM.assemble
}

/** The dialog's switches, as they are saved under a name: never a password. */
export interface SecurityPreset {
  openOn: boolean
  limit: boolean
  print: keyof typeof PRINT_BITS
  changes: keyof typeof CHANGE_BITS
  copy: boolean
}

export function permissionsOf({ limit, print, changes, copy }: SecurityPreset): number {
  if (!limit) return ALL_PERMS
  return PERM.accessibility | PRINT_BITS[print] | CHANGE_BITS[changes] | (copy ? PERM.copy : 0)
}

/** From 0 to 5. */
export function passwordStrength(password: string): number {
  const { length } = [...password]
  return [
    length >= 8,
    length >= 12,
    /\p{Ll}/u.test(password) && /\p{Lu}/u.test(password),
    /\d/.test(password),
    /\W/.test(password)
  ].filter(Boolean).length
}
