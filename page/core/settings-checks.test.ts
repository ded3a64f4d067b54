import assert from 'node:assert/strict'
import { test } from 'node:test'
import { usableSettings } from './settings-checks'

const stamp = { id: 'a', name: 'Paid', data: 'data:image/png;base64,', w: 1, h: 1 }
const colors = { paper: '#000000', ink: '#FFFFFF' }

const STORED: [stored: Record<string, unknown>, usable: Record<string, unknown>][] = [
  // The next stamp is saved together with those that were read.
  [{ stamps: [null, stamp, { ...stamp, data: 'http://a/b.png' }] }, { stamps: [stamp] }],
  [{ keys: { save: 'Ctrl+S', open: 5 }, dontAsk: { a: 'yes' } }, { keys: { save: 'Ctrl+S' } }],
  [{ stamps: {}, keys: [], recipes: 'x', views: null }, {}],
  [
    { pageColors: colors, theme: 'dark' },
    { pageColors: colors, theme: 'dark' }
  ],
  // Without both colors no window would open.
  [{ pageColors: {}, theme: 'pink' }, {}],
  [{ showThumbs: false, showRulers: 1, unknown: 1 }, { showThumbs: false }]
]

for (const [stored, usable] of STORED)
  test(JSON.stringify(stored), () => assert.deepEqual(usableSettings(stored), usable))
