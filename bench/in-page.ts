// What is measured inside the page. The browser gets each function by itself, so none may use
// anything from outside its own body.
import type { AppStore } from '../page/core/app'
import type { Doc } from '../page/core/document/doc'
import type { PageCanvas } from '../page/core/document/doc-view'

/** The automation properties that are used here, and what `definePresented` adds. */
interface Driven {
  __vellumoraGo(doc: Doc, page: number): void
  __vellumoraSave(doc: Doc): Promise<unknown>
  __vellumoraCmds: { run(id: string): unknown }
  __vellumoraMods: {
    canvases: typeof import('../page/viewer/drawing/canvases')
    search: typeof import('../page/viewer/search/search')
  }
  /** The time at which the screen shows what has been changed so far. */
  presented(): Promise<number>
  /** Whether every page in view has a picture with a pixel for each of the screen's. */
  isSharp(): boolean
}

declare global {
  interface Window {
    __vellumora: AppStore
  }
}
declare const self: Driven

export function definePresented(): void {
  // The browser tells when a text was presented, but not a canvas: so a dot goes with the frame.
  self.presented = () =>
    new Promise(resolve => {
      const dot = document.createElement('div')
      dot.textContent = '.'
      dot.setAttribute('elementtiming', 'bench')
      dot.style.cssText = 'position: fixed; top: 0; left: 0; z-index: 9999; contain: content'
      const observer = new PerformanceObserver(entries => {
        observer.disconnect()
        dot.remove()
        resolve(entries.getEntries()[0]!.startTime)
      })
      observer.observe({ type: 'element' })
      document.body.append(dot)
    })
  self.isSharp = () => {
    const view = document.querySelector('.viewer')?.getBoundingClientRect()
    const inView = [...document.querySelectorAll('.page')].filter(page => {
      const { top, bottom } = page.getBoundingClientRect()
      return bottom > view!.top && top < view!.bottom
    })
    const isSharp = (page: Element) => {
      const picture = page.querySelector<HTMLElement>('.page-picture')
      // The old picture of a page that was turned is only good enough to wait with.
      if (!picture || picture.style.transform) return false
      const width = picture.querySelector('canvas')?.width ?? 0
      return width >= page.clientWidth * devicePixelRatio - 1
    }
    return inView.length > 0 && inView.every(isSharp)
  }
}

/** Milliseconds from asking for a file to its sharp first page on the screen. */
export async function openAndClose(path: string): Promise<number> {
  const app = window.__vellumora
  const asked = performance.now()
  const opening = app.openPath(path)
  while (!self.isSharp()) await new Promise(requestAnimationFrame)
  const took = (await self.presented()) - asked
  await app.closeDoc((await opening)!, false)
  await new Promise(done => setTimeout(done, 300))
  return took
}

/** Turns the first page time and again. Milliseconds until the screen shows it turned, and until it is sharp. */
export async function turnPage(count: number): Promise<{ turned: number[]; sharp: number[] }> {
  const doc = window.__vellumora.doc!
  const [turned, sharp]: number[][] = [[], []]
  for (let run = 0; run < count; run++) {
    while (!self.isSharp()) await new Promise(requestAnimationFrame)
    const asked = performance.now()
    const { rot } = doc.pages[0]!
    self.__vellumoraCmds.run('pages-rotate-cw')
    while (doc.pages[0]!.rot === rot) await new Promise(done => setTimeout(done, 1))
    await new Promise(requestAnimationFrame)
    turned.push((await self.presented()) - asked)
    while (!self.isSharp()) await new Promise(requestAnimationFrame)
    sharp.push((await self.presented()) - asked)
  }
  return { turned, sharp }
}

/**
 * Puts the first pages on the screen at 150 dpi, one after the other, on the viewer's canvases.
 * `timed`: answers the milliseconds from each request to its presented frame.
 */
export async function showPages(count: number, timed: boolean): Promise<number[]> {
  const doc = window.__vellumora.doc!
  const { withPixels, pageCanvas } = self.__vellumoraMods.canvases
  const holder = document.body.appendChild(document.createElement('div'))
  holder.style.cssText = 'position: fixed; inset: 0; z-index: 999; contain: strict'
  const times: number[] = []
  let shown: PageCanvas | undefined
  for (let page = 0; page < count; page++) {
    const asked = performance.now()
    const options = { scale: 150 / 72, annots: true, forms: true }
    const canvas = await withPixels(doc, page, options, pageCanvas)
    shown?.close()
    shown = holder.appendChild(canvas)
    if (timed) times.push((await self.presented()) - asked)
    else await new Promise(requestAnimationFrame)
  }
  shown?.close()
  holder.remove()
  return times
}

/** Milliseconds from going to a far page until it is sharp on the screen. */
export async function jump(count: number): Promise<number[]> {
  const doc = window.__vellumora.doc!
  const times: number[] = []
  for (let run = 1; run <= count; run++) {
    await new Promise(done => setTimeout(done, 500))
    const asked = performance.now()
    self.__vellumoraGo(doc, (run * 47) % doc.count)
    do await new Promise(requestAnimationFrame)
    while (!self.isSharp())
    times.push((await self.presented()) - asked)
  }
  return times
}

/** Goes to the first page; answers where the pointer turns the wheel, and how far 100 pages reach. */
export async function prepareScrolling(): Promise<{ x: number; y: number; height: number }> {
  const viewer = document.querySelector('.viewer')!
  viewer.scrollTop = 0
  await new Promise(done => setTimeout(done, 1500))
  const { x, y, width, height } = viewer.getBoundingClientRect()
  const pages = Math.min(1, 100 / window.__vellumora.doc!.count)
  return { x: x + width / 2, y: y + height / 2, height: viewer.scrollHeight * pages }
}

/** Milliseconds between frames until the window gets "bench-end", and how many lacked a sharp page. */
export function watchFrames(): Promise<{ frames: number[]; undrawn: number }> {
  return new Promise(resolve => {
    const frames: number[] = []
    let undrawn = 0
    let last = performance.now()
    let ended = false
    addEventListener('bench-end', () => (ended = true), { once: true })
    const frame = (now: number) => {
      frames.push(now - last)
      last = now
      if (!self.isSharp()) undrawn++
      if (ended) resolve({ frames, undrawn })
      else requestAnimationFrame(frame)
    }
    requestAnimationFrame(frame)
  })
}

export function endWatching(): void {
  dispatchEvent(new Event('bench-end'))
}

/** Milliseconds of what people do all day; each row several times over. */
export async function everydayWork(): Promise<{ name: string; times: number[] }[]> {
  const app = window.__vellumora
  const { runSearch, clearSearch } = self.__vellumoraMods.search
  const doc = app.doc!
  const { engine, id } = doc
  const measure = async (name: string, runs: number, work: (run: number) => unknown) => {
    const times: number[] = []
    for (let run = 0; run < runs; run++) {
      const begun = performance.now()
      await work(run)
      times.push(performance.now() - begun)
    }
    return { name, times }
  }
  const rect = { origin: { x: 60, y: 60 }, size: { width: 120, height: 20 } }
  const square = { id: '', type: 5, pageIndex: 0, rect, strokeColor: '#c00000', strokeWidth: 1 }
  const rows = [
    await measure('Redraw of the whole window', 50, () => {
      app.now()
      return document.body.offsetHeight
    }),
    await measure(`Search through ${doc.count} pages`, 1, () => runSearch(doc, 'reach')),
    await measure('Listing the annotations of a page', 50, run =>
      engine.call('annots', id, run % doc.count)
    )
  ]
  clearSearch(doc)

  const undoing = async (name: string, change: () => Promise<unknown>) => {
    const times: number[] = []
    for (let run = 0; run < 5; run++) {
      await change()
      const begun = performance.now()
      await doc.undo()
      times.push(performance.now() - begun)
    }
    return { name, times }
  }
  const paint = () =>
    engine.call('addRect', id, 0, { rect: { x: 60, y: 60, w: 90, h: 20 }, fill: '#c00000' })
  rows.push(
    await undoing('Undoing a comment', () =>
      doc.addAnnot(0, { ...square, id: crypto.randomUUID() })
    ),
    await undoing('Undoing a change of content, from a snapshot', () =>
      doc.change('Paint', paint, [0])
    )
  )

  const pages = [...Array(doc.count).keys()]
  rows.push(
    await measure('Setting a paragraph', 10, run =>
      engine.call('typeset', id, run % doc.count, {
        x: 60,
        y: 100,
        width: 300,
        size: 11,
        text: 'A paragraph of some length that has to be broken into lines. '.repeat(8)
      })
    ),
    await measure('Moving ten pages to the front', 5, () =>
      engine.call('reorderPages', id, [...pages.slice(-10), ...pages.slice(0, -10)])
    )
  )

  const saves: number[] = []
  for (let run = 0; run < 3; run++) {
    await doc.change('Paint', paint, [0])
    const begun = performance.now()
    await self.__vellumoraSave(doc)
    if (doc.dirty) throw new Error('The document was not saved.')
    saves.push(performance.now() - begun)
  }
  rows.push({ name: 'Saving to the disk', times: saves })
  return rows
}
