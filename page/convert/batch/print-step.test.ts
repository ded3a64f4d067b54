// A recipe that prints, through a real CUPS queue.
import assert from 'node:assert/strict'
import { rm } from 'node:fs/promises'
import { after, before, describe, test } from 'node:test'
import { printHandlers } from '../../../host/printing/printing'
import { testFolder } from '../../../host/testing'
import { type Cups, startCups } from '../../../tests/cups'
import { needs } from '../../../tests/judges'
import { makePdf } from '../../../tests/pdf'
import { host } from '../../protect/testing'
import { runRecipe } from './recipe'

// Runs a recipe of one print step against a CUPS queue in three states and checks the note for
// each. The PDF is kept in memory, while the print handlers on the bridge are the host's own.
testFolder()
Object.assign(host.bridge, printHandlers, {
  deleteFile: (path: string) => rm(path, { force: true })
})

describe('the step "Print"', needs('cupsd', 'lp'), () => {
  let cups: Cups
  before(async () => {
    cups = await startCups()
    host.files.set('/a.pdf', await makePdf([{ text: ['One'] }, { text: ['Two'] }]))
  })
  after(() => cups.close())

  // The order matters: the cases share one queue and nothing undoes their commands, so "ready"
  // must come first, and the queue is still stopped when it is closed.
  const PRINTERS: [state: string, command: string[], note: string][] = [
    ['ready', [], 'Print: 2 sheets printed'],
    [
      'stopped',
      ['cupsdisable', 'Office'],
      'Print: 2 sheets waiting, because the printer is stopped'
    ],
    [
      'closed',
      ['cupsreject', 'Office'],
      'Printing did not work: The printer is not accepting jobs at the moment.'
    ]
  ]
  for (const [state, [command, ...args], note] of PRINTERS)
    test(`says what became of the sheets at a printer that is ${state}`, async () => {
      // "ready" has an empty list, so `command` is undefined and the queue stays as it started.
      if (command) cups.run(command, ...args)
      const print = { files: ['/a.pdf'], steps: [{ action: 'print', o: {} }], savePdf: false }
      const job = { step() {}, signal: new AbortController().signal }
      const [result] = await runRecipe(print, job)
      // Sheets waiting at a stopped printer count as success; only a refused job fails the file.
      assert.deepEqual([result?.ok, result?.note], [state !== 'closed', note])
      if (state === 'ready') assert.match((await cups.nextJob()).pdf.toString('latin1'), /^%PDF/)
    })
})
