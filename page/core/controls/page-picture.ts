// A page's picture in a dialog, with its comments and answers.
import type { RefObject } from 'preact'
import { useEffect, useRef } from 'preact/hooks'
import type { Doc } from '../document/doc'
import { attempt } from '../job'

/** A canvas that always has the newest picture of the page, with so many of the window's pixels per point. */
export function usePagePicture(
  doc: Doc,
  page: number,
  scale: number
): RefObject<HTMLCanvasElement | null> {
  const canvas = useRef<HTMLCanvasElement>(null)
  useEffect(() => {
    let isCurrent = true
    void attempt(async () => {
      const look = { scale: scale * devicePixelRatio, annots: true, forms: true }
      const { bmp } = await doc.engine.call('bitmap', doc.id, page, look)
      // That of a page which was turned away from may come last.
      if (isCurrent && canvas.current) {
        Object.assign(canvas.current, { width: bmp.width, height: bmp.height })
        canvas.current.getContext('2d')?.drawImage(bmp, 0, 0)
      }
      bmp.close()
    })
    return () => {
      isCurrent = false
    }
  }, [doc, page, doc.pageVer[page]])
  return canvas
}
