import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { test } from 'node:test'
import { isOwnerRunning, isRunning, OWN_MARK, psq } from './tools'

test('no kind of quote in a name ends its PowerShell literal', () => {
  for (const quote of "'‘’‚‛")
    assert.equal(psq(`a${quote}; calc; $x`), `'a${quote}${quote}; calc; $x'`)
})

test('a mark belongs to the process that has left it, not to a later one of its number', {
  skip: process.platform !== 'linux'
}, async () => {
  // The shell gives way to the other program, which keeps its number.
  const child = spawn('sh', ['-c', 'cut -d " " -f 22 /proc/$$/stat; exec sleep 60'])
  const [start] = await once(child.stdout, 'data')
  const mark = `${child.pid}.${String(start).trim()}`
  const marks = [mark, String(child.pid), `${child.pid}.1`, OWN_MARK, '']
  assert.deepEqual(marks.map(isOwnerRunning), [true, true, false, false, false])
  child.kill()
  await once(child, 'exit')
  assert.deepEqual([isOwnerRunning(mark), isRunning(child.pid!)], [false, false])
})
