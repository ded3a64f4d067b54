// What each kind of step does to a document that nobody watches. It is the work of the button with the
// same name, without its questions and notices.
import { ALL_PERMS, PERM } from '../../../common/permissions'
import { stampCorners } from '../../comments/stamps/placing'
import { drawStamp } from '../../comments/stamps/standard-stamps'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { mustHaveFilePages } from '../../core/document/file-pages'
import { allPages } from '../../core/document/page-selection'
import { mayBreakSignatures, mustAllow } from '../../core/document/permissions'
import { noneUnread, pagesText, unreadNotes } from '../../core/document/unread-pages'
import { Refusal } from '../../core/errors'
import { freePath, writeNew } from '../../core/files/results'
import type { Job } from '../../core/job'
import { basename, fmtBytes, parseRanges, plural, rangesText, stripExt } from '../../core/util'
import { velm } from '../../core/velm'
import { batesNumber } from '../../pages/marks/fill-ins'
import { besideMarks, freeSlots, markedAreas } from '../../pages/marks/free-places'
import { EVERY_PAGE, NO_SLOTS, SLOTS, type StampSpec } from '../../pages/marks/mark-specs'
import { applyMark, applyTextStamp } from '../../pages/marks/page-marks'
import { removePages, rotate } from '../../pages/organize/page-ops'
import { partsOfPages, writeParts } from '../../pages/organize/splitting'
import { writeDescription } from '../../pages/properties/extras'
import { cleanPictures, crookedPages, level } from '../../pages/scans/clean-up'
import { setInitialView } from '../../pages/structure/opening-view'
import { blankOf, pageStats } from '../../pages/tools/page-sets'
import { lastPrinter, printerDefaults } from '../../print/paper/options'
import { isStopped, printDoc } from '../../print/paper/printing'
import { becomeOwner, setPassword, takeOffPassword } from '../../protect/passwords/security'
import {
  applyChosen,
  leftOnPages,
  type Mark,
  redactionMarks
} from '../../protect/redaction/applying'
import { countOf, findForRedaction } from '../../protect/redaction/finding'
import { markedWords } from '../../protect/redaction/marked-words'
import { markFound } from '../../protect/redaction/marking'
import { searchOf } from '../../protect/redaction/patterns'
import { placesOfMentions, sanitize } from '../../protect/sanitizing/sanitize'
import { exportBytes } from '../export/export-bytes'
import { linkTo } from '../export/export-doc'
import { EXPORT_DEFAULTS, EXPORTS } from '../export/kinds'
import { ocrDoc } from '../ocr/ocr-doc'
import { scannedPages } from '../ocr/scanned-pages'
import { flattenDoc, grayscaleDoc, keptColors, reduceSize, SIZE_LEVELS } from '../reduce/reduce'
import { nameFrom, today } from './names'
import { kindOf, type RecipeStep, type StepChoices, type StepId } from './step-kinds'

/** What the steps of one file know and leave behind. */
export interface StepContext {
  name: string
  /** The file's number in the run, from 1. */
  n: number
  outDir: string
  pattern: string
  /** The paths of the files that its steps have written. */
  written: string[]
  nextBates: number
  /** Its pages have been through text recognition, so those without text have none. */
  recognized?: boolean
  /** What must not be in the file any more. */
  redacted: RegExp[]
  printed?: boolean
  /** Sentences about what somebody should look at before the results are passed on. */
  doubts: string[]
}

interface Work<Choices> {
  doc: Doc
  choices: Choices
  context: StepContext
  job: Job
}

/** Does the step and answers what came of it, in a few words. */
export async function runStep(
  doc: Doc,
  step: RecipeStep,
  context: StepContext,
  job: Job
): Promise<string> {
  const kind = kindOf(step.action)
  if (!kind) throw new Refusal('Vellumora does not know that step.')
  if (!ON_ANY_FORM.has(kind.id)) mustHaveFilePages(doc, 'form')
  const run = STEPS[kind.id] as (work: Work<object>) => Promise<string>
  return run({ doc, choices: { ...kind.defaults, ...step.o }, context, job })
}

/** These don't mind that the pages of some forms are only placeholders. */
const ON_ANY_FORM: ReadonlySet<StepId> = new Set(['properties', 'open-view', 'password', 'decrypt'])

/** Marks single words for translators, who would take them for code. */
const said = (word: string) => word

const STEPS: { [Id in StepId]: (work: Work<StepChoices[Id]>) => Promise<string> } = {
  async rotate({ doc, choices: { quarter } }) {
    if (quarter % 4 === 0) return 'pages stay as they are'
    await rotate(doc, allPages(doc), quarter)
    return said('turned')
  },

  async 'keep-pages'({ doc, choices: { range } }) {
    const kept = new Set(parseRanges(range, doc.count))
    if (!kept.size) throw new Refusal(`No pages ${range} in this file`)
    const others = allPages(doc).filter(page => !kept.has(page))
    if (others.length) await removePages(doc, others)
    return `kept ${plural(kept.size, 'page')}`
  },

  async 'delete-blank'({ doc, job }) {
    const pages = allPages(doc)
    const blank = blankOf(pages, await pageStats(doc, pages, job.step), false)
    if (blank.length === doc.count) return 'all pages are blank, so none was deleted'
    if (!blank.length) return 'no blank pages'
    await removePages(doc, blank, 'Delete blank pages')
    return `${plural(blank.length, 'blank page')} deleted`
  },

  async straighten({ doc, job }) {
    const crooked = await crookedPages(doc, allPages(doc), job)
    const turned = crooked.length ? await level(doc, crooked, job) : []
    return turned.length ? said(`${turned.length} straightened`) : 'no crooked pages'
  },

  async 'clean-scans'({ doc, choices, job }) {
    const { count, spared } = await cleanPictures(doc, allPages(doc), choices, job)
    const left = spared && `${plural(spared, 'scan')} left as before, or print would be lost`
    if (!count) return left || 'no scanned pictures'
    return left ? `${said('cleaned')}, ${left}` : said('cleaned')
  },

  async split({ doc, choices, context, job }) {
    mustAllow(doc, 'copy')
    const { pattern, name, n, outDir, written } = context
    const lists = partsOfPages(doc.count, Math.max(1, Math.trunc(choices.every)))
    const parts = lists.map((pages, i) => ({
      pages,
      name: `${nameFrom(pattern, name, n, i + 1)}.pdf`
    }))
    await writeParts(doc, parts, outDir, job, written)
    return plural(parts.length, 'file') + unprotected(doc)
  },

  async watermark({ doc, choices: { text, color, opacity }, job }) {
    const look = {
      font: 'Helvetica-Bold',
      size: 60,
      fit: true,
      color,
      scale: 50,
      opacity: opacity / 100,
      angle: 45
    }
    const place = { layout: 'center', behind: false, pages: EVERY_PAGE } as const
    await applyMark(doc, { kind: 'watermark', source: 'text', text, ...look, ...place }, job)
    return said('watermarked')
  },

  async numbers({ doc, choices: { format, where }, context, job }) {
    if (!format.trim()) return 'no text to add'
    const slots = { ...NO_SLOTS, [where]: format }
    const spec: StampSpec = { ...STAMP, slots, kind: 'numbers' }
    return plural(await addText(doc, spec, 'Add page numbers', context, job), 'page')
  },

  async 'header-footer'({ doc, choices, context, job }) {
    const slots = { ...choices }
    for (const slot of SLOTS) slots[slot] = slots[slot].replaceAll('{file}', () => context.name)
    if (SLOTS.every(slot => !slots[slot].trim())) return 'no text to add'
    const spec: StampSpec = { ...STAMP, slots, kind: 'header' }
    return plural(await addText(doc, spec, 'Add header and footer', context, job), 'page')
  },

  async bates({ doc, choices: { prefix, digits }, context, job }) {
    const bates = { prefix, suffix: '', start: context.nextBates, digits }
    const usual = { ...NO_SLOTS, br: '{bates}' }
    const spec: StampSpec = { ...STAMP, slots: usual, bates, sub: 'BatesN', kind: 'bates' }
    const count = await addText(doc, spec, 'Add Bates numbers', context, job)
    context.nextBates += count
    return `${batesNumber(bates)} to ${batesNumber(bates, count - 1)}`
  },

  async stamp({ doc, choices: { text, color, where }, job }) {
    const all = allPages(doc)
    const pages = { all, last: all.slice(-1), first: all.slice(0, 1) }[where]
    const shown = text.trim().toUpperCase() || 'APPROVED'
    const { data, w, h } = await drawStamp({ id: 'recipe', text: shown, color })
    const stamp = { name: 'recipe', data, mime: 'image/png', w, h, label: text } as const
    await stampCorners(doc, pages, stamp, job, await markedAreas(doc, pages))
    return `stamped ${plural(pages.length, 'page')}`
  },

  async compress({ doc, choices: { level }, job }) {
    await mayBreakSignatures(doc)
    const { ppi, quality } = SIZE_LEVELS[level] ?? SIZE_LEVELS.medium
    const { before, after } = await reduceSize(doc, { ppi, quality, meta: false }, job)
    const [from, to] = [fmtBytes(before), fmtBytes(after)]
    return after < before && from !== to ? `${from} to ${to}` : 'already small'
  },

  async ocr({ doc, context, job }) {
    const langs = [app.settings.ocrLang || 'eng']
    const options = { pages: allPages(doc), langs, skipText: true, dpi: 300 }
    const { words, done, skipped } = await ocrDoc(doc, options, job)
    context.recognized = true
    if (skipped === done) return 'the pages have text already'
    return `${plural(words, 'word')} recognized`
  },

  async grayscale({ doc, job }) {
    const report = await grayscaleDoc(doc, job)
    const kept = keptColors(report)
    if (kept) return `grayscale, except for ${kept}`
    return report.hadColor ? 'grayscale' : 'no color to convert'
  },

  async flatten({ doc }) {
    const { count, kept } = await flattenDoc(doc)
    if (kept) return `${said('flattened')}, except for ${plural(kept, 'comment')}`
    return count ? said('flattened') : 'nothing to flatten'
  },

  async 'remove-comments'({ doc }) {
    const remove = () => doc.engine.call('removeAllComments', doc.id)
    const count = await doc.change('Remove comments', remove, 'all', 'annotate')
    return count ? `${plural(count, 'comment')} removed` : 'no comments'
  },

  async properties({ doc, choices, context: { name } }) {
    const values: Record<string, string> = { '{name}': stripExt(name), '{date}': today() }
    const filled = Object.entries(choices)
      .filter(([, text]) => text)
      .map(([key, text]) => [key, text.replace(/\{(name|date)\}/g, token => values[token]!)])
    if (!filled.length) return 'no properties to set'
    await writeDescription(doc, Object.fromEntries(filled))
    return 'properties set'
  },

  async 'open-view'({ doc, choices: { pane, fit } }) {
    const window = { fullScreen: false, hideToolbar: false, hideMenubar: false, center: false }
    await setInitialView(doc, { pane, fit, layout: 'default', page: 0, title: true, ...window })
    return 'opening view set'
  },

  async redact({ doc, choices: { pattern, words }, context, job }) {
    const list =
      pattern === 'words'
        ? { words: words.split(',').join('\n'), pats: [], custom: '' }
        : { words: '', pats: [pattern], custom: '' }
    const search = searchOf(list, { matchCase: false, wholeWords: false })
    if (!search) return 'nothing found'
    const { found, unread, unseen } = await findForRedaction(doc, search, job)
    const { failed, withoutText, unclear, withPictures } = unread
    // Nobody looks at the result, and the words may stand on just those pages.
    if (failed.length) throw new Refusal(unreadNotes({ ...noneUnread(), failed }).join(' '))
    if (withoutText.length && !context.recognized)
      throw new Refusal(
        `There is no text to search on ${pagesText(withoutText)}. Add the step “Recognize text (OCR)” before this one.`
      )
    if (withoutText.length)
      context.doubts.push(
        `No text was recognized on ${pagesText(withoutText)}. Look there yourself.`
      )
    context.doubts.push(...unreadNotes({ ...noneUnread(), unclear, withPictures }))
    const texts = [...(pattern === 'words' ? words.split(',') : []), ...unseen]
    const typed = texts.map(contents => ({ contents }))
    const wanted = markedWords(typed.map(annot => ({ annot })))
    const elsewhere = wanted && (await placesOfMentions(doc, wanted, job, false))
    if (!found.length && !elsewhere?.places.length) {
      if (elsewhere?.sealed.length) context.redacted.push(wanted!)
      return 'nothing found'
    }
    await mayBreakSignatures(doc)
    const marks: Mark[] = []
    if (found.length) {
      await markFound(doc, found, job)
      const pages = new Set(found.map(({ page }) => page))
      marks.push(...(await redactionMarks(doc)).filter(({ page }) => pages.has(page)))
      const { showing } = await applyChosen(doc, marks, [], null, job)
      if (showing.length) context.doubts.push(leftOnPages(showing))
    }
    const mentions = markedWords([...marks, ...typed.map(annot => ({ annot }))])
    if (mentions) {
      await sanitize(doc, { mentions }, job)
      context.redacted.push(mentions)
    }
    if (!found.length) return 'nothing found on the pages, but elsewhere in the file'
    return `${found.reduce((sum, result) => sum + countOf(result), 0)} redacted`
  },

  async sanitize({ doc, job }) {
    const all = { meta: true, attachments: true, scripts: true, layers: true }
    return (await sanitize(doc, all, job)).length ? said('cleaned') : 'no hidden information'
  },

  async password({ doc, choices: { password } }) {
    await becomeOwner(doc, 'Changing security')
    await setPassword(doc, { user: password, owner: password, perms: ALL_PERMS & ~PERM.modify })
    return said('protected')
  },

  async decrypt({ doc }) {
    if (doc.protection.lock)
      throw new Refusal('This PDF is encrypted for people, and has no password to remove.')
    if (!doc.info!.encrypted) return 'there was none'
    await takeOffPassword(doc)
    return 'passwords removed'
  },

  async export({ doc, choices: { kind }, context, job }) {
    const { pattern, name, n, outDir, written } = context
    const base = nameFrom(pattern, name, n)
    const options = { ...EXPORT_DEFAULTS, multiTiff: false, pages: allPages(doc) }
    const pictures: [name: string, png: Uint8Array][] = []
    const folder = await freePath(outDir, `${base}_files`)
    const unread = noneUnread()
    const files = await exportBytes(doc, kind, options, job, unread, async (name, png) => {
      pictures.push([name, png])
      return linkTo(basename(folder), name)
    })
    job.signal.throwIfAborted()
    context.doubts.push(...unreadNotes(unread))
    if (pictures.length) await velm.mkdir(folder)
    for (const [name, png] of pictures) await writeNew(folder, name, png)
    for (const { name: given, data } of files) {
      const extension = /\.[^.]+$/.exec(given)?.[0] ?? `.${EXPORTS[kind].extension}`
      const suffix = files.length > 1 ? stripExt(given).slice(stripExt(doc.name).length) : ''
      written.push(await writeNew(outDir, base + suffix + extension, data))
    }
    const scans =
      kind === 'images' || context.recognized
        ? []
        : await scannedPages(doc, allPages(doc), job.signal)
    const lacking = scans.length
      ? `, without the text of scanned ${scans.length === 1 ? 'page' : 'pages'} ${rangesText(scans)}`
      : ''
    return `${plural(files.length, 'file')} saved${lacking}${unprotected(doc)}`
  },

  async print({ doc, context, job }) {
    const options = { ...printerDefaults(lastPrinter()), dialog: false }
    const sheets = await printDoc(doc, options, job)
    context.printed = true
    const sent = plural(sheets, 'sheet')
    return (await isStopped(options.printer))
      ? `${sent} waiting, because the printer is stopped`
      : `${sent} printed`
  }
}

const STAMP = {
  font: 'Helvetica',
  size: 10,
  color: '#000000',
  margins: { t: 30, b: 30, l: 54, r: 54 },
  start: 1,
  pages: EVERY_PAGE,
  mirror: false
}

/** Nobody looks at the pages, and text on top of a footer or of another step's marks can't be read. */
async function addText(
  doc: Doc,
  spec: StampSpec,
  label: string,
  { doubts }: StepContext,
  job: Job
): Promise<number> {
  const { slots, isTaken } = await freeSlots(doc, spec, [], job.signal)
  const placed = await besideMarks(doc, { ...spec, slots })
  if (isTaken) doubts.push('On some pages, the new text stands where something was already.')
  return applyTextStamp(doc, placed, label, [], job)
}

const unprotected = ({ info }: Doc) => (info?.encrypted ? ', not protected like the original' : '')
