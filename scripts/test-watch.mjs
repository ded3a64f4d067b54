// Ends a test file that hangs: one in which no test has begun or ended for minutes. How long the whole file
// takes says nothing, since that depends on what else the machine does.
import { writeSync } from 'node:fs'
import { afterEach, beforeEach } from 'node:test'
import { isMainThread, Worker, workerData } from 'node:worker_threads'

const LIMIT_MS = 300_000

/** Runs in a thread of its own, because an endless loop lets no timer of the file's own thread fire. */
function watch(steps) {
  while (Atomics.wait(steps, 0, Atomics.load(steps, 0), LIMIT_MS) !== 'timed-out');
  writeSync(2, `No test has begun or ended for ${LIMIT_MS / 60_000} minutes.\n`)
  process.kill(process.pid, 'SIGKILL')
}

// Node runs each test file in a process of its own, which it tells so.
if (isMainThread && process.env.NODE_TEST_CONTEXT) {
  const steps = new Int32Array(new SharedArrayBuffer(4))
  const step = () => {
    Atomics.add(steps, 0, 1)
    Atomics.notify(steps, 0)
  }
  beforeEach(step)
  afterEach(step)
  const url = new URL(import.meta.url)
  new Worker(url, { workerData: { watchedSteps: steps }, execArgv: [] }).unref()
} else if (workerData?.watchedSteps) watch(workerData.watchedSteps)
