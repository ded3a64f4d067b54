// The dialog in which a sound comment is recorded, or taken from a file, and listened to.
import { useEffect, useRef, useState } from 'preact/hooks'
import type { Sound } from '../../../engine/media/sounds'
import { app } from '../../core/app'
import { Button } from '../../core/controls'
import { FormDialog, Hint } from '../../core/controls/form'
import type { DialogProps } from '../../core/dialogs'
import { attempt } from '../../core/job'
import { velm } from '../../core/velm'
import { type Recording, startRecording } from './recording'
import { decodeSound, secondsOf, startSound, stopSound } from './sound'
import './sound-dialog.css'

const FILTERS = [
  { name: 'Sounds', extensions: 'wav mp3 m4a ogg oga opus webm flac aac'.split(' ') }
]

function noMicrophone(): string {
  const allowed =
    app.info.platform === 'win32'
      ? 'Windows lets apps use it (Settings, Privacy, Microphone)'
      : 'the system’s sound settings let programs use it'
  return `Vellumora could not use a microphone. Check that one is connected, and that ${allowed}.`
}

/**
 * Whole seconds are cut, not rounded: 65.9 gives "1:05".
 */
function clock(seconds: number): string {
  const whole = Math.floor(seconds)
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}`
}

/**
 * Both ways in, recording and choosing a file, end in `take`, which decodes the bytes into
 * `sound`. `state` keeps them apart and decides what can be pressed; closing with OK hands over
 * the decoded sound.
 */
export function SoundDialog({ close }: DialogProps<{ sound: Sound }>) {
  const [sound, setSound] = useState<Sound | null>(null)
  /** "busy" while the microphone opens or a sound is decoded. */
  const [state, setState] = useState<'idle' | 'busy' | 'rec'>('idle')
  const [elapsed, setElapsed] = useState(0)
  const [problem, setProblem] = useState('')
  // One object for the dialog's whole life. A `record` call that is still waiting can see in it
  // that the dialog has closed, which state captured by its render wouldn't show.
  const session = useRef<{ recording?: Recording; closed?: boolean }>({}).current
  useEffect(
    () => () => {
      // Set before anything is stopped, for a `record` that is still waiting for the microphone
      // and has no recording to stop yet.
      session.closed = true
      session.recording?.stop()
      stopSound()
    },
    []
  )

  /** A sound that can't be read leaves the one from before. */
  const take = async (read: () => Promise<Uint8Array>, failure: string) => {
    setState('busy')
    try {
      // Reading happens inside the `try` too, so a file that can't be read and one that can't be
      // decoded end in the same message.
      setSound(await decodeSound(await read()))
      setProblem('')
    } catch {
      setProblem(failure)
    }
    setState('idle')
  }

  const record = async () => {
    // The Record button stays enabled while the state is "busy", so a second press has to be
    // turned away here.
    if (state !== 'idle') return
    // Otherwise the microphone could pick up the earlier sound still playing.
    stopSound()
    setProblem('')
    setElapsed(0)
    setState('busy')
    const recording = await startRecording(setElapsed).catch(() => null)
    if (!recording) {
      setProblem(noMicrophone())
      return setState('idle')
    }
    // The dialog may have closed while the microphone was opening. The cleanup had nothing to stop
    // then, so it is released here.
    if (session.closed) return recording.stop()
    session.recording = recording
    setState('rec')
    // This settles after Stop and equally when the recording reaches its longest time, so both
    // continue with the decoding below.
    const file = await recording.file
    await take(
      async () => new Uint8Array(await file.arrayBuffer()),
      'The recording could not be read.'
    )
  }

  const chooseFile = async () => {
    const [path] = await velm.openDialog({ title: 'Choose a sound file', filters: FILTERS })
    if (path) await take(() => velm.readFile(path), 'That sound file could not be read.')
  }

  const isRecording = state === 'rec'
  // Null while recording or decoding, which disables OK and Listen even if an earlier sound is
  // still kept.
  const ready = state === 'idle' ? sound : null
  // Rounded first, unlike the running clock: 59.6 seconds show as "1:00".
  const resting = sound ? `${clock(Math.round(secondsOf(sound)))} recorded` : 'Up to 5 minutes'
  return (
    <FormDialog
      title="Sound comment"
      icon="mic"
      ok="Add to the page"
      disabled={!ready}
      onOk={() => ready && close({ sound: ready })}
      onClose={close}
    >
      <div class="sound-dialog">
        <div>
          {isRecording ? (
            <Button
              label="Stop"
              icon="square"
              kind="main"
              onClick={() => session.recording?.stop()}
            />
          ) : (
            <Button
              label={sound ? 'Record again' : 'Record'}
              icon="mic"
              focus
              onClick={() => attempt(record)}
            />
          )}
          <span role="status" class={isRecording ? 'recording' : ''}>
            {isRecording ? `Recording… ${clock(elapsed)}` : resting}
          </span>
        </div>
        <div>
          <Button
            label="Listen"
            icon="play"
            disabled={!ready}
            onClick={() => attempt(() => ready && startSound(ready))}
          />
          <Button
            label="Use a sound file…"
            disabled={state !== 'idle'}
            onClick={() => attempt(chooseFile)}
          />
        </div>
        {problem && <Hint wrong>{problem}</Hint>}
        <Hint>
          The sound is kept inside the PDF. Acrobat and Vellumora play it; some other PDF readers do
          not.
        </Hint>
      </div>
    </FormDialog>
  )
}
