// Speech by espeak-ng. On Linux the browser has no voices of its own; it could ask the system's speech
// service, but that takes seconds to list its thousands of voices and hangs once it was paused.
import type { SpeechVoice } from '../contract'
import type { Handlers } from '../handlers'
import { runTool } from './tools'

const LIMIT_MS = 20_000
const WORDS_A_MINUTE = 175
const SLOWEST = 80
const FASTEST = 450
const HEADER_BYTES = 44

/** One line: priority, language, age and gender, name, file, and other languages. */
const VOICE = /^\s*\d+\s+(\S+)\s+\S+\s+(\S+)\s+(\S+)/

/** None where espeak-ng isn't installed. */
async function speechVoices(): Promise<SpeechVoice[]> {
  const list = await runTool('espeak-ng', ['--voices'], { timeoutMs: LIMIT_MS }).catch(() => '')
  return String(list)
    .split('\n')
    .flatMap(line => {
      const [, lang, name, file] = VOICE.exec(line) ?? []
      return file ? [{ lang, name: name.replaceAll('_', ' '), file }] : []
    })
}

async function speak(text: string, file: string, rate: number): Promise<Uint8Array> {
  const speed = Math.min(FASTEST, Math.max(SLOWEST, Math.round(WORDS_A_MINUTE * rate)))
  // Double brackets would be read as phonemes.
  const input = text.replaceAll('[[', '[ [')
  const args = ['--stdin', '--stdout', '-b', '1', '-s', String(speed), '-v', file]
  const sound = await runTool('espeak-ng', args, { input, timeoutMs: LIMIT_MS })
  if (sound.length <= HEADER_BYTES) throw new Error('espeak-ng gave no sound.')
  // It writes the header before it knows how much follows.
  sound.writeUInt32LE(sound.length - 8, 4)
  sound.writeUInt32LE(sound.length - HEADER_BYTES, 40)
  return sound
}

export const speechHandlers = { speechVoices, speak } satisfies Partial<Handlers>
