/*
 * Checks that whitening turns grainy paper fully white channel by channel while ink stays dark,
 * and leaves dark pages alone.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { whitenPaper } from './white-paper'

/** A strip of paper with its grain, and one pixel of ink at its end. */
const strip = (paper: number[], ink: number[]) => {
  // The grain darkens paper by at most 6, so 232 falls to 226, still above the 220.4 that becomes
  // white.
  const pixels = Array.from({ length: 400 }, (_, i) => paper.map(tone => tone - (i % 7)))
  return { w: 401, h: 1, data: Uint8Array.from([...pixels, ink].flat()) }
}

/**
 * Kept ink is stretched with its channel's paper: 40 * 255 / (0.95 * 232) gives 46.
 */
const STRIPS: [about: string, paper: number[], ink: number[], white: number[], kept: number[]][] = [
  ['gray paper', [232], [40], [255], [46]],
  ['yellow paper', [250, 240, 180], [40, 40, 40], [255, 255, 255], [43, 45, 60]]
]

for (const [about, paper, ink, white, kept] of STRIPS)
  test(`${about} gets white, and its ink stays dark`, () => {
    const image = strip(paper, ink)
    whitenPaper(image)
    const pixels = [...image.data]
    assert.deepEqual(pixels.slice(0, -ink.length), Array(400).fill(white).flat())
    assert.deepEqual(pixels.slice(-ink.length), kept)
  })

// A median below 150 counts as no paper, so the table maps each tone to itself.
test('a dark page keeps its tones', () => {
  const image = strip([60], [200])
  const before = image.data.slice()
  whitenPaper(image)
  assert.deepEqual(image.data, before)
})
