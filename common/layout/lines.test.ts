/*
 * Checks that a raised note letter, a list of them or a power stays raised in a spreadsheet cell's
 * plain text, while raised word endings join it unchanged.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { cellText } from './lines'
import type { StyledRun } from './model'

/**
 * Empty will do, as cellText goes by text and script alone.
 */
const look = {} as StyledRun['look']

/**
 * Only single letters parted by commas count as notes, so "st" and "me" stay as they are.
 */
const CELLS: [text: string, raised: string, cell: string][] = [
  ['Sn', 'a', 'Snᵃ'],
  ['(2g)', 'a, b', '(2g)ᵃ, ᵇ'],
  ['3,019.99', 'a', '3,019.99ᵃ'],
  ['m', '2', 'm²'],
  // No notes.
  ['1', 'st', '1st'],
  ['M', 'me', 'Mme']
]
for (const [text, raised, cell] of CELLS)
  test(`a cell with "${text}" and a raised "${raised}"`, () => {
    assert.equal(
      cellText([
        { text, look },
        { text: raised, look, script: 'superscript' }
      ]),
      cell
    )
  })
