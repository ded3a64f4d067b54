// Changing an open document to print colours or screen colours.
import type { ColorReport } from '../../../engine/colour/conversion'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { type Scratch, withScratch } from '../../core/document/scratch'
import { attempt, type Job, runJob } from '../../core/job'
import { type ColorSettings, colorOptions, colorSettings, rememberColors } from './profiles'

export type Direction = 'cmyk' | 'rgb'
export type ColorChoices = Omit<ColorSettings, 'recentProfiles'>

export async function askAndConvert(doc: Doc, to: Direction): Promise<void> {
  const choices = await app.dialog<ColorChoices>('color-convert', { doc, to })
  if (!choices) return
  await attempt(async () => {
    await rememberColors(choices)
    // Asked first, so that no question stands behind the busy box.
    await doc.mustEdit('modify')
    const report = await runJob('Changing colors', job => convertColors(doc, to, choices, job))
    const isClean = report.changed.length > 0 && !report.problems.length
    const text = noticeOf(report, to)
    app.toast(text, isClean ? 'ok' : 'info', undefined, Math.max(5000, text.length * 60))
  }, 'Vellumora could not change the colors.')
}

/** Thrown to take back a change that changed nothing, so that it leaves no undo step. */
class Unchanged {
  constructor(readonly report: ColorReport) {}
}

/** One undo step. Choices that aren't given are the remembered ones. */
export async function convertColors(
  doc: Doc,
  to: Direction,
  choices: Partial<ColorChoices>,
  job: Job
): Promise<ColorReport> {
  const { outputIntent, useOwn } = { ...colorSettings(), ...choices }
  const spec = { ...(await colorOptions(choices)), to, outputIntent, useOwn }
  // In an engine of its own: decoding one huge picture takes seconds, and only ending a worker stops it.
  const convert = async ({ engine, id, report: progress }: Scratch) => {
    const report = await engine.withProgress('convertColors', progress, id, spec)
    if (!report.isChanged) throw new Unchanged(report)
    return { report, ...(await engine.call('workingFile', id)) }
  }
  const work = async () => {
    const before = await doc.engine.call('workingFile', doc.id)
    const { report, bytes } = await withScratch(before.bytes, before.password, job, convert)
    await doc.engine.callT('takeWorkingFile', [bytes.buffer], doc.id, bytes)
    return report
  }
  try {
    return await doc.change(`Change colors to ${to.toUpperCase()}`, work, 'all')
  } catch (failure) {
    if (failure instanceof Unchanged) return failure.report
    throw failure
  }
}

function noticeOf({ changed, problems }: ColorReport, to: Direction): string {
  // A hundred pictures with the same problem need saying once.
  const sentences = [...changed, ...new Set(problems)]
  if (sentences.length) return sentences.map(text => text.replace(/\.?$/, '.')).join(' ')
  const colors = to === 'cmyk' ? 'screen colors (RGB)' : 'print colors (CMYK)'
  return `This document has no ${colors} to change.`
}
