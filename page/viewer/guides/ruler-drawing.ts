// The marks of one ruler: how far apart they are at a zoom, where they stand, and how they are drawn.
import { type LengthUnit, UNIT_PT } from '../../core/util'

/** Pixels across a ruler. */
const RULER_SIZE = 20

const LEAST_MAJOR_PX = 46
const LEAST_MINOR_PX = 5
const STEPS = [1, 2, 5, 10, 20, 50, 100, 200, 500]
const BASE_STEP: Record<LengthUnit, number> = { in: 1, cm: 1, mm: 10, pt: 50 }

interface RulerScale {
  /** Units between two labels. */
  major: number
  /** Parts between two labels. */
  divisions: number
}

export function rulerScale(unit: LengthUnit, pixelsPerUnit: number): RulerScale {
  const steps = STEPS.map(step => step * BASE_STEP[unit])
  const major = steps.find(step => step * pixelsPerUnit >= LEAST_MAJOR_PX) ?? steps.at(-1)!
  // People halve an inch, and take the tenths of everything else.
  const choices = unit === 'in' && major === 1 ? [8, 4] : [10, 5]
  const fits = (parts: number) => (major * pixelsPerUnit) / parts >= LEAST_MINOR_PX
  return { major, divisions: choices.find(fits) ?? 2 }
}

interface Tick {
  /** Pixels from the ruler's start. */
  at: number
  /** The share of the ruler's thickness that it spans. */
  length: number
  label?: string
}

/** `origin`: where the page's corner stands, in pixels from the ruler's start. */
export function rulerTicks(
  length: number,
  origin: number,
  unit: LengthUnit,
  pixelsPerUnit: number
): Tick[] {
  const { major, divisions } = rulerScale(unit, pixelsPerUnit)
  const minor = (major * pixelsPerUnit) / divisions
  const ticks: Tick[] = []
  const last = Math.ceil((length - origin) / minor) + 1
  for (let n = Math.floor(-origin / minor) - 1; n <= last; n++) {
    const at = Math.round(origin + n * minor) + 0.5
    if (at < 0 || at > length) continue
    if (n % divisions === 0) {
      const value = Math.round((n / divisions) * major * 100) / 100
      ticks.push({ at, length: 1, label: String(value) })
    } else ticks.push({ at, length: (2 * n) % divisions === 0 ? 0.5 : 0.3 })
  }
  return ticks
}

interface Ruler {
  length: number
  origin: number
  unit: LengthUnit
  /** Screen pixels per page point. */
  ppp: number
  isAcross: boolean
  /** The pointer's place along the ruler. */
  pointer: number | null
}

export function drawRuler(canvas: HTMLCanvasElement, ruler: Ruler): void {
  const { length, origin, unit, ppp, isAcross, pointer } = ruler
  const ratio = devicePixelRatio || 1
  const [width, height] = isAcross ? [length, RULER_SIZE] : [RULER_SIZE, length]
  canvas.width = Math.round(width * ratio)
  canvas.height = Math.round(height * ratio)
  canvas.style.width = `${width}px`
  canvas.style.height = `${height}px`

  const look = getComputedStyle(canvas)
  const ink = look.getPropertyValue('--ink-soft')
  const pen = canvas.getContext('2d')!
  pen.scale(ratio, ratio)
  pen.strokeStyle = look.getPropertyValue('--ink-faint')
  pen.fillStyle = ink
  pen.font = `9px ${look.fontFamily}`
  const line = (at: number, span: number) => {
    const from = RULER_SIZE * (1 - span)
    pen.beginPath()
    if (isAcross) {
      pen.moveTo(at, from)
      pen.lineTo(at, RULER_SIZE)
    } else {
      pen.moveTo(from, at)
      pen.lineTo(RULER_SIZE, at)
    }
    pen.stroke()
  }
  for (const { at, length: span, label } of rulerTicks(length, origin, unit, UNIT_PT[unit] * ppp)) {
    line(at, span)
    if (label === undefined) continue
    if (isAcross) pen.fillText(label, at + 3, 9)
    else {
      // Reads upwards and ends just below its tick.
      pen.save()
      pen.translate(9, at + 3 + pen.measureText(label).width)
      pen.rotate(-Math.PI / 2)
      pen.fillText(label, 0, 0)
      pen.restore()
    }
  }
  if (pointer === null || pointer < 0 || pointer > length) return
  pen.strokeStyle = look.getPropertyValue('--accent')
  line(Math.round(pointer) + 0.5, 1)
}
