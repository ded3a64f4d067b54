// What makes a comment a measurement: its subject, its text, and the amount that the file keeps with it.
import type { Annot } from '../../../engine/types'
import { angleAt, pathLength, polygonArea } from '../tools/drawing/geometry'
import { measureFmt } from './scale'

export const MEASUREMENT_SHOWN_MS = 6000

interface Measure {
  subject: string
  text: (value: number) => string
  /** 1 for lengths, 2 for areas: on paper they grow so with the page's unit. */
  dimension?: 1 | 2
  /** The amount that a comment's shape has. */
  of?: (annot: Annot) => number
}

const MEASURES: Record<string, Measure> = {
  distance: {
    subject: 'Distance',
    text: measureFmt,
    dimension: 1,
    of: ({ linePoints }) => pathLength(Object.values(linePoints ?? {}))
  },
  perimeter: {
    subject: 'Perimeter',
    text: measureFmt,
    dimension: 1,
    of: ({ vertices = [] }) => pathLength(vertices)
  },
  area: {
    subject: 'Area',
    text: area => measureFmt(area, true),
    dimension: 2,
    of: ({ vertices = [] }) => polygonArea(vertices)
  },
  angle: {
    subject: 'Angle',
    text: degrees => `${degrees.toFixed(1)}°`,
    of: ({ vertices: [a, corner, c] = [] }) => (c ? angleAt(a!, corner!, c) : 0)
  },
  circle: {
    subject: 'Circle',
    text: radius => `radius ${measureFmt(radius)}, area ${measureFmt(Math.PI * radius ** 2, true)}`,
    dimension: 1,
    // Of an oval, the radius of the circle with the same area.
    of: ({ rect: { size } }) => Math.sqrt(size.width * size.height) / 2
  },
  count: { subject: 'Count', text: number => `Count ${number}` }
}

/**
 * The fields of a comment that measured so much on a page of this unit (/UserUnit). They tell of points,
 * square points, degrees or a running number.
 */
export function measurement(measure: string, amount: number, unit = 1) {
  const { subject, text, dimension = 0 } = MEASURES[measure]!
  const value = amount * unit ** dimension
  return { subject, contents: text(value), custom: { measure, value } }
}

/**
 * A measurement whose shape was changed, measured again in the present scale. Text that the user
 * wrote in place of the figure stays.
 */
export function remeasured(annot: Annot, unit = 1): Annot {
  const measure = String(annot.custom?.measure)
  const amount = MEASURES[measure]?.of?.(annot)
  if (amount === undefined) return annot
  const { contents, custom } = measurement(measure, amount, unit)
  const isFigure = /^(radius )?[\d.]+(°| (sq )?\w+(, area [\d.]+ sq \w+)?)$/.test(
    annot.contents ?? ''
  )
  return { ...annot, ...(isFigure && { contents }), custom: { ...annot.custom, ...custom } }
}
