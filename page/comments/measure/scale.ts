// The drawing's scale, and measurements as text in it.
import { app } from '../../core/app'
import type { MeasureScale } from '../../core/settings'
import { type LengthUnit, UNIT_PT } from '../../core/util'

/** The present scale. One without a paper unit measures the paper in its real unit, if paper can be. */
export function measureScale(): Required<MeasureScale> {
  const { paper, real, unit, paperUnit } = app.settings.measureScale ?? {}
  const known = [paperUnit, unit].find(name => name && Object.hasOwn(UNIT_PT, name))
  return {
    paper: paper || 1,
    paperUnit: (known ?? 'in') as LengthUnit,
    real: real || 1,
    unit: unit || 'in'
  }
}

/** A length in points, or an area in square points, as it is in real life: "2.50 in", "1.00 sq ft". */
export function measureFmt(amount: number, square = false): string {
  const { paper, paperUnit, real, unit } = measureScale()
  const perPoint = real / paper / UNIT_PT[paperUnit]
  return square
    ? `${(amount * perPoint ** 2).toFixed(2)} sq ${unit}`
    : `${(amount * perPoint).toFixed(2)} ${unit}`
}

/** Sets the scale so that a length of so many points measures `real` units. */
export function setScaleFromLength(length: number, real: number, unit: string): Promise<void> {
  const before = app.settings.measureScale?.paperUnit
  const paperUnit = before === 'mm' || before === 'cm' ? before : 'in'
  const paper = Number((length / UNIT_PT[paperUnit]).toFixed(6))
  return app.saveSettings({ measureScale: { paper, paperUnit, real, unit } })
}
