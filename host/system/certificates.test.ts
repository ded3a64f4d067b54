import assert from 'node:assert/strict'
import { once } from 'node:events'
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { test } from 'node:test'
import { testFolder } from '../testing'
import { certificateHandlers } from './certificates'

const { winCerts, winSign, winUnwrap, tsaRequest, ltvFetch } = certificateHandlers
const folder = testFolder()
const THUMB = 'AB'.repeat(20)

const onPosix = { skip: process.platform === 'win32' && 'the stand-in is a shell script' }

test("Windows' store is asked with checked values only", onPosix, async t => {
  assert.deepEqual([await winCerts(), await winUnwrap('QUJD')], [[], ''])
  await assert.rejects(winSign(THUMB, 'QUJD'), /can only be used on Windows/)

  const { platform, env } = process
  const { PATH } = env
  t.after(() => {
    Object.defineProperty(process, 'platform', { value: platform })
    env.PATH = PATH
  })
  Object.defineProperty(process, 'platform', { value: 'win32' })
  env.PATH = folder
  const asked = join(folder, 'powershell.exe.args')
  const standIn = (answer: string) => {
    rmSync(asked, { force: true })
    const script = `#!/bin/sh\necho "$@" > "$0.args"\n${answer}`
    writeFileSync(join(folder, 'powershell.exe'), script, { mode: 0o755 })
  }

  standIn(`echo '{"thumb":"${THUMB}"}'`)
  assert.deepEqual(await winCerts(), [{ thumb: THUMB }])
  standIn(`echo '[{"thumb":"x"},null]'`)
  assert.deepEqual(await winCerts(), [])

  standIn('echo U0lHTkVE')
  await assert.rejects(winSign(THUMB.slice(1), 'QUJD'), /could not ask Windows/)
  await assert.rejects(winSign(THUMB, "QUJD'; calc"), /could not ask Windows/)
  assert.equal(await winUnwrap('QUJD\n'), '')
  assert.ok(!existsSync(asked), 'no script ran')
  assert.equal(await winSign(THUMB, 'QUJD'), 'U0lHTkVE')
  assert.match(readFileSync(asked, 'utf8'), new RegExp(`${THUMB}'[^]*'QUJD'`))

  standIn('echo cancelled')
  await assert.rejects(winSign(THUMB, 'QUJD'), { message: 'Signing was canceled.' })
  standIn('echo No card. >&2; exit 1')
  await assert.rejects(winSign(THUMB, 'QUJD'), /could not sign with this certificate: No card\.$/)
  assert.equal(await winUnwrap('QUJD'), '')
  standIn(`echo Warning; echo ${'QUJD'.repeat(8)}`)
  assert.equal(await winUnwrap('QUJD'), 'QUJD'.repeat(8))
})

test('a time stamp that fails says why, and a revocation fetch gives nothing', async t => {
  const server = createServer(({ url, method, headers }, response) => {
    if (url === '/busy') response.writeHead(503).end()
    else if (url === '/huge') response.end(Buffer.alloc(9 * 2 ** 20))
    else response.end(`${method} ${headers['content-type']}`)
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  t.after(() => server.close().closeAllConnections())
  const at = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const query = Uint8Array.of(1)

  assert.equal(String(await tsaRequest(at, query)), 'POST application/timestamp-query')
  await assert.rejects(tsaRequest(`${at}/busy`, query), /did not answer \(503\)/)
  await assert.rejects(tsaRequest(`${at}/a b`, query), /address is not valid/)
  assert.equal(String(await ltvFetch(at, query)), 'POST application/ocsp-request')
  assert.equal(String(await ltvFetch(at, undefined, 'application/pkix-crl')), 'GET undefined')
  for (const address of [`${at}/busy`, `${at}/huge`, 'ldap://127.0.0.1/cn=list'])
    assert.equal(await ltvFetch(address), null)
})
