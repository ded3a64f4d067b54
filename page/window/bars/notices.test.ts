/*
 * Renders the busy box to a string at three moments of one task started over an open dialog: it
 * shows at first, is gone while the task's own question is open, and is back after the answer.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { h } from 'preact'
import { render } from 'preact-render-to-string'
import { startPage } from '../../../tests/page'
import { app } from '../../core/app'
import { BusyBox } from './notices'

startPage()

test("the busy box covers the dialog that started the task, but not the task's question", async () => {
  const shows = () => render(h(BusyBox, {})).includes('Turning')
  void app.dialog('options')
  await app.working('Turning', async () => {
    assert.equal(shows(), true)
    const answer = app.confirm('Break the certification?', '')
    assert.equal(shows(), false)
    app.closeDialog(app.dialogs.at(-1)!, true)
    await answer
    assert.equal(shows(), true)
  })
})
