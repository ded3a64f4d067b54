// Saves to places that may stop answering. Such a save runs in a process that can be abandoned.
import { type ChildProcess, fork } from 'node:child_process'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { fileURLToPath } from 'node:url'
import type { Bytes, SaveOptions } from './save-file'

/** Then it isn't only slow to end. */
const KILL_AFTER_MS = 2000

const running = new Set<ChildProcess>()
process.on('exit', () => {
  for (const child of running) child.kill('SIGKILL')
})

function end(child: ChildProcess): void {
  child.kill()
  setTimeout(() => child.kill('SIGKILL'), KILL_AFTER_MS).unref()
}

/** As `saveFile`. When the signal comes, it fails at once and leaves the old file. */
export async function saveApart(
  path: string,
  bytes: Bytes,
  { signal, ...options }: SaveOptions = {}
): Promise<void> {
  signal?.throwIfAborted()
  const script = fileURLToPath(new URL('./save-process.js', import.meta.url))
  const child = fork(script, [path, JSON.stringify(options)], {
    execArgv: [],
    stdio: ['pipe', 'inherit', 'inherit', 'ipc']
  })
  running.add(child)
  child.once('exit', () => running.delete(child))
  try {
    await new Promise<void>((resolve, reject) => {
      signal?.addEventListener('abort', () => reject(signal.reason))
      child.once('error', reject)
      child.once('exit', () => reject(new Error('The file could not be written.')))
      child.once('message', ({ failure }: { failure: Error | null }) => {
        if (failure) reject(Object.assign(new Error(failure.message), failure))
        else resolve()
      })
      const source = bytes instanceof Uint8Array ? Readable.from([bytes]) : bytes
      pipeline(source, child.stdin!).then(
        () => child.send('whole'),
        // A process that has failed reads no further, and says why.
        failure => failure.code === 'EPIPE' || reject(failure)
      )
    })
  } catch (failure) {
    end(child)
    throw failure
  }
}
