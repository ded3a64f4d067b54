// Bundling files of any kind into a new PDF whose cover pages list them.
import type { BundledFile } from '../../../engine/document/portfolio'
import { app } from '../../core/app'
import { type Engine, withEngine } from '../../core/document/engine-client'
import { blankPdf } from '../../core/files/blank'
import { openUnsaved, pdfFileName } from '../../core/files/results'
import { type Job, runJob } from '../../core/job'
import { basename, fmtBytes, mimeOf, PAPER, plural } from '../../core/util'
import { velm } from '../../core/velm'
import { showPane } from '../../viewer/panes/pane-header'
import { uniqueNames } from './attached-files'

const ID = 'portfolio'
const [WIDTH, HEIGHT] = PAPER.Letter
const LEFT = 54
const SIZES_LEFT = 480
const LINE = 18
/** Baselines, from the top of the page. */
const TOP = { title: 72, summary: 96, firstList: 132, laterLists: 52, lowest: 732 }
const LONGEST_NAME = 70

export async function bundleChosenFiles(): Promise<void> {
  const paths = await velm.openDialog({ title: 'Files to bundle', multi: true })
  if (!paths.length) return
  const typed = await app.prompt('Bundle files', 'Title for the cover page:', 'Files')
  if (typed === null) return
  const title = typed.trim() || 'Files'
  const { bytes, unshown } = await runJob('Bundling', job => makePortfolio(paths, title, job))
  if (await openUnsaved(bytes, pdfFileName(title.replace(/[\\/:*?"<>|]+/g, '_'))))
    showPane('attachments')
  if (unshown.length)
    app.toast(
      `No font on this computer has every character of “${unshown[0]}”${unshown.length > 1 ? ` and ${unshown.length - 1} more` : ''}, so the cover page shows “?” in their place. The files inside keep their names.`,
      'info',
      undefined,
      9000
    )
}

/** `unshown` has the texts of the cover with a character that no font has. */
export async function makePortfolio(
  paths: string[],
  title: string,
  job?: Job
): Promise<{ bytes: Uint8Array; unshown: string[] }> {
  const unique = uniqueNames()
  const files: BundledFile[] = []
  for (const path of paths) {
    job?.step(files.length, paths.length + 1)
    const name = unique(basename(path))
    const modified = new Date((await velm.stat(path))?.mtimeMs || Date.now())
    files.push({ name, mime: mimeOf(name), data: await velm.readFile(path), modified })
  }
  job?.step(paths.length, paths.length + 1)
  const lists = paginate(files)
  // Compressing large files is one long step, which only the engine's end cuts short.
  return withEngine(async engine => {
    await engine.call('open', ID, await blankPdf(WIDTH, HEIGHT, lists.length), '')
    const unshown = await drawCover(engine, title, files.length, lists)
    await engine.call('bundleFiles', ID, title, files)
    return { bytes: await engine.call('save', ID), unshown }
  }, job?.signal)
}

/** The files of each page, each with its baseline. */
type Lists = { file: BundledFile; y: number }[][]

function paginate(files: BundledFile[]): Lists {
  const lists: Lists = [[]]
  let y = TOP.firstList
  for (const file of files) {
    if (y > TOP.lowest) {
      lists.push([])
      y = TOP.laterLists
    }
    lists.at(-1)!.push({ file, y })
    y += LINE
  }
  return lists
}

async function drawCover(engine: Engine, title: string, count: number, lists: Lists) {
  const unshown: string[] = []
  const draw = async (
    page: number,
    lines: { text: string; x: number; y: number }[],
    size: number,
    color: string,
    font = 'Helvetica'
  ) => {
    const add = (some: typeof lines) =>
      engine.call('addText', ID, page, { lines: some, font, size, color })
    const measure = (text: string) =>
      engine.call('typeset', ID, page, { x: 0, y: 0, text, font, size, measure: true })
    if (await hasGlyphs(add(lines))) return
    // A name that no font can show must not cost the user the whole bundle.
    for (const line of lines) {
      if (await hasGlyphs(add([line]))) continue
      unshown.push(line.text)
      let text = ''
      for (const char of line.text) text += (await hasGlyphs(measure(char))) ? char : '?'
      await add([{ ...line, text }])
    }
  }
  const summary = `${plural(count, 'file')} inside. Open the Attachments pane (the paper clip) to open or save them.`
  await draw(0, [{ text: title, x: LEFT, y: TOP.title }], 22, '#000000', 'Helvetica-Bold')
  await draw(0, [{ text: summary, x: LEFT, y: TOP.summary }], 10, '#595959')
  for (const [page, list] of lists.entries()) {
    const names = list.map(({ file, y }) => ({ text: shortened(file.name), x: LEFT, y }))
    const sizes = list.map(({ file, y }) => ({
      text: fmtBytes(file.data.length),
      x: SIZES_LEFT,
      y
    }))
    await draw(page, names, 11, '#000000')
    await draw(page, sizes, 10, '#666666')
  }
  return unshown
}

async function hasGlyphs(drawing: Promise<unknown>): Promise<boolean> {
  try {
    await drawing
    return true
  } catch (failure) {
    if ((failure as { code?: string }).code === 'no-glyph') return false
    throw failure
  }
}

function shortened(name: string): string {
  const characters = [...name]
  return characters.length > LONGEST_NAME
    ? `${characters.slice(0, LONGEST_NAME - 2).join('')}…`
    : name
}
