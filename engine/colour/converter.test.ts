/*
 * Holds the colour conversion to an outside judge, transicc, and pins the rules for grey and for
 * the stack of calculator functions. The conversion tests build their converters from one profile
 * file and use components from 0 to 1. The comparison first writes the sRGB profile to a temporary
 * folder, because transicc takes its profiles by path, and the folder goes when the test ends.
 */
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { needs } from '../../tests/judges'
import { calculator } from './calculator'
import { colorConv } from './converter'
import { srgbIcc } from './srgb'

const COATED = 'icc/Tindlecraft-Coated.icc'
const profile = readFileSync(COATED)

/**
 * The first channel varies fastest: with 3 channels and 17 steps, colour 18 is 1/16, 1/16, 0.
 */
const grid = (channels: number, steps: number) =>
  Array.from({ length: steps ** channels }, (_, i) =>
    Array.from({ length: channels }, (_, k) => (Math.floor(i / steps ** k) % steps) / (steps - 1))
  )

for (const intent of [1, 0] as const)
  test(`intent ${intent} agrees with transicc in both directions`, needs('transicc'), context => {
    const folder = mkdtempSync(join(tmpdir(), 'vellumora-icc-'))
    context.after(() => rmSync(folder, { recursive: true }))
    const screen = join(folder, 'srgb.icc')
    writeFileSync(screen, srgbIcc())
    const conv = colorConv({ profile, intent, keepBlack: false })
    const ways = [
      { ours: conv.rgbToCmykPx, colors: grid(3, 17), from: screen, to: COATED, units: [255, 100] },
      { ours: conv.cmykToRgb, colors: grid(4, 8), from: COATED, to: screen, units: [100, 255] }
    ]
    for (const { ours, colors, from, to, units } of ways) {
      const input = colors.map(color => `${color.map(v => v * units[0]).join(' ')}\n`).join('')
      // Black point compensation (-b) goes with intent 1 only.
      const args = ['-n', `-i${from}`, `-o${to}`, `-t${intent}`, ...(intent ? ['-b'] : [])]
      const theirs = String(execFileSync('transicc', args, { input, stdio: 'pipe' })).match(/\S+/g)!
      // Both lists are flat, so index i is the same component in each. The tool's 0 to 255 or 0 to
      // 100 is brought to 0 to 1 and clamped, and the difference counts in hundredths.
      const errors = colors
        .flatMap(color => ours(color))
        .map((v, i) => Math.abs(v - Math.min(1, Math.max(0, Number(theirs[i]) / units[1]))) * 100)
      const mean = errors.reduce((a, b) => a + b) / errors.length
      assert.ok(mean < 0.3, `${mean} points on average`)
    }
  })

test('greys take black ink alone, as light as they would be with four inks', () => {
  const conv = colorConv({ profile, intent: 1, keepBlack: true })
  assert.deepEqual(conv.rgbToCmyk([0, 0, 0]), [0, 0, 0, 1])
  assert.deepEqual(conv.rgbToCmyk([1, 1, 1]), [0, 0, 0, 0])
  const gray = conv.rgbToCmyk([0.5, 0.5, 0.5])
  assert.deepEqual(gray.slice(0, 3), [0, 0, 0])
  assert.ok(Math.abs(conv.cmykToRgb(gray)[1] - 0.5) < 0.01)
  // The map for pixels ignores keepBlack, so its black still carries cyan.
  assert.ok(conv.rgbToCmykPx([0, 0, 0])[0] > 0.5)
  assert.ok(colorConv({ profile, intent: 1, keepBlack: false }).rgbToCmyk([0, 0, 0])[0] > 0.5)
})

/**
 * Each program starts on 1 2 3, with 3 on top. In the third, index adds 1, copy repeats 3 1, and
 * sub leaves 3 - 1 = 2.
 */
const PROGRAMS: [string, number[]][] = [
  ['{ 3 1 roll }', [3, 1, 2]],
  ['{ 3 -1 roll exch }', [2, 1, 3]],
  ['{ 2 index 2 copy sub }', [1, 2, 3, 1, 2]],
  ['{ gt { 5 } { 6 dup 6 eq { neg } if } ifelse % note\n }', [1, -6]]
]

test('calculator functions work their stack', () => {
  for (const [source, stack] of PROGRAMS) assert.deepEqual(calculator(source)([1, 2, 3]), stack)
  assert.throws(() => calculator(`{ ${'9999 copy '.repeat(40)} }`)([1]), /overflows/)
})
