// Writes one file in a process of its own, which can be ended when the disk or server doesn't answer.
import { once } from 'node:events'
import { saveFile } from './save-file'

// Takes away what is half written.
process.on('SIGTERM', () => process.exit(1))

const [, , path = '', options = ''] = process.argv

// The bytes end early when the program dies, so it says when they are whole.
const whole = Promise.race([
  once(process, 'message'),
  once(process, 'disconnect').then(() => Promise.reject(new Error('Vellumora has ended.')))
])
whole.catch(() => {})

async function* bytes() {
  yield* process.stdin
  await whole
}

const failure = await saveFile(path, bytes(), JSON.parse(options)).then(
  () => null,
  ({ message, code }) => ({ message, code })
)
process.send?.({ failure }, () => process.exit())
