// The Comments pane with a long review in it, and comments on heavy pages.
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { PDFName, PDFString } from '@cantoo/pdf-lib'
import { makePdf } from '../tests/pdf'
import { type Bench, type Figure, median, ms, percentile, withCorpus } from './kit'

/**
 * Builds two PDFs, one with many comments and one with a single page full of shapes, and times the
 * comments pane and the adding of comments. `comments` writes both into the bench folder, then
 * runs `openAndScroll` and `addComments` through `page.evaluate`. Puppeteer sends those two as
 * source text, so they can use page globals and their own locals but no constant or import of this
 * module. They return plain numbers, which become figures on this side.
 */
const PAGES = 100
const PER_PAGE = 20

/** Notes and highlights; every fifth has a reply. */
function reviewedPdf(): Promise<Uint8Array> {
  const pages = Array.from({ length: PAGES }, () => ({ text: ['Under review'] }))
  return makePdf(pages, doc => {
    const { context } = doc
    for (const [at, page] of doc.getPages().entries())
      for (let n = 0; n < PER_PAGE; n++) {
        // Rows are 34 points apart and each box is 14 high, so none overlap. The last one, n = 19,
        // has its top at 740 - 646 = 94 and its bottom at 80.
        const top = 740 - 34 * n
        // `entries` is spread last, so it can replace a default such as `Subtype`. The returned
        // reference is what a reply needs to point at its parent.
        const comment = (name: string, entries: object) => {
          const ref = context.register(
            context.obj({
              Type: 'Annot',
              Subtype: 'Text',
              Rect: [72, top - 14, 300, top],
              C: [1, 0.8, 0],
              NM: PDFString.of(`${name}-${at}-${n}`),
              T: PDFString.of(`Reviewer ${n % 7}`),
              M: PDFString.of('D:20240305140709Z'),
              Contents: PDFString.of('Please check this. '.repeat(1 + (n % 6))),
              ...entries
            })
          )
          page.node.addAnnot(ref)
          return ref
        }
        // Corners of the same box as `Rect`, the upper two before the lower two.
        const QuadPoints = [72, top, 300, top, 72, top - 14, 300, top - 14]
        // Odd rows become highlights and even rows keep the default `Text`. The reference is
        // called `IRT` so that it can go into the reply under that key.
        const IRT = comment('comment', n % 2 ? { Subtype: 'Highlight', QuadPoints } : {})
        // Rows 0, 5, 10 and 15 get a reply, which makes four a page. They come on top of the
        // `PAGES * PER_PAGE` comments in the figure's name. F 2 is the Hidden flag of the PDF
        // format.
        if (n % 5 === 0) comment('reply', { IRT, F: 2 })
      }
  })
}

/** One page of 50,000 small shapes. */
function shapesPdf(): Promise<Uint8Array> {
  return makePdf([{}], doc => {
    const { context } = doc
    const shapes = Array.from({ length: 50_000 }, (_, i) => {
      // Spreads the shapes without randomness, so each run draws the same page: i = 20 gives x =
      // 20 + 740 % 560 = 200 and y = 20 + 1060 % 740 = 340. Positions repeat after 20,720 shapes,
      // so later ones cover earlier ones.
      const [x, y] = [20 + ((i * 37) % 560), 20 + ((i * 53) % 740)]
      return `0.${i % 10} 0.5 0.2 rg ${x} ${y} m ${x + 5} ${y + 3} l ${x + 2} ${y + 6} l f`
    })
    const content = context.register(context.flateStream(shapes.join('\n')))
    doc.getPage(0).node.set(PDFName.of('Contents'), content)
  })
}

/** Runs in the page: from a new comment to the picture of its page that shows it. */
async function addComments(): Promise<Record<string, number[]>> {
  const doc = window.__vellumora.doc!
  const rect = { origin: { x: 60, y: 60 }, size: { width: 120, height: 14 } }
  const look = { rect, strokeColor: '#ffeb3b', flags: ['print'] }
  const kinds = {
    highlight: { ...look, type: 9, segmentRects: [rect], blendMode: 1 },
    rectangle: { ...look, type: 5, strokeWidth: 2 }
  }
  // The keys must match those of `kinds`, because the loop pushes to `times[name]` without a
  // check.
  const times: Record<string, number[]> = { highlight: [], rectangle: [] }
  for (let run = 0; run < 9; run++)
    for (const [name, annot] of Object.entries(kinds)) {
      const begun = performance.now()
      await doc.addAnnot(0, annot)
      const { bmp } = await doc.engine.call('bitmap', doc.id, 0, { scale: 1.5, annots: true })
      times[name]!.push(performance.now() - begun)
      // Frees the bitmap's memory at once, after the time has been taken.
      bmp.close()
    }
  return times
}

async function adding(bench: Bench, file: string, where: string): Promise<Figure[]> {
  const times = await bench.withProgram(file, ({ page }) => page.evaluate(addComments))
  return Object.entries(times).map(([kind, all]) => ({
    name: `Adding a ${kind} ${where}`,
    value: ms(median(all))
  }))
}

/** Runs in the page. */
async function openAndScroll() {
  const frame = () => new Promise(requestAnimationFrame)
  // The start itself is measured elsewhere: thumbnails and the rest of the program come first.
  await new Promise(resolve => setTimeout(resolve, 3000))
  const begun = performance.now()
  document.querySelector<HTMLElement>('.pane-rail [aria-label="Comments"]')!.click()
  while (!document.querySelector('.comment-row')) await frame()
  const firstMs = performance.now() - begun
  // Both times count from the click, so `openMs` includes `firstMs`.
  while (!document.querySelector('.pane-header h2')!.textContent!.includes('(')) await frame()
  const openMs = performance.now() - begun
  const list = document.querySelector('.comments-list')!
  const framesMs: number[] = []
  for (let step = 0; step < 240; step++) {
    const before = performance.now()
    // 240 steps of 120 pixels ask for 28,800 pixels in all; the browser clamps `scrollTop` at the
    // end of the list.
    list.scrollTop += 120
    await frame()
    framesMs.push(performance.now() - before)
  }
  return { firstMs, openMs, framesMs }
}

export async function comments(bench: Bench): Promise<Figure[]> {
  const file = join(bench.folder, 'reviewed.pdf')
  writeFileSync(file, await reviewedPdf())
  const shapes = join(bench.folder, 'shapes.pdf')
  writeFileSync(shapes, await shapesPdf())
  const { firstMs, openMs, framesMs } = await bench.withProgram(file, ({ page }) =>
    page.evaluate(openAndScroll)
  )
  // The awaits in this array run one after the other, so the two measurements of adding don't
  // compete for the processor.
  return [
    {
      name: `Comments pane, ${PAGES * PER_PAGE} comments`,
      value: ms(openMs),
      beside: `the first rows after ${ms(firstMs)}`
    },
    {
      name: 'a frame while it scrolls',
      value: ms(median(framesMs)),
      beside: `95 in 100 within ${ms(percentile(framesMs, 0.95))}`
    },
    ...(await adding(bench, shapes, 'to 50,000 shapes')),
    ...(await withCorpus('long/linearized_with_object_streams.pdf', path =>
      adding(bench, path, 'to a long document')
    ))
  ]
}
