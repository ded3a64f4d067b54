import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import type { EmailRequest } from '../contract'
import { mailHandlers, mailLink, outlookScript } from './mail'
import { systemHandlers } from './system'

const LINKS: [EmailRequest, string][] = [
  [{}, 'mailto:'],
  [{ to: 'a@x.org,b@y.org', subject: 'Two words' }, 'mailto:a@x.org,b@y.org?subject=Two%20words'],
  [{ to: 'a?bcc=b', body: 'x&attach=y\nz' }, 'mailto:a%3Fbcc%3Db?body=x%26attach%3Dy%0D%0Az']
]

for (const [request, link] of LINKS) test(link, () => assert.equal(mailLink(request), link))

test("no kind of quotation mark in a document's name ends the script's literal", () => {
  assert.match(outlookScript({ subject: "it's’; calc" }), /Subject = 'it''s’’; calc'\n/)
})

const onPosix = { skip: process.platform === 'win32' && 'the stand-in is a shell script' }

test('Windows hands the message to Outlook, and without Outlook to the link', onPosix, async t => {
  const folder = mkdtempSync(join(tmpdir(), 'vellumora-mail-'))
  const { platform, env } = process
  const { PATH } = env
  t.after(() => {
    Object.defineProperty(process, 'platform', { value: platform })
    env.PATH = PATH
    rmSync(folder, { recursive: true })
  })
  Object.defineProperty(process, 'platform', { value: 'win32' })
  env.PATH = folder
  const standIn = (script: string) =>
    writeFileSync(join(folder, 'powershell.exe'), `#!/bin/sh\n${script}`, { mode: 0o755 })
  const opened: string[] = []
  for (const name of ['openExternal', 'showInFolder'] as const)
    t.mock.method(systemHandlers, name, async (what: string) => opened.push(what) > 0)
  const request = { to: 'a@x.org,b@y.org', body: 'Grüße\n$x', file: "C:\\Ann's\\a.pdf" }

  standIn(`printf '%s\\0' "$@" > "$0.args"`)
  assert.deepEqual([await mailHandlers.email(request), opened], [{ via: 'outlook' }, []])
  const args = readFileSync(join(folder, 'powershell.exe.args'), 'utf8').split('\0')
  const script = args[args.indexOf('-Command') + 1]
  for (const part of ["To = 'a@x.org;b@y.org'", "Body = 'Grüße\n$x'", "Add('C:\\Ann''s\\a.pdf')"])
    assert.ok(script.includes(part), part)
  assert.ok(script.endsWith('$mail.Display()'), 'the message is shown, not sent')

  standIn('echo Class not registered >&2; exit 1')
  assert.deepEqual(await mailHandlers.email(request), { via: 'mailto', isShown: true })
  assert.deepEqual(opened, [mailLink(request), request.file])
})
