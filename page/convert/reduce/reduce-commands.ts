// The questions and notices around reducing a file's size, turning it grey and flattening it.
import { keptComments } from '../../comments/review/kept-comments'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { mayBreakSignatures } from '../../core/document/permissions'
import { saveAction } from '../../core/files/saving'
import { attempt, runJob } from '../../core/job'
import { fmtBytes } from '../../core/util'
import { type CompressChoice, flattenDoc, grayscaleDoc, keptColors, reduceSize } from './reduce'

export async function reduceSizeCommand(doc: Doc): Promise<void> {
  const choice = await app.dialog<CompressChoice>('compress', { doc })
  if (!choice || !(await mayBreakSignatures(doc))) return
  await attempt(async () => {
    const { before, after } = await runJob('Making the file smaller', job =>
      reduceSize(doc, choice, job)
    )
    if (after >= before)
      return app.toast(`The file is already about as small as it gets (${fmtBytes(after)}).`)
    const percent = Math.round((1 - after / before) * 100)
    app.toast(
      `The file will be ${fmtBytes(after)} instead of ${fmtBytes(before)} (${percent}% smaller) when you save.`,
      'ok',
      saveAction(doc)
    )
  }, 'Vellumora could not make the file smaller.')
}

export async function grayscaleCommand(doc: Doc): Promise<void> {
  const agreed = await app.confirm(
    'Convert to grayscale?',
    'Text, drawings and pictures become shades of gray. This helps when printing in black and white. You can Undo it.',
    'Convert',
    'Cancel',
    false,
    'grayscale'
  )
  if (!agreed) return
  await attempt(async () => {
    const report = await runJob('Converting to gray', job => grayscaleDoc(doc, job))
    const kept = keptColors(report)
    if (kept)
      app.toast(
        `${report.hadColor ? 'The document is now in grayscale, except for' : 'Vellumora could not convert'} ${kept}.`
      )
    else if (report.hadColor) app.toast('The document is now in grayscale.', 'ok')
    else app.toast('There was no color to convert.', 'ok')
  }, 'Vellumora could not convert the colors.')
}

export async function flattenAllCommand(doc: Doc): Promise<void> {
  const agreed = await app.confirm(
    'Flatten everything?',
    'Comments, stamps, signatures you placed and form fields become part of the pages. They will look the same but can no longer be changed.',
    'Flatten'
  )
  if (!agreed) return
  const { count, kept } = await app.working('Flattening', () => flattenDoc(doc))
  if (kept) app.toast(keptComments(kept))
  else if (count) app.toast('Everything is flattened into the pages.', 'ok')
  else app.toast('There were no comments or form fields to flatten.')
}
