// Pages turned into pictures, and the pictures of a document saved as files.
import { FIELD } from '../../../common/annot-subtypes'
import type { OcrWord } from '../../../engine/content/content-types'
import type { EncodedPage } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { mayBreakSignatures, mustAllow } from '../../core/document/permissions'
import { scaleFor } from '../../core/document/render-scale'
import { writeNew } from '../../core/files/results'
import { runJob } from '../../core/job'
import { basename, plural, stripExt } from '../../core/util'
import { velm } from '../../core/velm'
import { showFolder } from '../organize/splitting'
import type { Progress } from '../tools/page-sets'

interface RasterizeOptions {
  pages: number[]
  dpi: number
  /** JPEG quality, up to 1. */
  quality: number
  /** Lay the words over the picture as invisible text. */
  keepText: boolean
  gray: boolean
}

/** A signature goes with its field when its page becomes a picture. */
async function holdSignature(doc: Doc, pages: number[]): Promise<boolean> {
  // Without signatures there is no need to fetch the fields.
  if (!doc.info?.signatureCount) return false
  const widgets = await doc.engine.call('fields', doc.id)
  return widgets.some(
    ({ field, pageIndex }) => field.type === FIELD.SIGNATURE && pages.includes(pageIndex)
  )
}

export async function rasterize(doc: Doc, options: RasterizeOptions): Promise<void> {
  const { pages, dpi, quality, keepText, gray } = options
  const { engine, id } = doc
  // Asked before the job starts, so a refusal changes nothing and ends without a message.
  if ((await holdSignature(doc, pages)) && !(await mayBreakSignatures(doc))) return
  await runJob('Turning pages into pictures', async job => {
    const replace = async () => {
      // Pictures and words are gathered for all pages before any content is replaced. Once a page
      // is a picture, it has no words left to read.
      const pictures = new Map<number, EncodedPage>()
      const words = new Map<number, OcrWord[]>()
      // Must come first: it makes notes and field values part of the page's content, so that
      // `pageWords` finds an answer typed in a field and the picture shows it, although `forms` is
      // off below.
      await engine.call('flattenPages', id, pages)
      for (const [i, page] of pages.entries()) {
        job.step(i, pages.length)
        if (keepText) words.set(page, await pageWords(doc, page))
        const look = { scale: scaleFor(doc.pages[page]!, dpi), forms: false, gray }
        pictures.set(page, await engine.call('encodePage', id, page, look, 'image/jpeg', quality))
      }
      await engine.call('replaceWithPictures', id, pictures)
      for (const [page, list] of words) {
        // Throwing inside the change makes it fail as a whole, so a Cancel at this point leaves no
        // half-converted pages and no undo step.
        job.signal.throwIfAborted()
        if (list.length) await engine.call('addOcrText', id, page, list)
      }
      // Catches a Cancel that came during the last call, or when there were no words to lay down.
      job.signal.throwIfAborted()
    }
    await doc.change('Turn pages into pictures', replace, pages)
    await doc.compact()
  })
  const count = pages.length
  app.toast(count === 1 ? '1 page is now a picture.' : `${count} pages are now pictures.`, 'ok')
}

/** The words that show on the page, as a text layer takes them. */
export function pageWords(doc: Doc, page: number): Promise<OcrWord[]> {
  return doc.engine.call('pageWords', doc.id, page)
}

/** Saves every picture once, and replaces no file. Answers how many it wrote. */
export async function extractImages(
  doc: Doc,
  folder: string,
  leastSidePx = 24,
  progress?: Progress
): Promise<number> {
  mustAllow(doc, 'copy')
  // Fingerprints of the pictures written so far, shared by all pages. The engine gets the set with
  // each page, so a logo on ten pages is saved once, from the first of them.
  const saved = new Set<string>()
  for (let page = 0; page < doc.count; page++) {
    progress?.(page, doc.count)
    const files = await doc.engine.call('pictureFiles', doc.id, page, leastSidePx, saved)
    for (const [i, { fingerprint, extension, data }] of files.entries()) {
      // Both numbers start at 1, and the picture number starts over on each page: the first new
      // picture on page index 1 of a.pdf becomes "a - page 2 picture 1".
      const name = `${stripExt(doc.name)} - page ${page + 1} picture ${i + 1}.${extension}`
      // A name that is taken gets a number such as "(2)" instead of replacing the file.
      await writeNew(folder, name, data)
      saved.add(fingerprint)
    }
  }
  return saved.size
}

export async function saveAllPictures(doc: Doc): Promise<void> {
  const title = 'Choose a folder for the pictures'
  // Nothing chosen leaves `folder` undefined, and the command ends quietly.
  const [folder] = await velm.openDialog({ title, folder: true })
  if (!folder) return
  // `undefined` lets `leastSidePx` keep its default of 24, while `job.step` serves as the progress
  // callback.
  const count = await runJob('Saving the pictures', job =>
    extractImages(doc, folder, undefined, job.step)
  )
  if (!count) return app.toast('This PDF has no pictures to save.')
  app.toast(`Saved ${plural(count, 'picture')} in ${basename(folder)}.`, 'ok', showFolder(folder))
}
