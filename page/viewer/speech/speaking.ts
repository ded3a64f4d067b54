// Speaking one sentence, with the browser's voices or the host's.
import { endPlayer } from '../../core/end-player'
import { velm } from '../../core/velm'
import type { Voice } from './voices'

/** A sentence that is being spoken. */
export interface Speaking {
  /** Settled when it is spoken or cancelled; fails when it can't be spoken. */
  ended: Promise<void>
  pause(): void
  resume(): void
  cancel(): void
}

export function speak(text: string, voice: Voice, rate: number): Speaking {
  return voice.file ? playSound(velm.speak(text, voice.file, rate)) : utter(text, voice, rate)
}

function playSound(sound: Promise<Uint8Array>): Speaking {
  const player = new Audio()
  let isPaused = false
  let isOver = false
  let cancel = () => {}
  // A pause right at the start breaks off the playing.
  const play = () => player.play().catch(failure => failure.name !== 'AbortError' && fail(failure))
  let fail: (failure: Error) => void
  const ended = new Promise<void>((resolve, reject) => {
    cancel = resolve
    fail = reject
    player.onended = () => resolve()
    player.onerror = () => reject(new Error('The sound could not be played.'))
    sound.then(wav => {
      if (isOver) return
      player.src = URL.createObjectURL(new Blob([wav as BlobPart], { type: 'audio/wav' }))
      if (!isPaused) void play()
    }, reject)
  })
  return {
    ended: ended.finally(() => {
      isOver = true
      endPlayer(player)
    }),
    pause() {
      isPaused = true
      player.pause()
    },
    resume() {
      isPaused = false
      if (player.src) void play()
    },
    cancel: () => cancel()
  }
}

/** Pausing a browser's speech can silence it for good, so a paused sentence begins anew. */
function utter(text: string, voice: Voice, rate: number): Speaking {
  /** Null while paused: what ends then isn't the sentence. */
  let current: SpeechSynthesisUtterance | null = null
  let cancel = () => {}
  let start = () => {}
  const ended = new Promise<void>((resolve, reject) => {
    cancel = resolve
    start = () => {
      const utterance = new SpeechSynthesisUtterance(text)
      utterance.voice = speechSynthesis.getVoices().find(({ name }) => name === voice.name) ?? null
      utterance.lang = voice.lang
      utterance.rate = rate
      utterance.onend = () => utterance === current && resolve()
      utterance.onerror = ({ error }) => {
        if (utterance !== current) return
        if (/^(canceled|interrupted)$/.test(error)) resolve()
        else reject(new Error(`The speech service failed (${error}).`))
      }
      current = utterance
      speechSynthesis.speak(utterance)
    }
  })
  const silence = () => {
    current = null
    speechSynthesis.cancel()
  }
  start()
  return { ended: ended.finally(silence), pause: silence, resume: start, cancel: () => cancel() }
}
