import assert from 'node:assert/strict'
import { test } from 'node:test'
import { openProgram } from '../../tests/window'

test('a script that a document has brought along does not run in the program', async () => {
  const { page, expectError } = await openProgram()
  expectError(/violates the following Content Security Policy/)
  const outcome = await page.evaluate(async () => {
    const path = await window.velm.tempFile('a.js', new TextEncoder().encode('document.title = ""'))
    const src = `/temp/${path.split(/[\\/]/).at(-1)}`
    const answer = await fetch(src)
    const script = document.createElement('script')
    const tried = new Promise(done => {
      script.onload = () => done('run')
      script.onerror = () => done('refused')
    })
    document.body.append(Object.assign(script, { src }))
    return [answer.status, await tried]
  })
  assert.deepEqual(outcome, [200, 'refused'])
})
