// Sound comments: decoding a recording, putting it on a page and playing it.
import { SOUND } from '../../../common/annot-subtypes'
import type { Sound } from '../../../engine/media/sounds'
import type { Annot, Point } from '../../../engine/types'
import { app } from '../../core/app'
import type { Doc } from '../../core/document/doc'
import { clamp, plural, toE, uid } from '../../core/util'
import { author } from '../records'

declare global {
  interface Window {
    /** Set by an automation driver that must not be heard. */
    __vellumoraNoSound?: boolean
  }
}

/** Samples per second; enough for speech. */
const RATE = 22_050
const ICON = 20

export const secondsOf = ({ samples, rate }: Sound) => samples.length / rate

/** A sound file in any format that the browser knows, as one channel at `RATE`. */
export async function decodeSound(bytes: Uint8Array): Promise<Sound> {
  const decoder = new OfflineAudioContext(1, 1, RATE)
  return toMono(await decoder.decodeAudioData(bytes.slice().buffer))
}

async function toMono(buffer: AudioBuffer): Promise<Sound> {
  const mixer = new OfflineAudioContext(1, Math.max(1, Math.ceil(buffer.duration * RATE)), RATE)
  const source = new AudioBufferSourceNode(mixer, { buffer })
  source.connect(mixer.destination)
  source.start()
  return { rate: RATE, samples: (await mixer.startRendering()).getChannelData(0) }
}

export async function recordSoundComment(doc: Doc): Promise<void> {
  // Before the recording, so that nobody speaks for minutes and is then refused.
  await doc.mustEdit('annotate')
  const chosen = await app.dialog<{ sound: Sound }>('sound-record')
  if (!chosen) return
  const { page } = doc.view
  const count = (await doc.annots(page)).filter(({ type }) => type === SOUND).length
  await addSound(doc, page, { x: 24 + 26 * count, y: 24 }, chosen.sound)
  app.toast(
    'Added the sound comment at the top of the page. Drag it where it belongs; double-click it to play it.',
    'ok'
  )
}

/** Answers the new comment's id. */
async function addSound(doc: Doc, page: number, at: Point, sound: Sound): Promise<string> {
  const { w, h } = doc.pages[page]!
  const spec = {
    id: `snd-${uid().slice(0, 8)}`,
    rect: toE({ x: clamp(at.x, 0, w - ICON), y: clamp(at.y, 0, h - ICON), w: ICON, h: ICON }),
    author: author(),
    contents: `Sound comment (${plural(Math.round(secondsOf(sound) * 10) / 10, 'second')})`
  }
  const add = () => doc.engine.call('addSound', doc.id, page, spec, sound)
  await doc.change('Add a sound comment', add, [page], 'annotate')
  return spec.id
}

export async function playSound(doc: Doc, page: number, annot: Annot): Promise<Sound | null> {
  const sound = await doc.engine.call('soundOf', doc.id, page, annot.id)
  if (!sound) {
    app.toast('That sound comment has no sound Vellumora can play.')
    return null
  }
  if (!startSound(sound)) return sound
  // Stop stays within reach for as long as the sound lasts.
  const shownMs = Math.max(5000, sound.seconds * 1000)
  const text = `Playing the sound comment (${plural(Math.round(sound.seconds), 'second')}).`
  app.toast(text, 'info', { label: 'Stop', run: stopSound }, shownMs)
  return sound
}

/** The audio output of the sound that plays. */
let output: AudioContext | null = null

/** Plays the sound in place of any other. False when the window must stay silent. */
export function startSound({ rate, samples }: Sound): boolean {
  stopSound()
  if (window.__vellumoraNoSound) return false
  const buffer = new AudioBuffer({ length: samples.length, sampleRate: rate })
  buffer.copyToChannel(samples, 0)
  const own = new AudioContext()
  const source = new AudioBufferSourceNode(own, { buffer })
  source.connect(own.destination)
  source.onended = () => output === own && stopSound()
  source.start()
  output = own
  return true
}

export function stopSound(): void {
  output?.close().catch(failure => app.error(failure))
  output = null
}
