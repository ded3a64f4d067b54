/*
 * Gives `placeOf` a made-up mount point and paths that reach it directly, by a relative link or by
 * a link to a link. Whole steps are compared, so `servers` isn't `server`.
 */
import assert from 'node:assert/strict'
import { mkdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { testFolder } from '../testing'
import { placeOf } from './places'

const folder = testFolder()
const server = join(folder, 'server')
mkdirSync(join(folder, 'home'))
symlinkSync('../server/shared', join(folder, 'home', 'work'))
symlinkSync(join(folder, 'home', 'work'), join(folder, 'far'))
// It names itself, so `placeOf` gives up once it has met more than 40 links.
symlinkSync('circle', join(folder, 'circle'))

// Nothing is mounted there: whoever looks into it fails.
const PATHS: [string, string | null][] = [
  ['home/a.pdf', null],
  ['servers/a.pdf', null],
  ['server/shared/a.pdf', server],
  ['home/work/deep/a.pdf', server],
  ['far/a.pdf', server],
  ['circle/a.pdf', null]
]
for (const [path, place] of PATHS)
  test(
    `${path} lies on ${place ? 'a server' : 'the own disk'}`,
    { skip: process.platform !== 'linux' },
    () => assert.equal(placeOf(join(folder, path), [server]), place)
  )
