// Between page space (as displayed, y downwards) and PDF user space.

/** Opposite corners, in PDF user space. */
interface Box {
  left: number
  top: number
  right: number
  bottom: number
}

interface Geometry {
  w: number
  h: number
  rot: number
  ox: number
  oy: number
}

/** US Letter, which PDFium takes for pages that don't state their size. */
const DEFAULT_BOX: Box = { left: 0, top: 792, right: 612, bottom: 0 }

/** The part of the page that is shown: a crop box may reach past the media box. */
export function shownBox(mediaBox = DEFAULT_BOX, cropBox = mediaBox): Box {
  return {
    left: Math.max(Math.min(mediaBox.left, mediaBox.right), Math.min(cropBox.left, cropBox.right)),
    bottom: Math.max(
      Math.min(mediaBox.top, mediaBox.bottom),
      Math.min(cropBox.top, cropBox.bottom)
    ),
    right: Math.min(Math.max(mediaBox.left, mediaBox.right), Math.max(cropBox.left, cropBox.right)),
    top: Math.min(Math.max(mediaBox.top, mediaBox.bottom), Math.max(cropBox.top, cropBox.bottom))
  }
}

export function pdfToPage(g: Geometry, x: number, y: number): [number, number] {
  const dx = x - g.ox
  const dy = y - g.oy
  switch (g.rot) {
    case 1:
      return [dy, dx]
    case 2:
      return [g.w - dx, dy]
    case 3:
      return [g.w - dy, g.h - dx]
    default:
      return [dx, g.h - dy]
  }
}

export function pageToPdf(g: Geometry, x: number, y: number): [number, number] {
  switch (g.rot) {
    case 1:
      return [y + g.ox, x + g.oy]
    case 2:
      return [g.w - x + g.ox, y + g.oy]
    case 3:
      return [g.h - y + g.ox, g.w - x + g.oy]
    default:
      return [x + g.ox, g.h - y + g.oy]
  }
}
