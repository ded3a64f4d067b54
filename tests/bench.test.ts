// The bench on a computer without the programs that it compares ours with.
import assert from 'node:assert/strict'
import { test } from 'node:test'

test('a group whose judge is not installed is named, and the next one runs', async t => {
  Object.assign(process.env, { PATH: '', VELLUMORA_CORPUS: '/none' })
  const { bench } = await import('../bench/main')
  const lines: string[] = []
  t.mock.method(console, 'log', (line: string) => lines.push(line))
  await bench(['signatures', 'tidying'], '/')
  assert.match(lines.join('\n'), /signatures\n.*openssl is not installed\n\ntidying\n.*skipped/)
})
