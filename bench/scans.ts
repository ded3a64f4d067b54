// Straightening and cleaning real scans, and Group 4 data as other programs decode it.
import { spawnSync } from 'node:child_process'
import { readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { PDFDocument } from '@cantoo/pdf-lib'
import type { Page } from 'puppeteer-core'
import { encodeG4 } from '../engine/scans/g4'
import { type Bench, type Figure, ms, withCorpus } from './kit'

export async function scans(bench: Bench): Promise<Figure[]> {
  return [
    ...(await withCorpus('scans/skew.pdf', file => straightening(bench, file))),
    ...(await withCorpus('scans/ccitt.pdf', file => cleaning(bench, file))),
    ...(await withCorpus('scans/ccitt.pdf', file => groupFour(bench, file)))
  ]
}

/** From starting the work until its notice shows. */
async function timed(page: Page, start: () => Promise<unknown>): Promise<string> {
  const started = performance.now()
  await start()
  await page.waitForFunction('__vellumora.toasts.some(toast => toast.kind === "ok")')
  return ms(performance.now() - started)
}

const run = (page: Page, command: string) => page.evaluate(`void __vellumoraCmds.run('${command}')`)

function straightening(bench: Bench, file: string): Promise<Figure[]> {
  return bench.withProgram(file, async ({ page }) => {
    const skew = () =>
      page.evaluate(async () => {
        const { engine, id } = window.__vellumora.doc!
        return `${(await engine.call('pageSkew', id, 0)).angle}°`
      })
    const before = await skew()
    const time = await timed(page, () => run(page, 'pages-straighten'))
    return [
      { name: 'skew after straightening', value: await skew(), beside: `${before} before; ${time}` }
    ]
  })
}

function cleaning(bench: Bench, file: string): Promise<Figure[]> {
  return bench.withProgram(file, async ({ page }) => {
    await run(page, 'scan-clean')
    const button = await page.waitForSelector('.modal .button-main')
    const value = await timed(page, () => button!.click())
    const size = await page.evaluate(async () => (await window.__vellumora.doc!.saveBytes()).length)
    const beside = `${size} bytes, ${statSync(file).size} before`
    return [{ name: 'cleaning a bilevel page of 300 dpi', value, beside }]
  })
}

async function groupFour({ folder }: Bench, file: string): Promise<Figure[]> {
  /** The file that the program writes; null when it isn't installed. */
  const made = (name: string, program: string, ...args: string[]) =>
    spawnSync(program, args, { cwd: folder }).error ? null : readFileSync(join(folder, name))
  const pbm = made('scan-000.pbm', 'pdfimages', file, 'scan')
  if (!pbm) return [{ name: 'Group 4', value: 'skipped', beside: 'pdfimages is not installed' }]
  const [w = 0, h = 0] = pbm.toString('latin1', 3, 20).split(/\s/).map(Number)
  const stride = Math.ceil(w / 8)
  const pixels = (rows: Uint8Array) =>
    new Uint8Array(w * h).map((_, i) => {
      const x = i % w
      return (rows[Math.floor(i / w) * stride + (x >> 3)]! >> (7 - (x & 7))) & 1
    })
  const bits = pixels(pbm.subarray(-stride * h))
  const started = performance.now()
  const data = encodeG4(bits, w, h)
  const time = ms(performance.now() - started)

  writeFileSync(join(folder, 'g4.pdf'), await faxPdf(data, w, h))
  const poppler = made('g4-000.pbm', 'pdfimages', 'g4.pdf', 'g4')?.subarray(-stride * h)
  writeFileSync(join(folder, 'page.g4'), data)
  made('fax.tif', 'fax2tiff', '-4', '-M', '-X', String(w), '-o', 'fax.tif', 'page.g4')
  // The rows of an uncompressed TIFF follow its header of 8 bytes.
  const tiff = made('raw.tif', 'tiffcp', '-c', 'none', '-f', 'msb2lsb', 'fax.tif', 'raw.tif')
  const wrong = (rows?: Uint8Array) =>
    rows ? String(pixels(rows).filter((bit, i) => bit !== bits[i]).length) : 'skipped'
  return [
    { name: `Group 4 of ${w} by ${h} pixels`, value: time, beside: `${data.length} bytes` },
    { name: '  wrong pixels in poppler', value: wrong(poppler) },
    { name: '  wrong pixels in libtiff', value: wrong(tiff?.subarray(8)) }
  ]
}

async function faxPdf(data: Uint8Array, w: number, h: number): Promise<Uint8Array> {
  const doc = await PDFDocument.create()
  const { context } = doc
  const image = context.stream(data, {
    Subtype: 'Image',
    Width: w,
    Height: h,
    ColorSpace: 'DeviceGray',
    BitsPerComponent: 1,
    Filter: 'CCITTFaxDecode',
    DecodeParms: { K: -1, Columns: w, Rows: h }
  })
  const { node } = doc.addPage()
  const name = node.newXObject('Im', context.register(image))
  node.addContentStream(context.register(context.stream(`500 0 0 700 0 0 cm ${name} Do`)))
  return doc.save()
}
