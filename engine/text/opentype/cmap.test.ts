/*
 * Checks that glyphChars gives up on a cmap table whose ranges overlap.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { glyphChars } from './cmap'
import { words } from './sfnt'

/**
 * Each group adds 65536 characters, so the limit of 0x110000 is passed at the 18th.
 */
const GROUPS = 20_000

/** Each group maps all characters of the first plane. */
const OVERLAPPING = [0, 1, 3, 10, 0, 12, 12, 0, 0, 0, 0, 0, GROUPS >>> 16, GROUPS & 0xffff].concat(
  Array.from({ length: GROUPS }, () => [0, 0, 0, 0xffff, 0, 1]).flat()
)

test('a font that maps the same characters again and again is told to be damaged', () =>
  assert.throws(() => glyphChars(new Map([['cmap', words(OVERLAPPING)]])), RangeError))
