// Pictures as the pages of a new PDF, made in an engine of its own.
import type { PictureFile } from '../../../engine/picture-import/pictures-pdf'
import { EngineError, withEngine } from '../../core/document/engine-client'
import { Refusal } from '../../core/errors'
import { type Job, reporterOf } from '../../core/job'
import { basename, fileBytes, PAPER, type PaperName } from '../../core/util'

interface PictureFit {
  /** "page" puts each picture on paper, as does naming a `paper`; else its page is as large as it is. */
  fit?: 'page' | 'image'
  /** Letter, unless it is a name of `PAPER`. */
  paper?: string
  margin?: number
  /** Turns the paper for a wide picture; true unless given. */
  landscapeAuto?: boolean
  /** The resolution of a scan, which then keeps its real size. */
  dpi?: number
}

/** A page for each picture, and for each image of a TIFF. A picture is a path, or a file in memory. */
export async function imagesToPdf(
  pictures: (string | PictureFile)[],
  { fit, paper: name = '', ...layout }: PictureFit = {},
  job?: Job
): Promise<Uint8Array> {
  const named = Object.hasOwn(PAPER, name) ? PAPER[name as PaperName] : PAPER.Letter
  const paper = name || fit === 'page' ? named : undefined
  return withEngine(async engine => {
    const files: PictureFile[] = []
    for (const picture of pictures) {
      job?.signal.throwIfAborted()
      const isPath = typeof picture === 'string'
      files.push(isPath ? { name: basename(picture), bytes: await fileBytes(picture) } : picture)
    }
    return engine
      .withProgress('picturesToPdf', reporterOf(job), files, { ...layout, paper })
      .catch(failure => {
        const isRefused = failure instanceof EngineError && failure.code === 'picture'
        throw isRefused ? new Refusal(failure.message) : failure
      })
  }, job?.signal)
}
