// The stamps that come with the program, and drawing them as pictures.
import { app } from '../../core/app'
import { dataUrl } from '../../core/files/pictures'
import { fmtTime } from '../../core/util'
import { prepareShown } from '../../edit/fonts/prepare'
import type { PendingStamp } from './placing'

interface StandardStamp {
  id: string
  text: string
  color: string
  /** "dynamic" adds who and when; "sign" is an arrow. */
  kind?: 'dynamic' | 'sign'
}

const [GREEN, RED, BLUE] = ['#2e7d32', '#c62828', '#1565c0']

export const STAMP_GROUPS: Record<string, StandardStamp[]> = {
  Business: [
    { id: 'approved', text: 'APPROVED', color: GREEN },
    { id: 'notapproved', text: 'NOT APPROVED', color: RED },
    { id: 'draft', text: 'DRAFT', color: BLUE },
    { id: 'final', text: 'FINAL', color: GREEN },
    { id: 'completed', text: 'COMPLETED', color: GREEN },
    { id: 'confidential', text: 'CONFIDENTIAL', color: RED },
    { id: 'forpublic', text: 'FOR PUBLIC RELEASE', color: GREEN },
    { id: 'notpublic', text: 'NOT FOR PUBLIC RELEASE', color: RED },
    { id: 'forcomment', text: 'FOR COMMENT', color: BLUE },
    { id: 'void', text: 'VOID', color: RED },
    { id: 'prelim', text: 'PRELIMINARY RESULTS', color: BLUE },
    { id: 'info', text: 'INFORMATION ONLY', color: BLUE },
    { id: 'paid', text: 'PAID', color: GREEN },
    { id: 'rejected', text: 'REJECTED', color: RED },
    { id: 'urgent', text: 'URGENT', color: RED },
    { id: 'copy', text: 'COPY', color: BLUE }
  ],
  'With name and date': [
    { id: 'd-approved', text: 'APPROVED', color: GREEN, kind: 'dynamic' },
    { id: 'd-reviewed', text: 'REVIEWED', color: BLUE, kind: 'dynamic' },
    { id: 'd-received', text: 'RECEIVED', color: BLUE, kind: 'dynamic' },
    { id: 'd-revised', text: 'REVISED', color: BLUE, kind: 'dynamic' },
    { id: 'd-confidential', text: 'CONFIDENTIAL', color: RED, kind: 'dynamic' },
    { id: 'd-rejected', text: 'REJECTED', color: RED, kind: 'dynamic' }
  ],
  'Sign here': [
    { id: 'signhere', text: 'SIGN HERE', color: RED, kind: 'sign' },
    { id: 'initialhere', text: 'INITIAL HERE', color: RED, kind: 'sign' },
    { id: 'witness', text: 'WITNESS', color: BLUE, kind: 'sign' },
    { id: 'accepted', text: 'ACCEPTED', color: GREEN },
    { id: 'received', text: 'RECEIVED', color: BLUE },
    { id: 'reviewed', text: 'REVIEWED', color: BLUE }
  ]
}

// Stamps are drawn at four times the screen's resolution; the sizes below are in those pixels.
const POINTS_PER_PX = 0.75 / 4
const FONTS = '"Segoe UI", Arial, Helvetica, sans-serif'
const TEXT_FONT = `bold 88px ${FONTS}`
const BYLINE_FONT = `36px ${FONTS}`
const MARGIN_PX = 40
const ARROWHEAD_PX = 72

function byline(): string {
  const now = new Date()
  const date = now.toLocaleDateString([], { year: 'numeric', month: 'short', day: 'numeric' })
  return `By ${app.settings.author || 'me'} at ${fmtTime(now)}, ${date}`
}

type Pen = OffscreenCanvasRenderingContext2D

function drawArrow(pen: Pen, width: number, height: number): void {
  pen.moveTo(10, 10)
  pen.lineTo(width - ARROWHEAD_PX, 10)
  pen.lineTo(width - 10, height / 2)
  pen.lineTo(width - ARROWHEAD_PX, height - 10)
  pen.lineTo(10, height - 10)
  pen.fill()
}

function drawFrame(pen: Pen, width: number, height: number, color: string): void {
  pen.roundRect(5, 5, width - 10, height - 10, 28)
  pen.fillStyle = `${color}14`
  pen.fill()
  pen.lineWidth = 10
  pen.stroke()
  pen.beginPath()
  pen.roundRect(20, 20, width - 40, height - 40, 28)
  pen.lineWidth = 3.2
  pen.stroke()
}

/** The stamp as a PNG, with its size in points. */
export async function drawStamp({ text, color, kind }: StandardStamp) {
  const canvas = new OffscreenCanvas(1, 1)
  const pen = canvas.getContext('2d', { willReadFrequently: true })!
  const widthOf = (line: string, font: string) => {
    pen.font = font
    return pen.measureText(line).width
  }
  const second = kind === 'dynamic' ? byline() : ''
  const longest = Math.max(widthOf(text, TEXT_FONT), widthOf(second, BYLINE_FONT))
  const width = Math.ceil(longest + 2 * MARGIN_PX + (kind === 'sign' ? ARROWHEAD_PX : 0))
  const height = second ? 184 : 136
  Object.assign(canvas, { width, height })

  pen.fillStyle = pen.strokeStyle = color
  if (kind === 'sign') drawArrow(pen, width, height)
  else drawFrame(pen, width, height, color)
  pen.fillStyle = kind === 'sign' ? '#ffffff' : color
  pen.textBaseline = 'middle'
  pen.font = TEXT_FONT
  pen.fillText(text, MARGIN_PX, second ? 0.38 * height : height / 2 + 4)
  pen.font = BYLINE_FONT
  pen.fillText(second, MARGIN_PX, 0.76 * height)

  const data = new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer())
  const url = dataUrl(data, 'image/png')
  return { data, url, w: width * POINTS_PER_PX, h: height * POINTS_PER_PX }
}

/** Draws it anew, so that a stamp with the time on it shows the present one. */
export async function pendingStandard(stamp: StandardStamp): Promise<PendingStamp> {
  const { data, w, h } = await drawStamp(stamp)
  if (stamp.kind === 'dynamic' && app.doc)
    await prepareShown(app.doc.engine, { text: app.settings.author, owner: stamp.id })
  const label = stamp.text[0] + stamp.text.slice(1).toLowerCase()
  return { name: stamp.id, data, w, h, label }
}
