/*
 * Leaves the page in four ways, by two links, window.open and a new location, and checks that
 * their addresses reach openExternal in that order while the page's address and the number of
 * windows stay.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { openProgram } from '../../tests/window'

test('addresses outside the program open elsewhere, and the window stays', async () => {
  const { page } = await openProgram()
  const before = page.url()
  const opened = await page.evaluate(async () => {
    const addresses: string[] = []
    // Since push answers the new length, this resolves to true.
    window.__velmTest = { openExternal: async address => addresses.push(address) > 0 }
    const link = document.body.appendChild(document.createElement('a'))
    // The index ends the address: link0 has an empty target, link1 asks for a window.
    for (const [name, target] of ['', '_blank'].entries()) {
      Object.assign(link, { href: `https://example.com/link${name}`, target })
      link.click()
    }
    window.open('https://example.com/window')
    location.href = 'mailto:somebody@example.com'
    return addresses
  })
  assert.deepEqual(opened, [
    'https://example.com/link0',
    'https://example.com/link1',
    'https://example.com/window',
    'mailto:somebody@example.com'
  ])
  assert.equal(page.url(), before)
  assert.equal(await page.evaluate(() => window.velm.windowCount()), 1)
})
