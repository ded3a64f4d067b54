import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { needs } from '../../tests/judges'
import { writeJSON } from '../files/stores'
import { ON_POSIX, standIn, testFolder } from '../testing'
import { getKey, keyState, setKey } from './keys'

const folder = testFolder()
const file = join(folder, 'userData', 'ai-keys.json')
const KEY = 'sk-0123456789'
const stored = () => readFileSync(file, 'utf8')
const BASE = 'https://ai.example/v1'

test('without a keyring a key lives in memory only', ON_POSIX, async t => {
  standIn(t, 'secret-tool', 'echo "no service" >&2; exit 1')
  const held = { saved: true, encrypted: false, canEncrypt: false }
  // The space and the line end around the key are trimmed before it is checked and kept.
  assert.deepEqual(await setKey('openai', BASE, ` ${KEY}\n`), held)
  assert.deepEqual([await getKey('openai', BASE), stored()], [KEY, '{}'])
  assert.equal((await setKey('openai', BASE, '')).saved, false)
  assert.equal(await getKey('openai', BASE), '')
})

test('a key belongs to one server, however its address is written', ON_POSIX, async t => {
  standIn(t, 'secret-tool', 'exit 127')
  await setKey('openai', BASE, KEY)
  assert.equal(await getKey('openai', ' HTTPS://AI.example/v1// '), KEY)
  // An empty address is a slot of its own, "openai|", and isn't filled in with the service's usual
  // address.
  for (const other of ['', 'https://ai.example', 'https://ai.example.org/v1'])
    assert.equal(await getKey('openai', other), '')
  assert.equal(await getKey('gemini', BASE), '')
})

test('a text that no header can carry is refused without being quoted', async () => {
  await assert.rejects(
    setKey('openai', BASE, 'sk-01\n23'),
    ({ message }: Error) => !message.includes('sk-')
  )
})

test('a key that an older copy left plain is still read', ON_POSIX, async t => {
  standIn(t, 'secret-tool', 'exit 1')
  writeJSON(file, { 'gemini|': { plain: Buffer.from(KEY).toString('base64') } })
  assert.equal(await getKey('gemini', ''), KEY)
  const state = { saved: true, encrypted: false, canEncrypt: true }
  assert.deepEqual(await keyState('gemini', ''), state)
  // This also empties the file again, which the next test compares as a whole.
  assert.equal((await setKey('gemini', '', '')).saved, false)
})

test('Windows encrypts the key, which stands on no command line', ON_POSIX, async t => {
  // It gives back what it reads.
  const args = standIn(t, 'powershell.exe', 'cat')
  const state = await setKey('openai', BASE, KEY)
  const secret = Buffer.from(KEY).toString('base64')
  assert.deepEqual(
    [state.encrypted, JSON.parse(stored())],
    [true, { [`openai|${BASE}`]: { enc: secret } }]
  )
  // Saving the encrypted key dropped the copy that an earlier test left in memory, so this one
  // comes from the file.
  assert.equal(await getKey('openai', BASE), KEY)
  assert.match(args().join(), /ProtectedData\]::Unprotect\(\$bytes, \$null, 'CurrentUser'\)/)
  assert.doesNotMatch(args().join(), new RegExp(`${KEY}|${secret}`))
})

/** A desktop session's bus with an unlocked keyring of its own. */
async function startKeyring(): Promise<void> {
  // The address is printed only once the keyring is on the bus. Then `read` holds the session open
  // until a line arrives, and `$!` is the keyring daemon.
  const script = `printf test | gnome-keyring-daemon --foreground --unlock --components=secrets >/dev/null &
    until dbus-send --print-reply --dest=org.freedesktop.DBus / org.freedesktop.DBus.NameHasOwner \
      string:org.freedesktop.secrets | grep -q true; do sleep 0.05; done
    echo "$DBUS_SESSION_BUS_ADDRESS"; read end; kill $!`
  const session = spawn('dbus-run-session', ['--', 'sh', '-c', script], {
    env: { ...process.env, HOME: folder, XDG_DATA_HOME: folder, XDG_RUNTIME_DIR: folder },
    stdio: ['pipe', 'pipe', 'ignore']
  })
  after(async () => {
    session.stdin.end('end\n')
    // Waiting for the exit of a session that has already ended would never finish.
    if (session.exitCode === null) await once(session, 'exit')
  })
  const [address] = await once(session.stdout, 'data')
  process.env.DBUS_SESSION_BUS_ADDRESS = String(address).trim()
}

const KEYRING = needs('secret-tool', 'gnome-keyring-daemon', 'dbus-run-session', 'dbus-send')

test('with a keyring the file has the key encrypted, for its owner only', KEYRING, async () => {
  await startKeyring()
  const servers = [BASE, 'https://other.example']
  // The first two secrets at once share one new key of the keyring.
  const states = await Promise.all(servers.map(base => setKey('openai', base, KEY)))
  for (const state of states)
    assert.deepEqual(state, { saved: true, encrypted: true, canEncrypt: true })
  for (const base of servers) assert.equal(await getKey('openai', base), KEY)
  assert.doesNotMatch(stored(), new RegExp(`${KEY}|${Buffer.from(KEY).toString('base64')}`))
  // The mask leaves the permission bits only: 0o600 lets the owner read and write, and nobody
  // else.
  assert.equal(statSync(file).mode & 0o777, 0o600)
})
