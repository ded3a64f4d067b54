/*
 * Checks row by row which sentence a failure gets: a known code decides first, the program's own
 * full sentences stay as they are, and other texts are searched for known words.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { HostError, Refusal, sentenceOf } from './errors'

/**
 * “eacces: open” has neither a code nor a closing full stop, so its words, in capitals, are
 * compared with the codes.
 */
const FAILURES: [failure: unknown, sentence: RegExp][] = [
  // Other systems word it in their own language.
  [new HostError('Datei nicht gefunden', 'ENOENT'), /could not be found/],
  [new HostError('Datei nicht gefunden', 'NO_FOLDER'), /^The folder could not be found/],
  [new Error('Superperm.pdf is missing.'), /^Superperm.pdf is missing/],
  [new HostError('Server sagt nichts', 'ENETDOWN'), /internet connection/],
  [new HostError('That name is reserved by Windows.'), /^That name is reserved/],
  [new Error('eacces: open'), /not allowed to use that file/],
  [new TypeError('Failed to fetch'), /internet connection/],
  [new HostError('The request timed out.', 'time'), /internet connection/],
  // Names of fields and files can be anything.
  [new Error('“Time out” needs a date.'), /^“Time out” needs a date\.$/],
  [new HostError('corrupt locked.pdf has no pages.'), /^corrupt locked\.pdf has no pages\.$/],
  [new Error('The printer is offline.'), /^The printer is offline\.$/],
  [new Refusal('Its fields are locked.'), /^Its fields are locked\.$/]
]

// A pattern with both ^ and $ demands the whole text unchanged; the others accept any sentence
// that contains their words.
for (const [failure, sentence] of FAILURES)
  test(`the user's sentence for ${failure}`, () => assert.match(sentenceOf(failure), sentence))
