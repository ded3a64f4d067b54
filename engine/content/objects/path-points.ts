// The points of paths and glyph outlines, read from PDFium and written into new paths.
import type { PdfEngine } from '../../pdf-engine'

/** PDFium's kinds of path segments. A curve has three points of its kind. */
export const LINE = 0
export const BEZIER = 1
export const MOVE = 2

/** PDFium's fill modes. */
export const EVEN_ODD = 1
export const WINDING = 2

export interface PathPoint {
  type: number
  x: number
  y: number
  /** Whether the subpath closes after this point. */
  close: boolean
}

/** Reads `count` segments; those whose point can't be read are left out. */
export function readPoints(
  { m, mem }: PdfEngine,
  count: number,
  segmentAt: (index: number) => number
): PathPoint[] {
  const points: PathPoint[] = []
  mem.with(8, ptr => {
    for (let i = 0; i < count; i++) {
      const segment = segmentAt(i)
      if (!m.FPDFPathSegment_GetPoint(segment, ptr, ptr + 4)) continue
      points.push({
        type: m.FPDFPathSegment_GetType(segment),
        x: mem.f32(ptr),
        y: mem.f32(ptr, 1),
        close: m.FPDFPathSegment_GetClose(segment)
      })
    }
  })
  return points
}

/** A path's parts, with the lines that close them. */
export function subpathsOf<Point extends PathPoint>(points: Point[]): Point[][] {
  const subpaths: Point[][] = []
  for (const point of points) {
    if (point.type === MOVE || !subpaths.length) subpaths.push([])
    const subpath = subpaths.at(-1)!
    subpath.push(point)
    if (point.close) subpath.push({ ...subpath[0], type: LINE })
  }
  return subpaths.filter(({ length }) => length > 1)
}

/** Appends to a path, or starts one when `path` is 0; returns the path. */
export function addPoints({ m }: PdfEngine, path: number, points: PathPoint[]): number {
  for (let i = 0; i < points.length; i++) {
    const { type, x, y } = points[i]
    const end = points[i + 2]
    if (!path) path = m.FPDFPageObj_CreateNewPath(x, y)
    else if (type === MOVE) m.FPDFPath_MoveTo(path, x, y)
    else if (type === BEZIER && end) {
      const middle = points[i + 1]
      m.FPDFPath_BezierTo(path, x, y, middle.x, middle.y, end.x, end.y)
      i += 2
    } else m.FPDFPath_LineTo(path, x, y)
    if (points[i].close) m.FPDFPath_Close(path)
  }
  return path
}
