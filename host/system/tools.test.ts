import assert from 'node:assert/strict'
import { test } from 'node:test'
import { psq } from './tools'

test('no kind of quote in a name ends its PowerShell literal', () => {
  for (const quote of "'‘’‚‛")
    assert.equal(psq(`a${quote}; calc; $x`), `'a${quote}${quote}; calc; $x'`)
})
