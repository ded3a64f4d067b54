// Recording, adding and playing in the real window, whose browser does the decoding.
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { makePdf } from '../../../tests/pdf'
import { openProgram } from '../../../tests/window'

/**
 * The program opens real files from here, so the folder has to last until all tests are done.
 */
const folder = mkdtempSync(join(tmpdir(), 'vellumora-media-'))
after(() => rmSync(folder, { recursive: true, force: true }))
const file = (name: string, bytes: Uint8Array) => {
  writeFileSync(join(folder, name), bytes)
  return join(folder, name)
}

const { page, expectError } = await openProgram([file('a.pdf', await makePdf([{}]))])
await page.waitForSelector('.page canvas')

/**
 * `void` drops the command's promise. Otherwise `evaluate` would wait for the command to end,
 * while the test still has to act on what it shows.
 */
const run = (id: string) => page.evaluate(`void __vellumoraMods.run('${id}')`)
const press = (label: string) => page.locator(`::-p-aria([name="${label}"][role="button"])`).click()
/**
 * The text goes between single quotes in the script, so it can't contain one itself.
 */
const shows = (text: string) => page.waitForFunction(`document.body.innerText.includes('${text}')`)
const choose = (name: string, bytes: Uint8Array) =>
  page.evaluate(
    `window.__velmTest = { openDialog: async () => [${JSON.stringify(file(name, bytes))}] }`
  )

/** Thirty seconds of silence in 8 bits at 8 kHz. */
function wav(): Uint8Array {
  // Unsigned 8-bit samples rest at 128, not 0. 240,000 of them at 8,000 a second last 30 seconds.
  const samples = Buffer.alloc(240_000, 128)
  const header = Buffer.from(
    'RIFF....WAVEfmt \x10\0\0\0\x01\0\x01\0\x40\x1f\0\0\x40\x1f\0\0\x01\0\x08\0data....',
    'latin1'
  )
  // RIFF counts what follows its first 8 bytes: the other 36 of the 44-byte header, and the
  // samples.
  header.writeUInt32LE(36 + samples.length, 4)
  header.writeUInt32LE(samples.length, 40)
  return Buffer.concat([header, samples])
}

test('a broken clip gets a sentence; a sound one plays on the page', async () => {
  expectError(/That file cannot be played here/)
  await choose('broken.mp4', new Uint8Array(99))
  await run('media-add')
  await shows('Vellumora could not add the clip. That file cannot be played here')
  // The clip is probed before the document is changed, so a failure must not leave it marked as
  // changed.
  assert.equal(await page.evaluate('__vellumora.doc.dirty'), false)

  await choose('quiet.wav', wav())
  await run('media-add')
  // The tip holds the comment's contents, so finding this button also proves that the length was
  // read as 30 seconds.
  await page.locator('.play-button[data-tip="Play: Sound: quiet.wav (30 seconds)"]').click()
  await page.waitForFunction(`document.querySelector('.media-box audio')?.currentTime > 0`)
  await page.keyboard.press('Escape')
  await page.waitForSelector('.media-box', { hidden: true })
})

test('a recorded tone comes back as that tone, and the microphone is released', async () => {
  const permission = `navigator.permissions.query({ name: 'microphone' }).then(({ state }) => state)`
  assert.equal(await page.evaluate(permission), 'granted')
  // The tone replaces the microphone's stream, which stays in `window.microphone` so that the test
  // can see later whether its tracks were stopped.
  await page.evaluate(`navigator.mediaDevices.getUserMedia = async () => {
    const audio = new AudioContext()
    const tone = new OscillatorNode(audio, { frequency: 440 })
    tone.start()
    return (window.microphone = tone.connect(audio.createMediaStreamDestination()).stream)
  }`)
  // The broken file comes first to show that the dialog can still record after a failure.
  await choose('broken.mp3', new Uint8Array(99))
  await run('comment-sound')
  await press('Use a sound file…')
  await shows('That sound file could not be read.')
  await press('Record')
  await page.waitForFunction(`/Recording… 0:0[2-9]/.test(document.body.innerText)`)
  await press('Stop')
  await press('Add to the page')
  await shows('Added the sound comment')
  // A stream is inactive once all its tracks have ended.
  assert.equal(await page.evaluate('microphone.active'), false)

  // The time between rising zero crossings is one period of the tone. The median ignores stray
  // crossings at the edges. The tone is the page's last comment, after the clip of the test
  // before. At 22,050 samples a second, 440 Hz gives 50.1, so 50.
  const period = await page.evaluate(`(async ({ doc } = __vellumora) => {
    const { samples } = await doc.engine.call('soundOf', doc.id, 0, (await doc.annots(0)).at(-1).id)
    const rises = [...samples.keys()].filter(i => samples[i - 1] < 0 && samples[i] >= 0)
    const periods = rises.slice(1).map((at, i) => at - rises[i]).sort((a, b) => a - b)
    return periods[periods.length >> 1]
  })()`)
  assert.equal(period, Math.round(22_050 / 440))
})
