// Making a document smaller, grey or flat.
import type { GrayReport } from '../../../engine/colour/grayscale'
import type { FlattenedComments } from '../../../engine/types'
import { countedChange } from '../../core/document/counted-change'
import type { Doc } from '../../core/document/doc'
import { mustHaveFilePages } from '../../core/document/file-pages'
import { type Scratch, withScratch } from '../../core/document/scratch'
import type { Job } from '../../core/job'
import { listed } from '../../core/listed'
import { plural } from '../../core/util'
import { bwToG4 } from '../../pages/scans/clean-up'

/** `ppi` is the highest resolution that pictures keep, `quality` that of their JPEGs. */
export const SIZE_LEVELS = {
  high: {
    ppi: 200,
    quality: 0.85,
    label: 'High quality',
    text: 'Best quality: pictures stay sharp for printing.'
  },
  medium: {
    ppi: 150,
    quality: 0.72,
    label: 'Medium',
    text: 'Balanced: good for email and the web.'
  },
  low: {
    ppi: 96,
    quality: 0.55,
    label: 'Smallest',
    text: 'Smallest: fine on screen, rough when printed.'
  }
}

export interface CompressChoice {
  ppi: number
  quality: number
  /** Also remove the editing data that other programs store. */
  meta: boolean
}

/** Less would be reported as 0%, and isn't worth a changed file. */
const LEAST_GAIN = 0.005

/** On a copy: decoding one huge picture takes seconds, and only ending its engine stops that. */
async function onCopy<Result>(doc: Doc, job: Job, work: (copy: Scratch) => Promise<Result>) {
  const { bytes, password } = await doc.engine.call('workingFile', doc.id)
  return withScratch(bytes, password, job, work)
}

/**
 * One undo step, after which the file is written whole: ask about its signatures first. Answers the
 * file's sizes in bytes. A document that wouldn't get smaller stays as it is.
 */
export async function reduceSize(doc: Doc, { ppi, quality, meta }: CompressChoice, job: Job) {
  const before = (await doc.inTurn(() => doc.saveBytes())).length
  const noGain = new Error('The file would not get smaller.')
  const reduce = async () => {
    const bytes = await onCopy(doc, job, async copy => {
      const { engine, id, report } = copy
      // First, or a black-and-white scan would become a blurred JPEG that is larger than its Group 4.
      await bwToG4(copy, report)
      await engine.withProgress('compress', report, id, ppi, quality)
      if (meta) await engine.call('removePieceInfo', id)
      return engine.call('save', id, { rewrite: true })
    })
    const { length } = bytes
    if (length > (1 - LEAST_GAIN) * before) throw noGain
    const { password } = doc.protection
    await doc.engine.callT('replace', [bytes.buffer as ArrayBuffer], doc.id, bytes, password)
    doc.giveUpSignatures()
    return length
  }
  const after = await doc.change('Reduce file size', reduce).catch(failure => {
    if (failure !== noGain) throw failure
    return before
  })
  return { before, after }
}

/** A document without colour stays as it is, and so does what can't be converted. */
export async function grayscaleDoc(doc: Doc, job: Job): Promise<GrayReport> {
  mustHaveFilePages(doc, 'form')
  let found!: GrayReport
  const convert = async () => {
    const { report, bytes } = await onCopy(doc, job, async ({ engine, id, report }) => ({
      report: await engine.withProgress('grayscale', report, id),
      ...(await engine.call('workingFile', id))
    }))
    found = report
    if (report.hadColor) await doc.engine.callT('takeWorkingFile', [bytes.buffer], doc.id, bytes)
    return Number(report.hadColor)
  }
  await countedChange(doc, 'Convert to grayscale', convert, 'all')
  return found
}

/** What keeps its colours, in words; empty when nothing does. */
export function keptColors({ kept }: GrayReport): string {
  const names = {
    picture: 'picture',
    drawing: 'drawing',
    shading: 'color blend',
    spot: 'spot color'
  }
  return listed(
    Object.entries(names).flatMap(([kind, name]) => {
      const count = kept[kind as keyof typeof names]
      return count ? plural(count, name) : []
    }),
    ' and '
  )
}

/**
 * Answers how many comments and fields it were, and how many comments can't be drawn and so stay. Links, attached files and clips go on working, and redaction
 * marks stay marks: flattened, they would only look applied.
 */
export async function flattenDoc(doc: Doc): Promise<FlattenedComments> {
  mustHaveFilePages(doc, 'form')
  let kept = 0
  const count = await countedChange(doc, 'Flatten', async () => {
    const fields = await doc.engine.call('flattenFields', doc.id)
    const comments = await doc.engine.call('flattenComments', doc.id)
    kept = comments.kept
    return fields + comments.count
  })
  return { count, kept }
}
