// Recording from the microphone.

export interface Recording {
  /** Ends it and releases the microphone. */
  stop(): void
  /** The recorded file, once the recording has ended for whatever reason. */
  file: Promise<Blob>
}

const LONGEST_SECONDS = 300
const CHUNK_MS = 250
const TICK_MS = 200

/** Fails when there is no microphone to be had. */
export async function startRecording(onTick: (seconds: number) => void): Promise<Recording> {
  // The filters for telephone calls take music and steady tones for noise.
  const audio = { echoCancellation: false, noiseSuppression: false }
  const stream = await navigator.mediaDevices.getUserMedia({ audio })
  const recorder = new MediaRecorder(stream)
  const chunks: Blob[] = []
  const started = performance.now()
  const timer = setInterval(() => {
    const seconds = (performance.now() - started) / 1000
    onTick(seconds)
    if (seconds > LONGEST_SECONDS) recorder.stop()
  }, TICK_MS)
  recorder.ondataavailable = ({ data }) => chunks.push(data)
  const file = new Promise<Blob>(resolve => {
    recorder.onstop = () => {
      clearInterval(timer)
      for (const track of stream.getTracks()) track.stop()
      resolve(new Blob(chunks))
    }
  })
  recorder.start(CHUNK_MS)
  return { stop: () => recorder.stop(), file }
}
