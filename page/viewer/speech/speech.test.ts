// Reading aloud with a real voice, and what is decided before anything is spoken.
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import type { PageText } from '../../../engine/types'
import { testFolder } from '../../../host/testing'
import { needs } from '../../../tests/judges'
import { makePdf } from '../../../tests/pdf'
import { openProgram } from '../../../tests/window'
import type { AppStore } from '../../core/app'
import { sentences } from './sentences'
import { chooseVoice } from './voices'

/**
 * Checks the cutting into sentences and the choice of a voice with tables, then reads aloud in the
 * opened program, once with sound from the host and once with a fake `speechSynthesis`. Both of
 * these runs collect what is spoken in `window.spoken` and wait for it to grow, so each step
 * starts from a known sentence.
 */
declare global {
  interface Window {
    __vellumora: AppStore
    __vellumoraCmds: { run(id: string): Promise<void> }
    /** What is watched here: the sentences so far, and the sound that was played last. */
    spoken: string[]
    player: HTMLMediaElement
  }
}

/**
 * 303 characters without punctuation. The first white space that makes a piece longer than 260 is
 * at index 264, so the cut falls at 265 and trimming leaves 264 characters.
 */
const long = `${'word '.repeat(60)}end`
/**
 * The point in 3.14 ends nothing because a digit follows. A closing quote does let the sentence
 * end, but goes to the next piece. A hyphen at a line's end vanishes before a small letter and
 * stays before a capital.
 */
const SENTENCES: [page: string, spoken: string[]][] = [
  ['It rains. It pours.', ['It rains.', 'It pours.']],
  ['Pi is 3.14 here. Yes', ['Pi is 3.14 here.', 'Yes']],
  ['Why?” he asked.', ['Why?', '” he asked.']],
  ['A hyphen-\nated word, an Anglo-\nSaxon one.', ['A hyphenated word, an Anglo- Saxon one.']],
  ['雨が降る。本を読む。', ['雨が降る。', '本を読む。']],
  [long, [long.slice(0, 264), long.slice(265)]],
  [' \n ', []]
]
for (const [text, spoken] of SENTENCES)
  test(`${JSON.stringify(text.slice(0, 40))} is spoken in ${spoken.length} pieces`, () => {
    const chars = [...text]
    const page = { chars, n: chars.length, flags: new Uint8Array(chars.length) } as PageText
    const found = sentences(page)
    assert.deepEqual(
      found.map(({ text }) => text),
      spoken
    )
    // The pieces reach from the page's first character to its last, though their texts are
    // trimmed. Blank text has no piece to check.
    if (spoken.length) assert.deepEqual([found[0]!.a, found.at(-1)!.b], [0, chars.length])
  })

const voice = (lang: string, isDefault = false) => ({ name: `Voice ${lang}`, lang, isDefault })
const INSTALLED = ['af', 'cmn', 'en-029', 'en-gb', 'en-us-nyc', 'en-us', 'pt', 'pt-br'].map(lang =>
  voice(lang)
)
const WITH_DEFAULT = [voice('de-DE'), voice('en-US', true), voice('de-AT')]
/**
 * An installed voice chosen by name wins over the document's language; a name that is gone counts
 * for nothing. Without a document language the locale decides, as en-GB does here, unless a voice
 * is marked as default: then en-US reads even under de-DE. The default also steps in for French,
 * which no voice in that list speaks.
 */
const CHOICES: [
  typeof INSTALLED,
  name: string,
  doc: string | null,
  locale: string,
  lang: string
][] = [
  [INSTALLED, 'Voice pt', 'en', 'en-US', 'pt'],
  [INSTALLED, 'Voice that is gone', 'en', 'de-DE', 'en-us'],
  [INSTALLED, '', 'en-GB', 'en-US', 'en-gb'],
  [INSTALLED, '', 'pt', 'en-US', 'pt-br'],
  [INSTALLED, '', 'zh-CN', 'en-US', 'cmn'],
  [INSTALLED, '', null, 'en-GB', 'en-gb'],
  [INSTALLED, '', 'not a language', 'xx', 'en-us'],
  [WITH_DEFAULT, '', null, 'de-DE', 'en-US'],
  [WITH_DEFAULT, '', 'de-AT', 'en-US', 'de-AT'],
  [WITH_DEFAULT, '', 'fr', 'en-US', 'en-US']
]
for (const [all, name, doc, locale, lang] of CHOICES)
  test(`a document in ${doc} is read by ${lang} for "${name}" in ${locale}`, () =>
    assert.equal(chooseVoice(all, name, doc, locale)?.lang, lang))

test(
  'reading aloud speaks, pauses, skips, stops and passes over empty pages',
  needs('espeak-ng'),
  async () => {
    const file = join(testFolder(), 'aloud.pdf')
    const slow =
      'This sentence is so long that nobody can be done with it before the test has paused it.'
    // The empty page in the middle has no sentences, so the reading must go straight on to the
    // third.
    const pages = [{ text: ['One. Two.', slow, 'The end.'] }, {}, { text: ['Three.'] }]
    writeFileSync(file, await makePdf(pages))
    const { page } = await openProgram([file])
    await page.waitForSelector('.page:not([data-blank])')
    await page.evaluate(() => {
      const app = window.__vellumora
      window.spoken = []
      let last: unknown
      app.onUI(async () => {
        const { reading } = app
        // Pausing and resuming replace `app.reading` too, but keep its start, so a sentence isn't
        // noted twice.
        if (!reading || reading.start === (last as typeof reading)?.start) return
        last = reading
        const { chars } = await reading.doc.text(reading.page)
        window.spoken.push(chars.slice(reading.start, reading.end).join('').trim())
      })
      const { play } = HTMLMediaElement.prototype
      // The player is never put into the document, so it is caught here as it starts. This has to
      // be a `function`, since `this` is the player, and must return the promise, whose failure
      // the caller handles.
      HTMLMediaElement.prototype.play = function () {
        window.player = this
        return play.call(this)
      }
    })
    const bar = async (label: string) =>
      (await page.waitForSelector(`.read-bar ::-p-aria(${label})`))!.click()
    const says = (text: string) =>
      page.waitForFunction(text => window.spoken.at(-1)?.startsWith(text), {}, text)

    // Without a voice it says so at once.
    await page.evaluate(() => (window.__velmTest = { speechVoices: async () => [] }))
    await page.keyboard.press('F6')
    const press = async (key: string) => {
      for (const name of ['Control', 'Shift'] as const) await page.keyboard.down(name)
      await page.keyboard.press(key as 'b')
      for (const name of ['Control', 'Shift'] as const) await page.keyboard.up(name)
    }
    await press('b')
    await page.waitForSelector('::-p-text(No speech voices are installed)')
    await page.evaluate(() => delete window.__velmTest)

    await press('b')
    await says('This sentence')
    // The sound must really be running, or the pause would be tested on a player that hasn't
    // begun.
    await page.waitForFunction(() => window.player.currentTime > 0.1)
    await bar('Pause')
    await page.waitForFunction(() => window.player.paused)
    await bar('Resume')
    await page.waitForFunction(() => !window.player.paused)
    await bar('Back one sentence')
    await says('Two.')
    // After the step back the reading goes on by itself, from the second sentence to the long one
    // again.
    await says('This sentence')
    await bar('Next sentence')
    // "The end." comes between and may be over quickly, so it isn't waited for.
    await says('Three.')
    await page.waitForFunction(() => !window.__vellumora.reading)
  }
)

test("with voices of the browser's own, a pause silences it and the sentence begins anew", async () => {
  const file = join(testFolder(), 'browser.pdf')
  // The last page is empty, so that a view can be moved to a page where nothing is read.
  writeFileSync(file, await makePdf([{ text: ['One. Two.'] }, { text: ['Three.'] }, {}]))
  const { page } = await openProgram([file])
  await page.waitForSelector('.page:not([data-blank])')
  await page.evaluate(() => {
    /** Speaks until the test says that it is done. */
    let speaking: SpeechSynthesisUtterance | null = null
    window.spoken = []
    // The default voice isn't a local one. The expected entries all begin with "Local", so it must
    // be passed over.
    const voices = [
      { name: 'Online', lang: 'en-US', localService: false, default: true },
      { name: 'Local', lang: 'en-US', localService: true }
    ]
    const end = (name: 'end' | 'error') => {
      const ended = speaking
      // Cleared first, so that the `cancel()` which follows every finished sentence finds nothing
      // left to end.
      speaking = null
      const event = Object.assign(new Event(name), { error: 'canceled' })
      ended?.[`on${name}`]?.(event as SpeechSynthesisErrorEvent)
    }
    const speechSynthesis = {
      getVoices: () => voices,
      speak(utterance: SpeechSynthesisUtterance) {
        speaking = utterance
        window.spoken.push(`${utterance.voice?.name}: ${utterance.text}`)
      },
      cancel: () => end('error')
    }
    class Utterance {
      constructor(readonly text: string) {}
    }
    // The browser's own property has only a getter, so a plain assignment wouldn't replace it.
    Object.defineProperty(window, 'speechSynthesis', { value: speechSynthesis })
    Object.assign(window, { SpeechSynthesisUtterance: Utterance, endSpeech: () => end('end') })
  })
  const press = async (label: string) =>
    (await page.waitForSelector(`.read-bar ::-p-aria(${label})`))!.click()
  const said = (count: number) =>
    page.waitForFunction(count => window.spoken.length === count, {}, count)
  // `void` keeps `evaluate` from waiting for the command, as `readAloud` completes only when the
  // reading ends.
  await page.evaluate(() => void window.__vellumoraCmds.run('read-page'))
  await said(1)
  await press('Pause')
  await press('Resume')
  // The pause cancelled the first utterance without settling the sentence; resuming speaks the
  // same text in a new one, hence "One." twice.
  await said(2)
  await page.evaluate(() => (window as unknown as { endSpeech(): void }).endSpeech())
  await said(3)
  await press('Stop')
  await page.waitForFunction(() => !window.__vellumora.reading)
  assert.deepEqual(await page.evaluate(() => window.spoken), [
    'Local: One.',
    'Local: One.',
    'Local: Two.'
  ])

  // In a split view the half in which it began follows the reading, and the other one stays.
  const run = (id: string) => page.evaluate(id => void window.__vellumoraCmds.run(id), id)
  const pagesAre = (...pages: number[]) =>
    page.waitForFunction(
      pages => window.__vellumora.doc!.views.map(({ view }) => view.page).join() === pages,
      {},
      pages.join()
    )
  await run('split-view')
  // The reading follows the half that is in front when it starts, so the second half is clicked
  // before the command runs.
  await (await page.waitForSelector('.split-line + .doc-half'))!.click()
  await run('read-doc')
  await said(4)
  // Now the first half comes to the front and goes to the last page, while the reading stays tied
  // to the second.
  await (await page.$('.doc-half'))!.click()
  await run('page-last')
  await pagesAre(2, 0)
  // Ending "One." brings "Two.", and ending that brings "Three." on the next page. Only the second
  // half may turn to it.
  for (const count of [5, 6]) {
    await page.evaluate(() => (window as unknown as { endSpeech(): void }).endSpeech())
    await said(count)
  }
  await pagesAre(2, 1)
  await page.keyboard.press('Escape')
  await page.waitForFunction(() => !window.__vellumora.reading)
})
