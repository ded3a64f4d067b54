// Reading a document aloud: sentence by sentence, with the view on what is being read.
import type { Rect } from '../../../engine/types'
import { app, type ReadingState } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import type { DocView } from '../../core/document/doc-view'
import { selRects } from '../../core/document/text-geometry'
import { Refusal } from '../../core/errors'
import { unionRects } from '../../core/util'
import { controllers } from '../controller'
import { goPage } from '../navigate'
import { halfOrRest } from '../split/split'
import { type Sentence, sentences } from './sentences'
import { type Speaking, speak } from './speaking'
import { chooseVoice, voices } from './voices'

/** So many sentences in a row that can't be spoken end the reading; one alone is passed over. */
const MOST_FAILURES = 3
/** What the reading bar covers at the lower edge of the pages. */
const BAR_PX = 76

interface Reading {
  doc: Doc
  /** The half of a split view that follows what is read. */
  half: DocView
  speaking?: Speaking
  /** Sentences to go on by in place of 1. */
  skip?: -1 | 1
  ended?: boolean
}

let current: Reading | null = null

/** Reads a page, or from there to the end. Completes when the reading ends. */
export async function readAloud(doc: Doc, first: number, toEnd = false): Promise<void> {
  stopReading()
  const reading: Reading = { doc, half: doc.frontView }
  current = reading
  const stopWatching = app.onUI(() => doc.closed && end(reading))
  try {
    if (!(await voices()).length) throw new Refusal(noVoices())
    // Pages may be added or deleted meanwhile.
    const last = () => (toEnd ? doc.count - 1 : first)
    for (let page = first; page <= last() && !reading.ended; page++) await readPage(reading, page)
  } finally {
    stopWatching()
    end(reading)
  }
}

const noVoices = () =>
  app.info.platform === 'linux'
    ? 'No speech voices are installed on this computer. Install the package “espeak-ng”.'
    : 'No speech voices are installed on this computer. In Windows, add one in Settings > Time & language > Speech.'

async function readPage(reading: Reading, page: number): Promise<void> {
  const { doc } = reading
  const text = await doc.text(page)
  const found = sentences(text)
  if (!found.length || reading.ended) return
  goPage(doc, page, halfOrRest(doc, reading.half))
  // The view is there as soon as the present task has ended.
  await null
  let failures = 0
  for (let at = 0; at < found.length; at = Math.max(0, at + (reading.skip ?? 1))) {
    reading.skip = undefined
    const { a, b } = found[at]!
    const half = halfOrRest(doc, reading.half)
    showSentence({ doc, page, start: a, end: b }, selRects(text, a, b), half)
    try {
      await say(reading, found[at]!)
      failures = 0
    } catch (failure) {
      if (++failures === MOST_FAILURES) throw failure
    }
    if (reading.ended) return
  }
}

async function say(reading: Reading, { text }: Sentence): Promise<void> {
  const { readVoice, readRate } = app.settings
  const voice = chooseVoice(await voices(), readVoice, reading.doc.info?.lang, app.info.locale)
  if (!voice || reading.ended || reading.skip) return
  reading.speaking = speak(text, voice, readRate || 1)
  await reading.speaking.ended
}

/** Marks the sentence on its page, and scrolls to it unless the user reads somewhere else. */
function showSentence(sentence: ReadingState, rects: Rect[], half: DocView): void {
  const { page } = sentence
  app.reading = sentence
  app.notify()
  const vc = controllers.get(half.viewKey)
  const seen = vc?.visibleRect(page)
  if (!rects.length || !seen) return
  const { y, h } = unionRects(rects)!
  const isInView = y >= seen.y && y + h <= seen.y + seen.h - BAR_PX / vc!.lay.ppp
  if (!isInView) sentence.doc.goTo({ page, y: Math.max(y, 0.01), smooth: true }, half)
}

function end(reading: Reading): void {
  if (reading.ended) return
  reading.ended = true
  reading.speaking?.cancel()
  if (current !== reading) return
  current = null
  app.reading = null
  app.notify()
}

export function stopReading(): void {
  if (current) end(current)
}

export function pauseReading(): void {
  const { reading } = app
  if (!reading || !current?.speaking) return
  if (reading.paused) current.speaking.resume()
  else current.speaking.pause()
  app.reading = { ...reading, paused: !reading.paused }
  app.notify()
}

/** Goes to the sentence before (-1) or after (1) the present one; a paused reading goes on. */
export function skipSentence(direction: -1 | 1): void {
  if (!current) return
  current.skip = direction
  current.speaking?.cancel()
}
