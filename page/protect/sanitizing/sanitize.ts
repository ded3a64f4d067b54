// Finding out what a document holds besides its pages, and removing it.
import type { MentionPlace } from '../../../engine/sanitizing/remaining-mentions'
import type { Cleaning, HiddenCounts } from '../../../engine/sanitizing/sanitizing'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { engineJob } from '../../core/document/engine-job'
import { mayBreakSignatures, mustAllow } from '../../core/document/permissions'
import { cancelled } from '../../core/errors'
import { saveAction } from '../../core/files/saving'
import { type Job, runJob } from '../../core/job'
import { listed } from '../../core/listed'
import { fileBytes, plural, rangesText } from '../../core/util'

export interface ExamineReport extends HiddenCounts {
  /** Earlier versions that the file on disk keeps under its incremental updates. */
  versions: number
}

/** How a notice speaks of what was removed, in this order. */
const PHRASES: [keyof Cleaning, (count: number) => string][] = [
  ['comments', count => plural(count, 'comment')],
  ['links', count => plural(count, 'link')],
  ['attachments', count => plural(count, 'attached file')],
  ['forms', () => 'form fields (flattened)'],
  ['bookmarks', () => 'bookmarks'],
  ['hiddenText', count => `${plural(count, 'piece')} of invisible text`],
  ['meta', () => 'document properties and metadata'],
  ['scripts', count => `${plural(count, 'script')} and automatic actions`],
  ['layers', () => 'layer settings'],
  ['mentions', count => `${plural(count, 'other mention')} of the redacted text`]
]

/** Removes the chosen kinds as one undo step, and answers phrases for those that were there. */
export async function sanitize(doc: Doc, options: Cleaning, job: Job): Promise<string[]> {
  mustAllow(doc, 'modify')
  if (doc.protection.incremental && !(await mayBreakSignatures(doc))) throw cancelled()
  const counts = await doc.change('Remove hidden information', async () => {
    await doc.syncXfa()
    doc.contentRemoved()
    return engineJob(doc, job, 'sanitize', doc.id, options)
  })
  return PHRASES.flatMap(([kind, phrase]) => (counts[kind] ? phrase(counts[kind]) : []))
}

/** How a notice speaks of where redacted text remains, in this order. */
const PLACE_NAMES: Record<MentionPlace, string> = {
  fieldNames: 'the name of a form field',
  fields: 'a form field',
  signatures: 'a signature or its certificate',
  attachments: 'an attached file',
  properties: 'the document properties',
  scripts: 'a script',
  bookmarks: 'a bookmark',
  links: 'a link',
  comments: 'a comment',
  tags: 'the tags',
  layers: 'the layer settings',
  fonts: 'a font’s name or notice',
  pictures: 'a picture’s data',
  colors: 'a color’s name or profile',
  templates: 'a page template',
  other: 'the file’s internal data'
}

export interface Mentions {
  /** Phrases for the places that have the words. */
  places: string[]
  /** The names of the attached files that can't be searched. */
  sealed: string[]
}

/** '' when all attached files were searched. */
export function sealedText({ sealed }: Mentions): string {
  if (!sealed.length) return ''
  return sealed.length > 1
    ? `${sealed.length} attached files can't be searched, so the words may still be in them.`
    : `The attached file “${sealed[0]}” can't be searched, so the words may still be in it.`
}

/** Where the file still holds what the global expression matches. Without the pages' own text this is quick. */
export async function placesOfMentions(
  doc: Doc,
  words: RegExp,
  job: Job,
  withPages = true
): Promise<Mentions> {
  const { pages, places, sealed } = await doc.inTurn(() =>
    engineJob(doc, job, 'remainingMentions', doc.id, words, withPages)
  )
  const named = Object.entries(PLACE_NAMES).flatMap(([place, name]) =>
    places.includes(place as MentionPlace) ? name : []
  )
  const onPages = pages.length
    ? [`${pages.length === 1 ? 'page' : 'pages'} ${rangesText(pages)}`]
    : []
  return { places: [...onPages, ...named], sealed }
}

/** What was redacted in each document since it was opened, and by which undo step. */
const redactions = new WeakMap<Doc, { words: RegExp; step: Doc['undoStack'][number] }[]>()

/** Remembers the text that the newest undo step has redacted. */
export function noteRedacted(doc: Doc, words: RegExp): void {
  const step = doc.undoStack.at(-1)!
  redactions.set(doc, [...(redactions.get(doc) ?? []), { words, step }])
}

/** Finds all of it, unless it was undone. */
export function redactedIn(doc: Doc): RegExp | undefined {
  const done = redactions.get(doc)?.filter(({ step }) => !doc.redoStack.includes(step)) ?? []
  return done.length
    ? new RegExp(done.map(({ words }) => words.source).join('|'), done[0].words.flags)
    : undefined
}

/** Long enough to read a list of places and to look at them. */
const WARNING_MS = 30_000

/** Says what was removed. After a redaction that is a success only if its text is nowhere in the file. */
export async function reportCleaning(
  doc: Doc,
  removed: string[],
  redacted?: RegExp
): Promise<void> {
  const done = removed.length ? `Removed ${listed(removed)}. Save the file to keep the change.` : ''
  return reportDone(doc, done, redacted, true)
}

/** Says what was done, and where the redacted text still is; `withPages`, also on other pages. */
export async function reportDone(
  doc: Doc,
  done: string,
  redacted: RegExp | undefined,
  withPages: boolean
): Promise<void> {
  const tell = (warning: string) => {
    if (done) app.toast(done, 'ok', saveAction(doc))
    // In a notice of its own: the other one goes with the save, after which this is still true.
    if (warning)
      app.toast(warning, 'error', withPages ? undefined : cleaningAction(doc), WARNING_MS)
    else if (!done) app.toast('Nothing needed removing.')
  }
  try {
    if (!redacted) return tell('')
    const mentions = await runJob('Checking for the redacted text', job =>
      placesOfMentions(doc, redacted, job, withPages)
    )
    const places = listed(mentions.places, '; ')
    const found = places && `The redacted text is still in the file: ${places}.`
    tell([found, sealedText(mentions)].filter(Boolean).join(' '))
  } catch (failure) {
    tell('The file was not checked for other mentions of the redacted text.')
    app.error(failure)
  }
}

const cleaningAction = (doc: Doc) => ({
  label: 'Clean up…',
  docId: doc.id,
  run: () => app.dialog('sanitize', { doc })
})

export async function removeProperties(doc: Doc): Promise<void> {
  await runJob('Cleaning up', job => sanitize(doc, { meta: true }, job))
  app.toast('Removed the properties and metadata. Save to keep the change.', 'ok', saveAction(doc))
}

export async function examine(doc: Doc, job: Job): Promise<ExamineReport> {
  const counts = await doc.inTurn(() => engineJob(doc, job, 'examine', doc.id))
  // A file that has gone from its place keeps nothing.
  const file = doc.path && (await fileBytes(doc.path).catch(() => null))
  const versions = file
    ? await doc.engine.callT('earlierVersions', [file.buffer as ArrayBuffer], file)
    : 0
  return { ...counts, versions }
}
