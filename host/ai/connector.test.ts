import assert from 'node:assert/strict'
import { existsSync } from 'node:fs'
import { after, beforeEach, test } from 'node:test'
import { setImmediate as turn } from 'node:timers/promises'
import { drip, type ServiceAnswer, STREAMS, startAiService } from '../../tests/ai-service'
import type { AiChatRequest, AiProvider } from '../contract'
import { writeJSON } from '../files/stores'
import { ON_POSIX, standIn, testFolder } from '../testing'
import { userPath } from '../this-run'
import { cancel, chat, listModels } from './connector'
import { setKey } from './keys'

testFolder()
const KEY = 'sk-0123456789'
let answer: ServiceAnswer
const { base, requests, close } = await startAiService((...asked) => answer(...asked))
after(close)
beforeEach(() => {
  requests.length = 0
})
for (const provider of ['anthropic', 'openai', 'gemini'] as const) await setKey(provider, base, KEY)

const PIECES = ['Grüße, ', '世界 🎉', ' <b>x</b>\n']
const request = (provider: AiProvider, more: Partial<AiChatRequest> = {}): AiChatRequest => ({
  provider,
  base: `${base}/`,
  model: 'a/b',
  system: 'Be kind.',
  doc: 'The text',
  messages: [
    { role: 'user', content: 'q1' },
    { role: 'assistant', content: 'a1' },
    { role: 'user', content: 'q2' }
  ],
  ...more
})

const SPOKEN: [AiProvider, string, string, string, object][] = [
  [
    'anthropic',
    STREAMS.anthropic(PIECES, 'end_turn'),
    '/v1/messages',
    'x-api-key',
    {
      model: 'a/b',
      max_tokens: 4096,
      system: [
        { type: 'text', text: 'Be kind.' },
        { type: 'text', text: 'The text', cache_control: { type: 'ephemeral' } }
      ],
      messages: request('anthropic').messages,
      stream: true
    }
  ],
  [
    'openai',
    STREAMS.openai(PIECES, 'stop'),
    '/chat/completions',
    'authorization',
    {
      model: 'a/b',
      messages: [
        { role: 'system', content: 'Be kind.\n\nThe text' },
        ...request('openai').messages
      ],
      stream: true
    }
  ],
  [
    'gemini',
    // The last event may lack its line end.
    STREAMS.gemini(PIECES, 'STOP').trimEnd(),
    '/models/a%2Fb:streamGenerateContent?alt=sse',
    'x-goog-api-key',
    {
      systemInstruction: { parts: [{ text: 'Be kind.' }, { text: 'The text' }] },
      contents: [
        { role: 'user', parts: [{ text: 'q1' }] },
        { role: 'model', parts: [{ text: 'a1' }] },
        { role: 'user', parts: [{ text: 'q2' }] }
      ],
      generationConfig: { maxOutputTokens: 4096 }
    }
  ]
]
for (const [provider, stream, path, header, body] of SPOKEN)
  test(`${provider}: its own request, and an answer that arrives byte by byte`, async () => {
    answer = (_, response) => drip(response, stream).then(() => undefined)
    const pieces: string[] = []
    const whole = await chat('1', request(provider), piece => pieces.push(piece))
    assert.deepEqual([whole, pieces], [{ text: PIECES.join('') }, PIECES])
    const [asked] = requests
    assert.deepEqual([asked.path, asked.body], [path, body])
    assert.equal(String(asked.headers[header]).replace('Bearer ', ''), KEY)
  })

const CUT: [string, AiProvider, string, string][] = [
  ['the longest length', 'anthropic', STREAMS.anthropic(['Half'], 'max_tokens'), 'length'],
  ['the longest length', 'openai', STREAMS.openai(['Half'], 'length'), 'length'],
  ['the longest length', 'gemini', STREAMS.gemini(['Half'], 'MAX_TOKENS'), 'length'],
  ['its filter', 'gemini', STREAMS.gemini(['Half'], 'SAFETY'), 'service'],
  ['a quiet end', 'anthropic', STREAMS.anthropic(['Half']), 'connection'],
  ['a quiet end', 'openai', STREAMS.openai(['Half']), 'connection']
]
for (const [reason, provider, stream, cut] of CUT)
  test(`${provider}: an answer cut off by ${reason} says so`, async () => {
    answer = () => stream
    assert.deepEqual(await chat('1', request(provider), () => {}), { text: 'Half', cut })
  })

test('an answer that never ends is cut, and brings no control characters', async () => {
  const piece = 'a\0b\u202ec'.repeat(1000)
  answer = async (_, response) => {
    while (!response.destroyed) {
      response.write(STREAMS.openai([piece]))
      await turn()
    }
    return undefined
  }
  const { text, cut } = await chat('1', request('openai'), () => {})
  assert.deepEqual([cut, text.slice(0, 6)], ['length', 'abcabc'])
})

test('a connection that breaks leaves what has come', async () => {
  answer = (_, response) => {
    response.write(STREAMS.openai(['Half']), () => response.destroy())
    return undefined
  }
  const broken = await chat('1', request('openai'), () => {})
  assert.deepEqual(broken, { text: 'Half', cut: 'connection' })
})

test('a cancelled answer is what has come; cancelling reaches only its own chat', async () => {
  answer = (_, response) => {
    response.write(STREAMS.openai(['One']))
    return undefined
  }
  const first = chat('1', request('openai'), () => assert.equal(cancel('1'), true))
  assert.deepEqual(await first, { text: 'One' })
  const unheard = chat('2', request('openai'), () => assert.fail('it was cancelled'))
  assert.deepEqual([cancel('1'), cancel('2')], [false, true])
  assert.deepEqual(await unheard, { text: '' })
})

test('Stop does not wait for a locked keyring', ON_POSIX, async t => {
  const asked = userPath('asked')
  // It stays locked until the test has ended.
  standIn(t, 'secret-tool', `echo > "${asked}"; while [ -e "$0" ]; do sleep 0.1; done`)
  const locked = `${base}/locked`
  writeJSON(userPath('ai-keys.json'), { [`openai|${locked}`]: { enc: 'AAAA' } })
  const asking = chat('1', request('openai', { base: locked }), () => {})
  while (!existsSync(asked)) await turn()
  cancel('1')
  assert.deepEqual(await asking, { text: '' })
})

const error = (message: string) => JSON.stringify({ error: { message } })
const REFUSED: [number, string, RegExp][] = [
  [401, error(`No such key: ${KEY}`), /^Claude did not accept the key\..*\(No such key: …\)$/],
  [403, '<html>', /^Claude did not accept the key\. Check it in Options > AI helper\.$/],
  [404, error('no model x'), /^Claude does not know that model.*\(no model x\)$/],
  [413, error('too long'), /^The text was too large for the AI service\.[^(]*$/],
  [429, error('slow down'), /too many requests.*\(slow down\)$/],
  [
    400,
    error(`\u202eodd\n${'x'.repeat(400)}`),
    /^Claude answered with an error \(400\): odd x{296}…$/
  ],
  [500, '{"error":{"type":"overloaded"}}', /^Claude answered with an error \(500\): overloaded$/],
  [200, 'data: {"type":"error","error":{}}\n', /^Claude stopped with an error: unknown$/],
  [307, '', /sends requests on to another one/]
]
for (const [status, body, sentence] of REFUSED)
  test(`status ${status} with ${body || 'a redirect'} becomes a sentence`, async () => {
    answer = (_, response) => {
      response.writeHead(status, status === 307 ? { location: `${base}/elsewhere` } : {})
      return body
    }
    await assert.rejects(
      chat('1', request('anthropic'), () => {}),
      ({ message }: Error) => sentence.test(message) && !message.includes(KEY)
    )
    assert.equal(requests.length, 1)
  })

test('a dead server and a missing key each get their sentence', async () => {
  const dead = await startAiService(() => '')
  dead.close()
  await assert.rejects(
    chat('1', request('openai', { base: dead.base }), () => {}),
    new RegExp(`could not reach ${dead.base}\\. .*, or start the AI program on this computer\\.$`)
  )
  const other = request('gemini', { base: `${base}/other` })
  await assert.rejects(
    chat('1', other, () => {}),
    /no key saved for this AI service/
  )
  await assert.rejects(listModels(other), /Save the key first/)
  assert.equal(requests.length, 0)
})

test('each kind lists its models', async () => {
  const ANSWERS = {
    anthropic: { data: [{ id: 'c', display_name: 'C' }, {}, null] },
    openai: { data: [{ id: 'o' }] },
    gemini: {
      models: [
        { name: 'models/g', displayName: 'G', supportedGenerationMethods: ['generateContent'] },
        { name: 'models/e', supportedGenerationMethods: ['embedContent'] }
      ]
    }
  }
  const found = []
  for (const [provider, models] of Object.entries(ANSWERS)) {
    answer = () => JSON.stringify(models)
    found.push(...(await listModels({ provider: provider as AiProvider, base })))
  }
  const [c, o, g] = ['c', 'o', 'g']
  assert.deepEqual(found, [
    { id: c, name: 'C' },
    { id: o, name: 'o' },
    { id: g, name: 'G' }
  ])
  // A server that needs no key gets no empty one.
  await listModels({ provider: 'openai', base: `${base}/free` })
  assert.equal('authorization' in requests.at(-1)!.headers, false)
  answer = () => '<html>'
  await assert.rejects(listModels({ provider: 'openai', base }), /does not answer as an AI service/)
})
