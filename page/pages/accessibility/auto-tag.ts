// Adding a reading structure to a document that has none, or a better one.
import type { TagBlock, TagCounts } from '../../../engine/structure/structure-types'
import { PAGES_AHEAD, readPages } from '../../convert/page-loop'
import { app } from '../../core/app'
import { run } from '../../core/commands'
import type { Doc } from '../../core/document/doc'
import { engineJob } from '../../core/document/engine-job'
import { Refusal } from '../../core/errors'
import { type Job, runJob } from '../../core/job'
import { type Ask, withWorker } from '../../core/task-worker'
import { plural } from '../../core/util'
import type { Tasks } from './tagging-worker'

const WORKER = { script: 'tagging.js', crashed: 'The layout analysis stopped unexpectedly.' }

/** What each part of each page is, in reading order. */
function planTags(doc: Doc, job: Job): Promise<TagBlock[][]> {
  const { engine, id, count } = doc
  return withWorker(WORKER, job, async (ask: Ask<Tasks>) => {
    const pages = Array.from({ length: count }, (_, page) => page)
    const read = (page: number) => engine.call('pageSource', id, page, { pictures: 'places' })
    for await (const [, source] of readPages(pages, job, read, PAGES_AHEAD))
      await ask('addPage', [source])
    return ask('plan', [])
  })
}

/** Tags the whole document anew. Its pages look as before. */
function autoTag(doc: Doc, job: Job): Promise<TagCounts> {
  // Reading the pages takes about as long as writing their tags.
  const half = (done: number): Job => ({
    signal: job.signal,
    step: (at, total) => job.step(done * total + at, 2 * total)
  })
  const tag = async () => {
    const plan = await planTags(doc, half(0))
    const counts = await engineJob(doc, half(1), 'tagDocument', doc.id, plan)
    if (!counts.parts) {
      const text = 'There is no text to tag. Recognize the text first if the pages are scanned.'
      throw new Refusal(text, { label: 'Recognize text', run: () => run('ocr') })
    }
    await doc.refreshInfo()
    return counts
  }
  return doc.change('Add reading structure', tag, [])
}

/** The command: asks before it replaces a structure, and says what it made. */
export async function addTags(doc: Doc): Promise<void> {
  const text =
    'This file already has a reading structure (tags). Making a new one replaces it, including any picture descriptions in it.'
  if (
    doc.info?.tagged &&
    !(await app.confirm('Replace the reading structure?', text, 'Replace it'))
  )
    return
  try {
    const { parts, figures } = await runJob('Adding the reading structure', job =>
      autoTag(doc, job)
    )
    const pictures = figures ? `, with ${plural(figures, 'picture')} to describe` : ''
    app.toast(
      `Tagged ${plural(parts, 'part')} of the pages${pictures}. Check the order and the picture descriptions in Reading order.`,
      'ok',
      { label: 'Reading order', run: () => app.dialog('reading-order', { doc }), docId: doc.id }
    )
  } catch (failure) {
    app.error(failure, 'Vellumora could not add the reading structure.')
  }
}
