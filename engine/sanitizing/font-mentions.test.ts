import assert from 'node:assert/strict'
import { test } from 'node:test'
import { fontMentions } from './font-mentions'

const CASES: [word: string, isTold: boolean, key: string, text: string][] = [
  ['Zanzibar', true, 'BaseFont', 'ABCDEF+ZanzibarSans-Bold'],
  ['Zanzibar Sans', true, 'FontName', 'ABCDEF+ZanzibarSans-Bold'],
  ['Zanzibar', true, 'FontFile2', 'Copyright (c) 2010-2012 by Zanzibar Ltd. All rights reserved.'],
  ['Zanzibar', true, 'FontFile3', '© 2010 The Zanzibar Company'],
  ['Whitcombe', true, 'FontFile3', 'Nimbus Roman Italic\nAna Whitcombe-Rys'],
  ['2010', false, 'FontFile2', 'Copyright (c) 2010 by Zanzibar Ltd.'],
  ['rights', false, 'FontFile2', 'Copyright (c) 2010 by Zanzibar Ltd. All rights reserved.'],
  ['2010', false, 'ToUnicode', '1 beginbfchar <03> <2010> endbfchar'],
  ['Roman', false, 'BaseFont', 'Times-Roman'],
  ['Zanzibar', true, 'Note', 'made for Zanzibar']
]

for (const [word, isTold, key, text] of CASES)
  test(`"${word}" ${isTold ? 'is' : "isn't"} told of in a font's ${key}: ${text}`, () => {
    assert.equal(fontMentions(text, key, new RegExp(word, 'giu')), isTold)
  })
