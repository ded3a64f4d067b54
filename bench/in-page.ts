// What is measured inside the page. The browser gets each function by itself, so none may use
// anything from outside its own body.
import type { AppStore } from '../page/core/app'
import type { Doc } from '../page/core/document/doc'

declare global {
  interface Window {
    __vellumora: AppStore
    __vellumoraMods: {
      search: { runSearch(doc: Doc, query: string): Promise<void>; clearSearch(doc: Doc): void }
    }
  }
}

/** The time, in milliseconds since 1970, at which the window showed its first page. */
export function firstPageDrawn(): Promise<number> {
  return new Promise(resolve => {
    const look = () => {
      const [mark] = performance.getEntriesByName('first-page')
      if (mark) resolve(performance.timeOrigin + mark.startTime)
      else setTimeout(look, 5)
    }
    look()
  })
}

export async function open(path: string): Promise<void> {
  await window.__vellumora.openPath(path)
  while (!document.querySelector('.page:not([data-blank])'))
    await new Promise(done => setTimeout(done, 20))
}

/** Milliseconds from asking for a file to its first page on screen. */
export async function openAndClose(path: string): Promise<number> {
  const app = window.__vellumora
  const asked = performance.now()
  const opening = app.openPath(path)
  while (!document.querySelector('.page:not([data-blank])'))
    await new Promise(done => requestAnimationFrame(done))
  const took = performance.now() - asked
  await app.closeDoc((await opening)!, false)
  await new Promise(done => setTimeout(done, 300))
  return took
}

/** Milliseconds for a page: the mean of the first ones, asked for two at a time as the viewer does. */
export async function drawPages(count: number): Promise<number> {
  const doc = window.__vellumora.doc!
  const pages = Math.min(count, doc.count)
  const asked = performance.now()
  let next = 0
  const drawOn = async () => {
    while (next < pages) {
      const options = { scale: 150 / 72, annots: true }
      const { bmp } = await doc.engine.call('bitmap', doc.id, next++, options)
      bmp.close()
    }
  }
  await Promise.all([drawOn(), drawOn()])
  return (performance.now() - asked) / pages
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

/** Milliseconds between frames until the window gets "bench-end", and how many lacked a page. */
export function watchFrames(): Promise<{ frames: number[]; undrawn: number }> {
  return new Promise(resolve => {
    const frames: number[] = []
    const { top, bottom } = document.querySelector('.viewer')!.getBoundingClientRect()
    let undrawn = 0
    let last = performance.now()
    let ended = false
    addEventListener('bench-end', () => (ended = true), { once: true })
    const frame = (now: number) => {
      frames.push(now - last)
      last = now
      const isMissing = [...document.querySelectorAll('.page[data-blank]')].some(page => {
        const rect = page.getBoundingClientRect()
        return rect.bottom > top && rect.top < bottom
      })
      if (isMissing) undrawn++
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
  const { runSearch, clearSearch } = window.__vellumoraMods.search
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

  const undone: number[] = []
  for (let run = 0; run < 5; run++) {
    await doc.addAnnot(0, { ...square, id: crypto.randomUUID() })
    const begun = performance.now()
    await doc.undo()
    undone.push(performance.now() - begun)
  }
  rows.push({ name: 'Undoing a comment', times: undone })

  const fields = await Promise.all(
    Array.from({ length: 20 }, (_, i) =>
      engine.call('createField', id, 0, {
        id: '',
        type: 20,
        pageIndex: 0,
        rect: { ...rect, origin: { x: 60, y: 60 + i * 24 } },
        fontFamily: 4,
        fontSize: 12,
        fontColor: '#000000',
        field: { type: 6, name: `bench${i}`, flag: 0, value: '' }
      })
    )
  )
  rows.push(
    await measure('Filling in a field', fields.length, run =>
      engine.call('setField', id, 0, fields[run]!, { kind: 'text', text: `Answer ${run}` })
    ),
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
      engine.call(
        'movePages',
        id,
        [...Array(Math.min(10, doc.count - 1)).keys()].map(i => doc.count - 1 - i),
        0
      )
    ),
    await measure('Saving', 3, () => engine.call('save', id, {}))
  )
  return rows
}
