/*
 * Builds ink from bare boxes and has turnedTexts part it into texts to cut out and ink that stays
 * level. Where a case names an angle, all its ink must end up in one text of that direction. Where
 * the angle is null, all of it must come back as level.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { InkWord } from './ink-words'
import { turnedTexts } from './turned-text'

const DIGIT = 20
const page = { luma: new Uint8Array(1000 * 1000).fill(255), w: 1000, h: 1000 }

/** Lines of letters, each a mark by itself, that run at so many degrees about the page's middle. */
function inksAt(degrees: number, lines: number, count: number, step = 17): InkWord[] {
  const [cos, sin] = [Math.cos((degrees * Math.PI) / 180), Math.sin((degrees * Math.PI) / 180)]
  return Array.from({ length: lines * count }, (_, i) => {
    // Small letters and tall ones.
    const size = i % 3 ? 15 : 20
    // Letters of a line share one foot, and lines lie 34 pixels apart, twice the usual step, so
    // the nearest letter is one of the same line.
    const [along, across] = [step * (i % count) - 100, 34 * Math.floor(i / count) - size / 2]
    const x = Math.round(500 + along * cos - across * sin - size / 2)
    const y = Math.round(500 + along * sin + across * cos - size / 2)
    const mark = { x, y, w: size, h: size, area: size }
    return { ...mark, marks: [mark] }
  })
}

/** "4.0%" over "89.7%", whose rings and strokes stand aslant. */
function shares(): InkWord[] {
  const box = (x: number, y: number, w: number, h: number) => ({ x, y, w, h, area: w * h })
  const percent = (x: number, y: number) => [
    box(x, y, 9, 10),
    box(x + 6, y, 13, 20),
    box(x + 16, y + 10, 9, 10)
  ]
  const digits = (y: number, ...places: number[]) => places.map(x => box(x, y, 13, 20))
  // The marks of a percent sign have their nearest neighbours at about 32 degrees. These are 6 of
  // the 11 marks, just enough for a direction, and it takes the comparison with level lines in
  // directionOf to turn it down.
  const rows = [
    [...digits(400, 517, 538), ...percent(554, 400)],
    [...digits(434, 501, 517, 538), ...percent(554, 434)]
  ]
  return rows.map(marks => ({ ...marks[0]!, marks }))
}

/**
 * At a step of 34 the gaps are 16 pixels or more, and neighbours must be closer than 7 (0.35 *
 * 20), so lone figures give no direction.
 */
const CASES: [what: string, inks: InkWord[], angle: number | null][] = [
  ['an address that lies aslant', inksAt(-20, 3, 14), -20],
  ['a line on its side', inksAt(90, 1, 12), 90],
  ['two level lines', inksAt(1, 2, 12), null],
  ['a column of lone figures', inksAt(90, 1, 12, 34), null],
  ['a pair of percentages', shares(), null],
  ['a few letters', inksAt(-90, 1, 4), null]
]

for (const [what, inks, angle] of CASES)
  test(`${what} ${angle === null ? 'is read with the level text' : 'is cut out level'}`, () => {
    const { turned, level } = turnedTexts(page, inks, DIGIT, [])
    assert.equal(turned.length, angle === null ? 0 : 1)
    assert.equal(level.length, angle === null ? inks.length : 0)
    if (angle === null) return
    const [text] = turned
    // Directions half a turn apart count as equal: -90 for 90 gives (-180 + 270) % 180 - 90 = 0.
    assert.ok(Math.abs(((text!.angle - angle + 270) % 180) - 90) < 2, `${text!.angle}`)
    // Text on its side may run up or down.
    assert.equal(text!.ways.length, angle === 90 ? 2 : 1)
  })
